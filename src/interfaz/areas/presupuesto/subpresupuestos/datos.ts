// Lo que trae la vista de los subpresupuestos.

import type { DatosTabla } from "../../../tabla/vista-tabla";

type Importe = number | null;

/** El presupuesto propio de un adicional o de un deductivo vinculado. */
export interface PresupuestoPropio {
  cod: string;
  doc: string;
  tipo: string;
  aprobado: boolean;
  formula: string;
  cd: Importe;
  ggFijos: Importe;
  ggVariables: Importe;
  gg: Importe;
  /** Fracción del costo directo. */
  ggPct: Importe;
  ut: Importe;
  igv: Importe;
  tot: Importe;
  est: string;
}

export interface AdicionalHeredado {
  doc: string;
  partidas: number;
  total: Importe;
}

export interface DatosSubpresupuestos extends DatosTabla {
  /** El expediente está dividido. */
  activo: boolean;
  pieModo: "Pie general" | "Pie por subpresupuesto";
  /** Lo que impide calcular el pie por subpresupuesto. */
  pieFalta: string | null;
  cuadra: boolean;
  sumaCd: number;
  cd: Importe;
  sinSubp: { n: number; cd: number };
  pie?: { tot: number };
  /** La obra tiene contrato aprobado. */
  contrato: boolean;
  adicionales: readonly PresupuestoPropio[];
  heredados: readonly AdicionalHeredado[];
}
