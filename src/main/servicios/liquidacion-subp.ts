// Formato F-01 por subpresupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

/**
 * f01 may be omitted or null; the declared result is a list either way, so callers can iterate
 * without checking.
 */
export const f01Subpresupuestos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  f01?: Vista | null,
) => readonly Vista[] = pendiente("f01Subpresupuestos", []);
