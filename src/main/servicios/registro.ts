// Informe del registro de cambios.
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";

type Vista = Readonly<Record<string, unknown>>;

/** Vacío o ausente no filtra. */
export interface FiltroRegistro {
  tipo?: string;
  desde?: string;
  hasta?: string;
}

export const TIPOS_REGISTRO: readonly string[] = pendiente("TIPOS_REGISTRO", [])();

export const filasRegistro: (filas: readonly FilaObra[], filtro: FiltroRegistro) => readonly Vista[] =
  pendiente("filasRegistro", []);
export const htmlRegistro: (filas: readonly FilaObra[], filtro: FiltroRegistro) => string =
  pendiente("htmlRegistro");

/** El texto con sus fechas como DD/MM/AAAA. */
export function fechasRegistro(valor: unknown): string {
  return String(valor ?? "");
}
pendiente("fechasRegistro");
