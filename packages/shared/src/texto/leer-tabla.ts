// Las celdas de un texto tabulado o separado por comas, como lo copian y lo guardan las hojas de cálculo.
import { ErrorUsuario } from "../base/errores";

type Separador = "\t" | ";" | ",";

const SALTO = /\r\n?|\n/y;
/** Entre comillas puede haber saltos de línea; una comilla sin cerrar es parte del texto y acaba con su línea. */
const CELDA: Readonly<Record<Separador, RegExp>> = {
  "\t": /"([^"]*(?:""[^"]*)*)"(?=\t|\r|\n|$)|[^\t\r\n]*/y,
  ";": /"([^"]*(?:""[^"]*)*)"(?=;|\r|\n|$)|[^;\r\n]*/y,
  ",": /"([^"]*(?:""[^"]*)*)"(?=,|\r|\n|$)|[^,\r\n]*/y,
};

/** Muchas más, en promedio, que las columnas de una planilla. */
const CELDAS_POR_FILA = 100;

/** Ni la hoja más ancha llega a tanto. */
const LINEA_MAX = 1_000_000;

const rechazo = (tiene: string): ErrorUsuario =>
  new ErrorUsuario(
    `El texto tiene ${tiene} para ser una planilla. No se importó nada: guarde aparte solo la hoja que necesita.`,
  );

/** Antes de buscar sus celdas, que ya tardaría. */
function exigirLinea(texto: string, desde: number): void {
  if (texto.length - desde > LINEA_MAX && !/[\r\n]/.test(texto.slice(desde, desde + LINEA_MAX))) {
    throw rechazo("una línea demasiado larga");
  }
}

/** Con `maximo`, lo que pase de esas filas no se mira, y se rechaza lo que no puede ser una planilla. */
export function leerTabla(
  texto: string,
  separador: Separador = "\t",
  maximo = Number.POSITIVE_INFINITY,
): string[][] {
  const celda = CELDA[separador];
  const filas: string[][] = [[]];
  let i = 0;
  let quedan = maximo * CELDAS_POR_FILA;
  while (i <= texto.length) {
    if (quedan-- === 0) throw rechazo("demasiadas columnas");
    if (Number.isFinite(maximo) && filas.at(-1)!.length === 0) exigirLinea(texto, i);
    celda.lastIndex = i;
    const [entera = "", citada] = celda.exec(texto) ?? [];
    if (Number.isFinite(maximo) && entera.length > LINEA_MAX) throw rechazo("una celda demasiado larga");
    // Al copiar solo se entrecomillan las celdas con saltos o tabulaciones: las demás comillas son del usuario.
    const conComillas = citada !== undefined && (separador !== "\t" || /[\t\r\n]/.test(citada));
    filas.at(-1)!.push(conComillas ? citada.replaceAll('""', '"').replace(/\r\n?/g, "\n") : entera);
    i += entera.length;
    if (i >= texto.length) break;
    SALTO.lastIndex = i;
    const salto = SALTO.exec(texto)?.[0].length;
    if (salto && filas.length === maximo) break;
    if (salto) filas.push([]);
    i += salto ?? 1;
  }
  const ultima = filas.at(-1)!;
  if (ultima.length === 1 && ultima[0] === "") filas.pop();
  return filas;
}
