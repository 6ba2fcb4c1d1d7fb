// Penalidades, sus topes y su resumen.
import type { DetallePenalidades, ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

export * from "./penalidades-montos";

type Vista = Readonly<Record<string, unknown>>;

export const topesPenalidad: (
  detalle: DetallePenalidades | null | undefined,
  monto: number | null,
) => readonly { rotulo: string; valor: number | null }[] = pendiente("topesPenalidad", []);
export const vistaPenalidades: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Vista =
  pendiente("vistaPenalidades", {});
export const controlesPenalidades: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly ItemControl[] =
  pendiente("controlesPenalidades", []);
