// Cómo se reparte el ancho de la hoja entre sus columnas.

import type { ColumnaDibujada } from "./columna-dibujada";

type Medidas = Pick<ColumnaDibujada, "campo" | "justo" | "entero" | "ancho" | "crece">;

export const ANCHO_NUMERO = 34;
const TEXTO_LEGIBLE = 130;
// Por debajo no se sabe de qué partida es la fila: antes se desplaza la hoja.
const DESCRIPCION_MINIMA = 180;
const DESCRIPCION_LEGIBLE = 340;
// Más ancha, al abrir la hoja no se vería casi nada más.
const PARTE_DESCRIPCION = 0.36;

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
    crece && !ajustados.has(campo) ? Math.max(0, anchos[i]! - DESCRIPCION_MINIMA) : 0,
  );
  if (sobra < 0 && sobra + cesiones.reduce((suma, cede) => suma + cede, 0) >= 0) {
    return anchos.map((ancho, i) => {
      const cede = Math.min(cesiones[i]!, -sobra);
      sobra += cede;
      return ancho - cede;
    });
  }
  // Si de todos modos hay que desplazar la hoja, cortar un texto no gana nada.
  if (sobra < 0) {
    const descripcion = Math.min(DESCRIPCION_LEGIBLE, Math.floor(disponible * PARTE_DESCRIPCION));
    return columnas.map(({ campo, entero, crece }, i) => {
      const legible = Math.min(entero, crece ? descripcion : TEXTO_LEGIBLE);
      return ajustados.has(campo) ? anchos[i]! : Math.max(anchos[i]!, legible);
    });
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

// Más de dos, o más de la mitad de la hoja, no dejarían ver lo demás.
const MAX_BORDE = 2;
const PARTE_BORDE = 0.4;

/** Las columnas que, si la hoja no cabe, se quedan en su borde derecho. La primera ya está siempre a la vista. */
export function columnasDeBorde(
  columnas: readonly Pick<ColumnaDibujada, "aLaVista" | "total">[],
): readonly number[] {
  const cuales = (elige: (columna: (typeof columnas)[number]) => boolean | undefined) =>
    columnas.flatMap((columna, i) => (i > 0 && elige(columna) ? [i] : []));
  const pedidas = cuales(({ aLaVista }) => aLaVista);
  return (pedidas.length > 0 ? pedidas : cuales(({ total, aLaVista }) => total && aLaVista !== false)).slice(
    -MAX_BORDE,
  );
}

interface Borde {
  columna: number;
  ancho: number;
  /** Lo que hay entre ella y la anterior de las que no se desplazan. */
  salto: number;
  /** A qué distancia del borde derecho se queda. */
  derecha: number;
  /** Cuánto hay que desplazar la hoja para que ocupe su lugar; 0 si ya está en él. */
  recorrido: number;
}

export function medirBordes(
  anchos: readonly number[],
  alBorde: readonly number[],
  visible: number,
): readonly Borde[] {
  const hasta = (columna: number) => sumarAnchos(anchos.slice(0, columna));
  const caben = alBorde.reduce((suma, i) => suma + anchos[i]!, 0) <= visible * PARTE_BORDE;
  let fin = hasta(1);
  return alBorde.map((columna, n) => {
    const ancho = anchos[columna]!;
    const salto = hasta(columna) - fin;
    fin = hasta(columna + 1);
    const derecha = alBorde.slice(n + 1).reduce((suma, i) => suma + anchos[i]!, 0);
    const recorrido = caben ? Math.max(0, fin + derecha - visible) : 0;
    // Lejos del borde, la columna se desplaza como las demás.
    return { columna, ancho, salto, derecha: caben ? derecha : -1e5, recorrido };
  });
}
