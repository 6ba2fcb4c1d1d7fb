// Cómo se reparte el ancho de la hoja entre sus columnas.

import type { ColumnaDibujada } from "./columna-dibujada";

export const ANCHO_NUMERO = 34;

export const sumarAnchos = (anchos: readonly number[]): number =>
  anchos.reduce((suma, ancho) => suma + ancho, ANCHO_NUMERO);

/** `ajustados`: los anchos que puso el usuario, que no cambian. */
export function repartirAncho(
  columnas: readonly Pick<ColumnaDibujada, "campo" | "ancho" | "minimo" | "crece">[],
  disponible: number,
  ajustados: ReadonlyMap<string, number>,
): number[] {
  const crecen = columnas.map(({ campo, crece }) => crece && !ajustados.has(campo));
  const minimos = columnas.map(
    ({ campo, ancho, minimo }, i) => ajustados.get(campo) ?? (crecen[i] ? minimo : ancho),
  );
  const sobra = disponible - sumarAnchos(minimos);
  // Si de todos modos hay que desplazar la hoja, la columna que crece toma su ancho preferido.
  if (sobra < 0) return columnas.map(({ campo, ancho }) => ajustados.get(campo) ?? ancho);
  const parte = Math.floor(sobra / crecen.filter(Boolean).length);
  return minimos.map((ancho, i) => (crecen[i] ? ancho + parte : ancho));
}
