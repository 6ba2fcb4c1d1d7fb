// Una sincronización que se corta a medias ya subió o recibió algo: lo que dos hicieron a la vez se arregla en la
// próxima, que tiene que saber qué era de cada uno.
import type { ObraDb } from "../db/obra-db";

/** Solo con lo que admite JSON. */
export type Memoria = Readonly<Record<string, Set<unknown> | Map<unknown, unknown>>>;

const A_MEDIAS = "sync_a_medias";

export const quedoAMedias = (db: ObraDb): boolean => !!db.getLocal(A_MEDIAS);

export function retomar(db: ObraDb, memoria: Memoria): void {
  const guardada: Record<string, unknown[]> = JSON.parse(db.getLocal(A_MEDIAS) ?? "{}");
  for (const [parte, valores] of Object.entries(guardada)) {
    const suya = memoria[parte];
    for (const valor of valores)
      if (suya instanceof Map) suya.set(...(valor as [unknown, unknown]));
      else suya?.add(valor);
  }
}

/** Sin memoria, la sincronización terminó. */
export function dejarAMedias(db: ObraDb, memoria: Memoria | null): void {
  const partes = Object.entries(memoria ?? {}).filter(([, { size }]) => size > 0);
  const valor =
    partes.length > 0 ? JSON.stringify(Object.fromEntries(partes.map(([n, suya]) => [n, [...suya]]))) : null;
  db.anotarLocal(A_MEDIAS, valor);
}
