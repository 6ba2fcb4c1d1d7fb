// Planillas que sustentan los avances y las modificaciones.
import { pendiente } from "../../../common/pendiente";
import { TABLA_SUSTENTO as PLANILLAS } from "../../../common/schema/index";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Pedido } from "../operaciones";

export type AmbitoSustento = "avance" | "modif";

export const TABLA_SUSTENTO = { avance: PLANILLAS.avances, modif: PLANILLAS.modificaciones } as const;

export const esAmbito = (valor: unknown): valor is AmbitoSustento =>
  typeof valor === "string" && Object.hasOwn(TABLA_SUSTENTO, valor);

export const vistaSustento: (sesion: ObraSesion, ambito: AmbitoSustento, id: string) => Registro | null =
  pendiente("vistaSustento", null);
export const filasPorRegistro: (sesion: ObraSesion, ambito: AmbitoSustento) => ReadonlyMap<string, number> =
  pendiente("filasPorRegistro", new Map());
export const operarSustento: (sesion: ObraSesion, datos: Pedido) => unknown = pendiente("operarSustento");
