// Lo que falta para empezar cada actividad, sin recorrer todo el documento por cada una.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { type Faltante, faltantes, impedimentos } from "@marevia/shared/gestion/modelo-lean";
import type { RegistroG } from "@marevia/shared/gestion/modelo-tablas";

type ConActividad = { readonly actividad: string };
/**
 * Grouping goes through memorizar so that asking activity by activity need not regroup the list
 * each time. The cast gives back the row type of the list passed in, which the inner function
 * reduces to ConActividad.
 */
const porActividad = memorizar((lista: readonly ConActividad[]) =>
  agruparPor(lista, ({ actividad }) => actividad),
) as <R extends ConActividad>(lista: readonly R[]) => ReadonlyMap<string, readonly R[]>;

/** El mismo documento con solo las restricciones y las necesidades de esa actividad. */
const soloDe = (g: DocumentoGestion, actividad: string): DocumentoGestion => ({
  ...g,
  restricciones: porActividad(g.restricciones).get(actividad) ?? [],
  necesidades: porActividad(g.necesidades).get(actividad) ?? [],
});

/**
 * The shared calculation gets a document where just restrictions and needs are narrowed; stock,
 * movements and the rest stay whole.
 */
export const faltantesDe = (g: DocumentoGestion, actividad: string): readonly Faltante[] =>
  faltantes(soloDe(g, actividad), actividad);
export const impedimentosDe = (g: DocumentoGestion, actividad: string): readonly string[] =>
  impedimentos(soloDe(g, actividad), actividad);
/**
 * Any state other than "Liberada" counts as open, so a new state added to the model would block
 * the activity too.
 */
export const restriccionesAbiertas = (
  g: DocumentoGestion,
  actividad: string,
): readonly RegistroG<"restricciones">[] =>
  soloDe(g, actividad).restricciones.filter(({ estado }) => estado !== "Liberada");
/**
 * Read straight from the index because soloDe does not narrow movements; an activity without any
 * gets an empty list.
 */
export const movimientosDe = (g: DocumentoGestion, actividad: string) =>
  porActividad(g.movimientos).get(actividad) ?? [];
export const necesidadesDe = (g: DocumentoGestion, actividad: string) => soloDe(g, actividad).necesidades;
