// Lo que el usuario puede editar y el régimen de la obra abierta.

import { cita } from "@marevia/shared/norma/regimen";
import { esRolObra, tablasEditables } from "@marevia/shared/permisos/roles";
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { useEstado } from "./estado";

function puedeEditar(obra: EstadoObra, tabla?: string): boolean {
  if (!obra.abierta || obra.soloLectura) return false;
  const { rol } = obra;
  return !tabla || !esRolObra(rol) || (tablasEditables(rol) as readonly string[]).includes(tabla);
}

/** Por qué no se puede pulsar lo que escribe. */
export const SIN_PERMISO_EDICION = "Está en solo lectura o su rol no cambia estos datos.";

/**
 * Sin tabla: si la obra admite alguna edición. La pantalla que otra persona edita es entera de solo lectura, salvo lo
 * que es de toda la obra, como el período de corte.
 */
export const usePermisoEdicion = (tabla?: string): boolean =>
  useEstado(
    ({ obra, editadoPor }) => puedeEditar(obra, tabla) && (!editadoPor || !tabla || tabla === "proyecto"),
  );

export const useRegimen = (): string => useEstado(({ obra }) => obra.regimen ?? "");

/** Elige entre los textos de la Ley 32069, de la Ley 30225 y de las obras privadas u otras. */
export function useTextoRegimen(): (ley32069: string, ley30225: string, otro?: string) => string {
  const regimen = useRegimen();
  return (ley32069, ley30225, otro) => cita(regimen, ley32069, ley30225, otro);
}
