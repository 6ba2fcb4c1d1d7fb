// Ampliaciones de plazo, suspensiones y mayores gastos generales.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Biblioteca } from "../biblioteca/biblioteca";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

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

export const plazoCalculado: (sesion: ObraSesion, hoy: string) => PlazoContractual | null = pendiente(
  "plazoCalculado",
  null,
);
export const calculoMgg: (
  sesion: ObraSesion,
  hoy: string,
  resultado?: ResultadoMotor,
) => readonly Registro[] = pendiente("calculoMgg", []);
export const vistaAmpliaciones: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Registro =
  pendiente("vistaAmpliaciones", {});
export const controlesAmpliaciones: Controlar = pendiente("controlesAmpliaciones", []);
export const operarAmpliaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Pedido,
  hoy: string,
  biblioteca: Biblioteca | null,
) => unknown = pendiente("operarAmpliaciones");
