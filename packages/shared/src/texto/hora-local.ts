// Fecha y hora del reloj de este equipo.
import { fechaPe } from "../norma/plazos-habiles";
import { pad } from "./valores";

/** Con su diferencia de UTC: 2026-03-02T09:05:03-05:00. */
export function ahoraLocalIso(momento: Date | number = new Date()): string {
  const fecha = typeof momento === "number" ? new Date(momento) : momento;
  const minutos = -fecha.getTimezoneOffset();
  const local = new Date(fecha.getTime() + minutos * 60_000).toISOString().slice(0, 19);
  const desfase = Math.abs(minutos);
  return `${local}${minutos < 0 ? "-" : "+"}${pad(Math.trunc(desfase / 60))}:${pad(desfase % 60)}`;
}

let ultimo = { minuto: Number.NaN, dia: "" };

/** "aaaa-mm-dd". Las pantallas lo preguntan por cada fila: dentro de un minuto es el mismo. */
export function hoyIso(momento: Date | number = Date.now()): string {
  const minuto = Math.floor(Number(momento) / 60_000);
  if (minuto !== ultimo.minuto) ultimo = { minuto, dia: ahoraLocalIso(momento).slice(0, 10) };
  return ultimo.dia;
}

/** En el Perú, donde está la obra aunque el equipo tenga otra hora. */
const horaGestion = (momento: number): string => new Date(momento - 5 * 3_600_000).toISOString();
export const hoyGestion = (momento = Date.now()): string => horaGestion(momento).slice(0, 10);

/** "dd/mm/aaaa hh:mm" */
const conHora = (iso: string): string => `${fechaPe(iso)} ${iso.slice(11, 16)}`;
export const fechaHoraPe = (momento: Date | number): string => conHora(ahoraLocalIso(momento));
export const fechaHoraGestion = (momento: number): string => conHora(horaGestion(momento));
