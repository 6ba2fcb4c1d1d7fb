// Informe del supervisor.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

export const CHECKLIST_SUPERVISOR: readonly Vista[] = pendiente("CHECKLIST_SUPERVISOR", [])();

export const vistaSupervisor: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per?: number,
) => Vista | null = pendiente("vistaSupervisor", null);
export const controlesSupervisor: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesSupervisor", []);
export const operarSupervisor: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Datos,
) => unknown = pendiente("operarSupervisor");
