// Las partes de la vista de la mano de obra.
import type { Vistas } from "../../../../respuestas";

export type DatosManoObra = Vistas["mano_obra"];
/** Un recurso con categoría: el precio que tiene y el que resulta del cálculo. */
export type RecursoVinculado = DatosManoObra["recursos"][number];
/** El costo de una categoría frente al ejemplo publicado para 2026. */
export type ComparacionHh = DatosManoObra["comparacion2026"][number];
