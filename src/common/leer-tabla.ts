// Las celdas de un texto tabulado o separado por comas, como lo copian y lo guardan las hojas de cálculo.
import { ErrorUsuario } from "@marevia/shared/errores";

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

/** Con `maximo`, lo que pase de esas filas no se mira; un texto de millones de celdas se rechaza. */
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
    if (quedan-- === 0) {
      throw new ErrorUsuario(
        "El texto tiene demasiadas columnas para ser una planilla. No se importó nada: guarde aparte solo la hoja que necesita.",
      );
    }
    celda.lastIndex = i;
    const [entera = "", citada] = celda.exec(texto) ?? [];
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
