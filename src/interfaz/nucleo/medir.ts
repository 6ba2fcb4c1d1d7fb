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
