// Una obra puede guardar dos cierres del mismo período (un resto anterior, una sincronización):
// aquí se decide cuál lo representa.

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

/** Los cierres con una sola fila por período; la misma lista cuando no hay repetidos. */
export function cierresCanonicos<F extends FilaCierre>(cierres: readonly F[]): readonly F[] {
  const porPeriodo = new Map<number, F[]>();
  for (const f of cierres) {
    const per = perDe(f);
    if (per === null) continue;
    const grupo = porPeriodo.get(per);
    if (grupo) grupo.push(f);
    else porPeriodo.set(per, [f]);
  }
  if ([...porPeriodo.values()].every(g => g.length === 1)) return cierres;
  const elegidos = new Set([...porPeriodo.values()].map(elegir));
  return cierres.filter(f => perDe(f) === null || elegidos.has(f));
}
