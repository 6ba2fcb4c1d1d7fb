// Dónde está cada fila. Solo las grillas con textos largos tienen filas de distinto alto.

export interface Alturas {
  total: number;
  arriba(fila: number): number;
  alto(fila: number): number;
  /** La fila que pasa por una altura. */
  filaEn(y: number): number;
}

export const alturasIguales = (filas: number, alto: number): Alturas => ({
  total: filas * alto,
  arriba: fila => fila * alto,
  alto: () => alto,
  filaEn: y => Math.max(0, Math.min(filas - 1, Math.floor(y / alto))),
});

export function alturasDistintas(altos: readonly number[]): Alturas {
  const bordes = new Float64Array(altos.length + 1);
  altos.forEach((alto, i) => {
    bordes[i + 1] = bordes[i]! + alto;
  });
  return {
    total: bordes[altos.length]!,
    arriba: fila => bordes[fila]!,
    alto: fila => altos[fila]!,
    filaEn(y) {
      let [desde, hasta] = [0, altos.length - 1];
      while (desde < hasta) {
        const medio = (desde + hasta + 1) >> 1;
        if (bordes[medio]! <= y) desde = medio;
        else hasta = medio - 1;
      }
      return Math.max(0, desde);
    },
  };
}

const MAX_ALTO = 60;
const ALTO_LINEA = 17;
// Ancho medio de una letra, en altos de letra; medir cada texto tardaría más que dibujarlo.
const ANCHO_LETRA = 0.54;
const RELLENO = 1.3;

/** Alto de una fila en que caben sus textos largos, hasta el máximo; los anchos van en altos de letra. */
export function altoMemo(textos: readonly string[], anchos: readonly number[], base: number): number {
  const lineas = textos.map((texto, i) => {
    const caben = Math.max(1, (anchos[i]! - RELLENO) / ANCHO_LETRA);
    return texto.split("\n").reduce((n, parrafo) => n + Math.max(1, Math.ceil(parrafo.length / caben)), 0);
  });
  return Math.max(base, Math.min(MAX_ALTO, base + (Math.max(...lineas) - 1) * ALTO_LINEA));
}
