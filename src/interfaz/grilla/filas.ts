// Qué filas y columnas se ven, y en qué orden.

import { normaliza } from "@marevia/shared/base/leer";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { esErrorMotor, esNumeroFinito, MOTIVO_REVISAR, motivoFila } from "@marevia/shared/texto/valor-motivo";
import { formatoNumero } from "../nucleo/formato";
import { estaVacio, textoCelda } from "./celda";
import { type ValoresEnCurso, valoresPorMostrar } from "./guardado";
import { type ColumnaGrilla, type FilaGrilla, ID_FILA_NUEVA } from "./tipos";

/** Campos que no se muestran porque ninguna fila trae nada en ellos. Sin filas, la descripción llena la hoja. */
export const camposSinDatos = (
  columnas: readonly ColumnaGrilla[],
  filas: readonly FilaGrilla[],
): ReadonlySet<string> =>
  new Set(
    columnas
      .filter(({ siDatos, crecer }) => siDatos && (filas.length > 0 || !crecer))
      .filter(({ campo }) => filas.every(fila => estaVacio(fila[campo])))
      .map(({ campo }) => campo),
  );

/** Pone sobre las filas lo que se acaba de escribir y la vista aún no trae. */
export function conValoresEnCurso(
  filas: readonly FilaGrilla[],
  enCurso: Map<string, ValoresEnCurso>,
  ahora: number,
): FilaGrilla[] {
  if (enCurso.size === 0) return [...filas];
  return filas.map(fila => {
    const valores = enCurso.get(fila.id);
    if (!valores) return fila;
    const visibles = valoresPorMostrar(valores, fila, ahora);
    if (valores.size === 0) enCurso.delete(fila.id);
    return { ...fila, ...visibles };
  });
}

/** Decide si una fila pasa la búsqueda y los filtros, que llegan normalizados; recuerda el texto de cada fila entre teclas. */
export function buscadorDeFilas(columnas: readonly ColumnaGrilla[], regimen: string) {
  const textos = new WeakMap<FilaGrilla, string[]>();
  const textosDe = (fila: FilaGrilla) => {
    let hechos = textos.get(fila);
    if (!hechos) {
      hechos = columnas.map(columna => normaliza(textoCelda(columna, fila, regimen)));
      textos.set(fila, hechos);
    }
    return hechos;
  };
  /** Los filtros van por posición de columna. */
  return (fila: FilaGrilla, busqueda: string, filtros: ReadonlyMap<number, string>): boolean => {
    if (fila.id === ID_FILA_NUEVA) return true;
    const celdas = textosDe(fila);
    if (busqueda && !celdas.some(texto => texto.includes(busqueda))) return false;
    for (const [columna, filtro] of filtros) if (!celdas[columna]?.includes(filtro)) return false;
    return true;
  };
}

/** Suma de lo que muestra una columna; los títulos y grupos ya traen la suya y no cuentan. */
export const sumarColumna = (campo: string, filas: readonly FilaGrilla[], dec = 2): number =>
  filas.reduce((suma, fila) => {
    const valor = fila[campo];
    return esNumeroFinito(valor) && !esSintetica(fila) ? suma + roundHalfAwayFromZero(valor, dec) : suma;
  }, 0);

const porRevisar = (campo: string) => (fila: FilaGrilla) =>
  !esSintetica(fila) &&
  (esErrorMotor(fila[campo]) || fila[campo] === MOTIVO_REVISAR) &&
  // Los índices de los meses que vienen siempre faltan: lo ya valorizado sí se suma.
  motivoFila(fila) === MOTIVO_REVISAR;

/** El total de una columna. Con una cifra por revisar no es el total: se dice eso. */
export const textoTotal = (campo: string, filas: readonly FilaGrilla[], dec = 2): string =>
  filas.some(porRevisar(campo)) ? MOTIVO_REVISAR : formatoNumero(sumarColumna(campo, filas, dec), dec);
