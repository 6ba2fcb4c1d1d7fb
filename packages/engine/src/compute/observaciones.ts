// Observaciones que ponen varias hojas.
export const CODIGO_REPETIDO = "Revisar: código duplicado o equivalente (01 y 1)";
/**
 * A leading apostrophe makes a spreadsheet keep 01 as text, not 1.
 */
export const CODIGO_NUMERICO = "Revisar: ítem y código deben ser texto (escríbalos con apóstrofo)";
export const CONTRATO_OBSERVADO = "Revisar: contrato con observaciones";
