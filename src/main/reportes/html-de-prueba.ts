// Leer un informe como lo lee una persona: sus títulos y las celdas de sus tablas, sin etiquetas.
const sinEtiquetas = (html: string): string => html.replace(/<[^>]+>/g, "");
const contenidos = (html: string, etiqueta: string): string[] =>
  [...html.matchAll(new RegExp(`<(${etiqueta})\\b[^>]*>(.*?)</\\1>`, "gs"))].map(([, , dentro]) => dentro!);

/** Las filas de todas las tablas, cabeceras incluidas. */
export const filasDe = (html: string): string[][] =>
  contenidos(html, "tr").map(fila => contenidos(fila, "t[dh]").map(sinEtiquetas));

export const titulosDe = (html: string): string[] => contenidos(html, "h2").map(sinEtiquetas);
