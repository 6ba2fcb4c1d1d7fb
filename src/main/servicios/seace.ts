// Expedientes para el SEACE.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

export const expedientesDelPeriodo: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per: number,
) => readonly Vista[] = pendiente("expedientesDelPeriodo", []);
