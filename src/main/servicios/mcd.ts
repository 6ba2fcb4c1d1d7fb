// Mayores costos directos y valorizaciones de mayores costos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

/** Valorización de un documento de mayores costos. */
export interface ValorizacionMayor extends Vista {
  /**
   * A closed pair of values, so a comparison on tipo can be checked by the compiler, while estado
   * accepts any text.
   */
  tipo: "MGG" | "MCD";
  clave: string;
  /**
   * Both cod and per may be null; clave is the one to use as an identifier that is present in the
   * type.
   */
  cod: string | null;
  per: number | null;
  estado: string;
}

/**
 * Depends on the session and the date alone; the other functions here also need the engine's
 * result.
 */
export const calculoMcd: (sesion: ObraSesion, hoy: string) => readonly Vista[] = pendiente("calculoMcd", []);
export const valorizacionesMayores: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ValorizacionMayor[] = pendiente("valorizacionesMayores", []);
export const controlesMayores: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesMayores", []);
export const vistaMayores: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Vista = pendiente(
  "vistaMayores",
  {},
);
