// Garantías, bloqueos del cierre y controles del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

export const bloqueoCierreContrato: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  per: number,
) => string | null = pendiente("bloqueoCierreContrato", null);
export const garantiasVigentes: (sesion: ObraSesion) => readonly FilaObra[] = pendiente(
  "garantiasVigentes",
  [],
);
export const vistaGarantias: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Vista =
  pendiente("vistaGarantias", {});
export const controlesContrato: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesContrato", []);
