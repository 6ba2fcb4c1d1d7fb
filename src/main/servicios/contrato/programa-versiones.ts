// Versiones del programa y regla del 80 %.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export interface Indicador80 extends Registro {
  per: number;
  ia: number | null;
}

export const versionesVigentes: (sesion: ObraSesion) => {
  vigente: FilaObra | null;
  acelerado: FilaObra | null;
} = pendiente("versionesVigentes", { vigente: null, acelerado: null });
export const indicadores80: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Indicador80[] =
  pendiente("indicadores80", []);
export const vistaVersiones: (sesion: ObraSesion, resultado: ResultadoMotor) => Registro = pendiente(
  "vistaVersiones",
  {},
);
export const controlesPrograma: Controlar = pendiente("controlesPrograma", []);
export const operarVersiones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Pedido,
  hoy: string,
) => unknown = pendiente("operarVersiones");
