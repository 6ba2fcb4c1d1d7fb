// Lo que lee la revisión.
import type { CalcValorizacion, Celda, ControlCierre, DefRevision } from "../../../tipos";
import type { Ctx } from "../../ctx";
import type { ObraValorizada } from "../comun";

type Observables = readonly { readonly est: Celda }[];

export interface DatosRevision extends ObraValorizada {
  recursos: Observables;
  partidas: Observables;
  apu: Observables;
  metrados: Observables;
  hoja: CalcValorizacion;
  control: readonly ControlCierre[];
  costoInsumos: Celda;
  /** Costo directo del presupuesto. */
  cdEstimado: Celda;
  /** Costo de los recursos sin índice unificado. */
  costoSinIu: Celda;
}

/** Lo que muestra una comprobación; si no dice otra cosa, no bloquea y su valor debe ser 0. */
type Aviso = Omit<DefRevision, "id" | "bloq" | "tipo"> & Partial<DefRevision> & { valor: Celda };

/** Una comprobación que solo aparece cuando la obra está en cierta situación. */
export type Situacion = (ctx: Ctx, d: DatosRevision) => Aviso | null;
