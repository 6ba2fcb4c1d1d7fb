// Las partes de la vista de los subpresupuestos.
import type { Vistas } from "../../../../respuestas";

export type DatosSubpresupuestos = Vistas["subpresupuestos"];
/** El presupuesto propio de un adicional o de un deductivo vinculado. */
export type PresupuestoPropio = DatosSubpresupuestos["adicionales"][number];
export type AdicionalHeredado = DatosSubpresupuestos["heredados"][number];
