// Los conceptos del F-01 que van después del IGV, en el orden del cuadro.

import { importeVisible } from "@marevia/shared/base/centimos";
import { ultimoDe } from "@marevia/shared/cierres/politica";
import { citaIntereses, conCliente } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { enDias } from "../contrato/observar";
import { interesesLegales } from "../contrato/penalidades";
import { clave, type Lectura, leerProyecto, numero, porId } from "../filas";
import { segun } from "../item-control";
import { detallePorPeriodo } from "../periodos-cerrados";
import { tasasContrato } from "../presupuesto/presupuesto-adicional-entrada";
import { filasContratoSubp } from "./cierres-subpresupuesto";
import { resolucionDe } from "./constatacion";
import { type KLiquidacion, kLiquidacion } from "./k-liquidacion";
import { adelantosConIgv, penalidades, penalidadesAntesIgv, porAmortizar } from "./liquidacion-con-igv";
import {
  CONCEPTO_SUPERVISION,
  CONCEPTO_UTILIDAD,
  conceptosRegistrados,
  registradoComo,
} from "./liquidacion-conceptos";
import { type ConceptoF01, type CtxF01, sumar, trasIgv } from "./liquidacion-contexto";
import { estadoRecepcion } from "./recepcion";

/**
 * Puts together the rows in table order. Penalties appear here only when they were not placed
 * before the tax, so they can't count twice, and private contracts skip supervision and utilidad.
 */
export const conceptosTrasIgv = (c: CtxF01): ConceptoF01[] => [
  ...(penalidadesAntesIgv(c) ? [] : [penalidades(c)]),
  ...amortizacionSinIgv(c),
  ...intereses(c),
  ...(c.privado ? [] : [...supervision(c), ...utilidad(c)]),
  ...conceptosRegistrados(c, false),
  ...subsanacion(c),
];

function amortizacionSinIgv(c: CtxF01): ConceptoF01[] {
  const pendiente = porAmortizar(c);
  // Advances that carry tax are left out here, because this row states an amount without it.
  // Nothing pending means no row.
  if (adelantosConIgv(c) || pendiente === 0) return [];
  return [
    trasIgv({
      clave: "amortPendiente",
      concepto: "Amortización pendiente de adelantos (sin IGV)",
      base: `Lo no amortizado de los adelantos entregados sin IGV (Proyecto: «Adelantos con IGV» = No; ${c.norma("RLGCP 178.4 y 180.4", "RLCE 183.1 y 183.3")})`,
      calculado: importeVisible(-pendiente),
      motor: importeVisible(-c.valor("amortPendienteConIgv")),
    }),
  ];
}

function intereses(c: CtxF01): ConceptoF01[] {
  const calculado = c.valor("interesesLegales");
  if (c.txt("liq_intereses") === "No") return [];
  // Late payments without a rate have null interest. They keep the row alive even when the amount
  // is 0, so that the text can say how many are missing their interest.
  const sinTasa = interesesLegales(c.sesion).filter(({ interes }) => interes === null).length;
  if (calculado === 0 && sinTasa === 0) return [];
  const falta =
    sinTasa > 0
      ? `. Falta la tasa de interés en Proyecto: ${sinTasa} ${segun(sinTasa, "pago tardío está", "pagos tardíos están")} sin su interés`
      : "";
  const metodo =
    c.txt("int_metodo") === "Factores acumulados"
      ? "factores acumulados del interés legal registrados"
      : "TEA registrada";
  return [
    trasIgv({
      clave: "intereses",
      concepto: "Intereses legales por pagos tardíos",
      base: `${citaIntereses(c.proyecto, true)} (referencial: ${metodo}; el mismo cálculo del PDF «Cálculo de penalidades e intereses»); no los genera el reajuste por regularizar${falta}`,
      calculado,
    }),
  ];
}

// ——— Mayor costo de la supervisión ———

/** Los de la mora, sin los de la subsanación de la recepción: la supervisión no los cobra. */
export function diasDeSupervision(sesion: Lectura, { liquidacion }: CtxF01["r"]): number {
  // Missing or negative day counts become 0 and fractions are cut off before subtracting: 12.7
  // days of delay less 3 of the acceptance give 12 − 3 = 9.
  const enteros = (dias: number | null | undefined) => Math.max(0, Math.trunc(dias ?? 0));
  return Math.max(
    0,
    enteros(liquidacion.penalidades?.dias) - enteros(leerProyecto(sesion).num("dias_mora_rec")),
  );
}

function supervision(c: CtxF01): ConceptoF01[] {
  const diario = c.monto("sup_costo_diario");
  const dias = diasDeSupervision(c.sesion, c.r);
  // A concept already registered by hand takes the place of the calculated one; showing both would
  // charge the supervision twice.
  if (diario <= 0 || dias === 0 || registradoComo(c.sesion, CONCEPTO_SUPERVISION) !== null) return [];
  // Charges against the contractor are negative in this table: 9 days at 200 give −1800.
  return [
    trasIgv({
      clave: "supervision",
      concepto: "Mayor costo de la supervisión por atraso",
      base: `${enDias(dias)} de atraso ${segun(dias, "imputable", "imputables")} (los de la penalidad por mora, sin la subsanación de la recepción) × ${f2(diario)} por día de supervisión sin IGV (${c.norma("RLGCP 210.5", "RLCE 189")}), a favor de la entidad`,
      calculado: importeVisible(-dias * diario),
    }),
  ];
}

