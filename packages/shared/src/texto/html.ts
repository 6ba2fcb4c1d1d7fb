// Texto que se pone dentro de un HTML sin que sus signos se lean como etiquetas.
const ENTIDADES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

export const escaparHtml = (texto: string): string =>
  /[&<>"]/.test(texto) ? texto.replace(/[&<>"]/g, c => ENTIDADES[c]!) : texto;
