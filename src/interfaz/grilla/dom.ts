/** Un elemento con su clase. */
export function crear<E extends keyof HTMLElementTagNameMap>(
  etiqueta: E,
  clase = "",
): HTMLElementTagNameMap[E] {
  const elemento = document.createElement(etiqueta);
  elemento.className = clase;
  return elemento;
}

/** Cambia el texto en su mismo nodo: con uno nuevo, el navegador rehace también los estilos. */
export function escribirTexto(elemento: HTMLElement, texto: string): void {
  if (elemento.textContent === texto) return;
  if (elemento.firstChild) elemento.firstChild.nodeValue = texto;
  else elemento.textContent = texto;
}
