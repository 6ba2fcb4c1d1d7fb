// Los textos del usuario en un documento: sin lo que no se puede imprimir, y con sus cifras por revisar a la vista.
import { esc } from "./pagina";

/** Sin los caracteres de control que llegan en lo que se pega: se ven como cajas, y Word rechaza el documento. */
export const limpio = (texto: string): string =>
  texto
    .toWellFormed()
    .replace(/\r\n?|[\v\u2028]/g, "\n")
    // biome-ignore lint/suspicious/noControlCharactersInRegex: son los que hay que quitar.
    .replace(/[\x00-\x08\f\x0e-\x1f\ufffe\uffff]/g, "");

/** Una marca de cifra por revisar, con su texto. */
export const MARCADA = /⟦([^⟦⟧]*)⟧/g;

export const conMarcas = (texto: string): string =>
  esc(limpio(texto)).replace(MARCADA, '<mark title="Cifra por revisar">$1</mark>');
