// Las líneas base que trae un archivo de MS Project y la obra todavía no tiene.
import { createHash } from "node:crypto";
import type { FilaCronograma, LineaBase, Turno } from "@marevia/shared/gestion/modelo";
import { esFecha, redondear } from "@marevia/shared/gestion/modelo-lectores";
import { MAX_LINEAS_BASE } from "./project-xml";
import { leerDur, leerHora, minutosAntesDe } from "./project-xml-formatos";
import { type Elemento, hijosDe, valor } from "./project-xml-leer";

/**
 * What the caller supplies: the baselines the works already hold, the working day in minutes, its
 * shifts, the date to stamp on new baselines, and a channel for notices.
 */
interface Contexto {
  readonly lineasBase: readonly LineaBase[];
  readonly minutosDia: number;
  readonly turnos: readonly Turno[];
  readonly hoy: string;
  avisar(aviso: string): void;
}

export interface TareaCalculada {
  readonly e: Elemento;
  readonly fila: FilaCronograma;
}

/** La fila con las fechas que la tarea tenía en esa línea base; nada si solo guarda costos, o si le falta alguna. */
function filaDe(
  { e, fila }: TareaCalculada,
  numero: number,
  c: Contexto,
  incompletas: string[],
): FilaCronograma | null {
  // A Baseline without a Number counts as number 0, and if a number is repeated the first one
  // wins.
  const base = hijosDe(e, "Baseline").find(b => Number(valor(b, "Number", "0")) === numero);
  const [desde, hasta] = ["Start", "Finish"].map(campo => valor(base, campo)) as [string, string];
  // With neither date there is nothing to report, so the task drops out silently. With only one,
  // it goes on to the next check and is named in a notice.
  if (!base || (!desde && !hasta)) return null;
  const [inicio, fin] = [desde.slice(0, 10), hasta.slice(0, 10)];
  // Dates are ISO text of equal length, so comparing the strings compares the days. A finish
  // before its start is treated like a missing date.
  if (!esFecha(inicio) || !esFecha(fin) || fin < inicio) {
    incompletas.push(`«${fila.nombre}»`);
    return null;
  }
  // Characters 11 to 19 of a moment such as 2026-03-02T08:00:00 are its time of day, which is then
  // placed within the shifts.
  const minuto = (momento: string) => minutosAntesDe(leerHora(momento.slice(11, 19)), c.turnos);
  return {
    ...fila,
    inicio,
    fin,
    duracion: redondear(leerDur(valor(base, "Duration", "PT0H0M0S"), c.minutosDia / 60)),
    minutoInicio: minuto(desde),
    minutoFin: minuto(hasta),
  };
}

/**
 * Builds one candidate per baseline number from the imported tasks and keeps those whose content
 * is neither in the works nor already taken from this same file.
 */
export function lineasBaseXml(tareas: readonly TareaCalculada[], c: Contexto): LineaBase[] {
  const ids = new Set(tareas.map(({ fila }) => fila.id));
  // Two baselines are equal when their signatures are. It covers only the imported tasks, turns
  // durations into whole minutes (2.5 days of 480 minutes give 1200), fills absent minutes with
  // the start and end of the day, and sorts by id so that row order does not matter.
  const firma = (filas: readonly FilaCronograma[]): string =>
    JSON.stringify(
      filas
        .filter(({ id }) => ids.has(id))
        .map(({ id, inicio, fin, duracion, minutoInicio = 0, minutoFin = c.minutosDia }) => [
          id,
          inicio,
          fin,
          Math.round(duracion * c.minutosDia),
          minutoInicio,
          minutoFin,
        ])
        .sort(([a], [b]) => (String(a) < String(b) ? -1 : 1)),
    );
  // If two baselines of the works share a signature, the later name is the one quoted in the
  // notice.
  const deLaObra = new Map(c.lineasBase.map(({ nombre, cronograma }) => [firma(cronograma), nombre]));
  const delArchivo = new Set<string>();
  const nuevas: LineaBase[] = [];
  for (let numero = 0; numero < MAX_LINEAS_BASE; numero++) {
    const incompletas: string[] = [];
    const cronograma = tareas.flatMap(tarea => filaDe(tarea, numero, c, incompletas) ?? []);
    if (incompletas.length > 0) {
      c.avisar(
        `En la línea base ${numero} no entran las tareas sin fechas completas en el archivo: ${incompletas.join(", ")}.`,
      );
    }
    // The notice about incomplete tasks goes out before this jump, so it is given even when no row
    // survives.
    if (cronograma.length === 0) continue;
    const suya = firma(cronograma);
    const existente = deLaObra.get(suya);
    if (existente !== undefined) {
      c.avisar(`La línea base ${numero} del XML ya existe en la obra («${existente}»); no se duplicó.`);
    } else if (delArchivo.has(suya)) {
      c.avisar(`La línea base ${numero} del XML repite otra del mismo archivo; se agrega una sola vez.`);
    } else {
      delArchivo.add(suya);
      // The id comes from the content, not from the number or the date, so the same dates for the
      // same activities give the same id in another import.
      const huella = createHash("sha256").update(suya).digest("hex");
      nuevas.push({
        id: `xml-base-${huella.slice(0, 24)}`,
        nombre: `MS Project · línea base ${numero}`,
        autor: "XML",
        fecha: c.hoy,
        cronograma,
      });
    }
  }
  return nuevas;
}
