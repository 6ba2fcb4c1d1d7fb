// Las celdas de una línea de un archivo delimitado. Un separador dentro de comillas es parte del valor.
const ENTRE_COMILLAS = /"[^"]*(?:""[^"]*)*"/g;
/** Una celda entre comillas completa, hasta el siguiente separador. */
const CELDA = / *"([^"]*(?:""[^"]*)*)" */y;

/** Los separadores van por orden de preferencia; el último vale cuando la línea no tiene ninguno. */
export function celdasDe(linea: string, separadores: readonly [string, ...string[]]): string[] {
  const sinComillas = linea.replace(ENTRE_COMILLAS, "");
  const separador = separadores.find(s => sinComillas.includes(s)) ?? separadores.at(-1)!;
  const celdas: string[] = [];
  let desde = 0;
  while (desde <= linea.length) {
    CELDA.lastIndex = desde;
    const citada = CELDA.exec(linea);
    const fin = citada && desde + citada[0].length;
    if (fin !== null && (fin === linea.length || linea.startsWith(separador, fin))) {
      celdas.push(citada![1]!.replaceAll('""', '"').trim());
      desde = fin + separador.length;
      continue;
    }
    const siguiente = linea.indexOf(separador, desde);
    const hasta = siguiente < 0 ? linea.length : siguiente;
    // Una comilla suelta no abre nada: se quita como adorno.
    celdas.push(linea.slice(desde, hasta).trim().replace(/^"|"$/g, ""));
    desde = hasta + separador.length;
  }
  return celdas;
}

/** Las líneas con datos y su número en el archivo, de una en una: si una falla, las demás no se miran. */
export function* lineasDe(texto: string): Generator<{ n: number; linea: string }> {
  let desde = texto.startsWith("\uFEFF") ? 1 : 0;
  for (let n = 1; desde <= texto.length; n++) {
    const salto = texto.indexOf("\n", desde);
    const hasta = salto < 0 ? texto.length : salto;
    const linea = texto.slice(desde, hasta).replace(/\r$/, "");
    if (linea.trim() !== "") yield { n, linea };
    desde = hasta + 1;
  }
}
