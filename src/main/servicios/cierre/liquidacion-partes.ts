// Lo que cada subpresupuesto y cada adicional tienen suyo en el F-01. Lo demás, como los adelantos y las
// regularizaciones, es del contrato principal.
import { modoDelCierre } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { clave, type Lectura, leerProyecto } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";
import { repartoCierres } from "./cierres-subpresupuesto-reparto";
import { cobradoPorPeriodo } from "./liquidacion-cobros";
import { sumar } from "./liquidacion-contexto";
import type { ClaveF01, ImportesF01, LiquidacionF01 } from "./liquidacion-tipos";
import { desgloseMetradoFinal } from "./metrado-final-desglose";

export type ColumnaF01 = keyof Pick<ImportesF01, "calculado" | "valorizado" | "pagado">;
/** Los que llevan IGV. */
export const GRAVADOS = ["valorizacion", "reajuste", "saldoGG"] as const satisfies ClaveF01[];
/**
 * The tax is kept apart from GRAVADOS because it is worked out from those three concepts; loops
 * over GRAVADOS must not tax it again.
 */
const PROPIOS = [...GRAVADOS, "igv"] as const;
export type ConceptoPropio = (typeof PROPIOS)[number];

export interface ParteF01 {
  /** Clave del adicional; vacía en el contrato principal. */
  doc: string;
  subp: string;
  importes: Readonly<Record<ConceptoPropio, Record<ColumnaF01, number>>>;
}

/**
 * Builds the parts in two passes, first the closed periods and then the final measurement, both
 * adding into the same accumulators. Rounding to visible cents comes last.
 */
export function partesF01(sesion: Lectura, r: ResultadoMotor, f01: LiquidacionF01): readonly ParteF01[] {
  const { proyecto } = leerProyecto(sesion);
  const cierres = cierresCerrados(sesion);
  const cobrado = cobradoPorPeriodo(sesion, r);
  const partes = new Map<string, ParteF01>();
  // Creates the part with zeros the first time a doc and subp pair appears and afterwards returns
  // the same object. Callers add to it in place, so it must not be copied.
  const parteDe = (doc: string, subp: string): ParteF01["importes"] => {
    const id = `${doc}|${subp}`;
    let parte = partes.get(id);
    if (!parte) {
      const ceros = PROPIOS.map(concepto => [concepto, { calculado: 0, valorizado: 0, pagado: 0 }]);
      partes.set(id, (parte = { doc, subp, importes: Object.fromEntries(ceros) }));
    }
    return parte.importes;
  };

  for (const { per, filas } of repartoCierres(sesion, r)) {
    const cierre = cierres.get(per)!;
    // A rate of 0 set by the closing is respected; only an absent one falls back to the rate of
    // the F-01.
    const tasa = modoDelCierre(cierre, proyecto).igv ?? f01.tasaIgv;
    // Lines are added up per part before the tax is calculated, so it is rounded once per part and
    // closing instead of once per line. The key is the importes object itself, matched by
    // identity.
    const sumas = new Map<ParteF01["importes"], { v: number; reaj: number }>();
    for (const { doc, subp, v, reaj } of filas) {
      const importes = parteDe(clave(doc), subp);
      const suma = sumas.get(importes) ?? { v: 0, reaj: 0 };
      sumas.set(importes, { v: sumar([suma.v, v]), reaj: sumar([suma.reaj, reaj]) });
    }
    for (const [importes, { v, reaj }] of sumas) {
      // A deferred readjustment counts as calculated but not as valued. With v 100, reaj 10 and a
      // rate of 0.18, the tax is 19.80 calculated and 18.00 valued.
      const enSuMes = cierre.reaj_dif === "Sí" ? 0 : reaj;
      const sumarA = (concepto: ConceptoPropio, calculado: number, valorizado: number) => {
        const suyo = importes[concepto];
        suyo.calculado += calculado;
        suyo.valorizado += valorizado;
        // The collected figure of the period acts as a factor on the valued amount; a period
        // without one adds nothing paid.
        suyo.pagado += valorizado * (cobrado.get(per) ?? 0);
      };
      sumarA("valorizacion", v, v);
      sumarA("reajuste", reaj, enSuMes);
      sumarA("igv", importeVisible((v + reaj) * tasa), importeVisible((v + enSuMes) * tasa));
    }
  }

  // If the F-01 has no saldoGG row, the overheads of the breakdown are left out here too;
  // otherwise the parts would hold an amount that the table doesn't show.
  const conSaldoGG = f01.filas.some(fila => fila.clave === "saldoGG");
  for (const { doc, subp, valorizacion, reajuste, gastos } of desgloseMetradoFinal(sesion, r).partes) {
    const importes = parteDe(doc, subp);
    const finales = { valorizacion, reajuste, saldoGG: conSaldoGG ? gastos : 0 };
    // The final measurement only raises or lowers calculado, so it shows up as a difference
    // against what was valued and paid. Its tax is rounded concept by concept.
    for (const concepto of GRAVADOS) {
      importes[concepto].calculado += finales[concepto];
      importes.igv.calculado += importeVisible(finales[concepto] * f01.tasaIgv);
    }
  }
  // Clears the decimals that repeated additions and the paid factor leave behind, changing the
  // accumulators in place before they are returned.
  for (const { importes } of partes.values())
    for (const columnas of Object.values(importes))
      for (const columna of Object.keys(columnas) as ColumnaF01[])
        columnas[columna] = importeVisible(columnas[columna]);
  return [...partes.values()];
}
