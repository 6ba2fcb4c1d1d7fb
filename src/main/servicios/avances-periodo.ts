// Hoja de avances del período de corte.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/**
 * null is a declared outcome, to be handled before reading any field.
 */
export const periodoAvances: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista | null = pendiente(
  "periodoAvances",
  null,
);
/**
 * rol may be null but must be passed, and the unknown result needs narrowing before use.
 */
export const operarPeriodo: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Datos,
  rol: string | null,
) => unknown = pendiente("operarPeriodo");
