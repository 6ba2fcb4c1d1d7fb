// Cuánto miden los datos de una columna y las filas con textos largos, en altos de letra.

import { formatoNumero, formatoPorcentaje } from "../nucleo/formato";
import { medir, medirMayor } from "../nucleo/medir";
import { esTipoNumerico } from "./celda";
import { sumarColumna } from "./filas";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

const MUCHAS = 500;

const medidas = new WeakMap<ColumnaGrilla, { filas: string; ancho: number }>();

/** Entre miles de filas, corregir un texto no cambia el ancho: solo se miden de nuevo si hay otras. */
function medirTextos(columna: ColumnaGrilla, filas: readonly FilaGrilla[]): number {
  const cuales = `${filas.length} ${filas[0]?.id} ${filas.at(-1)?.id}`;
  const antes = medidas.get(columna);
  if (filas.length > MUCHAS && antes?.filas === cuales) return antes.ancho;
  const { campo, formato } = columna;
  const ancho = medirMayor(
    filas.map(fila => String((formato ? formato(fila[campo], fila) : fila[campo]) ?? "")),
  );
  medidas.set(columna, { filas: cuales, ancho });
  return ancho;
}

/** El signo ocupa lo que una cifra más. */
const conSigno = (valor: number): number => (valor < 0 ? valor * -10 : valor);

/** El ancho del dato más largo de una columna; en una de cifras cuenta también su total. */
export function medirDatos(columna: ColumnaGrilla, filas: readonly FilaGrilla[]): number {
  const { campo, tipo, dec, total } = columna;
  if (tipo === "fecha") return medir("00/00/0000");
  if (tipo === "fechahora") return medir("00/00/0000 00:00");
  if (!esTipoNumerico(tipo)) return medirTextos(columna, filas);
  let mayor = total ? conSigno(sumarColumna(campo, filas)) : 0;
  let sinCalcular = false;
  for (const fila of filas) {
    const valor = fila[campo];
    if (typeof valor === "number") mayor = Math.max(mayor, conSigno(valor));
    else if (valor) sinCalcular = true;
  }
  const aviso = sinCalcular ? medir("Revisar") : 0;
  if (mayor === 0) return aviso;
  const cifra =
    tipo === "pct" ? formatoPorcentaje(mayor, dec) : formatoNumero(mayor, tipo === "int" ? 0 : dec);
  return Math.max(aviso, medir(cifra));
}

// Con ellas la fila mide 60 px; el texto entero está en el globo y en el editor.
const MAX_LINEAS = 3;
const ALTO_LINEA = 17;
// Ancho medio de una letra, en altos de letra; medir cada texto tardaría más que dibujarlo.
const ANCHO_LETRA = 0.54;
const RELLENO = 1.3;

const lineasDe = (texto: string, ancho: number): number => {
  const caben = Math.max(1, (ancho - RELLENO) / ANCHO_LETRA);
  return texto.split("\n").reduce((n, parrafo) => n + Math.max(1, Math.ceil(parrafo.length / caben)), 0);
};

/** Un texto largo se lee entero en las líneas que le da su fila. */
export const cabeMemo = (texto: string, ancho: number): boolean => lineasDe(texto, ancho) <= MAX_LINEAS;

/** Alto de una fila en que caben sus textos largos, hasta tres líneas; los anchos van en altos de letra. */
export function altoMemo(textos: readonly string[], anchos: readonly number[], base: number): number {
  const lineas = textos.map((texto, i) => lineasDe(texto, anchos[i]!));
  return base + (Math.min(MAX_LINEAS, Math.max(...lineas)) - 1) * ALTO_LINEA;
}
