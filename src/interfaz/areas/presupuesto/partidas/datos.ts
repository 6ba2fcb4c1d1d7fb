// Lo que traen las vistas de Partidas y APU.

import type { FilaGrilla } from "../../../grilla/tipos";
import type { CabeceraPeriodos } from "../../../nucleo/estado";
import type { CodigoYNombre } from "../../../nucleo/formato";

export interface CabeceraPartidas extends CabeceraPeriodos {
  moneda: string;
  identificacion: string;
  /** Códigos que ofrecen los campos enlazados a otra tabla. */
  listas: Readonly<Record<string, readonly string[]>>;
}

export interface FilaPartida extends FilaGrilla {
  item: string | null;
  tipo: string | null;
  cod: string | null;
  desc: string | null;
  und: string | null;
  subp: string | null;
}

export interface DatosPartidas {
  readonly _cab?: CabeceraPartidas;
  filas: readonly FilaPartida[];
  /** Estimado. */
  presupuesto: { cd: number | string | null };
  subpresupuestos: readonly CodigoYNombre[];
}

/** El análisis de una partida. */
export interface DatosApu {
  par: string | null;
  filas: readonly FilaGrilla[];
  partida: FilaPartida | null;
}

export interface BloqueFicha {
  tipo: string;
  /** En mayúsculas. */
  titulo: string;
  subtotal: number | string | null;
  aviso: string;
}

export interface Ficha {
  cod: string;
  item: string | null;
  desc: string | null;
  /** La unidad en que se mide la partida. */
  undPor: string;
  cu: number | string | null;
  bloques: readonly BloqueFicha[];
  control: string;
}

/** Las partidas tienen análisis; los títulos no. */
export const esPartida = ({ tipo, cod }: FilaGrilla): boolean => tipo === "Partida" && Boolean(cod);
