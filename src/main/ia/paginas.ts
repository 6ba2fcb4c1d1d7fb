// Lo que el asistente lee de la obra, en páginas que caben en una respuesta.
import { esRegistro } from "@marevia/shared/base/leer";

const MAX_FILAS = 300;
const MAX_BYTES = 48_000;
const MAX_TEXTO = 1000;
const MAX_LISTA = 50;

export interface Pagina<F> {
  filas: F[];
  total: number;
  /** Desde dónde sigue, o null si no queda nada. */
  siguiente: number | null;
}

/** Al menos una fila, aunque sola pase del límite. */
export function paginar<T, F>(todas: readonly T[], desde: number, leer: (fila: T) => F): Pagina<F> {
  const filas: F[] = [];
  let bytes = 0;
  for (const leida of todas.slice(desde, desde + MAX_FILAS)) {
    const fila = leer(leida);
    bytes += bytesDe(fila);
    if (filas.length > 0 && bytes > MAX_BYTES) break;
    filas.push(fila);
  }
  const fin = desde + filas.length;
  return { filas, total: todas.length, siguiente: fin < todas.length ? fin : null };
}

const bytesDe = (fila: unknown): number => Buffer.byteLength(JSON.stringify(fila));
export const cabe = (fila: unknown): boolean => bytesDe(fila) <= MAX_BYTES;

/** Sin vacíos, bytes ni sustentos, con los textos largos cortados y las cifras sin restos binarios. */
export function legible(valor: unknown): unknown {
  if (typeof valor === "number") return Number(valor.toPrecision(12));
  if (typeof valor === "string") return valor.length > MAX_TEXTO ? `${valor.slice(0, MAX_TEXTO)}…` : valor;
  if (Array.isArray(valor)) return valor.slice(0, MAX_LISTA).map(legible);
  if (!esRegistro(valor)) return valor;
  return Object.fromEntries(
    Object.entries(valor).flatMap(([clave, suyo]) => (esDato(clave, suyo) ? [[clave, legible(suyo)]] : [])),
  );
}

const esDato = (clave: string, valor: unknown): boolean =>
  valor !== null &&
  valor !== undefined &&
  valor !== "" &&
  clave !== "adjuntos" &&
  !ArrayBuffer.isView(valor) &&
  !(typeof valor === "string" && valor.startsWith("data:"));
