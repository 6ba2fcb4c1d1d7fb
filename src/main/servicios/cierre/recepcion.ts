// Recepción de la obra y planos post construcción.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export interface PlazosRecepcion extends Registro {
  fila: FilaObra | null;
  limCertificado: string | null;
  limVerificacion: string | null;
  limSubsanacion: string | null;
  recepcion: string | null;
  estado: string;
}

/** El estado del cierre con la condición de los planos. */
export function cierreConPlanos<C extends object>(
  cierre: C,
  _sesion: ObraSesion,
  _resultado: ResultadoMotor,
): C {
  return cierre;
}
pendiente("cierreConPlanos");

export const bloqueoPlanos: (sesion: ObraSesion, resultado: ResultadoMotor, per: number) => string | null =
  pendiente("bloqueoPlanos", null);
export const estadoRecepcion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy?: string,
) => PlazosRecepcion | null = pendiente("estadoRecepcion", null);
export const metradoFinal: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Registro[] = pendiente(
  "metradoFinal",
  [],
);
export const controlesRecepcion: Controlar = pendiente("controlesRecepcion", []);
export const operarRecepcion: (sesion: ObraSesion, resultado: ResultadoMotor, datos: Pedido) => unknown =
  pendiente("operarRecepcion");
