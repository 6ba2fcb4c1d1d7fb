// El estado de cada índice unificado (IU) de la obra, para la pantalla que los lista.
import { estadoIu } from "../../db/filas/lista-iu";
import type { ObraSesion } from "../../db/sesion";

/** El estado de cada índice de la obra, para la pantalla que los lista. */
export function vistaCatalogoIu(sesion: ObraSesion): { id: string; estado: string }[] {
  const base = sesion.db.obtener("proyecto", "proyecto")?.base_io;
  return sesion.db.listado("iu").map(fila => ({ id: fila.id, estado: estadoIu(fila, base) }));
}
