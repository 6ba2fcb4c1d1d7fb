// Qué fila lleva lo escrito en la planilla de un mes. Es la misma en todos los equipos: si dos personas escriben la
// partida, queda una cantidad y no su suma.
import type { ObraSesion } from "../../db/sesion";
import type { HojaAvancesPeriodo } from "./avances-periodo";

export function idEnLaPlanilla(
  { db }: ObraSesion,
  { per, ini, fin }: Pick<HojaAvancesPeriodo, "per" | "ini" | "fin">,
  cod: string,
): string {
  let id = `planilla-${per}-${cod}`;
  // El que se borró vuelve: otro pudo cambiarlo entre tanto. Si la planilla ya tuvo uno, es ese; de los que se agregaron
  // aparte, quien escribe a la vez en otro equipo quizá no sabe.
  const borrado =
    !db.obtenerDb("avances", id) &&
    db.sql.valor(
      `SELECT id FROM avances WHERE deleted = 1 AND par = ? AND fecha BETWEEN ? AND ? AND id NOT LIKE 'planilla-%'
       ORDER BY hlc DESC`,
      cod,
      ini,
      fin,
    );
  if (borrado) return String(borrado);
  // El que pasó a otro mes conserva el suyo.
  for (let n = 2; db.obtener("avances", id); n++) id = `planilla-${per}/${n}-${cod}`;
  return id;
}

/** En qué planilla, y para qué partida, se escribió: lo mismo para todas las filas que dio `idEnLaPlanilla`. */
export const planillaDe = (id: string): string | null =>
  /^planilla-\d+/.test(id) ? id.replace(/^(planilla-\d+)\/\d+/, "$1") : null;
