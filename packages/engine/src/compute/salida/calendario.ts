// La fila publicada de cada período del calendario de valorizaciones.
import type {
  FilaCal,
  FilaCalendario,
  FilaEntrada,
  ManualPeriodo,
  ModoPeriodo,
  NumeroPenalidad,
  Salida,
} from "../../tipos";
import { NUMEROS, NUMEROS_V2 } from "../../tipos/columnas-calendario";
import { empty, isnum, oFecha, oMix, oNum, oTxt, ROUND, siNumero, type Valor } from "../../util/xl";
import type { Ctx } from "../ctx";
import { parametrosDelCierre } from "../modo-cierre";

/** Días y montos que no se descontaron: los muestra también un período cerrado. */
const SIN_DESCONTAR = ["diasPen", "diasNoDesc", "otrasNoDesc"] as const;
/**
 * Taken from the calculated row only while the period has no closing; a closed one reads them from
 * its closing row.
 */
const DESCONTADAS = ["pen", "penm", "peno"] as const;

/**
 * Each requested column becomes a key even when the row lacks it, so the result has the same shape
 * for every row.
 */
const tomar = <C extends keyof FilaCal>(f: FilaCal, columnas: readonly C[]) =>
  Object.fromEntries(columnas.map(c => [c, oNum(f[c] as Valor)])) as { [K in C]: Salida };

/**
 * A missing manual row, or an entry that is not a number, is published as null and so stays
 * distinct from a typed 0.
 */
const numOrNull = (v: Valor): number | null => (isnum(v) ? v : null);
const textoLleno = (v: Valor): v is string => typeof v === "string" && v !== "";

export interface CierrePublicado {
  fila: FilaEntrada;
  modo: ModoPeriodo;
}

/** Las penalidades del período; las de uno cerrado son las que guardó su cierre. */
function penalidades(
  ctx: Ctx,
  f: FilaCal,
  cierre: CierrePublicado | undefined,
): Partial<Record<NumeroPenalidad, Salida>> {
  const sinDescontar = ctx.penVal ? tomar(f, SIN_DESCONTAR) : {};
  if (cierre) {
    const { pen, penm, peno } = cierre.fila;
    // Without a numeric pen in the closing there is nothing to split, so only the amounts that
    // were not discounted are published.
    if (!isnum(pen)) return sinDescontar;
    const mora = siNumero(penm);
    const otras = siNumero(peno);
    // penPend is the part of both penalties that pen did not cover: with penm 100, peno 50 and pen
    // 120 it is 30. It stops at 0 when pen is the larger.
    return {
      ...sinDescontar,
      pen,
      penm: mora,
      peno: otras,
      penPend: Math.max(0, ROUND(mora + otras - pen, 2)),
    };
  }
  if (ctx.penVal) return { ...sinDescontar, ...tomar(f, DESCONTADAS), penPend: oNum(f.penPend) };
  // An undefined pen leaves the three keys out instead of publishing them as zeros.
  return f.pen === undefined ? {} : tomar(f, DESCONTADAS);
}

/**
 * A closed period does not look at ctx.retIgv: it relies on the parameters kept with its closing
 * or on a non-zero rigv there, so changing the current setting does not alter it.
 */
function conRetencionIgv(ctx: Ctx, f: FilaCal, cierre: CierrePublicado | undefined): boolean {
  if (!cierre) return ctx.retIgv || f.rigv !== undefined;
  const { rigv } = cierre.fila;
  return parametrosDelCierre(cierre.fila)?.ret_igv === "Sí" || (isnum(rigv) && rigv !== 0);
}

/**
 * The conditional spreads add no key when their condition fails, so a reader must treat these
 * columns as optional. ingresados is the exception, with an empty list when there is no text.
 */
function soloV2(
  ctx: Ctx,
  f: FilaCal,
  manual: ManualPeriodo | undefined,
  cierre: CierrePublicado | undefined,
) {
  return {
    ...tomar(f, NUMEROS_V2),
    aavm: numOrNull(manual?.aavm),
    davm: numOrNull(manual?.davm),
    drajm: numOrNull(manual?.drajm),
    drdoc: empty(f.drdocv) ? null : oTxt(f.drdocv),
    ingresados: textoLleno(f.ingresados) ? f.ingresados.split(",") : [],
    ...penalidades(ctx, f, cierre),
    ...(cierre && { modo: cierre.modo }),
    ...(conRetencionIgv(ctx, f, cierre) && { rigv: oNum(f.rigv) }),
    ...(textoLleno(f.bfad) && { bfad: f.bfad }),
    ...(textoLleno(f.bprog) && { bprog: f.bprog }),
    ...(textoLleno(f.amatPor) && { amatPor: f.amatPor }),
  };
}

/**
 * The version 2 columns are added only under ctx.v2. huella packs two flags into one text: "F"
 * marks formula and "I" marks indices, so "FI" sets both and an empty text omits the key.
 */
export const filaCalendario = (
  ctx: Ctx,
  f: FilaCal,
  manual: ManualPeriodo | undefined,
  cierre: CierrePublicado | undefined,
): FilaCalendario => ({
  per: f.per,
  ini: oFecha(f.ini),
  fin: oFecha(f.fin),
  mes: oTxt(f.mes),
  estado: oTxt(f.estado),
  val: oTxt(f.val),
  ch_mes: oTxt(f.ch_mes),
  adirm: numOrNull(manual?.adirm),
  amatm: numOrNull(manual?.amatm),
  rregm: numOrNull(manual?.rregm),
  ...tomar(f, NUMEROS),
  spi: oMix(f.spi),
  cpi: oMix(f.cpi),
  ...(f.rsugp !== undefined && { rsugp: oNum(f.rsugp) }),
  ...(f.dmatA !== undefined && { dmatA: oNum(f.dmatA) }),
  ...(ctx.v2 && soloV2(ctx, f, manual, cierre)),
  ...(textoLleno(f.huella) && {
    huella: { formula: f.huella.includes("F"), indices: f.huella.includes("I") },
  }),
});
