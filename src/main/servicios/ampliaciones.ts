// Ampliaciones de plazo, suspensiones y mayores gastos generales.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";
import type { Biblioteca } from "./biblioteca";

/**
 * Read-only only for the type checker, with unknown fields that must be narrowed before use.
 */
type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/**
 * Four fields admit null on their own, and that is not the same as 0: callers must test for it
 * before doing arithmetic or showing a date.
 */
export interface PlazoContractual {
  original: number | null;
  ampliaciones: number;
  reducciones: number;
  calculado: number | null;
  proyecto: number | null;
  registradas: number;
  /** Fin del plazo calculado, fecha ISO. */
  termino: string | null;
  difiere: boolean;
  suspension: number;
  suspAplicada: number;
  suspEnCurso: number;
  difiereSusp: boolean;
}

/**
 * Absence has two levels: the whole result may be null, and a result that exists may still carry
 * null fields.
 */
export const plazoCalculado: (sesion: ObraSesion, hoy: string) => PlazoContractual | null = pendiente(
  "plazoCalculado",
  null,
);
/**
 * Here hoy comes second and resultado is optional; in the functions below, resultado is required
 * and goes before hoy.
 */
export const calculoMgg: (sesion: ObraSesion, hoy: string, resultado?: ResultadoMotor) => readonly Vista[] =
  pendiente("calculoMgg", []);
export const vistaAmpliaciones: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Vista =
  pendiente("vistaAmpliaciones", {});
export const controlesAmpliaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesAmpliaciones", []);
/**
 * biblioteca cannot be left out: a caller without one passes null.
 */
export const operarAmpliaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Datos,
  hoy: string,
  biblioteca: Biblioteca | null,
) => unknown = pendiente("operarAmpliaciones");
