// Expedientes para el SEACE.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";

export const expedientesDelPeriodo: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per: number,
) => readonly Registro[] = pendiente("expedientesDelPeriodo", []);
