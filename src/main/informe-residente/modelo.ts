// El informe mensual del residente.
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";
import type { PuenteMotor } from "../engine/puente";

/**
 * Values are unknown, so whoever reads a field has to check its type before using it.
 */
type Vista = Readonly<Record<string, unknown>>;

export const vistaInforme: (sesion: ObraSesion, motor: PuenteMotor, per: unknown, hoy: string) => Vista =
  pendiente("vistaInforme", {});
