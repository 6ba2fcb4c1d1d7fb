// Cómo se reparte el ancho de la hoja entre sus columnas.

import type { ColumnaDibujada } from "./columna-dibujada";

type Medidas = Pick<ColumnaDibujada, "campo" | "justo" | "entero" | "ancho" | "crece">;

export const ANCHO_NUMERO = 34;
const TEXTO_LEGIBLE = 130;

export const sumarAnchos = (anchos: readonly number[]): number =>
  anchos.reduce((suma, ancho) => suma + ancho, ANCHO_NUMERO);

/** Hasta dónde se ensanchan, por turnos: que todo se lea, que nada se apriete, y lo que sobra. */
const TOPES: readonly ((columna: Medidas) => number)[] = [
  ({ entero }) => entero,
  ({ ancho }) => ancho,
  ({ crece }) => (crece ? 1e6 : 0),
];

/** `ajustados`: los anchos que puso el usuario, que no cambian. */
export function repartirAncho(
  columnas: readonly Medidas[],
  disponible: number,
  ajustados: ReadonlyMap<string, number>,
): number[] {
  const anchos = columnas.map(({ campo, justo }) => ajustados.get(campo) ?? justo);
  let sobra = disponible - sumarAnchos(anchos);
  // Si por poco no cabe, la descripción cede antes que dejar fuera de la vista la última columna.
  const cesiones = columnas.map(({ campo, crece }, i) =>
    crece && !ajustados.has(campo) ? Math.max(0, anchos[i]! - TEXTO_LEGIBLE) : 0,
  );
  if (sobra < 0 && sobra + cesiones.reduce((suma, cede) => suma + cede, 0) >= 0) {
    return anchos.map((ancho, i) => {
      const cede = Math.min(cesiones[i]!, -sobra);
      sobra += cede;
      return ancho - cede;
    });
  }
  // Si de todos modos hay que desplazar la hoja, cortar un texto corto no gana nada.
  if (sobra < 0) {
    return columnas.map(({ campo, entero }, i) =>
      ajustados.has(campo) ? anchos[i]! : Math.max(anchos[i]!, Math.min(entero, TEXTO_LEGIBLE)),
    );
  }
  for (const tope of TOPES) {
    const faltas = columnas
      .map((columna, i) => ({ i, falta: ajustados.has(columna.campo) ? 0 : tope(columna) - anchos[i]! }))
      .filter(({ falta }) => falta > 0)
      .sort((a, b) => a.falta - b.falta);
    // A la que le falta poco se le completa; las demás se reparten lo que queda.
    faltas.forEach(({ i, falta }, puesto) => {
      const parte = Math.min(falta, Math.floor(sobra / (faltas.length - puesto)));
      anchos[i]! += parte;
      sobra -= parte;
    });
  }
  return anchos;
}
