// El calendario de valorizaciones: una fila por período, de lo programado a lo que se abona. Aquí están el orden
// de las columnas y qué toma cada una de un período cerrado; cada regla está en el archivo de su materia.
import type { Celda, ColumnaCal, FilaCal, FilaCierre } from "../../tipos";
import { blank, iferror, NAE } from "../../util/xl";
import type { Ctx } from "../ctx";
import * as ad from "./adelantos";
import { Cal, type DatosCalendario, type Regla } from "./cal";
import { amortizadoPorAdelanto, montoDelTexto, repartirAmortizacion } from "./materiales";
import * as pago from "./pago";
import * as penalidades from "./penalidades";
import * as per from "./periodo";
import * as reg from "./regularizacion";
import * as atraso from "./retencion-atraso";
import { corregirSubtotalNegativo } from "./subtotal-negativo";

export type { DatosCalendario } from "./cal";
export { monoIdx } from "./materiales";

export interface Columna {
  col: ColumnaCal;
  regla: Regla;
  /**
   * Qué toma un período cerrado; sin esto se calcula como los demás. `guardado`: el cierre de la hoja; `crudo`:
   * el primer registro del período, 0 si falta; `pago`: el registro en estado Cerrado, si guardó el pago.
   */
  cerrado?: "guardado" | "crudo" | "pago" | "vacio";
  /** Se calcula aunque el período no tenga valorización. */
  siempre?: true;
  /** Lo que vale cuando algo de lo que lee tiene error. */
  conError?: "" | 0;
  /** Cuándo existe la columna. */
  solo?: (c: Cal) => boolean;
}

/** Un paso que corrige o completa columnas ya calculadas. */
type Paso = (c: Cal, f: FilaCal) => void;

const v2 = (c: Cal): boolean => c.v2;

/** El orden de cálculo es el de esta lista. */
export const COLUMNAS: readonly (Columna | Paso)[] = [
  { col: "estado", regla: per.estado, siempre: true },
  { col: "ini", regla: per.inicio, siempre: true },
  { col: "fin", regla: per.fin, siempre: true },
  { col: "mes", regla: per.mes, siempre: true },
  { col: "cdp", regla: per.cdp, siempre: true },
  { col: "cdpa", regla: per.cdpa, siempre: true },
  { col: "cde", regla: per.cde, cerrado: "guardado", siempre: true },
  { col: "cdea", regla: per.cdea },
  { col: "gg", regla: per.gg, cerrado: "guardado" },
  { col: "ut", regla: per.ut, cerrado: "guardado" },
  { col: "v", regla: per.valorizacion, cerrado: "guardado" },
  { col: "k", regla: per.k, cerrado: "guardado", siempre: true },
  { col: "reaj", regla: per.reaj, cerrado: "guardado" },
  { col: "bfad", regla: per.bfad, cerrado: "vacio", conError: "", solo: v2 },
  { col: "rad", regla: per.rad, cerrado: "crudo", solo: v2 },

  { col: "adir", regla: ad.adir, cerrado: "guardado" },
  { col: "amat", regla: ad.amat, cerrado: "guardado" },
  repartirAmortizacion,
  { col: "dmatA", regla: montoDelTexto, solo: ad.porTextoMateriales },
  { col: "ddir", regla: ad.ddir, cerrado: "guardado" },
  { col: "dmat", regla: ad.dmat, cerrado: "guardado" },
  { col: "fdd", regla: ad.fdd, conError: "" },
  { col: "fdm", regla: ad.fdm, conError: "" },
  { col: "aav", regla: ad.aav, cerrado: "crudo", solo: v2 },
  { col: "dav", regla: ad.dav, cerrado: "crudo", solo: v2 },
  { col: "fda", regla: ad.fda, conError: "", solo: v2 },

  { col: "bprog", regla: atraso.bprog, cerrado: "vacio", conError: "", solo: v2 },
  { col: "rprog", regla: atraso.rprog, solo: v2 },
  { col: "reajv", regla: atraso.reajv, solo: v2 },
  { col: "draj", regla: atraso.draj, cerrado: "crudo", solo: v2 },
  { col: "ingresados", regla: atraso.ingresados, siempre: true, solo: v2 },
  { col: "drdocv", regla: atraso.documentoRetencion, siempre: true, solo: v2 },
  { col: "dr", regla: atraso.dr, cerrado: "crudo", solo: v2 },
  { col: "drAj", regla: atraso.drAj, cerrado: "vacio", solo: v2 },
  { col: "drPend", regla: atraso.drPend, conError: 0, solo: v2 },

  { col: "rreg", regla: per.rreg, cerrado: "guardado", siempre: true },
  { col: "sub", regla: pago.subtotal, cerrado: "guardado" },
  corregirSubtotalNegativo,
  { col: "amatPor", regla: amortizadoPorAdelanto, cerrado: "vacio", conError: "", solo: c => c.ctx.matMulti },
  { col: "diasPen", regla: penalidades.diasPen, solo: penalidades.enValorizacion },
  { col: "penm", regla: penalidades.penm, cerrado: "crudo", solo: penalidades.enValorizacion },
  { col: "peno", regla: penalidades.peno, cerrado: "crudo", solo: penalidades.enValorizacion },
  { col: "pen", regla: penalidades.penAntesDelIgv, cerrado: "crudo", solo: penalidades.antesDelIgv },
  { col: "igv", regla: pago.igv, cerrado: "guardado" },
  { col: "tot", regla: pago.total, cerrado: "guardado" },
  { col: "ret", regla: pago.retencion, cerrado: "guardado" },
  { col: "detr", regla: pago.detraido, cerrado: "pago", siempre: true, solo: v2 },
  { col: "rigv", regla: pago.igvRetenido, cerrado: "pago", siempre: true, solo: pago.conRetencionIgv },
  { col: "pen", regla: penalidades.penDespuesDelIgv, cerrado: "crudo", solo: penalidades.despuesDelIgv },
  { col: "penPend", regla: penalidades.penPend, solo: penalidades.enValorizacion },
  { col: "diasNoDesc", regla: penalidades.diasNoDesc, conError: 0, solo: penalidades.enValorizacion },
  { col: "otrasNoDesc", regla: penalidades.otrasNoDesc, conError: 0, solo: penalidades.enValorizacion },
  penalidades.diasDelCierre,
  { col: "neto", regla: pago.neto, cerrado: "guardado" },
  { col: "abono", regla: pago.abono, cerrado: "pago", siempre: true, solo: v2 },
  penalidades.penalidadesDelCierre,

  { col: "cr", regla: per.cr, siempre: true },
  { col: "cra", regla: per.cra, siempre: true },
  { col: "spi", regla: per.desempeno("cdpa") },
  { col: "cpi", regla: per.desempeno("cra") },
  { col: "val", regla: per.revision, siempre: true },
  { col: "ch_mes", regla: per.mesGrafico, siempre: true },
  { col: "ch_pla", regla: per.programadoGrafico("cdpa"), siempre: true },
  { col: "ch_eje", regla: per.ejecutadoGrafico("cdea"), siempre: true },
  { col: "ch_cdp", regla: per.programadoGrafico("cdp"), siempre: true },
  { col: "ch_cde", regla: per.ejecutadoGrafico("cde"), siempre: true },

  { col: "rsug", regla: reg.sugerida, siempre: true, conError: "" },
  { col: "ddf", regla: reg.deduccionPorFormulas, siempre: true, conError: "", solo: v2 },
  { col: "kvig", regla: reg.kVigente, siempre: true, conError: "" },
];

