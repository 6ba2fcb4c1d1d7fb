// Lo que la vista del panel trae de la obra.

import type { DatosGrafico } from "../../../kit/grafico-config";
import type { CabeceraPeriodos } from "../../../nucleo/estado";
import type { FilaCalendarioCurva } from "./curva-s";

type Numero = number | null;

export interface CabeceraPanel extends CabeceraPeriodos {
  configOk: boolean;
  moneda: string;
  listas: { contrato: readonly string[] };
}

export interface HojaPanel {
  titulo: string;
  estado: string;
  /** Cifras, o el texto con que el motor dice por qué no las hay. */
  kpis: Readonly<Record<string, unknown>>;
  graficos: Readonly<Record<"avance" | "cdPeriodo" | "capitulos" | "costoTipo", DatosGrafico>>;
}

export interface ImpactoCapitulo {
  clave: string;
  titulo: string;
  cdVigente: number;
  pesoPct: number;
  progPct: Numero;
  valPct: Numero;
  desvCapPct: Numero;
  impactoGlobalPts: number;
}

export interface Contractual {
  ia80: Numero;
  ia80Alerta: boolean;
  fin: string | null;
  diasAtraso: Numero;
  penalidad: Numero;
  tope: Numero;
  alertaTope?: boolean;
  /** En puntos porcentuales. */
  incidencia: Numero;
  tramo: string;
  adelantosPendientes: Numero;
  abono: Numero;
  proximo: { fecha: string; que: string } | null;
  /** Por qué falta cada cifra. */
  nulos: Readonly<Record<string, string>>;
}

interface ParteGg {
  pct: Numero;
}

export interface GastosValorizados extends ParteGg {
  fijos: ParteGg | null;
  variables: ParteGg | null;
  criterio: string;
}

export interface Subpresupuesto {
  cod: string;
  desc: string;
  doc?: string;
}

export interface PanelSubpresupuesto extends Subpresupuesto {
  cdVigente: number;
  cdValorizado: number;
  cdProgramado: number;
  avance: Numero;
  ia: Numero;
  valorizadoCerrado: number;
}

export interface DatosPanel {
  _cab: CabeceraPanel;
  panel: HojaPanel;
  calendarioCurva: readonly FilaCalendarioCurva[];
  cdVigente: Numero;
  impactoCapitulos: readonly ImpactoCapitulo[];
  contractual: Contractual | null;
  subpresupuestos: readonly Subpresupuesto[];
  subpPanel: PanelSubpresupuesto | null;
  kpiGg: GastosValorizados | null;
  config: { atraso?: boolean; diasAtraso?: unknown; fin?: string | null };
  revisionBloqueos: unknown;
  pasos: readonly { id: string; hecho: boolean }[];
}
