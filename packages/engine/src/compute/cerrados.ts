// Una obra puede guardar dos cierres del mismo período (un resto anterior, una sincronización):
// aquí se decide cuál lo representa.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { FilaEntrada } from "../entrada";
import type { ObraInput } from "../tipos";

type FilaCierre = { readonly [campo: string]: unknown };

/** Período de la fila, escrito como número o como texto; null si no se puede leer. */
export function perDe(fila: FilaCierre): number | null {
  const per = fila.per;
  if (typeof per === "number") return per;
  if (typeof per !== "string" || per.trim() === "") return null;
  const n = Number(per);
  return Number.isFinite(n) ? n : null;
}

export const esCerradoExacto = (fila: FilaCierre): boolean => fila.estado === "Cerrado";

export const esCerradoLaxo = (fila: FilaCierre): boolean =>
  typeof fila.estado === "string" && fila.estado.trim() === "Cerrado";

const elegir = <F extends FilaCierre>(filas: readonly F[]): F | undefined =>
  filas.find(esCerradoExacto) ?? filas.find(esCerradoLaxo) ?? filas[0];

export const cierreDelPeriodo = <F extends FilaCierre>(cierres: readonly F[], per: number): F | undefined =>
  elegir(cierres.filter(f => perDe(f) === per));

/** El registro en estado Cerrado de un período, con todos sus campos. */
export const cierreGuardado = (
  { input }: { input: Pick<ObraInput, "cierres"> },
  per: number,
): FilaEntrada | undefined => input.cierres.find(f => perDe(f) === per && esCerradoExacto(f));

/** Los cierres con una sola fila por período; la misma lista cuando no hay repetidos. */
export function cierresCanonicos<F extends FilaCierre>(cierres: readonly F[]): readonly F[] {
  const conPeriodo = cierres.filter(f => perDe(f) !== null);
  const porPeriodo = agruparPor(conPeriodo, perDe);
  if (porPeriodo.size === conPeriodo.length) return cierres;
  const elegidos = new Set([...porPeriodo.values()].map(elegir));
  return cierres.filter(f => perDe(f) === null || elegidos.has(f));
}
