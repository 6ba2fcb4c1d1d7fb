// Lo ejecutado frente al plan: comprueba lo que se registra y advierte los pronósticos que se alejan. Nunca reprograma.
import { calendarioPlan, indiceDesde } from "./cronograma-calendario";
import { esResumen } from "./cronograma-enlaces";
import type { DocumentoGestion } from "./modelo";
import { esFecha, rechazar } from "./modelo-lectores";
import { producidoActividad } from "./modelo-partes";
import type { ActividadGestion } from "./modelo-tablas";

/** La parte de la duración planificada a partir de la cual un pronóstico se advierte. */
export const DESVIO_PRONOSTICO = 0.5;

type Plan = Pick<DocumentoGestion, "actividades" | "config">;
/**
 * Zero counts as a value here, so a remaining duration of 0 is told apart from one that was left
 * blank.
 */
const vacio = (v: unknown): boolean => v === undefined || v === null || v === "";

export interface AvanceActividad {
  /** Por ciento de la cantidad prevista; null sin cantidad que medir. */
  fisico: number | null;
  duracion: number | null;
  cantidad: number;
}

export function avanceActividad(
  g: Pick<DocumentoGestion, "partes">,
  a: ActividadGestion,
  corte: string,
): AvanceActividad {
  const cantidad = producidoActividad(g, a.id, corte);
  // Summaries measure no quantity of their own, so they end with a null physical progress instead
  // of a division by zero.
  const prevista = esResumen(a) ? 0 : Number(a.cantidad) || 0;
  // With 120 planned and 130 produced, fisico stops at 100 while cantidad still reports 130.
  return {
    fisico: prevista === 0 ? null : Math.min(100, (100 * cantidad) / prevista),
    duracion: vacio(a.avanceDuracion) ? null : Number(a.avanceDuracion),
    cantidad,
  };
}

export function validarSeguimiento({ actividades, config }: Plan, hoy: string): void {
  const corte = config.fechaEstado || hoy;
  // The cut-off is checked before any task because every real date is then compared with it as
  // text, which follows calendar order only for valid ISO dates.
  rechazar(!esFecha(corte) || corte > hoy, "La fecha de estado no puede ser futura.");
  for (const a of actividades) validarTarea(a, corte);
}

function validarTarea(a: ActividadGestion, corte: string): void {
  const { codigo, inicioReal, finReal, duracion } = a;
  rechazar(
    [inicioReal, finReal].some(fecha => fecha && (!esFecha(fecha) || fecha > corte)),
    `La fecha real de ${codigo} debe ser válida y no posterior al corte.`,
  );
  rechazar(
    !!finReal && (!inicioReal || inicioReal > finReal),
    "El fin real requiere un inicio real anterior o igual.",
  );
  const avance = Number(a.avanceDuracion || 0);
  const restante = vacio(a.restante) ? null : Number(a.restante);
  // The comparisons are negated so that NaN, which fails every comparison, is rejected together
  // with out-of-range numbers.
  rechazar(
    !(avance >= 0 && avance <= 100) || (restante !== null && !(restante >= 0 && Number.isFinite(restante))),
    `Revise avance de duración (0–100) y duración restante de ${codigo}: deben ser números finitos y no negativos.`,
  );
  const esHito = !esResumen(a) && Number(duracion) === 0;
  rechazar(esHito && !!restante, `${codigo} es un hito: su duración restante debe ser 0 o quedar vacía.`);
  // The second half demands both or neither: 100 % without a real finish fails, and so does a real
  // finish at 99 %.
  rechazar(
    (avance > 0 && !inicioReal) || (avance === 100) !== !!finReal,
    "El avance de duración requiere inicio real; 100 % requiere también fin real.",
  );
  // A blank remaining duration skips this rule. A pending milestone may hold 0, because only tasks
  // with a positive planned duration must keep something left.
  rechazar(
    restante !== null && (avance === 100 ? restante !== 0 : Number(duracion) > 0 && restante === 0),
    "La duración restante debe ser cero al terminar y positiva mientras la tarea siga pendiente. El seguimiento registra hechos; no reprograma automáticamente.",
  );
}

const conComa = (n: number): string => String(Math.round(n * 100) / 100).replace(".", ",");

/** Los pronósticos que se alejan mucho de lo planificado, solo de esas actividades si se dan. */
export function avisosSeguimiento(g: Plan, hoy: string, ids?: readonly string[]): string[] {
  let fechas: readonly string[];
  try {
    // A calendar that cannot be built yields no warnings rather than an error, since there are no
    // workdays to count.
    fechas = calendarioPlan(g);
  } catch {
    return [];
  }
  const corte = g.config.fechaEstado || hoy;
  // Counts workdays up to and including the cut-off, with one more added only when that date is
  // itself a workday. From Monday 2 March to Tuesday 10 March, working Monday to Saturday, the
  // index is 7 and the count 8.
  const alCorte = indiceDesde(fechas, corte) + (fechas[indiceDesde(fechas, corte)] === corte ? 1 : 0);
  return g.actividades.flatMap(a => {
    if ((ids && !ids.includes(a.id)) || esResumen(a) || a.finReal || vacio(a.restante)) return [];
    const plan = Number(a.duracion);
    const restante = Number(a.restante);
    if (!(plan > 0 && Number.isFinite(restante))) return [];
    const transcurridos = a.inicioReal ? Math.max(0, alCorte - indiceDesde(fechas, a.inicioReal)) : 0;
    const pronostico = transcurridos + restante;
    const desvio = (pronostico - plan) / plan;
    // Both thresholds must be passed. A one-day task forecast at 1.75 days deviates by 75 % but by
    // less than a day, so it stays quiet.
    if (Math.abs(desvio) <= DESVIO_PRONOSTICO || Math.abs(pronostico - plan) < 1) return [];
    return `${a.codigo}: el pronóstico es ${conComa(pronostico)} días laborables (${conComa(transcurridos)} transcurridos + ${conComa(restante)} restantes) frente a ${conComa(plan)} planificados (${desvio > 0 ? "+" : ""}${Math.round(desvio * 100)} %). Es una advertencia: revise la duración restante o confirme una nueva planificación.`;
  });
}
