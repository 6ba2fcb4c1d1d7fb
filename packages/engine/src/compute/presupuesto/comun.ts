// Lo que comparten las hojas del presupuesto.
import type { Celda, Dato } from "../../tipos";
import { Acc, empty, esPositivo, NAE, str, type Valor } from "../../util/xl";

export const isNonNeg = (v: Valor): v is number => typeof v === "number" && v >= 0;
export const esJornada = (v: Valor): v is number => esPositivo(v) && v <= 24;

export const itemText = (item: Dato): string => str(item);

/** El capítulo de un ítem: lo que va antes del primer punto. */
export function chapterOf(item: Dato): Dato {
  const texto = itemText(item);
  const punto = texto.indexOf(".");
  return punto < 0 ? item : texto.slice(0, punto);
}

/** Los subpresupuestos se comparan sin espacios y en mayúsculas. */
export const claveSubp = (subp: Valor): string => (empty(subp) ? "" : str(subp).trim().toUpperCase());
/** Un subpresupuesto como criterio: sin código solo coincide con lo vacío. */
export const critSubp = (subp: Dato): Celda => subp ?? "";

/** Una suma que se arma por partes: un error la anula y lo que no es número no cuenta. */
export class Suma {
  readonly #acc = new Acc();
  #mal = false;
  constructor(inicial: Valor = 0) {
    this.add(inicial);
  }
  add(v: Valor): void {
    if (typeof v === "number") this.#acc.add(v);
    else if (v === NAE) this.#mal = true;
  }
  get value(): number | typeof NAE {
    return this.#mal ? NAE : this.#acc.value;
  }
}
