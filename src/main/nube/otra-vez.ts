// El supervisor escribe en filas de otros, y no puede reponerlas en un servidor que volvió a un respaldo: lo suyo sube otra
// vez cuando ellos las reponen.
import { perdidasDe } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../db/obra-db";

export const DE_OTROS = ["avances", "liquidacion_tramite", "liq_comparativo"];
const ESPERA = "sync_otra_vez:";

/** Como estaba aquí, con el sello de la que quedó en la nube. */
const esperar = (db: ObraDb, suya: FilaNube, vista: string): void =>
  db.setLocal(ESPERA + suya.id, JSON.stringify([suya, vista]));

export function dejarParaOtraVez(db: ObraDb, suya: FilaNube, { hlc }: FilaNube): void {
  if (db.rolGuardado().rol === "supervisor" && DE_OTROS.includes(suya.tbl)) esperar(db, suya, hlc);
}

/** Solo las que otro cambió desde la última vez. Devuelve las tablas que suben. */
export function subirOtraVez(db: ObraDb): string[] {
  const esperan = db.sql.listas(
    "SELECT clave, valor FROM local WHERE clave >= ? AND clave < 'sync_otra_vez;'",
    ESPERA,
  );
  const suben = new Set<string>();
  for (const [clave, valor] of esperan) {
    const [suya, vista]: [FilaNube, string] = JSON.parse(String(valor));
    const { tbl, id } = suya;
    const hoy = db.leerParaSync(tbl, id);
    if (!hoy || hoy.deleted || hoy.hlc === vista) continue;
    const queda = { ...hoy, tbl, id, data: filaAJson(hoy.fila), sellos: db.sellosDe(tbl, id) };
    if (perdidasDe(suya, queda, ...db.equipos).length === 0) db.setLocal(String(clave), null);
    else {
      esperar(db, suya, hoy.hlc);
      db.encolarVersion(suya);
      suben.add(tbl);
    }
    db.version++;
  }
  return [...suben];
}
