// Tablas con una sola fila por clave natural (un índice por período, un metrado final por partida…).
// Las filas llevan ids al azar: sin esto, una importación o la otra máquina duplicaría la clave.
import type { CambioFila, ValorFila } from "@marevia/shared/tipos";
import type { FilaParcial } from "./filas-db";
import type { ObraDb } from "./obra-db";

type Fila = Readonly<Record<string, unknown>>;
type Parte = (fila: Fila) => string | null;

const texto =
  (campo: string, porDefecto: string | null = null): Parte =>
  fila =>
    String(fila[campo] ?? "").trim() || porDefecto;

const entero =
  (campo: string): Parte =>
  fila => {
    const valor = fila[campo];
    if (valor == null || String(valor).trim() === "") return null;
    const numero = Math.trunc(Number(valor));
    return Number.isFinite(numero) ? String(numero) : null;
  };

const CLAVES: Readonly<Record<string, readonly Parte[]>> = {
  polinomica: [texto("iu"), texto("formula", "F1")],
  polinomica_mono: [entero("mono"), texto("formula", "F1")],
  calendario_manual: [entero("per")],
  reajuste_monomio: [entero("num"), texto("formula", "")],
  reajuste_indice: [entero("num"), entero("per"), texto("formula", "")],
  reajuste_tipo: [entero("per")],
  metrado_final: [texto("par")],
  val_estado: [entero("per")],
  sup_revision: [entero("per"), texto("par")],
};

export const TABLAS_CLAVE_UNICA = Object.keys(CLAVES);

/** Null cuando la tabla no tiene clave o a la fila le falta una parte: nunca se une a otra. */
export function claveUnicaFila(tabla: string, fila: Fila): string | null {
  if (!Object.hasOwn(CLAVES, tabla)) return null;
  const partes = CLAVES[tabla]!.map(parte => parte(fila));
  return partes.includes(null) ? null : partes.join("\0");
}

/**
 * Escribe filas de una tabla, uniendo cada nueva a la que ya tiene su clave. El índice de claves se arma
 * una vez: úsese un mismo escritor para todas las filas de una edición. A las que la misma edición borra
 * (`salen`) no se une ninguna: se iría con ellas.
 */
export function escritorConClaveUnica(
  db: ObraDb,
  tabla: string,
  salen: readonly string[] = [],
): (fila: FilaParcial) => CambioFila[] {
  const fuera = new Set(salen.map(String));
  let indice: Map<string, Set<string>> | undefined;
  const anotar = (fila: Fila | null, id: string, esta: boolean) => {
    const clave = fila && claveUnicaFila(tabla, fila);
    if (!indice || clave === null || fuera.has(id)) return;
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

export const escribirConClaveUnica = (db: ObraDb, tabla: string, fila: FilaParcial): CambioFila[] =>
  escritorConClaveUnica(db, tabla)(fila);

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
      const vistas = new Set<string | null>();
      const sobran: string[] = [];
      for (const fila of db.listado(tabla)) {
        const clave = claveUnicaFila(tabla, fila);
        if (clave !== null && vistas.has(clave)) sobran.push(fila.id);
        vistas.add(clave);
      }
      borradas += borrar(tabla, sobran);
    }
    return borradas;
  });
}
