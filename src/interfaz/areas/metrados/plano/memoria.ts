// Lo que la página recuerda de los planos de cada obra.

import { esRegistro } from "@marevia/shared/base/leer";
import { leerEstado } from "../../../nucleo/estado";
import { borrarLocal, escribirLocal, leerLocal } from "../../../nucleo/local";
import type { Asignacion } from "./asignaciones";
import type { Recuerdos } from "./revision";

type Asunto = "asig" | "unidad" | "id" | "ruta";

/**
 * The obra is read at each call, so the same huella has separate entries per obra. An empty obraId
 * falls through to ruta, and an empty ruta to the fixed word.
 */
function clave(asunto: Asunto, de: string): string {
  const { obraId, ruta } = leerEstado().obra;
  return `planos-${asunto}:${obraId || ruta || "obra"}:${de}`;
}

/**
 * Unreadable JSON or anything but a list counts as nothing remembered. Entries are filtered with
 * esRegistro, but their fields are taken as Asignacion without being checked.
 */
export function asignacionesDe(huella: string): Asignacion[] {
  try {
    const guardadas: unknown = JSON.parse(leerLocal(clave("asig", huella)) ?? "[]");
    return Array.isArray(guardadas)
      ? guardadas.filter(esRegistro).map(fila => fila as object as Asignacion)
      : [];
  } catch {
    return [];
  }
}
/**
 * Untouched rows are not stored, since filasDelPlano creates a blank one again for each group that
 * has none.
 */
export const guardarAsignaciones = (huella: string, filas: readonly Asignacion[]): void =>
  escribirLocal(
    clave("asig", huella),
    JSON.stringify(filas.filter(({ incluir, par }) => incluir || par !== "")),
  );

/** La unidad que el usuario eligió para un dibujo que declara otra. */
export const unidadDe = (huella: string): number | null => Number(leerLocal(clave("unidad", huella))) || null;
/**
 * Kept as text; unidadDe turns it back into a number and reads zero or non-numeric text as null.
 */
export const guardarUnidad = (huella: string, unidad: number): void =>
  escribirLocal(clave("unidad", huella), String(unidad));

/**
 * Two lookups in opposite directions, both filled by guardarIdentidad: from path to name and from
 * name to path.
 */
export const RECUERDOS: Recuerdos = {
  identidadDe: ruta => leerLocal(clave("id", ruta)),
  rutaDe: identidad => leerLocal(clave("ruta", identidad)),
};

/** Con qué nombre quedó importado un archivo. */
export function guardarIdentidad(ruta: string, identidad: string, renombrado: boolean): void {
  // The entry exists just for renamed files; deleting it otherwise keeps an earlier alternative
  // name from surviving a later import under the file's own name.
  if (renombrado) escribirLocal(clave("id", ruta), identidad);
  else borrarLocal(clave("id", ruta));
  // Written in both cases, so the last path imported under a name replaces the previous one.
  escribirLocal(clave("ruta", identidad), ruta);
}
