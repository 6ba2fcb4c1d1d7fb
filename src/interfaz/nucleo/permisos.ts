// Lo que el usuario puede editar y el régimen de la obra abierta.

import { cita } from "@marevia/shared/norma/regimen";
import { esRolObra, NOMBRE_ROL, tablasEditables } from "@marevia/shared/permisos/roles";
import { type EstadoApp, useEstado } from "./estado";

/**
 * Por qué no se edita esa tabla; null si se edita. Sin tabla: si la obra admite alguna edición. La pantalla que otra
 * persona edita es entera de solo lectura, salvo lo que es de toda la obra, como el período de corte.
 */
export function porQueNoEdita(
  { obra, editadoPor }: Pick<EstadoApp, "obra" | "editadoPor">,
  tabla?: string,
): string | null {
  if (!obra.abierta || obra.soloLectura) return "la obra está en solo lectura";
  const { rol } = obra;
  if (!tabla) return null;
  if (esRolObra(rol) && !(tablasEditables(rol) as readonly string[]).includes(tabla))
    return `su rol en esta obra, ${NOMBRE_ROL[rol]}, no cambia estos datos`;
  return editadoPor && tabla !== "proyecto" ? `lo edita ahora ${editadoPor}` : null;
}

export const usePermisoEdicion = (tabla?: string): boolean =>
  useEstado(estado => porQueNoEdita(estado, tabla) === null);

export const useRegimen = (): string => useEstado(({ obra }) => obra.regimen ?? "");

/** Elige entre los textos de la Ley 32069, de la Ley 30225 y de las obras privadas u otras. */
export function useTextoRegimen(): (ley32069: string, ley30225: string, otro?: string) => string {
  const regimen = useRegimen();
  return (ley32069, ley30225, otro) => cita(regimen, ley32069, ley30225, otro);
}
