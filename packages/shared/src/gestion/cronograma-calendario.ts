// Los días que se trabajan y la jornada del plan.
import { DAY, parseIso, toIso } from "../base/dates";
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import type { ConfigGestion, DocumentoGestion } from "./modelo";
import { esFecha } from "./modelo-lectores";

/**
 * The calendar ends at whichever limit comes first: this many working dates or `MAX_DIAS` calendar
 * days looked at.
 */
const MAX_LABORABLES = 5000;
const MAX_DIAS = 36_500;
/** El 1 de enero de 1970 fue jueves. */
const diaSemana = (instante: number): number => (((instante / DAY + 4) % 7) + 7) % 7;

type ConConfig = Pick<DocumentoGestion, "config">;

/**
 * Turns are minutes of the day, in order. Starting `fin` at 0 rejects negative starts, and one
 * turn may begin just where the last ended. With 480 to 720 and 780 to 1020 the total is 240 + 240
 * = 480, which fits a day of 8 hours.
 */
function turnosValidos(turnos: unknown, minutos: number): boolean {
  if (!Array.isArray(turnos) || turnos.length < 1 || turnos.length > 8) return false;
  let fin = 0;
  let total = 0;
  for (const turno of turnos) {
    const { desde, hasta } = turno ?? {};
    if (!Number.isInteger(desde) || !Number.isInteger(hasta)) return false;
    if (desde < fin || hasta <= desde || hasta > 1440) return false;
    total += hasta - desde;
    fin = hasta;
  }
  return total === minutos;
}

/** Horas por día. */
export function jornada({ config: { horasDia = 8, turnos } }: ConConfig): number {
  if (!(Number.isFinite(horasDia) && horasDia >= 1 && horasDia <= 16)) {
    throw new ErrorUsuario("La jornada debe tener entre 1 y 16 horas.");
  }
  if (turnos !== undefined && !turnosValidos(turnos, horasDia * 60)) {
    throw new ErrorUsuario("Los turnos deben coincidir con la jornada, sin solapamientos.");
  }
  return horasDia;
}

const laborablesDe = memorizar((config: ConfigGestion): readonly string[] => {
  const { inicio, laborables, feriados } = config;
  const dias = new Set(laborables);
  // Days go from 0, Sunday, to 6, Saturday, as `diaSemana` counts them.
  const validos = [...dias].every(dia => Number.isInteger(dia) && dia >= 0 && dia <= 6);
  if (!esFecha(inicio) || dias.size === 0 || !validos || !feriados.every(esFecha)) {
    throw new ErrorUsuario("Revise el calendario laboral.");
  }
  // Called only so that it throws on a bad jornada; the hours are not used here.
  jornada({ config });
  const libres = new Set(feriados);
  const fechas: string[] = [];
  const desde = parseIso(inicio);
  // The day limit also ends the loop when few weekdays are worked or the holidays leave few dates.
  for (let i = 0; i < MAX_DIAS && fechas.length < MAX_LABORABLES; i++) {
    const instante = desde + i * DAY;
    if (!dias.has(diaSemana(instante))) continue;
    const fecha = toIso(instante);
    if (!libres.has(fecha)) fechas.push(fecha);
  }
  // Frozen so that no caller can alter a list that others may be using.
  return Object.freeze(fechas);
});

/** Las fechas que se trabajan, desde el inicio del calendario. */
export const calendarioPlan = ({ config }: ConConfig): readonly string[] => laborablesDe(config);

/** Posición de la primera fecha laborable que no es anterior; el largo de la lista si no hay. */
export function indiceDesde(fechas: readonly string[], fecha: string): number {
  // Binary search, which needs the dates in ascending order; ISO text sorts as time does. With a
  // Friday at 0 and a Monday at 1, the Saturday between them gives 1.
  let desde = 0;
  let hasta = fechas.length;
  while (desde < hasta) {
    const medio = (desde + hasta) >> 1;
    if (fechas[medio]! < fecha) desde = medio + 1;
    else hasta = medio;
  }
  return desde;
}
