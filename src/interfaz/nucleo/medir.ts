// Cuánto mide un texto en la letra de la página, sin dibujarlo.

let lienzo: CanvasRenderingContext2D | null | undefined;

export interface FuenteTexto {
  peso?: number;
  tamano?: number;
}

/** En píxeles; null donde no hay con qué medirlo. */
export function medirTexto(texto: string, { peso = 400, tamano = 12 }: FuenteTexto = {}): number | null {
  lienzo ??= document.createElement("canvas").getContext("2d");
  if (!lienzo) return null;
  lienzo.font = `${peso} ${tamano}px Inter, sans-serif`;
  return lienzo.measureText(texto).width;
}

// En las tablas todas las cifras, y el guion, miden lo mismo: un lienzo no sabe medirlas así.
const CIFRA = 0.65;
const letras: number[] = [];

function medirLetra(codigo: number): number {
  const letra = String.fromCharCode(codigo);
  const ancho = /[\d-]/.test(letra) ? CIFRA : (medirTexto(letra, { peso: 600, tamano: 100 }) ?? 0) / 100;
  letras[codigo] = ancho;
  return ancho;
}

/** En altos de letra. Sumar letras ya medidas tarda mucho menos que medir los textos de miles de filas. */
export function medir(texto: string): number {
  let ancho = 0;
  for (let i = 0; i < texto.length; i++) {
    const codigo = texto.charCodeAt(i);
    ancho += letras[codigo] ?? medirLetra(codigo);
  }
  return ancho;
}

export const medirMayor = (textos: readonly string[]): number =>
  textos.reduce((mayor, texto) => Math.max(mayor, medir(texto)), 0);
