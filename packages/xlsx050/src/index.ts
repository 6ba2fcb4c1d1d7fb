// Un libro de Marevia 0.5.0, la edición en hoja de cálculo: lo que alguien escribió y lo que el libro calculó.
import { type Cache050, readCached } from "./cached";
import { Conv, type Hoja050 } from "./grid";
import { type Filas050, type Input050, readInput } from "./input";
import { HOJAS_PROPIAS } from "./layout";

export interface Lectura050 {
  input: Input050;
  cached: Cache050;
  /** Lo que se reinterpretó o se dejó vacío. */
  avisos: string[];
  filas: Filas050;
}

const faltantes = (libro: readonly Hoja050[]): string[] =>
  HOJAS_PROPIAS.filter(nombre => !libro.some(hoja => hoja.nombre === nombre));

export const esLibro050 = (libro: readonly Hoja050[]): boolean => faltantes(libro).length === 0;

export function readWorkbook050(
  libro: readonly Hoja050[],
  { newId = () => crypto.randomUUID() }: { newId?: () => string } = {},
): Lectura050 {
  const faltan = faltantes(libro);
  if (faltan.length > 0) {
    throw new Error(`El archivo no es un libro Marevia 0.5.0 (faltan las hojas ${faltan.join(", ")}).`);
  }
  const hojas = new Map(libro.map(hoja => [hoja.nombre, hoja]));
  const hoja = (nombre: string): Hoja050 => {
    const suya = hojas.get(nombre);
    if (!suya) throw new Error(`Falta la hoja ${nombre}`);
    return suya;
  };
  const conv = new Conv();
  const { input, filas } = readInput({ hoja, conv, newId });
  return { input, cached: readCached(hoja, filas), avisos: conv.avisos, filas };
}
