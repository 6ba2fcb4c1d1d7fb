// Las partes de la vista de los gastos generales.
import type { Vistas } from "../../../../respuestas";

export type DatosGastos = Vistas["gastos"];
export type ModoGastos = DatosGastos["modo"];
/** Los gastos de un subpresupuesto, o del presupuesto propio de un adicional. */
export type GastosPresupuesto = DatosGastos["porPresupuesto"][number];

/** Vacío es el expediente, que no tiene entrada propia. */
export const presupuestoElegido = (datos: DatosGastos, cod: string): GastosPresupuesto | undefined =>
  datos.porPresupuesto.find(presupuesto => presupuesto.cod === cod);
