// Penalidades, sus topes y su resumen.
import type { DetallePenalidades, ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export * from "./penalidades-montos";

export const topesPenalidad: (
  detalle: DetallePenalidades | null | undefined,
  monto: number | null,
) => readonly { rotulo: string; valor: number | null }[] = pendiente("topesPenalidad", []);
export const vistaPenalidades: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Registro =
  pendiente("vistaPenalidades", {});
export const controlesPenalidades: Controlar = pendiente("controlesPenalidades", []);
