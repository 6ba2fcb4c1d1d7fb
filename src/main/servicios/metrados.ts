// Planillas de metrado del presupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";
import type { Biblioteca } from "./biblioteca";
import type { AdaptacionMetrados } from "./metrados-motor";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/** Lo que las planillas piden al puente del motor. */
interface MotorMetrados {
  /**
   * Both are methods and not stored values, so whoever receives the object asks for the result or
   * the planilla at the moment it needs it.
   */
  resultado(): ResultadoMotor;
  planilla(): AdaptacionMetrados;
}

export const vistaMetrados: (sesion: ObraSesion, motor: MotorMetrados, params: Datos) => Vista = pendiente(
  "vistaMetrados",
  {},
);
/**
 * biblioteca must be passed explicitly but may be null, so operations cannot count on having one.
 */
export const operarMetrados: (
  sesion: ObraSesion,
  motor: MotorMetrados,
  datos: Datos,
  biblioteca: Biblioteca | null,
) => unknown = pendiente("operarMetrados");