/** Lo que un cierre guardó de una columna; undefined cuando no la guardó y hay que calcularla. */
function delCierre(c: Cal, n: number, { col, cerrado }: Columna): Celda | undefined {
  switch (cerrado) {
    case "guardado":
      return c.guardado(n, (col === "cde" ? "cd" : col) as Exclude<keyof FilaCierre, "id">);
    case "crudo":
      return c.crudo(n, col);
    case "pago":
      return c.pago(n, col as "detr" | "rigv" | "abono") ?? undefined;
    case "vacio":
      return "";
    default:
      return undefined;
  }
}

function valor(c: Cal, f: FilaCal, columna: Columna): Celda {
  const guardado = c.cerrado(f.per) ? delCierre(c, f.per, columna) : undefined;
  if (guardado !== undefined) return guardado;
  if (!columna.siempre && blank(f.cde)) return "";
  return columna.regla(c, f);
}

export function calcularFila(c: Cal, f: FilaCal): void {
  for (const columna of COLUMNAS) {
    if (typeof columna === "function") columna(c, f);
    else if (!columna.solo || columna.solo(c)) {
      f[columna.col] = iferror<Celda, Celda>(() => valor(c, f, columna), columna.conError ?? NAE);
    }
  }
}

/** La fila de un período, con lo que el usuario ingresó en ella. */
function filaNueva({ d, v2: conV2 }: Cal, n: number): FilaCal {
  const m = d.manual.get(n);
  const f: FilaCal = { per: n, adirm: m?.adirm ?? null, amatm: m?.amatm ?? null, rregm: m?.rregm ?? null };
  if (!conV2) return f;
  const { aavm = null, davm = null, drajm = null, drdoc = null } = m ?? {};
  return { ...f, aavm, davm, drajm, drdoc };
}

export function calendario(ctx: Ctx, d: DatosCalendario): FilaCal[] {
  const c = new Cal(ctx, d);
  for (const n of ctx.periodos) {
    const f = filaNueva(c, n);
    c.filas.push(f);
    calcularFila(c, f);
  }
  reg.marcarRegularizaciones(c);
  return c.filas;
}
