// Las filas llevan ids al azar: sin esto, una importación o la otra máquina duplicaría una clave natural.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { CambioFila, FilaObra, ValorFila } from "@marevia/shared/base/tipos";
import { type DefTabla, fieldOf, type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import {
  camposClaveUnica,
  claveUnicaFila,
  TABLAS_CLAVE_UNICA,
  tieneClaveUnica,
} from "@marevia/shared/catalogo/claves-unicas";
import type { FilaParcial } from "../filas/filas-db";
import type { ObraDb } from "../filas/obra-db";
import type { AvisoCampo } from "./validar-filas";

type Fila = Readonly<Record<string, unknown>>;

/** De un listado que no cambió se agrupan una vez. */
const agrupadas = memorizar((filas: readonly FilaObra[], { name }: DefTabla) =>
  agruparPor(filas, fila => claveUnicaFila(name, fila)),
);
/** Las filas de cada clave; en la nula, las que no tienen. */
export const porClaveUnica = (
  db: Pick<ObraDb, "listado">,
  tabla: string,
): ReadonlyMap<string | null, readonly FilaObra[]> =>
  agrupadas(db.listado(tabla), TABLES[tabla as NombreTabla]);

/**
 * Escribe filas de una tabla, uniendo cada nueva a la que ya tiene su clave. El índice de claves se arma
 * una vez: úsese un mismo escritor para todas las filas de una edición, después de borrar las que salen con ella.
 */
export function escritorConClaveUnica(db: ObraDb, tabla: string): (fila: FilaParcial) => CambioFila[] {
  let indice: Map<string, Set<string>> | undefined;
  const anotar = (fila: Fila | null, id: string, esta: boolean) => {
    const clave = fila && claveUnicaFila(tabla, fila);
    if (!indice || clave === null) return;
    const ids = indice.get(clave) ?? new Set();
    if (esta) ids.add(id);
    else ids.delete(id);
    indice.set(clave, ids);
  };
  const repetidas = (fila: FilaParcial): string[] => {
    const clave = fila.id || fila.ord !== undefined ? null : claveUnicaFila(tabla, fila);
    if (clave === null) return [];
    if (!indice) {
      indice = new Map();
      for (const existente of db.listado(tabla)) anotar(existente, existente.id, true);
    }
    const ids = indice.get(clave);
    if (!ids || ids.size < 2) return [...(ids ?? [])];
    return db.listado(tabla).flatMap(({ id }) => (ids.has(id) ? [id] : []));
  };
  return fila => {
    const [primera, ...sobran] = repetidas(fila);
    const cambios = [db.escribir(tabla, primera ? { ...fila, id: primera } : fila)];
    for (const id of sobran) cambios.push(db.borrar(tabla, id)!);
    for (const { id, antes, despues } of cambios) {
      anotar(antes, id, false);
      anotar(despues, id, true);
    }
    return cambios;
  };
}

/** Una fila escrita en la hoja no se une a otra: se dice ahora, porque al abrir de nuevo la obra una sobra. */
export function avisosDeRepetidas(db: ObraDb, tabla: string, escritas: readonly FilaParcial[]): AvisoCampo[] {
  if (!tieneClaveUnica(tabla)) return [];
  const campos = camposClaveUnica(tabla);
  const ids = escritas.flatMap(fila => (fila.id && campos.some(campo => campo in fila) ? [fila.id] : []));
  if (ids.length === 0) return [];
  const porClave = porClaveUnica(db, tabla);
  const campo = campos.map(nombre => fieldOf(tabla, nombre)?.label).join(", ");
  const mensaje =
    "Ya hay otra fila con este dato. Deje una sola: al abrir de nuevo la obra se conserva la primera.";
  return ids
    .map(id => claveUnicaFila(tabla, db.obtener(tabla, id) ?? {}))
    .flatMap((clave, i) =>
      clave !== null && porClave.get(clave)!.length > 1 ? [{ id: ids[i]!, campo, mensaje }] : [],
    );
}

const LINEAS_SIN_DATOS = `SELECT id FROM apu WHERE deleted = 0 AND (trim(coalesce(par, '')) = ''
  OR (trim(coalesce(rec, '')) = '' AND trim(coalesce(met, '')) = ''
    AND cant IS NULL AND cuad IS NULL AND pct IS NULL AND desp IS NULL))`;

/** Borra los duplicados que ya están guardados y los análisis sin datos; devuelve cuántas filas. */
export function limpiarDuplicadosUnicos(db: ObraDb): number {
  return db.transaccion(() => {
    const borrar = (tabla: string, ids: readonly ValorFila[]): number =>
      ids.filter(id => db.borrar(tabla, String(id))).length;
    let borradas = borrar(
      "apu",
      db.sql.listas(LINEAS_SIN_DATOS).map(([id]) => id!),
    );
    for (const tabla of TABLAS_CLAVE_UNICA) {
      const sobran = [...porClaveUnica(db, tabla)].flatMap(([clave, filas]) =>
        clave === null ? [] : filas.slice(1).map(({ id }) => id),
      );
      borradas += borrar(tabla, sobran);
    }
    return borradas;
  });
}
