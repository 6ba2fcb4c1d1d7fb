// Versiones del programa y regla del 80 %.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

export interface Indicador80 extends Vista {
  per: number;
  ia: number | null;
}

export const versionesVigentes: (sesion: ObraSesion) => {
  vigente: FilaObra | null;
  acelerado: FilaObra | null;
} = pendiente("versionesVigentes", { vigente: null, acelerado: null });
export const indicadores80: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Indicador80[] =
  pendiente("indicadores80", []);
export const vistaVersiones: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista = pendiente(
  "vistaVersiones",
  {},
);
export const controlesPrograma: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesPrograma", []);
export const operarVersiones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Datos,
  hoy: string,
) => unknown = pendiente("operarVersiones");
