// Avance por capítulos y partes diarios frente a los avances.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { pendiente } from "../../../common/pendiente";
import type { ItemControl } from "../../../common/tipos-vistas";
import type { ObraSesion } from "../../db/sesion";

/** Avance de un capítulo y cuánto pesa su atraso en la obra; los porcentajes, de 0 a 100. */
export interface ImpactoCapitulo {
  clave: string;
  titulo: string;
  cdVigente: number;
  pesoPct: number;
  progPct: number | null;
  valPct: number | null;
  desvCapPct: number | null;
  impactoGlobalPts: number;
}

export const impactoCapitulos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  subp?: string,
) => readonly ImpactoCapitulo[] = pendiente("impactoCapitulos", []);
export const controlesLean: (
  sesion: ObraSesion,
  gestion?: DocumentoGestion | null,
) => readonly ItemControl[] = pendiente("controlesLean", []);

/** Una partida y un período en que lo aprobado y lo registrado en campo no coinciden. */
export interface ContrasteParte {
  par: string;
  per: number;
  avances: number;
  partes: number;
  dif: number;
  pct: number;
}
export const partesVsAvances: (sesion: ObraSesion, gestion: DocumentoGestion) => readonly ContrasteParte[] =
  pendiente("partesVsAvances", []);
