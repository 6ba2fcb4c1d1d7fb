// De quién es el archivo de una obra compartida: con otra cuenta se lee, y no se escribe ni sube. Cada persona tiene el suyo,
// también en un mismo equipo.
import type { ColaDb } from "./cola";
import type { BaseSql } from "./sqlite";

const CUENTA = "cuenta";

export const cuentaDe = (db: ColaDb): string | null => db.getLocal(CUENTA);
export const anotarCuenta = (db: ColaDb, usuario: string): void => db.anotarLocal(CUENTA, usuario);

/** Nula si es de esa, o todavía de ninguna. */
export function otraCuenta(sql: BaseSql, usuario: string): string | null {
  const suya = sql.valor("SELECT valor FROM local WHERE clave = ?", CUENTA);
  return typeof suya === "string" && suya !== usuario ? suya : null;
}

export const msgOtraCuenta = (suya: string): string =>
  `Este archivo es de la cuenta «${suya}»: con otra solo se lee, y lo que tenga por subir espera a que esa cuenta lo abra. Para trabajar en la obra con la de usted, ábrala o descárguela en Nube.`;
