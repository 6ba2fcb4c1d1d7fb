// Las celdas de un libro de S10. Las fórmulas que llegan sin resultado guardado se calculan aquí, solo en las
// pocas formas que S10 escribe.
import { texto } from "@marevia/shared/base/leer";
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { parseNumero } from "@marevia/shared/texto/valores";
import type { HojaLibro, ValorCelda } from "../leer-libro";

/**
 * Rows and columns count from 1, as in the sheet. Callers get the stored value when there is one
 * and a computed one otherwise, with nothing to tell them apart.
 */
export interface LectorS10 {
  /** Por nombre normalizado. */
  readonly hojas: ReadonlyMap<string, HojaLibro>;
  leer(hoja: HojaLibro, fila: number, columna: number): ValorCelda;
  numDe(valor: ValorCelda): number | null;
  strDe(valor: ValorCelda): string;
  formulaDe(hoja: HojaLibro, fila: number, columna: number): string | null;
}

// ——— Redondeos de S10: los mismos con que el motor calcula después sus partidas ———

export const R2 = r2;
export const R4 = (x: number): number => roundHalfAwayFromZero(x, 4);
export const R8 = (x: number): number => roundHalfAwayFromZero(x, 8);

// ——— Valores ———

const DECIMAL = /^[+-]?\d+(\.\d+)?$/;

/** También el escrito como texto: "1,250.75", "1 250,75", "S/ 250.00". */
export function numDe(valor: ValorCelda): number | null {
  // Dates, booleans and null fail the typeof check below and give null, as do NaN and the
  // infinities.
  const n = typeof valor === "string" ? parseNumero(valor) : valor;
  return typeof n === "number" && Number.isFinite(n) ? n : null;
}

export function fechaIsoDeValor(valor: ValorCelda): string | null {
  if (valor instanceof Date) {
    // toISOString throws on an invalid Date, so that case has to leave first. The day kept is the
    // UTC one.
    return Number.isNaN(valor.getTime()) ? null : valor.toISOString().slice(0, 10);
  }
  const escrita = texto(valor);
  // Anchored only at the start, so a time after the date is dropped: "2024-03-15 10:30" gives
  // "2024-03-15".
  const iso = /^\d{4}-\d{2}-\d{2}/.exec(escrita);
  if (iso) return iso[0];
  // The day comes first: "5/3/2024" becomes "2024-03-05". With no match, the empty array leaves
  // the parts undefined and the result is null.
  const [, dia, mes, anio] = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})$/.exec(escrita) ?? [];
  return dia && mes ? `${anio}-${mes.padStart(2, "0")}-${dia.padStart(2, "0")}` : null;
}

const strDe = (valor: ValorCelda): string =>
  valor instanceof Date ? (fechaIsoDeValor(valor) ?? "") : texto(valor);

export function unidadNormalS10(und: string): string {
  const limpia = und.trim();
  return /^%\s*mo$/i.test(limpia) ? "%MO" : limpia || "und";
}

// ——— Hojas y referencias ———

const normalizarNombreHoja = (nombre: string): string =>
  nombre
    .replace(/^'+|'+$/g, "")
    .trim()
    .toLowerCase();

/**
 * Base 26 with A as 1 and no zero digit: "AB" is 1 * 26 + 2 = 28.
 */
const colANum = (letras: string): number =>
  [...letras.toUpperCase()].reduce((n, letra) => n * 26 + letra.charCodeAt(0) - 64, 0);

// Sin comillas, el nombre de una hoja no lleva signos de operación: "A1*Costos!B2" es un producto.
const REFERENCIA = /^\s*(?:(?:'([^'!]+)'|([^'!+\-*/(),]+))!)?\$?([A-Z]{1,3})\$?(\d+)\s*$/i;
/**
 * The first group is greedy, so the split falls on the last comma: "ROUND(ROUND(A1,2)*B1,2)"
 * leaves "ROUND(A1,2)*B1" inside.
 */
const REDONDEADO = /^ROUND\((.*),\s*(\d+)\s*\)$/is;
const SUMA_DE_COLUMNA = /^SUM\(([A-Z]{1,3})(\d+):([A-Z]{1,3})(\d+)\)$/i;
/**
 * One product with at most one divisor, as in "A1*B1/100"; a plus sign or a second "*" or "/"
 * prevents the match.
 */
const PRODUCTO = /^([^*/+]+)\*([^*/+]+)(?:\/([^*/+]+))?$/;

/** S10 no encadena más fórmulas ni las anida tanto; un libro hecho a mano podría agotar la pila. */
const MAX_ENCADENADAS = 300;
const MAX_ANIDADAS = 8;

