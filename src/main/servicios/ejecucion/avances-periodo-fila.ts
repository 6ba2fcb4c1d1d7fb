// Qué fila lleva lo escrito en la planilla de un mes. Es la misma en todos los equipos: si dos personas escriben la
// partida, queda una cantidad y no su suma.
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { idComun } from "@marevia/shared/id-comun";
import type { PasoEdicion } from "../../db/ediciones";
import { planillaDe } from "../../db/planilla-del-mes";
import type { ObraSesion } from "../../db/sesion";
import { porEscritura } from "../contrato/observar";
import { leerGestion } from "../gestion/servicio";
import type { HojaAvancesPeriodo } from "./avances-periodo";

type Mes = Pick<HojaAvancesPeriodo, "per" | "ini" | "fin">;

export function idEnLaPlanilla(sesion: ObraSesion, mes: Mes, cod: string): string {
  const { db } = sesion;
  let n = partidasSinSubir(sesion).get(cod) ?? 1;
  const conSuNumero = () => `planilla-${mes.per}${n > 1 ? `/${n}` : ""}-${cod}`;
  let id = conSuNumero();
  // Si la planilla ya tuvo uno, es ese: de los que se agregaron aparte, quien escribe a la vez en otro equipo quizá no sabe.
  const aparte = db.obtenerDb("avances", id) ? undefined : borradoAparte(sesion, mes, cod);
  if (aparte) return aparte;
  // El que pasó a otro mes conserva el suyo.
  for (; db.obtener("avances", id); id = conSuNumero()) n++;
  return id;
}

/** Las que nadie más conoce, con un número propio: otra persona pudo dar el mismo código a otra partida. */
const partidasSinSubir = porEscritura(({ db }: ObraSesion): ReadonlyMap<unknown, number> => {
  const nuevas = db.creadasSinSubir("contrato");
  return new Map(nuevas.map(id => [db.obtener("contrato", id)?.cod, Number.parseInt(idComun(id), 16)]));
});

/** Lo que se adjuntó al que se borró no sustenta el que se escribe después con su id. */
export function sinSustentoDeAntes({ db }: ObraSesion, nuevos: Iterable<string>): PasoEdicion[] {
  const borrar = [...nuevos]
    .filter(id => db.obtenerDb("avances", id)?.deleted)
    .flatMap(id => db.listarDonde("adjuntos", "ref_id", id, { sinBlob: true }))
    .flatMap(({ id, ref_tbl }) => (ref_tbl === "avances" ? [id] : []));
  return borrar.length > 0 ? [{ tabla: "adjuntos", borrar }] : [];
}

/** El que se borró vuelve, porque otro pudo cambiarlo entre tanto; el de un parte de campo se va con él. */
function borradoAparte(sesion: ObraSesion, { per, ini, fin }: Mes, cod: string): string | undefined {
  const esDeUnParte = (id: string) =>
    leerGestion(sesion).partes.some(p => [p.avanceId, p.avanceRetirado, referenciaDe(p)].includes(id));
  const deOtroMes = (id: string) => planillaDe(id)?.startsWith(`planilla-${per}-`) === false;
  return sesion.db.sql
    .listas(
      "SELECT id FROM avances WHERE deleted = 1 AND par = ? AND fecha BETWEEN ? AND ? ORDER BY hlc DESC",
      cod,
      ini,
      fin,
    )
    .map(([id]) => String(id))
    .find(id => !deOtroMes(id) && !esDeUnParte(id));
}
