// Valores de celda: su conversión, su aritmética y su comparación, como en la hoja de cálculo.
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";

/**
 * El único error del motor. Dentro de una celda viaja lanzado, por eso no es un Error: no guarda la pila. Es un
 * symbol, y su tipo un literal que ningún dato usa: el de un symbol se pierde al guardarlo en una lista.
 */
export const NAE = Symbol("#N/A") as unknown as 404n;
/** El texto con que el error sale en los resultados. */
export const NA = "#N/A";

/** Valor de un campo de entrada; lo vacío es null. */
export type Dato = number | string | boolean | null;
/** Valor de una celda. Lo vacío calculado es "", que no es lo mismo que null: no suma como 0. */
export type Celda = Dato | typeof NAE;
export type Celdas<Columna extends string> = { [C in Columna]: Celda };
/** Lo que aceptan las funciones de celda: una columna ausente se lee como null. */
export type Valor = Celda | undefined;

/** El valor de una fórmula; el error lanzado dentro de ella pasa a ser su valor. */
export function cell<T>(formula: () => T): T | typeof NAE {
  try {
    return formula();
  } catch (e) {
    if (e === NAE) return NAE;
    throw e;
  }
}

/** Como `cell`, con otro valor (o fórmula) en lugar del error. */
export function iferror<T, U>(formula: () => T, alterno: U | (() => U)): T | U {
  try {
    return formula();
  } catch (e) {
    if (e !== NAE) throw e;
    return typeof alterno === "function" ? (alterno as () => U)() : alterno;
  }
}

export function chk<T>(v: T): Exclude<T, typeof NAE> {
  if (v === NAE) throw NAE;
  return v as Exclude<T, typeof NAE>;
}

export const isErr = (v: unknown): v is typeof NAE => v === NAE;

const NUMERO = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?\s*$/;

/** El número escrito en un texto, o null: "1,5" y "" no son números; "5." y " -2e3 " sí. */
export function numText(s: string): number | null {
  const c = s.charCodeAt(0);
  if (c > 57 && c < 160) return null; // empieza con letra: lo usual en un código
  if (!NUMERO.test(s)) return null;
  const n = Number(s);
  return Number.isFinite(n) ? n : null;
}

/** El valor como operando: lo vacío es 0 y un texto que no es número es un error. */
export function num2(v: Valor): number {
  if (typeof v === "number") return v;
  if (v === null || v === undefined) return 0;
  if (typeof v === "boolean") return v ? 1 : 0;
  const n = typeof v === "string" ? numText(v) : null;
  if (n === null) throw NAE;
  return n;
}
export { num2 as num };

/** Un importe que falta, o que no es un número, no suma. */
export const siNumero = (v: unknown): number => (typeof v === "number" ? v : 0);

/** Un valor donde la regla exige un número: lo vacío y los textos también son un error. */
export function exigir(v: Valor): number {
  if (typeof v !== "number") throw NAE;
  return v;
}

/** La función N: solo cuentan los números y VERDADERO; ni siquiera un texto numérico. */
export function N(v: Valor): number {
  if (typeof v === "number") return v;
  if (v === NAE) throw NAE;
  return v === true ? 1 : 0;
}

export const isnum = (v: unknown): v is number => typeof v === "number";
export const esPositivo = (v: unknown): v is number => typeof v === "number" && v > 0;
export const blank = (v: Valor): boolean => {
  if (v === NAE) throw NAE;
  return v === null || v === undefined || v === "";
};
export const nb = (v: Valor): boolean => !blank(v);
/** Como `blank`, pero un error cuenta como lleno. */
export const empty = (v: Valor): v is null | undefined | "" => v === null || v === undefined || v === "";

/** CONTARA sobre los campos de una fila. */
export function countaRow<C extends string>(
  fila: { readonly [K in C]?: Valor },
  campos: readonly C[],
): number {
  let n = 0;
  for (const c of campos) if (!empty(fila[c])) n++;
  return n;
}

const TOLERANCIA = 2 ** -48;

/** Igualdad con la tolerancia de la hoja de cálculo, relativa al primer operando. */
export const approxEq = (a: number, b: number): boolean =>
  a === b || Math.abs(a - b) < Math.abs(a) * TOLERANCIA;

/** Suma que da exactamente 0 cuando los operandos se anulan. */
export const add = (a: number, b: number): number => (a < 0 !== b < 0 && approxEq(a, -b) ? 0 : a + b);
/** Resta que da exactamente 0 cuando los operandos se anulan. */
export const sub = (a: number, b: number): number => (a < 0 === b < 0 && approxEq(a, b) ? 0 : a - b);
export function div(a: number, b: number): number {
  if (b === 0) throw NAE;
  return a / b;
}

export const ROUND = (v: Valor, n: number): number => roundHalfAwayFromZero(num2(v), n);

/** Suma compensada: el total no depende del ruido de cada paso. */
export class Acc {
  #s = 0;
  #c = 0;
  add(x: number): void {
    const t = this.#s + x;
    this.#c += Math.abs(this.#s) >= Math.abs(x) ? this.#s - t + x : x - t + this.#s;
    this.#s = t;
  }
  get value(): number {
    return this.#s + this.#c;
  }
}

/** Suma los números; un error la hace error, lo demás no cuenta. */
export function SUM(valores: readonly Valor[]): number {
  const acc = new Acc();
  for (let i = 0; i < valores.length; i++) {
    const v = valores[i];
    if (typeof v === "number") acc.add(v);
    else if (v === NAE) throw NAE;
  }
  return acc.value;
}

export function COUNT(valores: Iterable<Valor>): number {
  let n = 0;
  for (const v of valores) if (typeof v === "number") n++;
  return n;
}

const clase = (v: Dato) => (typeof v === "number" ? 0 : typeof v === "string" ? 1 : 2);
const vacioDe = (v: Dato): Dato => (typeof v === "number" ? 0 : typeof v === "string" ? "" : false);

/** Orden de la hoja de cálculo: número < texto < lógico. Solo null toma la clase del otro lado, "" no. */
export function cmp(a: Valor, b: Valor): number {
  if (a === NAE || b === NAE) throw NAE;
  let x = a ?? null;
  let y = b ?? null;
  if (x === y) return 0;
  if (x === null) x = vacioDe(y);
  else if (y === null) y = vacioDe(x);
  if (typeof x === "number" && typeof y === "number") return approxEq(x, y) ? 0 : x < y ? -1 : 1;
  if (typeof x === "string" && typeof y === "string") {
    const p = x.toLowerCase();
    const q = y.toLowerCase();
    return p === q ? 0 : p < q ? -1 : 1;
  }
  if (x === y) return 0;
  const d = clase(x) - clase(y);
  return d !== 0 ? Math.sign(d) : x === true ? 1 : -1;
}

/** Un campo de lista solo se compara con sus opciones. */
type Comparable<A> = null extends A ? (string extends A ? Valor : A) : Valor;

export function eq<A extends Valor>(a: A, b: Comparable<A>): boolean {
  if (typeof a === "string" && typeof b === "string")
    return a === b || (a.length === b.length && a.toLowerCase() === b.toLowerCase());
  return cmp(a, b) === 0;
}
export const ne = (a: Valor, b: Valor): boolean => cmp(a, b) !== 0;
export const lt = (a: Valor, b: Valor): boolean => cmp(a, b) < 0;
export const le = (a: Valor, b: Valor): boolean => cmp(a, b) <= 0;
export const gt = (a: Valor, b: Valor): boolean => cmp(a, b) > 0;
