// De una columna de la grilla a lo que la hoja necesita para dibujarla.

import { conImpuesto } from "@marevia/shared/texto/internacional";
import { MOTIVO_REVISAR } from "@marevia/shared/texto/valor-motivo";
import { medir, medirMayor } from "../nucleo/medir";
import { columnaEditable, esExacta, esTipoNumerico, estaVacio } from "./celda";
import { medirDatos } from "./medidas";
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
  /** El de un estado sin su causa: cambia sola con lo que se escribe en otras. */
  resumido?: number;
  /** Vacía en todas las filas: le basta el ancho de su título. */
  estrecha: boolean;
  aLaVista: boolean | undefined;
  total: boolean;
  /** Clases de sus celdas y de su encabezado. */
  clase: string;
}

const MINIMO_CRECE = 200;
// Lo que se corre el texto de una partida bajo sus títulos.
const CORRIDO = 40;
// Con textos más cortos cede el resto a las columnas que se cortarían.
const MINIMO_CRECE_CON_DATOS = 130;
const MAXIMO_CRECE = 460;
const ANCHO = 100;
// En él caben 999,999.99 y una fecha.
const IMPORTE = 90;
const LISTA = 72;
// Márgenes y borde; la letra dibujada mide hasta un píxel más que la suma de las suyas.
export const RELLENO = 12;
const LETRA_TITULO = 11;
// Un título en más líneas alargaría el encabezado; las palabras no lo parten en líneas iguales.
const LINEAS_TITULO = 2.4;
// Donde no hay lugar para todo, una frase se corta antes que dejar fuera de la vista a un importe; un estado
// o el número de un documento, no.
const TEXTO_CORTO = 200;
const FRASE_CORTADA = 130;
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

export function columnaDibujada(
  columna: ColumnaGrilla,
  editable: boolean,
  titulo: string,
  filas: readonly FilaGrilla[],
  letra: number,
): ColumnaDibujada {
  const { campo, tipo, ayuda, formato, crecer = false } = columna;
  const minimoCrece = MINIMO_CRECE + (columna.corrida ? CORRIDO : 0);
  const preferido = Math.max(columna.ancho ?? ANCHO, ANCHO_MIN_COLUMNA[tipo] ?? 0);
  // Lo que se lee puede salir de otros campos de la fila.
  const vacia = filas.every(fila => estaVacio(formato ? formato(fila[campo], fila) : fila[campo]));
  // Al escribir, un estado pasa de «OK» a «Revisar», y su columna no se mueve; tampoco con la primera fila.
  const deLista = columna.clase || vacia;
  const cambiante =
    tipo === "estado" ? medir(MOTIVO_REVISAR) : deLista ? medirMayor(columna.opciones ?? []) : 0;
  const dato = Math.max(medirDatos(columna, filas), cambiante) * letra + RELLENO;
  const exacto = esExacta(tipo);
  const entero = exacto ? dato : Math.min(dato, crecer || tipo === "estado" ? MAXIMO_CRECE : TEXTO_LARGO);
  const palabra = medirMayor(titulo.split(/\s+/));
  // Donde se va a escribir, lo que se escriba ya tiene su lugar; también el importe o la fecha que se calculen de ello.
  const seEscribe = columnaEditable(columna);
  const deImporte = seEscribe ? exacto : tipo === "num" || tipo === "fecha";
  const deTexto = seEscribe ? Math.max(LISTA, Math.min(IMPORTE, dato)) : 0;
  const reserva = !vacia || !editable ? 0 : deImporte ? IMPORTE : deTexto;
  const rotulo = Math.max(
    Math.max(palabra, medir(titulo) / LINEAS_TITULO) * LETRA_TITULO + RELLENO,
    Math.min(preferido, reserva),
  );
  const minimo =
    filas.length > 0 ? Math.min(minimoCrece, Math.max(dato, MINIMO_CRECE_CON_DATOS)) : minimoCrece;
  const estrecha = !crecer && vacia && filas.length > 0;
  const justo = estrecha
    ? rotulo
    : Math.max(
        rotulo,
        exacto || (!crecer && entero <= TEXTO_CORTO) ? entero : crecer ? minimo : FRASE_CORTADA,
      );
  return {
    campo,
    titulo,
    globo: ayuda ? `${titulo}\n${conImpuesto(ayuda)}` : titulo,
    justo: Math.ceil(justo),
    entero: Math.ceil(estrecha ? rotulo : Math.max(justo, entero)),
    ancho: Math.ceil(estrecha ? Math.max(rotulo, dato) : Math.max(justo, dato, crecer ? 0 : preferido)),
    crece: crecer,
    ...(tipo === "estado" && { resumido: Math.ceil(Math.max(rotulo, cambiante * letra + RELLENO)) }),
    estrecha,
    aLaVista: columna.aLaVista,
    total: columna.total ?? false,
    clase: claseColumna(columna, editable),
  };
}
