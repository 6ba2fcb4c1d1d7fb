// Lo que escribe el modelo: párrafos, y tablas hechas con barras.

/** La línea que separa la cabecera de una tabla escrita con barras. */
export const esSeparadorTabla = (linea: string): boolean => /^\|[|\s:-]*-[|\s:-]*\|$/.test(linea.trim());

export const celdasTabla = (linea: string): string[] =>
  linea
    .trim()
    .replace(/^\||\|$/g, "")
    .split("|")
    .map(celda => celda.trim());

const esFila = (linea: string): boolean => /^\s*\|.*\|\s*$/.test(linea);

/** Las líneas seguidas de una misma clase, con los títulos destacados; una tabla necesita su separador en la segunda. */
export function bloquesDe(texto: string): { tabla: boolean; lineas: string[] }[] {
  const lineas = texto
    .trim()
    .split("\n")
    .map(linea => linea.replace(/^#+ (.*)$/, "**$1**"));
  const hechos: { tabla: boolean; lineas: string[] }[] = [];
  for (const [i, linea] of lineas.entries()) {
    const ultimo = hechos.at(-1);
    const empieza = esFila(linea) && esSeparadorTabla(lineas[i + 1] ?? "");
    const sigue = ultimo && (ultimo.tabla ? esFila(linea) : !empieza);
    if (sigue) ultimo.lineas.push(linea);
    else hechos.push({ tabla: empieza, lineas: [linea] });
  }
  return hechos;
}
