// Trámite de cada valorización y documentos de su expediente.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/**
 * The declared signature is what callers compile against, and the value given to pendiente has to
 * fit it: here an empty list.
 */
export const estadoValorizaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Vista[] = pendiente("estadoValorizaciones", []);
export const filasTramite: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => readonly Vista[] =
  pendiente("filasTramite", []);
/**
 * Null belongs to the return type, so callers must handle a period that has no checklist.
 */
export const checklistPeriodo: (sesion: ObraSesion, per: number) => Vista | null = pendiente(
  "checklistPeriodo",
  null,
);
/**
 * The result is a string or null, so a caller can't use it as a date without checking first.
 */
export const venceSugerido: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  per: number,
) => string | null = pendiente("venceSugerido", null);
export const controlesValorizacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesValorizacion", []);
/**
 * Unlike its neighbours it passes pendiente no second value, and its unknown result must be
 * narrowed before use.
 */
export const operarValorizacion: (sesion: ObraSesion, datos: Datos) => unknown =
  pendiente("operarValorizacion");
