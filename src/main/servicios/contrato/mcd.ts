// Mayores costos directos y valorizaciones de mayores costos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

/** Valorización de un documento de mayores costos. */
export interface ValorizacionMayor extends Registro {
  tipo: "MGG" | "MCD";
  clave: string;
  cod: string | null;
  per: number | null;
  estado: string;
}

export const calculoMcd: (sesion: ObraSesion, hoy: string) => readonly Registro[] = pendiente(
  "calculoMcd",
  [],
);
export const valorizacionesMayores: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ValorizacionMayor[] = pendiente("valorizacionesMayores", []);
export const controlesMayores: Controlar = pendiente("controlesMayores", []);
export const vistaMayores: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Registro =
  pendiente("vistaMayores", {});
