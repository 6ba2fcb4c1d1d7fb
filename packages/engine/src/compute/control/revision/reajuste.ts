// Comprobaciones que aparecen según cómo se reajusta la obra.

import { texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { esFormulaDeSubpresupuestos, nombreFormula } from "@marevia/shared/cierres/formulas";
import { cita } from "@marevia/shared/norma/regimen";
import type { FilaEntrada } from "../../../entrada";
import type { FormulaAdicional } from "../../../tipos";
import { eq, esPositivo, FIXED, iferror, isnum } from "../../../util/xl";
import { type Ctx, conReajuste, periodosValorizables } from "../../ctx";
import { baseDelMes, enlaceIuValido, mesIndiceDelPeriodo, necesitaEnlaceV2 } from "../../enlace-iu";
import { modeloActual } from "../../reglas-regimen";
import { reajusteAmortizacionPendiente } from "../adelantos-pendientes";
import type { Situacion } from "./datos";

/** La obra se valoriza en algún mes cuyos índices se publican en esa base. */
const valorizaEnBase = (ctx: Ctx, base: "1992" | "2025"): boolean =>
  modeloActual(ctx) &&
  conReajuste(ctx) &&
  isnum(ctx.pNP) &&
  Array.from({ length: periodosValorizables(ctx) }, (_, i) => mesIndiceDelPeriodo(ctx, i + 1)).some(
    mes => baseDelMes(ctx, mes) === base,
  );

/**
 * Version 2 leaves the decision to necesitaEnlaceV2 over the periods to be valued. Otherwise a
 * link is needed only when the base index is from 1992 and some valued month belongs to the 2025
 * base.
 */
const necesitaEnlace = (ctx: Ctx): boolean =>
  ctx.v2
    ? conReajuste(ctx) && isnum(ctx.pNP) && necesitaEnlaceV2(ctx, periodosValorizables(ctx))
    : ctx.baseIo === "1992" && valorizaEnBase(ctx, "2025");

/**
 * The first index must always have a valid link. The second and third are required only if the
 * monomial names them, so a monomial with a single index is complete with one link.
 */
const sinEnlace = (m: FilaEntrada): boolean =>
  !enlaceIuValido(m.iu_dic25) ||
  (texto(m.iu2) !== "" && !enlaceIuValido(m.iu_dic25_2)) ||
  (texto(m.iu3) !== "" && !enlaceIuValido(m.iu_dic25_3));

/**
 * Blocks the closing while any monomial in use lacks a link. The value is the number of such
 * monomials, though the text names just one.
 */
export const enlaceBaseIu: Situacion = ctx => {
  if (!necesitaEnlace(ctx)) return null;
  const monomios = ctx.input.reajusteMonomios.flatMap(m => {
    const { num, coef } = m;
    // Rows outside numbers 1 to 8, or without a positive coefficient, are ignored, so a
    // half-filled row does not block.
    const enUso = isnum(num) && num >= 1 && num <= 8 && esPositivo(coef);
    const formula = texto(m.formula);
    // Outside version 2 only rows with no formula name are examined; version 2 examines those of
    // every formula.
    return enUso && (ctx.v2 || formula === "") && sinEnlace(m) ? [{ num, formula }] : [];
  });
  if (monomios.length === 0) return null;
  // Picks the lowest number, and on a tie the row that comes first: with 5, 2 and 2 it names the
  // first 2. The reduction has no initial value, so it relies on the empty list having returned
  // above.
  const { num, formula } = monomios.reduce((a, b) => (b.num < a.num ? b : a));
  const deFormula = formula === "" ? "" : ` de ${nombreFormula(formula)}`;
  return {
    lbl: "Revisar: enlace de base IU",
    crit: `Desde enero de 2026 los IU se publican en base diciembre 2025 = 100 (RJ N° 016-2026-INEI). Registre en Reajuste el IU de diciembre de 2025 (base 1992) del monomio ${num}${deFormula}.`,
    bloq: "Sí",
    hoja: "Reajuste",
    valor: monomios.length,
  };
};

/**
 * The opposite direction of enlaceBaseIu: the base index is from 2025 and some valued month
 * belongs to 1992. No link can be registered for this, so the notice is about the base itself and
 * blocks.
 */
export const baseIndices: Situacion = ctx =>
  ctx.baseIo === "2025" && valorizaEnBase(ctx, "1992")
    ? {
        lbl: "Revisar: base de índices",
        crit: "La fórmula usa base diciembre 2025 = 100 y la obra tiene períodos anteriores a enero de 2026. Revise la base de los índices; no se realiza enlace hacia atrás.",
        bloq: "Sí",
        hoja: "Reajuste",
        valor: 1,
      }
    : null;

/**
 * Two project choices that contradict each other, modality and adjustment, so changing either one
 * removes the notice. It exists only in version 2, where it blocks.
 */
export const reembolsable: Situacion = ctx => {
  const { proyecto } = ctx.input;
  if (!ctx.v2 || !conReajuste(ctx) || texto(proyecto.modalidad) !== "Costo reembolsable") return null;
  const norma = cita(
    texto(proyecto.regimen),
    "RLGCP, Anexo I, num. 22, y 210.9",
    "modalidad del RLGCP, Anexo I, num. 22, y 210.9, como referencia: el RLCE no la prevé",
  );
  return {
    lbl: "Revisar: costo reembolsable con reajuste por fórmula polinómica",
    crit: `En costo reembolsable se reembolsan los costos reales incurridos, con sus comprobantes (${norma}): no se reajusta por fórmula polinómica. Elija «No» en «Aplica reajuste» o corrija la modalidad en Proyecto`,
    bloq: "Sí",
    hoja: "Proyecto",
    valor: 1,
  };
};

export const ineiMesEjecutado: Situacion = (ctx, { calendario }) => {
  if (!ctx.v2 || !ctx.inei || !conReajuste(ctx)) return null;
  // Open periods and differences under half a cent are left out; the latter would be listed as
  // 0.00.
  const diferencias = calendario.flatMap(({ per, estado, rsug }) =>
    estado === "Cerrado" && isnum(rsug) && Math.abs(rsug) >= 0.005 ? [{ per, rsug }] : [],
  );
  const n = diferencias.length;
  if (n === 0) return null;
  // The total keeps the signs: differences of 120.50 and −20.50 give 100.00. They can even cancel
  // out, and the notice still appears because it depends on the number of periods and not on the
  // sum.
  const total = r2(diferencias.reduce((s, d) => s + d.rsug, 0));
  const lista = diferencias.map(d => `P${d.per} ${FIXED(d.rsug, 2)}`).join(", ");
  const donde = ctx.reajDif
    ? "con el reajuste en la liquidación, entra sola en la liquidación"
    : "regístrela en una valorización posterior o en la liquidación";
  return {
    lbl: `Factores del INEI: diferencia de ${n === 1 ? "un período cerrado" : `${n} períodos cerrados`} con el K del mes ejecutado (${lista})`,
    crit: `Los factores del INEI se aplican «sobre el monto de la obra ejecutada en el período correspondiente» (R.J. del INEI, art. 2): el K de cada período es el producto de los factores hasta el mes ejecutado. ${n === 1 ? "Ese período se cerró" : "Esos períodos se cerraron"} con el K hasta el mes siguiente o con factores que cambiaron después; los cierres no cambian y la diferencia (${FIXED(total, 2)} sin IGV) es su regularización de reajuste: ${donde}`,
    tipo: "info",
    hoja: "Calendario",
    valor: total,
  };
};

/**
 * Applies when the deduction needs a Ka: version 2, with adjustment and deduction active, and
 * neither the literal criterion nor the INEI factors in use.
 */
export const dedSinKa: Situacion = (ctx, { calendario, formulasAd }) => {
  if (!ctx.v2 || !conReajuste(ctx) || !eq(ctx.P.pDedAd, "Sí") || ctx.dedLiteral || ctx.inei) return null;
  // Periods where that advance was really amortized. Without them a missing Ka has no effect and
  // the formula is not reported.
  const conAmortizacion = (columna: "adir" | "aav") =>
    calendario.flatMap(f => (esPositivo(f[columna]) ? [f.per] : []));
  const directos = conAmortizacion("adir");
  const porAvance = conAmortizacion("aav");
  // A formula matters only if it has a base other than 0 in one of those periods. A base that
  // fails to calculate counts as 0 here.
  const reajusta = (f: FormulaAdicional, periodos: readonly number[]) =>
    periodos.some(per => iferror(() => f.base(per), 0) !== 0);
  // Each advance is checked against its own factor: adir with kIad and aav with kIaav. A formula
  // that lacks both appears once. The sort acts on the new array of keys and leaves formulasAd in
  // its order.
  const claves = formulasAd
    .filter(
      f => (!isnum(f.rj.kIad) && reajusta(f, directos)) || (!isnum(f.rj.kIaav) && reajusta(f, porAvance)),
    )
    .map(f => f.key)
    .sort();
  if (claves.length === 0) return null;
  // If at least one key is a sub-budget formula, the notice speaks of those alone and asks for
  // their indices. Only when there are none does it become the informative one: with one such key
  // and two others, the value is 1.
  const conAdelanto = claves.filter(esFormulaDeSubpresupuestos);
  if (conAdelanto.length === 0)
    return {
      lbl: `Deducción del adelanto en efectivo: la parte de ${claves.join(", ")} usa el K/Ka de la fórmula del contrato`,
      crit: "El adelanto no financia los adicionales, y su fórmula no tiene Ka",
      tipo: "info",
      hoja: "Reajuste",
      valor: claves.length,
    };
  const formulas = conAdelanto.join(", ");
  return {
    lbl: `Revisar: deducción del adelanto en efectivo de la fórmula ${formulas} sin su Ka (índices de la fecha del adelanto)`,
    crit: `Con varias fórmulas, cada parte de la amortización se deduce con el K de su fórmula (D.S. 011-79-VC 7 E y art. 4). La fórmula ${formulas} no tiene los índices de la fecha del adelanto (o es la de un adicional, que el adelanto no financia): su parte se dedujo con el K/Ka de la fórmula del contrato. Registre en Reajuste los índices de la fecha del adelanto de sus monomios (fórmulas F2 a F8), o use «Literal 7 E: A·(K − 1)», que no necesita Ka`,
    hoja: "Reajuste",
    valor: conAdelanto.length,
  };
};

export const reajPendienteSinAmortizar: Situacion = (ctx, { calendario }) => {
  if (!modeloActual(ctx) || !conReajuste(ctx) || !eq(ctx.P.pDedAd, "Sí")) return null;
  // Only parts resolved with the last valuation's factor, or with no factor at all, need a
  // decision. If the calculation fails the list is empty and no notice is given.
  const partes = iferror(() => reajusteAmortizacionPendiente(ctx, calendario).partes, []).filter(
    p => p.criterio === "ultima" || p.criterio === "sin",
  );
  if (partes.length === 0) return null;
  const detalle = partes.map(p => {
    const deduccion =
      p.criterio === "ultima"
        ? `${FIXED(p.monto, 2)} con el factor de la valorización N° ${p.per} (${FIXED(p.factor * 100, 4)} %)`
        : "sin calcular (falta el índice del período o el de la fecha del adelanto en Reajuste)";
    return `adelanto ${p.adelanto}, ${FIXED(p.pendiente, 2)} pendiente: ${deduccion}`;
  });
  return {
    lbl: `Revisar: reajuste de la amortización pendiente de un adelanto que ninguna valorización cerrada amortizó (${detalle.join("; ")})`,
    crit: "Lo no amortizado de un adelanto se deduce en la liquidación con su reajuste. El programa usa el factor de la última valorización cerrada que amortizó ese adelanto; si ninguna lo amortizó (amortización «Manual» sin montos, o valorizaciones que no alcanzaron), usa el de la última valorización cerrada desde su entrega. El D.S. 011-79-VC (7 D y 7 E) fija la deducción al amortizar en cada valorización y no dice con qué índice se deduce lo que queda para la liquidación: confirme el criterio con la entidad o el supervisor, o amortice el adelanto en una valorización",
    hoja: "Liquidacion",
    valor: partes.length,
  };
};
