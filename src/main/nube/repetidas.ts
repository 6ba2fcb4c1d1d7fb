// Dos equipos pueden crear a la vez la misma fila de un período o de un índice: queda una, la misma en todos.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { claveUnicaFila, tieneClaveUnica } from "@marevia/shared/claves-unicas";
import { esRolObra, tablasEditables } from "@marevia/shared/roles";
import { filaAJson, soloCambia } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../db/obra-db";

export const MOTIVO_REPETIDA = "repetida";

const editables = (db: ObraDb): ((tabla: string) => boolean) => {
  const { rol } = db.rolGuardado();
  if (!esRolObra(rol)) return () => true;
  const suyas: readonly string[] = tablasEditables(rol);
  return tabla => suyas.includes(tabla);
};

/** Conserva la de menor id; lo que las otras tenían distinto pasa a Conflictos. Devuelve las tablas que cambió. */
export function quitarRepetidas(db: ObraDb, tablas: Iterable<string>): string[] {
  const puede = editables(db);
  const repetidas = [...tablas]
    .filter(tabla => tieneClaveUnica(tabla) && puede(tabla))
    .flatMap(tabla => {
      const conClave = db.listado(tabla).filter(fila => claveUnicaFila(tabla, fila) !== null);
      const grupos = agruparPor(conClave, fila => claveUnicaFila(tabla, fila));
      return [...grupos.values()].filter(filas => filas.length > 1).map(filas => ({ tabla, filas }));
    });
  if (repetidas.length === 0) return [];
  db.transaccion(() => {
    for (const { tabla, filas } of repetidas) {
      const [queda, ...sobran] = [...filas].sort((a, b) => (a.id < b.id ? -1 : 1));
      for (const sobra of sobran) {
        if (!soloCambia(filaAJson(queda!), filaAJson(sobra), ["ord"])) {
          const sellos = [db.hlcDe(tabla, queda!.id), db.hlcDe(tabla, sobra.id)] as const;
          db.registrarConflicto(tabla, sobra.id, queda!, sobra, ...sellos, MOTIVO_REPETIDA);
        }
        db.borrar(tabla, sobra.id);
      }
    }
  });
  return [...new Set(repetidas.map(({ tabla }) => tabla))];
}
