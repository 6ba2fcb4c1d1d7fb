import { isnum, NAE, type Valor } from "./valores";

/** Un valor donde la regla exige un número: lo vacío y los textos también son un error. */
export function numero(v: Valor): number {
  if (!isnum(v)) throw NAE;
  return v;
}
