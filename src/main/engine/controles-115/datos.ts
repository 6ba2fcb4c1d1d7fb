// Lo que las comprobaciones del expediente leen de la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ItemControl } from "../../../common/tipos-vistas";
import { type Lector, type Leible, leer } from "../../servicios/filas";

type Total = { readonly tot: number | null } | null;

/** Del resumen de los subpresupuestos, lo que aquí se examina. */
interface ResumenExaminado {
  readonly activo: boolean;
  readonly filas: readonly { readonly cod: string; readonly est: string }[];
  readonly sinSubp: { readonly n: number };
  readonly cuadra: boolean;
  readonly pieModo: string;
  readonly pieFalta: string | null;
  readonly pie?: Total;
  readonly sumaAlternativa: Total;
  readonly pieMotor: boolean;
  readonly sumaPies: boolean;
}

/** Lo reunido de la obra; lo ausente cuenta como una lista vacía. */
export interface DatosExpediente {
  readonly subpresupuestos?: readonly Leible<"subpresupuestos">[];
  readonly reajusteMonomios?: readonly Leible<"reajuste_monomio">[];
  readonly partidas?: readonly FilaObra[];
  readonly subp?: ResumenExaminado;
  readonly contrato?: readonly Leible<"contrato">[];
  readonly recursos?: readonly ItemControl[];
}

export interface Expediente extends Lector<"proyecto"> {
  r: ResultadoMotor;
  proyecto: Leible<"proyecto">;
  /** Solo los que tienen código. */
  subpresupuestos: Lector<"subpresupuestos">[];
  monomios: Lector<"reajuste_monomio">[];
  contrato: readonly Leible<"contrato">[];
  subp: ResumenExaminado | undefined;
}

export const leerExpediente = (
  r: ResultadoMotor,
  proyecto: Leible<"proyecto">,
  { subpresupuestos = [], reajusteMonomios = [], contrato = [], subp }: DatosExpediente,
): Expediente => ({
  ...leer(proyecto),
  r,
  proyecto,
  subpresupuestos: subpresupuestos.map(fila => leer(fila)).filter(({ txt }) => txt("cod")),
  monomios: reajusteMonomios.map(fila => leer(fila)),
  contrato,
  subp,
});
