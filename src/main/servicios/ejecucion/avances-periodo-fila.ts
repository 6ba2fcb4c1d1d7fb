// Qué fila lleva lo escrito en la planilla de un mes. Es la misma en todos los equipos: si dos personas escriben la
// partida, queda una cantidad y no su suma.
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { avanceProtegido } from "../../db/reglas";
import type { ObraSesion } from "../../db/sesion";
import { leerGestion } from "../gestion/servicio";
import type { HojaAvancesPeriodo } from "./avances-periodo";

/** El primer id de esa partida y ese mes que sirva. */
function primerId(per: number | null, cod: string | null, sirve: (id: string) => boolean): string {
  const base = `planilla-${per ?? 0}-${cod ?? ""}`;
  let id = base;
  for (let n = 2; !sirve(id); n++) id = `${base}-${n}`;
  return id;
}

/** El id de un avance nuevo, que no sea de los `usados`. Si lo tiene uno que pasó a otro mes, ese toma el de su mes. */
export function idEnLaPlanilla(
  sesion: ObraSesion,
  { per, ini, fin }: Pick<HojaAvancesPeriodo, "per" | "ini" | "fin">,
  cod: string,
  usados: ReadonlySet<string>,
): string {
  const { db } = sesion;
  const avance = (id: string) => db.obtener("avances", id);
  // El que se borró vuelve: otro pudo cambiarlo entre tanto.
  const borrado = db.sql.valor(
    "SELECT id FROM avances WHERE deleted = 1 AND par = ? AND fecha BETWEEN ? AND ? ORDER BY hlc DESC LIMIT 1",
    cod,
    ini,
    fin,
  );
  if (borrado && !usados.has(String(borrado))) return String(borrado);
  // Un parte de campo recuerda su avance por el id.
  const deUnParte = (id: string) => leerGestion(sesion).partes.some(({ avanceId }) => avanceId === id);
  const id = primerId(per, cod, id => {
    const otro = avance(id);
    return !usados.has(id) && !(otro && (avanceProtegido(db, otro) || deUnParte(id)));
  });
  // Quien no sabe que se movió escribe con este id lo del mes que dejó: junto a otro nuevo, se pagarían los dos.
  const movido = avance(id);
  if (movido) {
    const suPer = periodoDeFecha(db.obtener("proyecto", "proyecto")?.inicio, movido.fecha);
    const suyo = primerId(suPer, movido.par, id => !usados.has(id) && !avance(id));
    sesion.cambiarId("avances", id, suyo);
  }
  return id;
}
