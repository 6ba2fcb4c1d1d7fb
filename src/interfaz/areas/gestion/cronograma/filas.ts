// Lo que muestra cada fila del diagrama, y las flechas entre ellas.
import { cronograma, ordenEDT } from "@marevia/shared/gestion/cronograma";
import { type EnlacePredecesora, enlacesActividad } from "@marevia/shared/gestion/cronograma-enlaces";
import { avanceActividad } from "@marevia/shared/gestion/cronograma-seguimiento";
import {
  type DocumentoGestion,
  type FilaCronograma,
  type LineaBase,
  porId,
} from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { fechaCorta } from "../../../nucleo/formato";
import type { Tramo } from "./geometria";

export interface TramoReal extends Tramo {
  /**
   * True when there is no actual finish; `fin` is then the cut-off date and not a recorded one.
   */
  readonly enEjecucion: boolean;
}

export interface FilaGantt {
  readonly id: string;
  readonly actividad: ActividadGestion;
  readonly plan: FilaCronograma;
  readonly responsable: string;
  /** Por ciento; nulo si no se mide. */
  readonly fisico: number | null;
  /**
   * Null for summaries, whatever the progress calculation returns for them.
   */
  readonly duracion: number | null;
  /**
   * Missing when no baseline is being compared or when the activity is not in it.
   */
  readonly base?: Tramo;
  readonly real?: TramoReal;
}

/** Un plan que no se puede calcular no tiene filas. */
export function cronogramaO(g: DocumentoGestion): readonly FilaCronograma[] {
  // Turns a failed calculation into an empty list, so that filasGantt returns no rows and
  // finDelPlan an empty text instead of breaking the screen that asks for them.
  try {
    return cronograma(g);
  } catch {
    return [];
  }
}

/** Vacío en un plan sin actividades. */
export const ultimoFin = (filas: readonly FilaCronograma[]): string =>
  filas
    .map(({ fin }) => fin)
    .sort()
    .at(-1) ?? "";
export const finDelPlan = (g: DocumentoGestion): string => ultimoFin(cronogramaO(g));

/** Cómo se mueve el fin de la obra. */
export function textoFin(actuales: readonly FilaCronograma[], propuestas: readonly FilaCronograma[]): string {
  const [antes, despues] = [ultimoFin(actuales), ultimoFin(propuestas)].map(fin => fechaCorta(fin));
  // With no finish on one of the two sides there is nothing to compare, so no sentence is given.
  if (!antes || !despues) return "";
  return antes === despues
    ? `El fin programado sigue siendo el ${antes}.`
    : `El fin programado pasa del ${antes} al ${despues}.`;
}

export function tramoReal({ inicioReal, finReal }: ActividadGestion, corte: string): TramoReal | undefined {
  // Dates are compared as text, which works because ISO dates sort like the calendar. Work that
  // starts after the cut-off has no actual bar yet.
  if (!inicioReal || inicioReal > corte) return undefined;
  return { inicio: inicioReal, fin: finReal || corte, enEjecucion: !finReal };
}

/** De arriba abajo, con todos los niveles. */
export function filasGantt(g: DocumentoGestion, corte: string, base?: LineaBase): readonly FilaGantt[] {
  const plan = porId(cronogramaO(g));
  // Leaves before the lookups below, which take for granted that each activity has its row in the
  // calculated plan. When the plan could not be calculated, none of them would find one.
  if (plan.size === 0) return [];
  const deBase = porId(base?.cronograma ?? []);
  const personas = porId(g.personas);
  return ordenEDT(g.actividades).map(actividad => {
    const { id, resumen, responsable } = actividad;
    const { fisico, duracion } = avanceActividad(g, actividad, corte);
    return {
      id,
      actividad,
      plan: plan.get(id)!,
      responsable: resumen ? "resumen" : (personas.get(responsable)?.nombre ?? ""),
      fisico,
      duracion: resumen ? null : duracion,
      base: deBase.get(id),
      real: resumen ? undefined : tramoReal(actividad, corte),
    };
  });
}

/** Sin las que están dentro de un resumen plegado. */
export function filasVisibles(
  filas: readonly FilaGantt[],
  plegadas: ReadonlySet<string>,
): readonly FilaGantt[] {
  if (plegadas.size === 0) return filas;
  const ocultas = new Set<string>();
  // Needs parents before their children, the top-down order of filasGantt. A hidden row adds its
  // own id, so hiding passes down level by level: with 1 folded, 1.1 is hidden by its parent and
  // 1.1.1 by 1.1. The folded row itself stays visible.
  return filas.filter(({ id, actividad: { padre } }) => {
    const oculta = plegadas.has(padre) || ocultas.has(padre);
    if (oculta) ocultas.add(id);
    return !oculta;
  });
}

export interface Vinculo {
  readonly clave: string;
  readonly enlace: EnlacePredecesora;
  /** Entre los de la sucesora. */
  readonly lugar: number;
  /** Posiciones entre las filas visibles. */
  readonly previa: number;
  readonly sucesora: number;
}

/**
 * Draws a link only when both ends are visible. `lugar` is counted before the hidden ones are
 * dropped, so it remains the position in the successor's full list, the one quitarVinculo expects:
 * if the first of two predecessors is hidden, the second still has place 1.
 */
export function vinculosDe(g: DocumentoGestion, visibles: readonly FilaGantt[]): readonly Vinculo[] {
  const posicion = new Map(visibles.map(({ id }, i) => [id, i]));
  return visibles.flatMap(({ id, actividad }, sucesora) =>
    enlacesActividad(actividad, g.actividades).flatMap((enlace, lugar) => {
      const previa = posicion.get(enlace.id);
      return previa === undefined
        ? []
        : { clave: `${id} ${enlace.id} ${enlace.tipo}`, enlace, lugar, previa, sucesora };
    }),
  );
}
