// Períodos y meses de la obra: el período 1 es el mes calendario de la fecha de inicio.
import { addDays, isIsoDate, month, monthsBetween, year } from "../base/dates";
import { texto } from "../base/leer";
import type { FilaObra } from "../base/tipos";

/** Los primeros diez caracteres, si son un día real. */
export function diaDe(v: unknown): string | null {
  const dia = typeof v === "string" ? v.slice(0, 10) : "";
  return isIsoDate(dia) ? dia : null;
}

export function periodoDeFecha(inicio: unknown, fecha: unknown): number | null {
  const a = diaDe(inicio);
  const b = diaDe(fecha);
  return a && b ? monthsBetween(a, b) + 1 : null;
}

/** El período del último día del plazo. */
export function periodosDelPlazo(inicio: unknown, plazo: unknown): number | null {
  const dia = diaDe(inicio);
  if (!dia || typeof plazo !== "number" || !Number.isFinite(plazo) || plazo < 1) return null;
  return periodoDeFecha(dia, addDays(dia, Math.trunc(plazo) - 1));
}

/** El período en que termina el plazo vigente, con los días de suspensión aplicados. */
export function periodoDelTermino(proyecto: FilaObra | null): number | null {
  const plazo = proyecto?.plazo;
  const susp = proyecto?.dias_susp;
  if (typeof plazo !== "number") return null;
  const dias = typeof susp === "number" && susp > 0 ? Math.trunc(susp) : 0;
  return periodosDelPlazo(proyecto?.inicio, plazo + dias);
}

export function mesDelPeriodo(inicio: unknown, per: number): number | null {
  const dia = diaDe(inicio);
  if (!dia) return null;
  const n = year(dia) * 12 + month(dia) - 1 + per - 1;
  return Math.floor(n / 12) * 100 + (n % 12) + 1;
}

const esMes = (aaaamm: number): boolean =>
  aaaamm >= 190001 && aaaamm <= 299912 && aaaamm % 100 >= 1 && aaaamm % 100 <= 12;

/** Lee un mes escrito como aaaamm, aaaa-mm, aaaa-mm-dd o mm/aaaa. */
export function mesAaaamm(v: unknown): number | null {
  if (typeof v === "number") return Number.isInteger(v) && esMes(v) ? v : null;
  const t = texto(v);
  const [, a1, m1] = /^(\d{4})-?(\d{2})$/.exec(t) ?? /^(\d{4})-(\d{2})-\d{2}$/.exec(t) ?? [];
  const [, m2, a2] = /^(\d{1,2})\/(\d{4})$/.exec(t) ?? [];
  const mes = Number(a1 ?? a2) * 100 + Number(m1 ?? m2);
  return esMes(mes) ? mes : null;
}

/** "mm/aaaa" */
export const textoMes = (aaaamm: number): string =>
  `${String(aaaamm % 100).padStart(2, "0")}/${Math.floor(aaaamm / 100)}`;
