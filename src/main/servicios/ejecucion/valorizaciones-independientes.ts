// Valorizaciones independientes por tipo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";

export interface ValorizacionPorTipo extends Registro {
  activo: boolean;
  per: number | null;
  bloques: Registro[];
}

export const valorizacionesIndependientes: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => ValorizacionPorTipo = pendiente("valorizacionesIndependientes", {
  activo: false,
  per: null,
  bloques: [],
});
export const independientesParaCierre: (valorizacion: ValorizacionPorTipo) => Registro | null = pendiente(
  "independientesParaCierre",
  null,
);
