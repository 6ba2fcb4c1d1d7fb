// De quién son los cambios que esperan subir en el archivo de una obra compartida: con otra cuenta no suben.
import type { ColaDb } from "./cola";
import type { BaseSql } from "./sqlite";

const CUENTA = "cuenta";

/** Con la que este equipo sincronizó la última vez. */
export const cuentaDe = (db: ColaDb): string | null => db.getLocal(CUENTA);

/** El rol que se conoce es de otra persona. */
export const conOtraCuenta = (db: ColaDb, usuario: string): boolean =>
  ![null, usuario].includes(cuentaDe(db));

export function anotarCuenta(db: ColaDb, usuario: string): void {
  if (conOtraCuenta(db, usuario)) db.anotarLocal("rol_nube", null);
  db.anotarLocal(CUENTA, usuario);
}

/** Quien los escribió. */
export function cuentaConCambios(sql: BaseSql): string | null {
  const suya = sql.valor(
    "SELECT valor FROM local WHERE clave = ? AND EXISTS (SELECT 1 FROM por_subir)",
    CUENTA,
  );
  return typeof suya === "string" ? suya : null;
}

export function otraCuentaConCambios(sql: BaseSql, usuario: string): string | null {
  const suya = cuentaConCambios(sql);
  return suya === usuario ? null : suya;
}

export const msgOtraCuenta = (autor: string): string =>
  `Este archivo tiene cambios que «${autor}» no alcanzó a subir, y solo suben con su cuenta. Siguen en el archivo. Para trabajar con la suya, descargue la obra en Nube.`;
