// De una columna de la grilla a lo que la hoja necesita para dibujarla.

import { formatoNumero, formatoPorcentaje } from "../nucleo/formato";
import { medirTexto } from "../nucleo/medir";
import { columnaEditable, esTipoNumerico } from "./celda";
import { sumarColumna } from "./filas";
import { ANCHO_MIN_COLUMNA, type ColumnaGrilla, type FilaGrilla } from "./tipos";

export interface ColumnaDibujada {
  campo: string;
  titulo: string;
  /** Globo del encabezado. */
  globo: string;
  /** Lo menos que toma: las cifras, los códigos y las palabras del título nunca se cortan. */
  justo: number;
  /** Con él se leen enteros todos sus datos. */
  entero: number;
  /** El que toma donde hay lugar. */
  ancho: number;
  crece: boolean;
  /** Clases de sus celdas y de su encabezado. */
  clase: string;
}

const MINIMO_CRECE = 200;
const MAXIMO_CRECE = 460;
const ANCHO = 100;
const RELLENO = 11;
const LETRA_TITULO = 11;
// Un título en más líneas alargaría el encabezado; las palabras no lo parten en líneas iguales.
const LINEAS_TITULO = 2.4;
// Donde no hay lugar para todo, un texto se corta antes que dejar fuera de la vista a un importe.
const TEXTO_CORTO = 86;
const TEXTO_LARGO = 260;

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

const letras: number[] = [];

/** Lo que mide una letra, en altos de letra; todas las cifras de la hoja, y el guion, lo que el cero. */
function medirLetra(codigo: number): number {
  const letra = String.fromCharCode(codigo).replace(/[\d-]/, "0");
  const ancho = (medirTexto(letra, { peso: 600, tamano: 100 }) ?? 0) / 100;
  letras[codigo] = ancho;
  return ancho;
}

/** Sumar letras ya medidas tarda mucho menos que medir los textos de miles de filas. */
function medir(texto: string): number {
  let ancho = 0;
  for (let i = 0; i < texto.length; i++) {
    const codigo = texto.charCodeAt(i);
    ancho += letras[codigo] ?? medirLetra(codigo);
  }
  return ancho;
}

const medirMayor = (textos: readonly string[]): number =>
  textos.reduce((mayor, texto) => Math.max(mayor, medir(texto)), 0);

const medidas = new WeakMap<ColumnaGrilla, { filas: string; ancho: number }>();

/** Se miden de nuevo cuando hay otras filas: corregir un texto no mueve las columnas. */
function medirTextos(columna: ColumnaGrilla, filas: readonly FilaGrilla[]): number {
  const cuales = `${filas.length} ${filas[0]?.id} ${filas.at(-1)?.id}`;
  const antes = medidas.get(columna);
  if (antes?.filas === cuales) return antes.ancho;
  const ancho = medirMayor(filas.map(fila => String(fila[columna.campo] ?? "")));
  medidas.set(columna, { filas: cuales, ancho });
  return ancho;
}

/** El ancho del dato más largo de una columna; en una de cifras cuenta también su total. */
function medirDatos(columna: ColumnaGrilla, filas: readonly FilaGrilla[]): number {
  const { campo, tipo, dec, total } = columna;
  if (tipo === "fecha") return medir("00/00/0000");
  if (tipo === "fechahora") return medir("00/00/0000 00:00");
  if (!esTipoNumerico(tipo)) return medirTextos(columna, filas);
  let mayor = total ? Math.abs(sumarColumna(campo, filas)) : 0;
  for (const fila of filas) {
    const valor = fila[campo];
    if (typeof valor === "number" && Math.abs(valor) > mayor) mayor = Math.abs(valor);
  }
  if (mayor === 0) return 0;
  return medir(
    tipo === "pct" ? formatoPorcentaje(mayor, dec) : formatoNumero(mayor, tipo === "int" ? 0 : dec),
  );
}

export function columnaDibujada(
  columna: ColumnaGrilla,
  editable: boolean,
  titulo: string,
  filas: readonly FilaGrilla[],
  letra: number,
): ColumnaDibujada {
  const { campo, tipo, ayuda, crecer = false } = columna;
  const preferido = Math.max(columna.ancho ?? ANCHO, ANCHO_MIN_COLUMNA[tipo] ?? 0);
  const dato = medirDatos(columna, filas) * letra + RELLENO;
  const exacto = esTipoNumerico(tipo) || tipo === "codigo" || tipo === "fecha" || tipo === "fechahora";
  const entero = exacto ? dato : Math.min(dato, crecer ? MAXIMO_CRECE : TEXTO_LARGO);
  const palabra = medirMayor(titulo.split(/\s+/));
  const rotulo = Math.max(palabra, medir(titulo) / LINEAS_TITULO) * LETRA_TITULO + RELLENO;
  const justo = Math.max(rotulo, crecer ? MINIMO_CRECE : exacto ? dato : Math.min(entero, TEXTO_CORTO));
  return {
    campo,
    titulo,
    globo: ayuda ? `${titulo}\n${ayuda}` : titulo,
    justo: Math.ceil(justo),
    entero: Math.ceil(Math.max(justo, entero)),
    ancho: Math.ceil(Math.max(justo, entero, crecer ? 0 : preferido)),
    crece: crecer,
    clase: claseColumna(columna, editable),
  };
}
