// Leer un informe como lo lee una persona: sus títulos y las celdas de sus tablas, sin etiquetas.
const sinEtiquetas = (html: string): string => html.replace(/<[^>]+>/g, "");
const contenidos = (html: string, etiqueta: string): string[] =>
  [...html.matchAll(new RegExp(`<(${etiqueta})\\b[^>]*>(.*?)</\\1>`, "gs"))].map(([, , dentro]) => dentro!);

/** Las filas de todas las tablas, cabeceras incluidas. */
export const filasDe = (html: string): string[][] =>
  contenidos(html, "tr").map(fila => contenidos(fila, "t[dh]").map(sinEtiquetas));

export interface FilaTabla {
  clase: string;
  /** Una por columna: las que ocupa de más una celda quedan vacías. */
  celdas: string[];
}

const FILA = /<tr(?: class="([^"]*)")?[^>]*>(.*?)<\/tr>/gs;
const CELDA = /<td(?:[^>]*colspan="(\d+)")?[^>]*>(.*?)<\/td>/gs;

/** El cuerpo de cada tabla. */
export const tablasDe = (html: string): FilaTabla[][] =>
  contenidos(html, "tbody").map(tabla =>
    [...tabla.matchAll(FILA)].map(([, clase = "", fila]) => ({
      clase,
      celdas: [...fila!.matchAll(CELDA)].flatMap(([, ocupa = "1", celda]) => [
        sinEtiquetas(celda!).trim(),
        ...Array<string>(Number(ocupa) - 1).fill(""),
      ]),
    })),
  );

export const titulosDe = (html: string): string[] => contenidos(html, "h2").map(sinEtiquetas);
