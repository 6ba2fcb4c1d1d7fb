// Fichas de INFOBRAS y formatos 12-B y 08-A.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { IdentidadReporte } from "../../common/membrete";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

/**
 * The values are `unknown`, so a reader has to narrow them before use.
 */
type Vista = Readonly<Record<string, unknown>>;

/**
 * `pendiente` receives the export's own name and an empty list; the declared type fixes what
 * callers pass.
 */
export const avanceMensual: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Vista[] = pendiente(
  "avanceMensual",
  [],
);
export const eventosRegistro: (sesion: ObraSesion) => readonly Vista[] = pendiente("eventosRegistro", []);
export const controlesInfobras: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesInfobras", []);
/**
 * Gives `pendiente` just the name, without the empty list used above; callers await the bytes.
 */
export const xlsxInfobras: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  identidad: IdentidadReporte,
) => Promise<Uint8Array> = pendiente("xlsxInfobras");
