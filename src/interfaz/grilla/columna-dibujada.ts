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
const MUESTRA = 200;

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

/** Todas las cifras de la hoja, y el guion, miden lo que el cero. */
const medir = (texto: string, tamano: number): number =>
  medirTexto(texto.replaceAll(/[\d-]/g, "0"), { peso: 600, tamano }) ?? 0;

/** El ancho del texto más largo; entre los de largo parecido manda el que tiene letras más anchas. */
function medirMayor(textos: readonly string[], tamano: number): number {
  const largo = textos.reduce((mayor, texto) => Math.max(mayor, texto.length), 0);
  const candidatos = new Set(textos.filter(texto => texto.length >= largo * 0.75));
  return Math.max(0, ...[...candidatos].slice(0, MUESTRA).map(texto => medir(texto, tamano)));
}

/** Los textos que pueden ser los más anchos de una columna; en una de cifras cuenta también su total. */
function textosDe({ campo, tipo, dec, total }: ColumnaGrilla, filas: readonly FilaGrilla[]): string[] {
  if (tipo === "fecha") return ["00/00/0000"];
  if (tipo === "fechahora") return ["00/00/0000 00:00"];
  if (!esTipoNumerico(tipo)) return filas.map(fila => String(fila[campo] ?? ""));
  let mayor = total ? Math.abs(sumarColumna(campo, filas)) : 0;
  for (const fila of filas) {
    const valor = fila[campo];
    if (typeof valor === "number" && Math.abs(valor) > mayor) mayor = Math.abs(valor);
  }
  if (mayor === 0) return [];
  return [tipo === "pct" ? formatoPorcentaje(mayor, dec) : formatoNumero(mayor, tipo === "int" ? 0 : dec)];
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
  const dato = medirMayor(textosDe(columna, filas), letra) + RELLENO;
  const exacto = esTipoNumerico(tipo) || tipo === "codigo" || tipo === "fecha" || tipo === "fechahora";
  const entero = exacto ? dato : Math.min(dato, crecer ? MAXIMO_CRECE : TEXTO_LARGO);
  const palabra = medirMayor(titulo.split(/\s+/), LETRA_TITULO);
  const rotulo = Math.max(palabra, medir(titulo, LETRA_TITULO) / LINEAS_TITULO) + RELLENO;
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
