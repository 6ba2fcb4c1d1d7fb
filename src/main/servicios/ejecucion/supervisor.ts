// Informe del supervisor.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export const CHECKLIST_SUPERVISOR: readonly Registro[] = pendiente("CHECKLIST_SUPERVISOR", [])();

export const vistaSupervisor: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per?: number,
) => Registro | null = pendiente("vistaSupervisor", null);
export const controlesSupervisor: Controlar = pendiente("controlesSupervisor", []);
export const operarSupervisor: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Pedido,
) => unknown = pendiente("operarSupervisor");
