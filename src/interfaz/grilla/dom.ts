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

export interface TextoEnAncho {
  texto: string;
  /** El texto entero, si en la celda no cabe. */
  globo?: string;
  /** Parte de su tamaño con que la letra cabe. */
  letra?: number;
}

export function fijarLetra({ style }: HTMLElement, letra = 1): void {
  const tamano = letra < 1 ? `${letra * 100}%` : "";
  if (style.fontSize !== tamano) style.fontSize = tamano;
}
