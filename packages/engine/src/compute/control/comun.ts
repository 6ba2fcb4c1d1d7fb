// Lo que comparten las hojas de control.
import { r2 } from "@marevia/shared/base/round";
import type {
  Celda,
  ColumnaCal,
  FilaCal,
  FilaCierre,
  FilaCobro,
  FilaCosto,
  FormulaAdicional,
  ResultadoReajuste,
} from "../../tipos";
import { chk, crit, div, FIXED, NAE, num2, SUM, type Valor } from "../../util/xl";
import { esCerradoExacto } from "../cerrados";
import type { Ctx } from "../ctx";
import type { FilaDetalle } from "../detalle-cierres";
import type { Contratado, Programado } from "../particion";
import type { Ejecutado } from "../reglas-v2";

/** La obra ya valorizada, como la leen las hojas de control. */
export interface ObraValorizada extends Contratado, Programado, Ejecutado {
  detalle: readonly FilaDetalle[];
  /** El cierre de cada período y cuántos períodos están cerrados. */
  cierres: ReadonlyMap<number, FilaCierre>;
  cerrados: number;
  reajuste: ResultadoReajuste;
  formulasAd: readonly FormulaAdicional[];
  calendario: readonly FilaCal[];
  /** Costo directo del contrato vigente. */
  cdVigente: Celda;
  filasCostos: readonly FilaCosto[];
  costos: readonly { readonly per: Celda; readonly est: Celda }[];
  filasCobros: readonly FilaCobro[];
  cobros: readonly { readonly val: Celda }[];
}

export const TIPOS_COSTO = [
  "Material",
  "Mano de obra",
  "Equipo",
  "Subcontrato",
  "Gasto general",
  "Otro",
] as const;

export const porcentaje = (parte: Valor, total: Valor): string =>
  `${FIXED(div(num2(parte), num2(total)) * 100, 1)}%`;

/** Casi todas las filas dicen "OK": se descartan sin buscar más. */
export const startsRevisar = (v: Valor): v is string =>
  typeof v === "string" && v !== "OK" && /^revisar/i.test(v);

export function countRevisar(valores: Iterable<Valor>): number {
  let n = 0;
  for (const v of valores) if (startsRevisar(v)) n++;
  return n;
}

/** Suma de una columna en los períodos que cumplen el criterio. */
export function countifsSum(filas: readonly FilaCal[], columna: ColumnaCal, criterio: Valor): number {
  const cumple = crit(criterio);
  return SUM(filas.filter(f => cumple(f.per)).map(f => f[columna]));
}

/** Suma de una columna en los períodos cerrados; al céntimo en la versión 2. */
export function totalCerrado(ctx: Ctx, filas: readonly FilaCal[], columna: ColumnaCal): number {
  const total = SUM(filas.filter(f => f.estado === "Cerrado").map(f => f[columna]));
  return ctx.v2 ? r2(total) : total;
}

/** La fila del período de corte; sin un corte válido, el error. */
export function filaDeCorte(ctx: Ctx, filas: readonly FilaCal[]): FilaCal {
  const fila = filas[chk(ctx.Corte) - 1];
  if (!fila) throw NAE;
  return fila;
}

/** Algún período se cerró con su reajuste para la liquidación. */
export const hayReajusteDiferido = (ctx: Ctx): boolean =>
  ctx.v2 && ctx.input.cierres.some(f => esCerradoExacto(f) && f.reaj_dif === "Sí");

/** Suma de los costos sin observaciones que cumplen la condición. */
export const sumarCostos = (
  { filasCostos, costos }: Pick<ObraValorizada, "filasCostos" | "costos">,
  cumple: (f: FilaCosto, per: Celda) => boolean,
): number =>
  SUM(filasCostos.filter((f, i) => costos[i]!.est === "OK" && cumple(f, costos[i]!.per)).map(f => f.importe));
