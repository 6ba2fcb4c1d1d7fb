/** Un elemento con su clase. */
export function crear<E extends keyof HTMLElementTagNameMap>(
  etiqueta: E,
  clase = "",
): HTMLElementTagNameMap[E] {
  const elemento = document.createElement(etiqueta);
  elemento.className = clase;
  return elemento;
}
