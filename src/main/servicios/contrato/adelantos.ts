// Adelantos: registro, topes, aplicación y devolución de la retención.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export const saldosAdelantos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Registro[] = pendiente("saldosAdelantos", []);
export const camAdelantos: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Registro[] = pendiente(
  "camAdelantos",
  [],
);
export const devolucionPendiente: (sesion: ObraSesion, resultado: ResultadoMotor) => Registro | null =
  pendiente("devolucionPendiente", null);
export const controlesAdelantos: Controlar = pendiente("controlesAdelantos", []);
export const aplicarAdelantos: (sesion: ObraSesion, datos: Pedido, resultado: ResultadoMotor) => unknown =
  pendiente("aplicarAdelantos");
