// Texto y fechas de las celdas. Una fecha es un número de serie: días desde el 1899-12-30, en UTC.
import { DAY, toIso } from "@marevia/shared/base/dates";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { NAE, num2, type Valor } from "./valores";

/** Un número como texto: hasta 15 cifras significativas y sin ceros de más. */
export function numStr(n: number): string {
  if (Number.isInteger(n) && Math.abs(n) < 1e15) return String(n === 0 ? 0 : n);
  return String(Number(n.toPrecision(15))).replace("e", "E");
}

export function str(v: Valor): string {
  if (v === NAE) throw NAE;
  if (v === null || v === undefined) return "";
  if (typeof v === "string") return v;
  return typeof v === "number" ? numStr(v) : v ? "TRUE" : "FALSE";
}

export const cat = (...valores: Valor[]): string => valores.map(str).join("");

/** Con `d` decimales fijos y coma de millares; nunca "-0.00". */
export function FIXED(v: Valor, d: number): string {
  const n = roundHalfAwayFromZero(num2(v), d);
  const [entera = "", decimal] = Math.abs(n).toFixed(d).split(".");
  const grupos = entera.replace(/\B(?=(?:\d{3})+$)/g, ",");
  return (n < 0 ? "-" : "") + grupos + (decimal === undefined ? "" : `.${decimal}`);
}

export function text00(v: Valor): string {
  const n = roundHalfAwayFromZero(num2(v), 0);
  return (n < 0 ? "-" : "") + String(Math.abs(n)).padStart(2, "0");
}

export const MESES = ["Ene", "Feb", "Mar", "Abr", "May", "Jun", "Jul", "Ago", "Set", "Oct", "Nov", "Dic"];

const SERIE_1970 = 25_569;
const PRIMERA = -693_593; // 0001-01-01
const ULTIMA = 2_958_465; // 9999-12-31

/** Un número que puede ser una fecha. */
export const esSerie = (n: number): boolean => n >= PRIMERA && n < ULTIMA + 1;

function instante(serie: number): number {
  if (!esSerie(serie)) throw NAE;
  return (Math.floor(serie) - SERIE_1970) * DAY;
}

const FECHA = /^\d{4}-\d{2}-\d{2}/;

/** La serie de un texto que empieza con una fecha ISO; un número queda igual y lo demás es null. */
export function isoToSerial(v: Valor): number | null {
  if (typeof v === "number") return v;
  if (typeof v !== "string" || !FECHA.test(v)) return null;
  return DATE(Number(v.slice(0, 4)), Number(v.slice(5, 7)), Number(v.slice(8, 10)));
}

export const serialToIso = (serie: number): string => toIso(instante(serie));

const fecha = (v: Valor) => new Date(instante(num2(v)));
export const YEAR = (v: Valor): number => fecha(v).getUTCFullYear();
export const MONTH = (v: Valor): number => fecha(v).getUTCMonth() + 1;

/** La serie de una fecha; un día o mes fuera de rango avanza o retrocede al que corresponda. */
export function DATE(anio: number, mes: number, dia: number): number {
  const t = new Date(0).setUTCFullYear(Math.trunc(anio), Math.trunc(mes) - 1, Math.trunc(dia));
  if (Number.isNaN(t)) throw NAE;
  return t / DAY + SERIE_1970;
}

/** El último día del mes que está `k` meses después. */
export function EOMONTH(v: Valor, k: number): number {
  const f = fecha(v);
  return DATE(f.getUTCFullYear(), f.getUTCMonth() + Math.trunc(k) + 2, 0);
}

export function dma(v: Valor): string {
  const [a = "", m = "", d = ""] = toIso(instante(num2(v))).split("-");
  return `${d}/${m}/${a}`;
}
