// Dos personas crearon a la vez la misma fila, como el trámite de un período: quedan las respuestas de ambas.
import { cerrar, JUNTAS, juntaDe } from "@marevia/shared/nube/respuestas";
import { cambiadas } from "@marevia/shared/sync/filas";
import { isTableName } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { DE_SISTEMA, filaAbierta, filaDeHoy, leerVersiones } from "./lo-perdido";
import { MOTIVO_REPETIDA } from "./repetidas";

/** Devuelve las tablas que cambió. */
export function juntarRespuestas(db: ObraDb): string[] {
  const puede = editables(db);
  const cambiaron = new Set<string>();
  for (const conflicto of db.conflictos()) {
    const { tbl: tabla, row_id, origen } = conflicto;
    const [junta] = JUNTAS[tabla] ?? [];
    if (!junta || !isTableName(tabla) || !puede(tabla) || origen !== MOTIVO_REPETIDA) continue;
    const [gana, pierde] = leerVersiones(conflicto);
    const fila = filaDeHoy(db, tabla, row_id, pierde);
    const solas = Object.entries(pierde).filter(([columna]) => juntaDe(columna) && !(columna in gana));
    if (!fila || solas.length === 0) continue;
    const hoy = filaAbierta(tabla, fila);
    if (solas.some(([columna]) => !(columna in hoy))) {
      const juntas = cerrar(tabla, { ...Object.fromEntries(solas), ...hoy });
      db.escribir(tabla, { id: fila.id, [junta]: juntas[junta] });
      cambiaron.add(tabla);
    }
    const discutidas = Object.keys(pierde).filter(columna => columna in gana && !DE_SISTEMA.has(columna));
    if (!cambiadas(gana, pierde).some(columna => discutidas.includes(columna)))
      db.olvidarConflicto(conflicto.id);
  }
  return [...cambiaron];
}
