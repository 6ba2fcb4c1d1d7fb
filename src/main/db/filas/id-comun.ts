// Las filas que el programa crea con lo que la obra ya tiene: dos personas que las piden sin conexión crean las mismas.
import { idComun } from "@marevia/shared/sync/id-comun";
import type { ObraDb } from "./obra-db";

/** `claveDe` dice qué es cada fila; `salen`, las que la misma edición borra. */
export function conIdComun<F extends object>(
  { db }: { readonly db: Pick<ObraDb, "obtener"> },
  tabla: string,
  filas: readonly F[],
  claveDe: (fila: F) => unknown,
  salen: readonly string[] = [],
): (F & { id: string })[] {
  const seVan = new Set(salen);
  const usados = new Map<string, number>();
  return filas.map(fila => {
    const clave = JSON.stringify(claveDe(fila));
    let n = usados.get(clave) ?? 0;
    let id: string;
    do id = idComun(tabla, clave, ++n);
    while (!seVan.has(id) && db.obtener(tabla, id));
    usados.set(clave, n);
    return { ...fila, id };
  });
}
