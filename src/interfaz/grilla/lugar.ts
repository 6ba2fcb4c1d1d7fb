// Dónde quedó el usuario en cada grilla al dejar su pantalla.

import { recuerdoDeObra } from "../nucleo/recuerdo";
import type { Elegido } from "./seleccion";

export interface Posicion {
  elegido: Elegido | null;
  x: number;
  y: number;
  /** Las filas eran de esto: el análisis de otra partida empieza de nuevo. */
  contexto: string | undefined;
}

interface Lugar {
  posicion: Posicion | null;
  /** Anchos que el usuario cambió, por campo. */
  readonly anchos: Map<string, number>;
}

const lugares = recuerdoDeObra(() => new Map<string, Lugar>());

export function lugarDe(grilla: string): Lugar {
  const lugar = lugares().get(grilla) ?? { posicion: null, anchos: new Map() };
  lugares().set(grilla, lugar);
  return lugar;
}