// ——— Utilidad por la resolución del contrato ———

function utilidad(c: CtxF01): ConceptoF01[] {
  const { resuelta, imputable, fecha } = resolucionDe(c.sesion);
  // Applies only when the contract was terminated for a cause attributed to the entity, and gives
  // way to a registered utilidad, as supervision does.
  if (!resuelta || imputable !== "Entidad" || registradoComo(c.sesion, CONCEPTO_UTILIDAD) !== null) return [];
  const vigente = numero(c.r.presupuesto.vigente.cd) ?? 0;
  const ejecutado = importeVisible(c.valor("valorizadoCerrado") + c.mf.difCd);
  // Executing more than the current direct cost leaves a balance of 0, so no profit is claimed on
  // a negative remainder.
  const saldo = importeVisible(Math.max(0, vigente - ejecutado));
  const { prevista, tasa } = utilidadPrevista(c, saldo);
  const k = kLiquidacion(c.sesion, c.r, fecha);
  // With 100 000 current and 60 000 executed the balance is 40 000; at a 10 % profit rate that is
  // 4000, and half of it at K 1.05 gives 2100. Without a K the factor is 1, which leaves the
  // amount unadjusted.
  const calculado = importeVisible(0.5 * prevista * (k.k ?? 1));
  if (calculado === 0) return [];
  return [
    trasIgv({
      clave: "utilidad",
      concepto: "Utilidad por resolución imputable a la entidad",
      base: `50 % × utilidad pactada (${(tasa * 100).toFixed(2)} %) × saldo de obra no ejecutado (CD vigente ${f2(vigente)} − CD ejecutado ${f2(ejecutado)} = ${f2(saldo)}) × K ${deDonde(k)} (${cifra(k.k ?? 1, 3)}): utilidad prevista sobre el saldo de obra no ejecutada, actualizada con la fórmula (${c.norma("RLGCP 123.5", "RLCE 207.5")})`,
      calculado,
    }),
  ];
}

/**
 * Tells apart the two cases without a period: a null k means that the index is missing and 1.000
 * was used, while a k with a value means that no readjustment applies.
 */
const deDonde = ({ k, per }: KLiquidacion): string => {
  if (per !== null) return `del período ${per}`;
  return k === null ? "sin índice definitivo (1.000)" : "(sin reajuste)";
};

/** Con partidas de distinta utilidad, la que corresponde a lo que falta ejecutar de cada una. */
function utilidadPrevista(
  { sesion, r, mf, cerrados }: CtxF01,
  saldo: number,
): { prevista: number; tasa: number } {
  const { ut } = tasasContrato(sesion, r);
  const general = { prevista: importeVisible(ut * saldo), tasa: ut };
  const contrato = [...filasContratoSubp(sesion, r).values()];
  // If every item has the general rate, within a tiny tolerance for decimals, the plain product is
  // enough. An empty contract also ends here, because every is true for an empty list.
  if (saldo <= 0 || contrato.every(({ tu }) => Math.abs(tu - ut) <= 1e-9)) return general;

  // Takes the accumulated amounts of the last closed period, by normalised code. Each is limited
  // to the item's current amount, or left unlimited when that is null, so an excess doesn't count
  // as progress.
  const cerrado = new Map(
    (detallePorPeriodo(sesion).get(ultimoDe(cerrados)) ?? []).map(({ cod, macum, mvig }) => [
      clave(cod),
      Math.min(macum ?? 0, mvig ?? Number.POSITIVE_INFINITY),
    ]),
  );
  const calculadas = porId(r.contrato);
  const saldos = contrato.map(({ id, cod, tu }) => {
    // Adds the final measurement difference of the item to what was closed; both maps must be read
    // with the same normalised code.
    const hecho = importeVisible((cerrado.get(clave(cod)) ?? 0) + (mf.porCod.get(clave(cod)) ?? 0));
    const monto = numero(calculadas.get(id)?.mvig) ?? 0;
    // An item executed beyond its amount counts as 0, so it doesn't eat into the balance of the
    // others.
    return { monto: Math.max(0, importeVisible(monto - hecho)), tu };
  });
  const suma = sumar(saldos.map(({ monto }) => monto));
  // Prevents dividing by zero below when no single item has anything left, even though the overall
  // balance is positive.
  if (suma <= 0) return general;
  const ponderada = saldos.reduce((total, { monto, tu }) => total + monto * tu, 0);
  // Item balances may not add up to saldo, so the weighted profit is scaled to it. With 100 at 10
  // % and 300 at 5 % the weighted sum is 25; for a saldo of 200 out of 400 that gives 12.50, a
  // rate of 6.25 %.
  const prevista = importeVisible(ponderada * (saldo / suma));
  return { prevista, tasa: prevista / saldo };
}

function subsanacion({ sesion, r, hoy, norma, proyecto }: CtxF01): ConceptoF01[] {
  const { costoEntidad } = estadoRecepcion(sesion, r, hoy).obs;
  // Without a cost borne by the entity there is no row; otherwise it is entered as negative
  // because it is charged to the contractor.
  if (costoEntidad === 0) return [];
  const base = norma("RLGCP 212.12", "RLCE 208.12");
  return [
    trasIgv({
      clave: "subsanacion",
      concepto: conCliente(
        "Observaciones de la recepción subsanadas por la entidad con cargo al contratista",
        proyecto,
      ),
      base: base === "según contrato" ? "Según contrato" : base,
      calculado: importeVisible(-costoEntidad),
    }),
  ];
}
