// El documento que aprueba el contrato también da su número en Proyecto, que es el que imprimen los papeles.

/** «Contrato N° 014-2026» es el 014-2026. */
export const numeroContrato = (doc: string): string => doc.trim().replace(/^Contrato\s+(N°\s*)?/i, "");
