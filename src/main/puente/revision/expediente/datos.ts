// Lo que las comprobaciones del expediente leen de la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type Lector, type Leible, leer, type ProyectoLeido } from "../../../servicios/filas";
import type { ItemControl } from "../../../servicios/item-control";
import type { GastosDeSubpresupuesto } from "../../../servicios/presupuesto/gastos-generales-presupuestos";
import type { ResumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";

/** Lo reunido de la obra; lo ausente cuenta como una lista vacía. */
export interface DatosExpediente {
  readonly subpresupuestos?: readonly Leible<"subpresupuestos">[];
  readonly reajusteMonomios?: readonly Leible<"reajuste_monomio">[];
  readonly partidas?: readonly FilaObra[];
  readonly subp?: ResumenSubpresupuestos;
  /** Los desagregados con que cada subpresupuesto sustenta su tasa. */
  readonly gastosSubp?: readonly GastosDeSubpresupuesto[];
  readonly contrato?: readonly Leible<"contrato">[];
  readonly recursos?: readonly ItemControl[];
  /** Su liquidación está consentida. */
  readonly liquidada?: boolean;
}

export interface Expediente extends ProyectoLeido {
  r: ResultadoMotor;
  /** Solo los que tienen código. */
  subpresupuestos: Lector<"subpresupuestos">[];
  monomios: Lector<"reajuste_monomio">[];
  contrato: readonly Leible<"contrato">[];
  subp: ResumenSubpresupuestos | undefined;
  gastosSubp: readonly GastosDeSubpresupuesto[];
}

export const leerExpediente = (
  r: ResultadoMotor,
  proyecto: Leible<"proyecto">,
  { subpresupuestos = [], reajusteMonomios = [], contrato = [], subp, gastosSubp = [] }: DatosExpediente,
): Expediente => ({
  ...leer(proyecto),
  r,
  proyecto,
  subpresupuestos: subpresupuestos.map(fila => leer(fila)).filter(({ txt }) => txt("cod")),
  monomios: reajusteMonomios.map(fila => leer(fila)),
  contrato,
  subp,
  gastosSubp,
});
