import type { Titulo } from "../../../../common/agrupar";

export interface RegistroAvance {
  id: string;
  ref: string;
  fecha: string;
  estado: string;
  cant: number | null;
  doc: string;
  /** Filas de su planilla de metrado ejecutado. */
  npl: number;
}

export interface LineaAvances {
  id: string;
  item: string;
  cod: string;
  desc: string;
  und: string;
  subp?: string;
  pu: unknown;
  cvig: unknown;
  ant: number | null;
  act: number | null;
  acum: number | null;
  saldo: number | null;
  pct: number | null;
  borr: number;
  estado: string;
  registros: readonly RegistroAvance[];
  est: string;
}

export interface PeriodoAvances {
  per: number;
  mes: string;
  estado: string;
  ini: string | null;
  fin: string | null;
  cerrado: boolean;
  lineas: readonly LineaAvances[];
  sinPartida: number;
  borradores: number;
}

export interface DatosPlanilla {
  periodo: PeriodoAvances | null;
  titulos: readonly Titulo[];
}
