// El alto de las filas con textos largos.

// Con ellas la fila mide 60 px; el texto entero está en el globo y en el editor.
const MAX_LINEAS = 3;
const ALTO_LINEA = 17;
// Ancho medio de una letra, en altos de letra; medir cada texto tardaría más que dibujarlo.
const ANCHO_LETRA = 0.54;
const RELLENO = 1.3;

/** Alto de una fila en que caben sus textos largos, hasta tres líneas; los anchos van en altos de letra. */
export function altoMemo(textos: readonly string[], anchos: readonly number[], base: number): number {
  const lineas = textos.map((texto, i) => {
    const caben = Math.max(1, (anchos[i]! - RELLENO) / ANCHO_LETRA);
    return texto.split("\n").reduce((n, parrafo) => n + Math.max(1, Math.ceil(parrafo.length / caben)), 0);
  });
  return base + (Math.min(MAX_LINEAS, Math.max(...lineas)) - 1) * ALTO_LINEA;
}
