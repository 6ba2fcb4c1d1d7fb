// Reglas de los mayores costos de una obra intervenida.
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";

export interface EstadoIntervencion {
  intervenida: boolean;
  causa: string;
  desde: string | null;
  /** Por incumplimiento del contratista. */
  incumplimiento: boolean;
}

export const intervencionDe: (proyecto: FilaObra | null) => EstadoIntervencion = pendiente("intervencionDe", {
  intervenida: false,
  causa: "",
  desde: null,
  incumplimiento: false,
});
export const textoIntervencion: (proyecto: FilaObra | null, estado: EstadoIntervencion) => string = pendiente(
  "textoIntervencion",
  "",
);
