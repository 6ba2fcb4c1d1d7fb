// Trámite de cada valorización y documentos de su expediente.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export const estadoValorizaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Registro[] = pendiente("estadoValorizaciones", []);
export const filasTramite: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Registro[] = pendiente("filasTramite", []);
export const checklistPeriodo: (sesion: ObraSesion, per: number) => Registro | null = pendiente(
  "checklistPeriodo",
  null,
);
export const venceSugerido: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per: number,
) => string | null = pendiente("venceSugerido", null);
export const controlesValorizacion: Controlar = pendiente("controlesValorizacion", []);
export const operarValorizacion: (sesion: ObraSesion, datos: Pedido) => unknown =
  pendiente("operarValorizacion");
