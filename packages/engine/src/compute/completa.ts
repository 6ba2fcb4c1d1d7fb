// La entrada con todas sus claves: una obra puede llegar sin proyecto o sin alguna tabla.
import { type ClaveLista, type FilaEntrada, TABLA_DE_CLAVE } from "../entrada";
import type { EntradaParcial, ObraInput } from "../tipos";
import { cierresCanonicos } from "./cerrados";

const VACIA: readonly FilaEntrada[] = Object.freeze([]);
const SIN_PROYECTO: FilaEntrada = Object.freeze({ id: "proyecto", ord: 0 });

/** No agrega ni quita campos a ninguna fila: que un campo exista, aunque vacío, ya dice algo de la obra. */
export function completa(input: EntradaParcial): ObraInput {
  const listas = {} as Record<ClaveLista, readonly FilaEntrada[]>;
  for (const clave of Object.keys(TABLA_DE_CLAVE) as (keyof ObraInput)[]) {
    if (clave === "proyecto") continue;
    const filas = input[clave];
    listas[clave] = Array.isArray(filas) ? filas : VACIA;
  }
  listas.cierres = cierresCanonicos(listas.cierres);
  return { proyecto: input.proyecto ?? SIN_PROYECTO, ...listas };
}
