// Lo que trae la vista de la mano de obra.

import type { FilaGrilla } from "../../../grilla/tipos";
import type { DatosTabla } from "../../../tabla/vista-tabla";

type Importe = number | null;

/** Un recurso con categoría: el precio que tiene y el que resulta del cálculo. */
export interface RecursoVinculado {
  id: string;
  cod: string;
  desc: string;
  cat: string;
  actual: Importe;
  nuevo: Importe;
  dif: Importe;
}

/** El costo de una categoría frente al ejemplo publicado para 2026. */
export interface ComparacionHh {
  cat: string;
  dia: number;
  diario: number;
  hh: number;
  referencia: number;
  diferencia: number;
}

export interface DatosManoObra extends DatosTabla {
  componentes: readonly FilaGrilla[];
  recursos: readonly RecursoVinculado[];
  avisos: readonly string[];
  comparacion2026: readonly ComparacionHh[];
}
