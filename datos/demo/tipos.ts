// Cómo se escriben los datos de la obra de demostración.
import type { Fila, LISTAS, NombreTabla } from "@marevia/shared/catalogo";
import type { EQUIPOS, MANO_DE_OBRA, MATERIALES } from "./recursos";

/** Una fila de la obra sin su id ni su orden, que salen de su lugar en la lista. */
export type Registro<T extends NombreTabla> = Partial<Omit<Fila<T>, "id" | "ord">>;

export interface Titulo {
  titulo: string;
  /** Solo en los capítulos: la heredan sus partidas. */
  esp?: (typeof LISTAS.especialidad)[number];
  /** Código de la Norma de Metrados de las partidas que reúne. */
  norma?: string;
}

export interface Partida {
  desc: string;
  und: string;
  /** Sin él, la partida se mide en su planilla (metrados.ts). */
  metrado?: number;
  /** Unidades que la cuadrilla hace en un día. */
  rend: number;
  cuadrilla: { readonly [R in keyof typeof MANO_DE_OBRA | keyof typeof EQUIPOS]?: number };
  /** Por unidad de la partida, con su desperdicio. */
  materiales?: { readonly [R in keyof typeof MATERIALES]?: number };
}

/** Títulos y partidas por su ítem, en el orden del presupuesto. */
export type Capitulos = { readonly [item: string]: Titulo | Partida };

export const esTitulo = (fila: Titulo | Partida): fila is Titulo => "titulo" in fila;
