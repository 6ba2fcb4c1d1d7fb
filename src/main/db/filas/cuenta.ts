// De quién son los cambios que esperan subir en el archivo de una obra compartida: con otra cuenta no suben.
import type { ColaDb } from "./cola";
import type { BaseSql } from "./sqlite";

const CUENTA = "cuenta";

export const anotarCuenta = (db: ColaDb, usuario: string): void => db.anotarLocal(CUENTA, usuario);

/** Con la que este equipo sincronizó la última vez. */
export const cuentaDe = (db: ColaDb): string | null => db.getLocal(CUENTA);

/** Quien los escribió, si no es ese usuario. */
export function otraCuentaConCambios(sql: BaseSql, usuario: string): string | null {
  const suya = sql.valor(
    "SELECT valor FROM local WHERE clave = ? AND EXISTS (SELECT 1 FROM por_subir)",
    CUENTA,
  );
  return typeof suya === "string" && suya !== usuario ? suya : null;
}
