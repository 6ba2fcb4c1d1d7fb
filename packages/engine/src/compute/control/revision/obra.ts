// Comprobaciones que aparecen según el contrato y el estado de la obra.
import { texto } from "@marevia/shared/base/leer";
import { cita } from "@marevia/shared/norma/regimen";
import { cell, FIXED, isnum, num2, ROUND, SUM, siNumero } from "../../../util/xl";
import { modeloActual } from "../../reglas-regimen";
import type { Situacion } from "./datos";
import { avancesPosteriores as contarPosteriores } from "./fijas";

/**
 * Shown only while the regime is blank. The value 1 makes it "Revisar", but it stops the closing
 * in version 2 alone.
 */
export const regimen: Situacion = ctx => {
  if (!modeloActual(ctx) || texto(ctx.P.pRegimen) !== "") return null;
  const crit = ctx.v2
    ? "Registre Ley 32069, Ley 30225, Privado u Otro. En la versión de cálculo 2 el régimen decide la retención de reajuste por atraso (D.S. 011-79-VC 7.B), las penalidades, el GG de los mayores metrados, la utilidad del adicional y las citas de los reportes; sin él el período no se cierra"
    : "Registre Ley 32069, Ley 30225, Privado u Otro: los controles y los reportes citan la norma de su régimen";
  return {
    lbl: "Revisar: régimen de contratación sin registrar en Proyecto",
    crit,
    bloq: ctx.v2 ? "Sí" : "No",
    hoja: "Proyecto",
    valor: 1,
  };
};

/**
 * Needs all three conditions: not version 2, entradaIu1 set and at least one closed period. A
 * project with nothing closed yet does not see it.
 */
export const version1Liquidacion: Situacion = (ctx, { cerrados }) =>
  ctx.v2 || !ctx.entradaIu1 || cerrados === 0
    ? null
    : {
        lbl: "Revisar: la versión de cálculo 1 no calcula penalidades, mayores gastos generales, intereses legales ni la liquidación del contrato (F-01)",
        crit: "Use «Migrar a la versión 2» en Proyecto. La liquidación económica de la versión 1 muestra el saldo antes y después de los adelantos pendientes de amortizar.",
        hoja: "Proyecto",
        valor: 1,
      };

/**
 * Reacts to an explicit "No"; a blank answer gives no notice.
 */
export const adelantoSinIgv: Situacion = (ctx, { calendario }) => {
  if (!modeloActual(ctx) || texto(ctx.input.proyecto.ad_con_igv) !== "No") return null;
  const { pIGV } = ctx.P;
  // Adds the three amortization columns of the whole calendar and rounds before and after applying
  // the rate: 1000.00 at 0.18 gives 180.00. The same result goes into the text and into the value
  // that is judged.
  const menos = cell(() => {
    const amortizado = SUM(calendario.flatMap(f => [f.adir, f.amat, f.aav]));
    return ROUND(ROUND(amortizado, 2) * num2(pIGV), 2);
  });
  const monto = FIXED(siNumero(menos), 2);
  // Only for the text: 0.18 is shown as 18, and a rate that is not numeric as 0.
  const tasa = isnum(pIGV) ? ROUND(pIGV * 100, 0) : 0;
  // Being of type "abs", the notice still appears with nothing amortized, but its value of 0 is
  // then judged "OK". It becomes "Revisar" from half a cent.
  return {
    lbl: "Revisar: adelantos entregados sin IGV («Liquidación: amortización pendiente de los adelantos con IGV» = No)",
    crit: `Lo pendiente se deduce en la liquidación sin IGV, pero las valorizaciones restan la amortización antes del IGV, como si el adelanto se hubiera facturado con IGV: el IGV de las valorizaciones queda en S/ ${monto} (${tasa} % de las amortizaciones) por debajo del de lo ejecutado. Confírmelo con el contador: si el adelanto se facturó con IGV, elija «Sí»; si no, la amortización de cada valorización debería ir después del IGV (criterio por decidir; el programa todavía no lo calcula así)`,
    tipo: "abs",
    hoja: "Proyecto",
    valor: menos,
  };
};

/**
 * Informative, so a pending amount never counts as a block. Amounts up to 0.004 are taken as none,
 * because with two decimals they would be printed as 0.00.
 */
export const mmPendientes: Situacion = (ctx, { hoja }) => {
  const { m_pend } = hoja.totales;
  if (!isnum(m_pend) || m_pend <= 0.004) return null;
  const norma = cita(texto(ctx.P.pRegimen), "RLGCP 197.2", "RLCE 205.12");
  return {
    lbl: `Mayores metrados presentados, pendientes de aprobación para pago: ${FIXED(m_pend, 2)} (costo directo acumulado)`,
    crit: `Los mayores metrados autorizados por el supervisor se presentan en la valorización, pero se pagan con su aprobación (${norma}): van en una línea aparte, fuera del neto a cobrar; cuando pasen a «Aprobado para pago» en Modificaciones, entran en la valorización del período abierto`,
    tipo: "info",
    hoja: "Valorizacion",
    valor: m_pend,
  };
};

/**
 * A value of 0 means that no closed period forces the delay; any other value is the period named
 * in the text. The notice does not block, since it takes the default.
 */
export const atrasoPorCierre: Situacion = ctx => {
  const per = ctx.atrasoPorCierre;
  if (per === 0) return null;
  return {
    lbl: `Revisar: «Obra atrasada» = No, pero el período ${per} (cerrado) es posterior al término vigente`,
    crit: `El período ${per} se valorizó y se cerró como obra atrasada; su cierre no cambia. El cálculo sigue tratando la obra como atrasada (los días de atraso de los períodos cerrados cuentan en la penalidad y en la liquidación). Si la obra no estuvo atrasada, el término vigente debe cubrir ese período con una ampliación aprobada; si lo estuvo, vuelva a «Sí» en Proyecto`,
    hoja: "Proyecto",
    valor: 1,
  };
};

/**
 * Shows what avancesAprob leaves out, using the count from fijas (imported under another name
 * because this one is already taken). It takes the default flag, so it can read "Revisar" without
 * stopping the current closing.
 */
export const avancesPosteriores: Situacion = (ctx, d) => {
  const n = contarPosteriores(ctx, d);
  if (n === 0) return null;
  return {
    lbl: "Avances aprobados con observaciones de períodos posteriores al corte (no bloquean este cierre; sí el de su período)",
    crit: "0",
    hoja: "Avances",
    valor: n,
  };
};
