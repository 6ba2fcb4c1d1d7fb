// Varias celdas pegadas en un campo de una sola línea.

/** El navegador las juntaría: 10, 20 y 30 serían 102030. Separadas, el campo pide un solo número. */
export function separarCeldas(evento: ClipboardEvent): void {
  const texto = evento.clipboardData?.getData("text/plain").trim() ?? "";
  if (!(evento.target instanceof HTMLInputElement) || !/[\t\r\n]/.test(texto)) return;
  evento.preventDefault();
  const entre = /\p{L}/u.test(texto) ? " " : " | ";
  document.execCommand("insertText", false, texto.replace(/\s*[\t\r\n]\s*/g, entre));
}
