// Fechas ISO (aaaa-mm-dd) calculadas en UTC: nunca en hora local.
export const DAY = 86_400_000;
const FORMA = /^(\d{4})-(\d{2})-(\d{2})$/;

/** Instante UTC de la medianoche; un día o mes fuera de rango avanza al que corresponda. */
export function parseIso(d: string): number {
  const m = FORMA.exec(d);
  if (!m) throw new Error(`Fecha inválida: ${d}`);
  const t = new Date(0);
  return t.setUTCFullYear(Number(m[1]), Number(m[2]) - 1, Number(m[3]));
}

export const toIso = (instante: number): string => new Date(instante).toISOString().slice(0, 10);

export const isIsoDate = (d: unknown): d is string =>
  typeof d === "string" && FORMA.test(d) && toIso(parseIso(d)) === d;

export const addDays = (d: string, n: number): string => toIso(parseIso(d) + n * DAY);

/** Días enteros de `b` a `a`. */
export const diffDays = (a: string, b: string): number => Math.round((parseIso(a) - parseIso(b)) / DAY);

export const year = (d: string): number => Number(d.slice(0, 4));
export const month = (d: string): number => Number(d.slice(5, 7));

/** Meses de calendario de `a` a `b`; el día no cuenta. */
export const monthsBetween = (a: string, b: string): number => (year(b) - year(a)) * 12 + month(b) - month(a);
