// Conteos y sumas agrupados (CONTAR.SI y SUMAR.SI) respondidos desde un índice.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { type Condicion, crit, esEspecial, type Lector, todas } from "./criterios";
import { Acc, type Celda, empty, NAE, numText, type Valor } from "./valores";

export const claveDe = (v: Valor): Celda =>
  typeof v === "string" ? (v === "" ? null : v.toLowerCase()) : (v ?? null);

/** Las claves con que un valor se encuentra en un índice: un texto numérico también halla su número. */
export function clavesDe(x: Valor): Celda[] {
  const clave = claveDe(x);
  const n = typeof clave === "string" ? numText(clave) : null;
  return n === null ? [clave] : [clave, n];
}

/** Las filas de un rango agrupadas por una columna. `cap` solo añade las filas en blanco que el rango no usa. */
export class Grp<F> {
  /** Por clave; las filas con error en la columna no están en ningún grupo. */
  readonly #grupos: Map<Celda, F[]>;
  /** Alguna clave es un número, que un texto numérico también halla. */
  readonly #conNumeros: boolean;
  #orden: Map<F, number> | undefined;

  constructor(
    readonly filas: readonly F[],
    readonly clave: Lector<F>,
    readonly cap: number,
  ) {
    this.#grupos = agruparPor(filas, f => claveDe(clave(f)));
    this.#grupos.delete(NAE);
    this.#conNumeros = Array.from(this.#grupos.keys()).some(k => typeof k === "number");
  }

  #unir(a: readonly F[], b: readonly F[]): readonly F[] {
    this.#orden ??= new Map(this.filas.map((f, i) => [f, i]));
    const orden = this.#orden;
    return [...a, ...b].sort((x, y) => orden.get(x)! - orden.get(y)!);
  }

  /** Las filas con ese mismo valor, sin leerlo como criterio. */
  iguales(x: Valor): readonly F[] {
    const clave = claveDe(x);
    const suyas = this.#grupos.get(clave);
    const n = this.#conNumeros && typeof clave === "string" ? numText(clave) : null;
    const comoNumero = n === null ? undefined : this.#grupos.get(n);
    return suyas && comoNumero ? this.#unir(suyas, comoNumero) : (suyas ?? comoNumero ?? []);
  }

  /** Las filas cuya clave cumple el criterio, en el orden de la hoja. */
  get(x: Valor): readonly F[] {
    if (x === NAE) throw NAE;
    if (typeof x !== "string" || !esEspecial(x)) return this.iguales(x);
    const cumple = crit(x);
    return this.filas.filter(f => cumple(this.clave(f)));
  }

  /** Las filas en blanco del rango, cuando un blanco cumple el criterio. */
  virtual(x: Valor): number {
    if (x === NAE) throw NAE;
    const enBlanco = this.cap - this.filas.length;
    if (enBlanco <= 0) return 0;
    const vacio = typeof x === "string" && esEspecial(x) ? crit(x)(null) : empty(x);
    return vacio ? enBlanco : 0;
  }

  count(x: Valor): number {
    return this.get(x).length + this.virtual(x);
  }
}

export function countG<F>(g: Grp<F>, x: Valor, ...condiciones: Condicion<F>[]): number {
  const cumple = todas(condiciones);
  let n = condiciones.every(([, c]) => crit(c)(null)) ? g.virtual(x) : 0;
  for (const f of g.get(x)) if (cumple(f)) n++;
  return n;
}

export function sumG<F>(g: Grp<F>, valor: Lector<F>, x: Valor, ...condiciones: Condicion<F>[]): number {
  const cumple = todas(condiciones);
  const acc = new Acc();
  for (const f of g.get(x)) {
    if (!cumple(f)) continue;
    const v = valor(f);
    if (typeof v === "number") acc.add(v);
    else if (v === NAE) throw NAE;
  }
  return acc.value;
}
