// Lo que trae la vista de los gastos generales.

import type { FilaGrilla } from "../../../grilla/tipos";
import type { DatosTabla } from "../../../tabla/vista-tabla";

type Importe = number | null;

export type ModoGastos = "Porcentaje" | "Desagregado";

interface Resumen {
  cd: Importe;
  /** Días calendario. */
  plazo: number | null;
  estado: string;
}

/** Los gastos de un subpresupuesto, o del presupuesto propio de un adicional. */
export interface GastosPresupuesto {
  cod: string;
  desc: string;
  doc: string;
  propio: boolean;
  aprobado: boolean;
  filas: readonly FilaGrilla[];
  resumen: Resumen & { fijos: Importe; variables: Importe; total: Importe; pct: number | null };
}

/** Sin costo directo no hay más que el plazo. */
export interface ResumenExpediente extends Resumen {
  fijos?: Importe;
  variables?: Importe;
  total?: Importe;
  /** Fracciones del costo directo. */
  pct?: number | null;
  pctFijos?: number | null;
  pctVariables?: number | null;
  ggvDiario?: Importe;
  baseSubtotal?: Importe;
}

export interface DatosGastos extends DatosTabla {
  filas: readonly FilaGrilla[];
  modo: ModoGastos;
  /** La obra tiene contrato aprobado. */
  contrato: boolean;
  porPresupuesto: readonly GastosPresupuesto[];
  resumen: ResumenExpediente;
  /** Los gastos generales de la hoja resumen. */
  ggPresupuesto: Importe;
  pctProyecto: number | null;
}

/** Vacío es el expediente, que no tiene entrada propia. */
export const presupuestoElegido = (datos: DatosGastos, cod: string): GastosPresupuesto | undefined =>
  datos.porPresupuesto.find(presupuesto => presupuesto.cod === cod);
