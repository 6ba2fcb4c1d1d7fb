// Los códigos de partida, documento, subpresupuesto y fórmula se comparan sin espacios y en mayúsculas.

/** Cualquier valor como texto, sin blancos alrededor. */
export const texto = (v: unknown): string => (v === null || v === undefined ? "" : String(v).trim());

export const clave = (v: unknown): string => texto(v).toUpperCase();
