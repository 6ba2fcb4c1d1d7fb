// Lo que las etapas recuerdan de una misma obra.
import { type ClaveLista, TABLA_DE_CLAVE } from "../entrada";
import type { ObraInput } from "../tipos";
import { Memoria } from "../util/memoria";

/** Una edición cambia una o dos tablas: por cualquiera de las otras se reconoce la obra. */
const TABLAS_PROPIAS = ["partidas", "apu", "contrato", "avances", "metrados"] as const;

const memorias = new WeakMap<object, Memoria>();
/** La memoria vive lo que vivan las listas de la obra. Con una lista que puede cambiar no se recuerda nada. */
export function memoriaDe(input: ObraInput): Memoria {
  const listas = Object.keys(TABLA_DE_CLAVE).filter(clave => clave !== "proyecto") as ClaveLista[];
  if (!listas.every(clave => Object.isFrozen(input[clave]))) return new Memoria();
  const propias = TABLAS_PROPIAS.map(clave => input[clave]).filter(lista => lista.length > 0);
  const memoria = propias.map(lista => memorias.get(lista)).find(m => m !== undefined) ?? new Memoria();
  for (const lista of propias) memorias.set(lista, memoria);
  return memoria;
}
