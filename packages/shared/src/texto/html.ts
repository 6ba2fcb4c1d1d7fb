const ENTIDADES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

export const escaparHtml = (texto: string): string =>
  /[&<>"]/.test(texto) ? texto.replace(/[&<>"]/g, c => ENTIDADES[c]!) : texto;
