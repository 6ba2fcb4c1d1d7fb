// Criterios de CONTAR.SI y SUMAR.SI, y la búsqueda exacta de COINCIDIR.
import { approxEq, type Celda, NAE, numText, type Valor } from "./valores";

/**
 * Tells whether one cell value meets a criterion already compiled, so a loop over rows never
 * parses the criterion again.
 */
export type Predicado = (v: Valor) => boolean;

const COMODIN = /[*?~]/;
/**
 * The two-character operators come first in the alternation; otherwise ">=10" would split into ">"
 * and "=10".
 */
const OPERADOR = /^(?:<=|>=|<>|<|>|=)/;
const ESPECIAL = /^[<=>]|[*?~]/;

/** Un criterio que ningún índice por clave puede responder. */
export const esEspecial = (x: string): boolean => ESPECIAL.test(x);

/**
 * The wildcards are stored as numbers and literal characters as strings, so an escaped "~*" stays
 * the string "*" and cannot be taken for a wildcard.
 */
const CUALQUIERA = 0;
const UNO = 1;

/**
 * Patrón con "*", "?" y "~", sin distinguir mayúsculas. Recorre el texto sin expresión regular: un código
 * con muchos asteriscos no puede detener el programa.
 */
export function wildRe(patron: string): { test(texto: string): boolean } {
  const p = patron.toLowerCase();
  const partes: (string | number)[] = [];
  for (let i = 0; i < p.length; i++) {
    const c = p.charAt(i);
    if (c === "*") partes.push(CUALQUIERA);
    else if (c === "?") partes.push(UNO);
    else partes.push(c === "~" && i + 1 < p.length ? p.charAt(++i) : c);
  }
  return {
    test(texto) {
      const t = texto.toLowerCase();
      let i = 0;
      let k = 0;
      // Only the last asterisk seen is remembered. Going back to it is enough, and it bounds the
      // work by roughly text length times pattern length. With "a*bc" on "abbc", the first "b" is
      // followed by "b" instead of "c", so the asterisk takes one character and "bc" then matches.
      let asterisco = -1;
      let desde = 0;
      while (i < t.length) {
        const parte = partes[k];
        if (parte === CUALQUIERA) {
          asterisco = k++;
          desde = i;
        } else if (parte === UNO || parte === t.charAt(i)) {
          i++;
          k++;
        } else if (asterisco >= 0) {
          k = asterisco + 1;
          i = ++desde;
        } else return false;
      }
      // Once the text is used up, the remaining asterisks can still match nothing; any other
      // leftover part means failure.
      while (partes[k] === CUALQUIERA) k++;
      return k === partes.length;
    },
  };
}

function igualA(resto: string): Predicado {
  if (resto === "") return v => v === null || v === undefined || v === "";
  const bajo = resto.toLowerCase();
  // A numeric criterion accepts numbers within tolerance, but texts only when spelled the same:
  // "5" takes 5 and "5", not "5.0".
  const x = numText(resto);
  if (x !== null)
    return v => (typeof v === "number" ? approxEq(v, x) : typeof v === "string" && v.toLowerCase() === bajo);
  if (COMODIN.test(resto)) {
    const patron = wildRe(resto);
    return v => typeof v === "string" && patron.test(v);
  }
  return v => typeof v === "string" && v.toLowerCase() === bajo;
}

function ordenado(op: string, resto: string): Predicado {
  const abajo = op.startsWith("<");
  const conIgual = op.length === 2;
  const x = numText(resto);
  // Near equality is decided before the order: 0.1 + 0.2 meets "<=0.3" and fails ">0.3", although
  // its binary value is slightly larger.
  if (x !== null) return v => typeof v === "number" && (approxEq(v, x) ? conIgual : abajo ? v < x : v > x);
  const bajo = resto.toLowerCase();
  return v => {
    if (typeof v !== "string") return false;
    const t = v.toLowerCase();
    return t === bajo ? conIgual : abajo ? t < bajo : t > bajo;
  };
}

export function compilarCriterio(c: Valor): Predicado {
  if (c === NAE) throw NAE;
  if (typeof c === "number") return v => typeof v === "number" && approxEq(v, c);
  if (typeof c === "boolean") return v => v === c;
  const texto = c ?? "";
  const op = OPERADOR.exec(texto)?.[0] ?? "";
  const resto = texto.slice(op.length);
  if (op === "" || op === "=") return igualA(resto);
  if (op !== "<>") return ordenado(op, resto);
  const igual = igualA(resto);
  // The negation also accepts blanks and other types, so "<>5" keeps "" and null. Errors are
  // excluded explicitly, since the inner predicate would reject them and the negation would let
  // them in.
  return v => v !== NAE && !igual(v);
}

const TOPE = 2048;
const TEXTO_MAXIMO = 256;
const criterios = new Map<Celda, Predicado>();

/** El criterio compilado. En un recorrido de filas se pide una sola vez, fuera del bucle. */
export function crit(c: Valor): Predicado {
  // Null, undefined and "" share one entry. The number 5 and the text "5" must remain separate
  // keys because they compile to different predicates.
  const clave = c ?? "";
  if (typeof clave === "string" && clave.length > TEXTO_MAXIMO) return compilarCriterio(clave);
  const hecho = criterios.get(clave);
  if (hecho) return hecho;
  const nuevo = compilarCriterio(clave);
  // A Map iterates in insertion order, so this drops the oldest entry added; a hit does not renew
  // its place.
  if (criterios.size >= TOPE) criterios.delete(criterios.keys().next().value as Celda);
  criterios.set(clave, nuevo);
  return nuevo;
}

export type Lector<F> = (fila: F) => Valor;
export type Condicion<F> = readonly [campo: Lector<F>, criterio: Valor];

/** Un solo predicado para varias condiciones a la vez. */
export function todas<F>(condiciones: readonly Condicion<F>[]): (fila: F) => boolean {
  // Criteria are compiled before any row is read, so an error criterion throws even with an empty
  // list. With no conditions, every row passes.
  const listas = condiciones.map(([campo, c]) => ({ campo, cumple: crit(c) }));
  return fila => listas.every(x => x.cumple(x.campo(fila)));
}

export function countifs<F>(filas: readonly F[], ...condiciones: Condicion<F>[]): number {
  const cumple = todas(condiciones);
  let n = 0;
  for (const f of filas) if (cumple(f)) n++;
  return n;
}

/** Posición, desde 1, de la primera aparición de cada valor. Un número nunca coincide con un texto. */
export class Matcher {
  readonly #posiciones = new Map<Celda, number>();

  constructor(valores: Iterable<Valor>) {
    let i = 0;
    for (const v of valores) {
      // Counted before the skip, so blanks and errors still occupy a position.
      i++;
      if (v === null || v === undefined || v === "" || v === NAE) continue;
      const clave = typeof v === "string" ? v.toLowerCase() : v;
      if (!this.#posiciones.has(clave)) this.#posiciones.set(clave, i);
    }
  }

  /** Como `match`, con 0 en lugar del error: para los recorridos largos. */
  pos(x: Valor): number {
    // An empty search value is looked up as the number 0, never as a blank, because blanks are not
    // indexed.
    if (x === null || x === undefined || x === "") return this.#posiciones.get(0) ?? 0;
    return this.#posiciones.get(typeof x === "string" ? x.toLowerCase() : x) ?? 0;
  }

  match(x: Valor): number {
    const p = this.pos(x);
    if (p === 0) throw NAE;
    return p;
  }

  has(x: Valor): boolean {
    return this.pos(x) > 0;
  }
}
