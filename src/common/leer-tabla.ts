// Las celdas de un texto tabulado o separado por comas, como lo copian y lo guardan las hojas de cálculo.

type Separador = "\t" | ";" | ",";

const SALTO = /\r\n?|\n/y;
/** Entre comillas puede haber saltos de línea; una comilla sin cerrar es parte del texto y acaba con su línea. */
const CELDA: Readonly<Record<Separador, RegExp>> = {
  "\t": /"([^"]*(?:""[^"]*)*)"(?=\t|\r|\n|$)|[^\t\r\n]*/y,
  ";": /"([^"]*(?:""[^"]*)*)"(?=;|\r|\n|$)|[^;\r\n]*/y,
  ",": /"([^"]*(?:""[^"]*)*)"(?=,|\r|\n|$)|[^,\r\n]*/y,
};

/** Con `maximo`, lo que pase de esas filas no se mira. */
export function leerTabla(
  texto: string,
  separador: Separador = "\t",
  maximo = Number.POSITIVE_INFINITY,
): string[][] {
  const celda = CELDA[separador];
  const filas: string[][] = [[]];
  let i = 0;
  while (i <= texto.length) {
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
