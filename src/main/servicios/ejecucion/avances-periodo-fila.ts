// Qué fila lleva lo escrito en la planilla de un mes. Es la misma en todos los equipos: si dos personas escriben la
// partida, queda una cantidad y no su suma.
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import type { PasoEdicion } from "../../db/ediciones";
import { planillaDe } from "../../db/planilla-del-mes";
import type { ObraSesion } from "../../db/sesion";
import { leerGestion } from "../gestion/servicio";
import type { HojaAvancesPeriodo } from "./avances-periodo";

type Mes = Pick<HojaAvancesPeriodo, "per" | "ini" | "fin">;

export function idEnLaPlanilla(sesion: ObraSesion, mes: Mes, cod: string): string {
  const { db } = sesion;
  let id = `planilla-${mes.per}-${cod}`;
  // Si la planilla ya tuvo uno, es ese: de los que se agregaron aparte, quien escribe a la vez en otro equipo quizá no sabe.
  const aparte = db.obtenerDb("avances", id) ? undefined : borradoAparte(sesion, mes, cod);
  if (aparte) return aparte;
  // El que pasó a otro mes conserva el suyo.
  for (let n = 2; db.obtener("avances", id); n++) id = `planilla-${mes.per}/${n}-${cod}`;
  return id;
}

/** Lo que se adjuntó al que se borró no sustenta el que se escribe después con su id. */
export function sinSustentoDeAntes({ db }: ObraSesion, nuevos: Iterable<string>): PasoEdicion[] {
  const borrar = [...nuevos]
    .filter(id => db.obtenerDb("avances", id)?.deleted)
    .flatMap(id => db.listarDonde("adjuntos", "ref_id", id, { sinBlob: true }))
    .flatMap(({ id, ref_tbl }) => (ref_tbl === "avances" ? [id] : []));
  return borrar.length > 0 ? [{ tabla: "adjuntos", borrar }] : [];
}

/** El que se borró vuelve, porque otro pudo cambiarlo entre tanto; el de un parte de campo se va con él. */
function borradoAparte(sesion: ObraSesion, { ini, fin }: Mes, cod: string): string | undefined {
  const esDeUnParte = (id: string) =>
    leerGestion(sesion).partes.some(p => [p.avanceId, p.avanceRetirado, referenciaDe(p)].includes(id));
  return sesion.db.sql
    .listas(
      "SELECT id FROM avances WHERE deleted = 1 AND par = ? AND fecha BETWEEN ? AND ? ORDER BY hlc DESC",
      cod,
      ini,
      fin,
    )
    .map(([id]) => String(id))
    .find(id => !planillaDe(id) && !esDeUnParte(id));
}
