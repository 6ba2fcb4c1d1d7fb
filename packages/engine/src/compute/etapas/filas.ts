// Las filas normalizadas de un cálculo y lo que las etapas recuerdan de la misma obra.
import { type ClaveNorm, FIELDS, type FilaNorm, leerRows, TABLA_DE_CLAVE } from "../../entrada";
import type { ObraInput } from "../../tipos";
import { Memoria } from "../../util/memoria";

/** El detalle de los cierres no está aquí: se lee como llega. */
type ClaveLeida = Exclude<ClaveNorm, "cierreDetalle">;
export type Filas = { readonly [K in ClaveLeida]: readonly FilaNorm<K>[] };

export function leerFilas(input: ObraInput): Filas {
  const claves = (Object.keys(FIELDS) as ClaveNorm[]).filter(clave => clave !== "cierreDetalle");
  return Object.fromEntries(claves.map(clave => [clave, leerRows(input[clave], clave)])) as unknown as Filas;
}

/** Una edición cambia una o dos tablas: por cualquiera de las otras se reconoce la obra. */
const TABLAS_PROPIAS = ["partidas", "apu", "contrato", "avances", "metrados"] as const;

const memorias = new WeakMap<object, Memoria>();
const revisadas = new WeakSet<object>();

function esInmutable(filas: readonly object[]): boolean {
  if (revisadas.has(filas)) return true;
  if (!Object.isFrozen(filas) || !filas.every(Object.isFrozen)) return false;
  revisadas.add(filas);
  return true;
}

/** La normalización solo congela lo que no puede cambiar: sus tablas ya están revisadas. */
const todoInmutable = (input: ObraInput, filas: Filas): boolean =>
  (Object.keys(TABLA_DE_CLAVE) as (keyof ObraInput)[]).every(clave => {
    if (clave === "proyecto") return true;
    return clave in filas ? Object.isFrozen(filas[clave as ClaveLeida]) : esInmutable(input[clave]);
  });

/** La memoria vive lo que vivan las listas de la obra. Con una lista que puede cambiar no se recuerda nada. */
export function memoriaDe(input: ObraInput, filas: Filas): Memoria {
  if (!todoInmutable(input, filas)) return new Memoria();
  const propias = TABLAS_PROPIAS.map(clave => input[clave]).filter(lista => lista.length > 0);
  const memoria = propias.map(lista => memorias.get(lista)).find(m => m !== undefined) ?? new Memoria();
  for (const lista of propias) memorias.set(lista, memoria);
  return memoria;
}
