// Garantías, bloqueos del cierre y controles del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export const bloqueoCierreContrato: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  per: number,
) => string | null = pendiente("bloqueoCierreContrato", null);
export const garantiasVigentes: (sesion: ObraSesion) => readonly FilaObra[] = pendiente(
  "garantiasVigentes",
  [],
);
export const vistaGarantias: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Registro =
  pendiente("vistaGarantias", {});
export const controlesContrato: Controlar = pendiente("controlesContrato", []);
