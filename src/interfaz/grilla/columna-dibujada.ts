// De una columna de la grilla a lo que la hoja necesita para dibujarla.

import { formatoNumero } from "../nucleo/formato";
import { columnaEditable, esTipoNumerico } from "./celda";
import { sumarColumna } from "./filas";
import { ANCHO_MIN_COLUMNA, type ColumnaGrilla, type FilaGrilla } from "./tipos";

export interface ColumnaDibujada {
  campo: string;
  titulo: string;
  /** Globo del encabezado. */
  globo: string;
  ancho: number;
  minimo: number;
  crece: boolean;
  /** Clases de sus celdas y de su encabezado. */
  clase: string;
}

const MINIMO = 40;
const MINIMO_CRECE = 200;
const ANCHO = 100;
// Píxeles por carácter, en el encabezado y en las cifras, y el relleno de la celda.
const LETRA = 6.5;
const CIFRA = 7.7;
const RELLENO = 14;
const CIFRAS_FECHA_HORA = 15;

const CLASE_TIPO: Partial<Record<ColumnaGrilla["tipo"], string>> = {
  estado: " gr-estado",
  codigo: " gr-codigo",
  memo: " gr-memo",
  fecha: " gr-fecha",
  fechahora: " gr-fecha",
};

function claseColumna(columna: ColumnaGrilla, editable: boolean): string {
  const uso = !columna.entrada
    ? "gr-calc"
    : editable && columnaEditable(columna)
      ? "gr-entrada"
      : "gr-entrada-bloq";
  return uso + (esTipoNumerico(columna.tipo) ? " gr-num" : (CLASE_TIPO[columna.tipo] ?? ""));
}

const largoPalabra = (texto: string) => Math.max(...texto.split(/\s+/).map(({ length }) => length));

/** Caracteres del número más largo de una columna, su total incluido. */
function cifrasDe({ campo, tipo, dec, total }: ColumnaGrilla, filas: readonly FilaGrilla[]): number {
  if (tipo === "fechahora") return CIFRAS_FECHA_HORA;
  if (!esTipoNumerico(tipo)) return 0;
  let mayor = total ? Math.abs(sumarColumna(campo, filas)) : 0;
  for (const fila of filas) {
    const valor = fila[campo];
    if (typeof valor === "number" && Math.abs(valor) > mayor) mayor = Math.abs(valor);
  }
  return formatoNumero(mayor, tipo === "int" ? 0 : dec).length;
}

/** La columna se ensancha hasta mostrar sus números enteros: un importe cortado se lee como otro. */
export function columnaDibujada(
  columna: ColumnaGrilla,
  editable: boolean,
  titulo: string,
  filas: readonly FilaGrilla[],
): ColumnaDibujada {
  const minimo = columna.crecer ? MINIMO_CRECE : (ANCHO_MIN_COLUMNA[columna.tipo] ?? MINIMO);
  const enteros = Math.max(largoPalabra(titulo) * LETRA, cifrasDe(columna, filas) * CIFRA) + RELLENO;
  return {
    campo: columna.campo,
    titulo,
    globo: columna.ayuda ? `${titulo}\n${columna.ayuda}` : titulo,
    ancho: Math.ceil(Math.max(columna.ancho ?? ANCHO, minimo, enteros)),
    minimo,
    crece: Boolean(columna.crecer),
    clase: claseColumna(columna, editable),
  };
}
