// Cálculos del plan semanal que usan los dos procesos.
import { agruparPor } from "../base/agrupar-por";
import { addDays, diffDays } from "../base/dates";
import { causaDe, incumplidos, seEvalua } from "./curva-semanal-causas";
import { type DocumentoGestion, porId } from "./modelo";
import { cumplido } from "./modelo-lean";
import { esFecha } from "./modelo-lectores";
import { producidoCompromiso } from "./modelo-partes";
import type { RegistroG } from "./modelo-tablas";

/**
 * Known Monday that anchors the week arithmetic; counting whole days from it gives the weekday
 * without asking for a time zone.
 */
const UN_LUNES = "1970-01-05";

/** El lunes de su semana; lo que no es una fecha vuelve como vino. */
export function lunesDeFecha(fecha: string): string {
  if (!esFecha(fecha)) return fecha;
  // The remainder keeps the sign of the difference, so dates before the anchor come out negative
  // and the next line brings them into 0..6. For 1970-01-01 the difference is -4, then (-4 + 7) %
  // 7 = 3, and going back three days gives Monday 1969-12-29.
  const dia = diffDays(fecha, UN_LUNES) % 7;
  return addDays(fecha, -((dia + 7) % 7));
}

interface SemanaPpc {
  readonly id: string;
  readonly etiqueta: string;
  readonly inicio: string;
  readonly estado: RegistroG<"semanas">["estado"];
  readonly cumplidos: number;
  /**
   * Commitments evaluated so far; while none is, it falls back to the number planned in the week,
   * so it is not always the divisor of ppcSemanal.
   */
  readonly total: number;
  /** Porcentajes; null mientras no haya qué juzgar. */
  readonly ppcSemanal: number | null;
  readonly ppcAcumulado: number | null;
}
interface CausaCnc {
  readonly causa: string;
  readonly frecuencia: number;
  readonly porcentaje: number;
  readonly acumuladoPct: number;
}
export interface CompromisoIncumplido {
  readonly id: string;
  readonly semanaNombre: string;
  readonly semanaEstado: RegistroG<"semanas">["estado"];
  readonly actividadNombre: string;
  readonly responsableNombre: string;
  readonly hasta: string;
  readonly prometido: number;
  /**
   * Confirmed production up to the promised date; what was produced later does not count here.
   */
  readonly ejecutado: number;
  readonly unidad: string;
  readonly causa: string;
  readonly accion: string;
}
export interface ConsolidadoPpc {
  readonly semanas: readonly SemanaPpc[];
  readonly totalCompromisos: number;
  readonly totalCumplidos: number;
  readonly ppcAcumuladoGlobal: number | null;
  readonly cumpleMetaLean80: boolean;
  readonly paretoCnc: readonly CausaCnc[];
  readonly incumplidos: readonly CompromisoIncumplido[];
}

export const META_LEAN = 80;

/**
 * Percentage with one decimal: 2 of 3 gives round(666.67) / 10 = 66.7. Zero in the divisor gives
 * null, which keeps "nothing to judge" apart from a real 0 %.
 */
const unDecimal = (parte: number, todo: number): number | null =>
  todo === 0 ? null : Math.round((parte / todo) * 1000) / 10;

function paretoDe(fallas: readonly RegistroG<"compromisos">[]): CausaCnc[] {
  let acumulado = 0;
  // Sorting has to come before the mapping, because acumulado grows as the causes are visited from
  // most to least frequent. Causes with equal frequency keep their grouped order, since the sort
  // is stable.
  return [...agruparPor(fallas, causaDe)]
    .sort(([, a], [, b]) => b.length - a.length)
    .map(([causa, { length: frecuencia }]) => {
      const porcentaje = unDecimal(frecuencia, fallas.length)!;
      // The percentages are already rounded, so their sum can drift: six equal causes of 16.7
      // would end at 100.2 and are capped at 100. Rounding at each step also removes binary noise
      // from the sum.
      acumulado = Math.min(100, Math.round((acumulado + porcentaje) * 10) / 10);
      return { causa, frecuencia, porcentaje, acumuladoPct: acumulado };
    });
}

/** El cumplimiento de todos los planes semanales, con lo que no se cumplió y por qué. */
export function calcularConsolidadoPpc(g: DocumentoGestion, hoy: string): ConsolidadoPpc {
  const porSemana = agruparPor(g.compromisos, ({ semana }) => semana);
  let totalCompromisos = 0;
  let totalCumplidos = 0;
  // Works on a sorted copy, leaving the document's list as it was. Chronological order matters
  // twice: the position numbers the unnamed weeks, and the running totals below must have seen
  // only the earlier weeks.
  const semanas = g.semanas
    .toSorted((a, b) => (a.inicio < b.inicio ? -1 : Number(a.inicio > b.inicio)))
    .map(({ id, nombre, inicio, estado }, i): SemanaPpc => {
      const suyos = porSemana.get(id) ?? [];
      const evaluados = suyos.filter(c => seEvalua(c, estado, hoy));
      const cumplidos = evaluados.filter(c => cumplido(g, c)).length;
      // These totals are changed inside the map, so each week's ppcAcumulado covers the weeks up
      // to it, and after the last one they hold the global figures.
      totalCompromisos += evaluados.length;
      totalCumplidos += cumplidos;
      return {
        ...{ id, inicio, estado, cumplidos },
        etiqueta: nombre || `SEM ${String(i + 1).padStart(2, "0")}`,
        total: evaluados.length || suyos.length,
        ppcSemanal: unDecimal(cumplidos, evaluados.length),
        ppcAcumulado: evaluados.length === 0 ? null : unDecimal(totalCumplidos, totalCompromisos),
      };
    });

  const fallas = incumplidos(g, hoy);
  const [planes, actividades, personas] = [porId(g.semanas), porId(g.actividades), porId(g.personas)];
  const ppcAcumuladoGlobal = unDecimal(totalCumplidos, totalCompromisos);
  return {
    semanas,
    totalCompromisos,
    totalCumplidos,
    ppcAcumuladoGlobal,
    cumpleMetaLean80: (ppcAcumuladoGlobal ?? 0) >= META_LEAN,
    paretoCnc: paretoDe(fallas),
    incumplidos: fallas.map(({ id, semana, actividad, responsable, hasta, cantidad, causa, accion }) => {
      // The week must exist for each unfulfilled commitment; the activity and the person do have a
      // fallback, the id and a dash.
      const plan = planes.get(semana)!;
      const tarea = actividades.get(actividad);
      return {
        id,
        semanaNombre: plan.nombre || plan.inicio,
        semanaEstado: plan.estado,
        actividadNombre: tarea ? `${tarea.codigo} · ${tarea.nombre}` : actividad,
        responsableNombre: personas.get(responsable)?.nombre || "—",
        hasta,
        prometido: cantidad,
        ejecutado: producidoCompromiso(g, id, hasta),
        unidad: tarea?.unidad ?? "",
        causa: causa || "",
        accion: accion || "",
      };
    }),
  };
}
