// Textos dentro de un XML.

// Caracteres que un XML no admite de ninguna forma.
// biome-ignore lint/suspicious/noControlCharactersInRegex: son justo los que se quitan.
const PROHIBIDOS = /[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/g;
const ESPECIALES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};

export const escapar = (texto: string): string =>
  texto.replace(PROHIBIDOS, "").replace(/[&<>"]/g, caracter => ESPECIALES[caracter]!);