export function crearLector(libro: readonly HojaLibro[]): LectorS10 {
  const hojas = new Map(libro.map(hoja => [normalizarNombreHoja(hoja.nombre), hoja]));
  // Results by sheet, row and column. A null result is stored too, which is why the lookup
  // compares with undefined.
  const calculadas = new Map<string, ValorCelda>();
  // Cells of the chain being evaluated right now: finding one again means a cycle, and the size of
  // the set is the depth of the chain.
  const enCurso = new Set<string>();

  const formulaDe = ({ formulas }: HojaLibro, fila: number, columna: number): string | null =>
    formulas.size === 0 ? null : (formulas.get(`${fila},${columna}`) ?? null);

  function leer(hoja: HojaLibro, fila: number, columna: number): ValorCelda {
    const valor = hoja.filas[fila - 1]?.[columna - 1] ?? null;
    // A stored number, text or date wins over the formula. Null and booleans do not count as a
    // result, but they are what comes back if the cell has no formula.
    if (valor !== null && typeof valor !== "boolean") return valor;
    const formula = formulaDe(hoja, fila, columna);
    return formula ? calcular(hoja, formula, `${hoja.nombre}!${fila}:${columna}`) : valor;
  }

  function calcular(hoja: HojaLibro, formula: string, celda: string): ValorCelda {
    const hecha = calculadas.get(celda);
    if (hecha !== undefined) return hecha;
    // Una fórmula que depende de sí misma no vale nada.
    if (enCurso.has(celda) || enCurso.size >= MAX_ENCADENADAS) return null;
    enCurso.add(celda);
    const escrita = formula.trim().replace(/^=/, "");
    const referencia = REFERENCIA.exec(escrita);
    // A bare reference keeps the type of its target, so it can yield text or a date; any other
    // expression yields a number or null.
    const valor = referencia ? valorDe(hoja, referencia) : numeroDe(hoja, escrita);
    enCurso.delete(celda);
    calculadas.set(celda, valor);
    return valor;
  }

  function valorDe(hoja: HojaLibro, [, entreComillas, suelta, letras, fila]: RegExpExecArray): ValorCelda {
    const nombre = entreComillas ?? suelta;
    // A named sheet that is not in the book gives null instead of falling back to the current one.
    const destino = nombre === undefined ? hoja : hojas.get(normalizarNombreHoja(nombre));
    return destino ? leer(destino, Number(fila), colANum(letras!)) : null;
  }

  function numeroDe(hoja: HojaLibro, expresion: string, nivel = 0): number | null {
    if (nivel > MAX_ANIDADAS) return null;
    const e = expresion.trim();
    const parte = (escrita: string) => numeroDe(hoja, escrita, nivel + 1);
    if (DECIMAL.test(e)) return Number(e);
    const referencia = REFERENCIA.exec(e);
    if (referencia) {
      const valor = valorDe(hoja, referencia);
      // Inside arithmetic, text counts only when it is a plain decimal: "12.5" is 12.5 and "abc"
      // is 0. Blanks and dates are 0 as well.
      if (typeof valor === "string") return DECIMAL.test(valor.trim()) ? Number(valor) : 0;
      return typeof valor === "number" ? valor : 0;
    }
    const [, interior, decimales] = REDONDEADO.exec(e) ?? [];
    if (interior !== undefined) {
      const n = parte(interior);
      return n === null ? null : finito(roundHalfAwayFromZero(n, Number(decimales)));
    }
    const suma = SUMA_DE_COLUMNA.exec(e);
    // A range across two columns is not added up; it matches none of the later forms and ends in
    // null.
    if (suma && colANum(suma[1]!) === colANum(suma[3]!)) return sumar(hoja, suma);
    // Only plain additions get here. A minus is not split, so "A1-B1+C1" has an unreadable addend
    // and is null as a whole.
    if (/^[^*/()]*\+[^*/()]*$/.test(e)) {
      const sumandos = e.split("+").map(parte);
      return sumandos.includes(null) ? null : sumandos.reduce<number>((total, n) => total + n!, 0);
    }
    const [, a, b, divisor = "1"] = PRODUCTO.exec(e) ?? [];
    if (!a || !b) return null;
    const [x, y, z] = [a, b, divisor].map(parte);
    // !z covers both an unreadable divisor and zero, so dividing by zero gives null.
    return x == null || y == null || !z ? null : finito((x * y) / z);
  }

  function sumar(hoja: HojaLibro, [, letras, desde, , hasta]: RegExpExecArray): number {
    const columna = colANum(letras!);
    let total = 0;
    // Stopping at the last row of the sheet keeps "SUM(A1:A1048576)" from walking a million empty
    // rows.
    for (let fila = Number(desde); fila <= Math.min(Number(hasta), hoja.filas.length); fila++) {
      total += numDe(leer(hoja, fila, columna)) ?? 0;
    }
    return total;
  }

  return { hojas, leer, numDe, strDe, formulaDe };
}

const finito = (n: number): number | null => (Number.isFinite(n) ? n : null);
