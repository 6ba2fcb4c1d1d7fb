// Adelantos: registro, topes, aplicación y devolución de la retención.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

/**
 * Fields are unknown, so whoever reads one has to narrow its type first.
 */
type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/**
 * pendiente runs once, when the module loads, and the constant keeps what it returned; the
 * annotation sets the signature callers see.
 */
export const saldosAdelantos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Vista[] = pendiente("saldosAdelantos", []);
export const camAdelantos: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Vista[] = pendiente(
  "camAdelantos",
  [],
);
/**
 * null is part of the declared result and has to be handled before reading fields.
 */
export const devolucionPendiente: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista | null = pendiente(
  "devolucionPendiente",
  null,
);
export const controlesAdelantos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesAdelantos", []);
/**
 * The result is unknown, so callers cannot rely on its shape without checking it.
 */
export const aplicarAdelantos: (sesion: ObraSesion, datos: Datos, resultado: ResultadoMotor) => unknown =
  pendiente("aplicarAdelantos");
