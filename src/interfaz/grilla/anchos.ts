// Cómo se reparte el ancho de la hoja entre sus columnas.

import type { ColumnaDibujada } from "./columna-dibujada";

type Medidas = Pick<
  ColumnaDibujada,
  "campo" | "justo" | "entero" | "ancho" | "crece" | "estrecha" | "resumido"
>;

export const ANCHO_NUMERO = 34;
// Por debajo no se sabe de qué partida es la fila: antes se desplaza la hoja.
const DESCRIPCION_MINIMA = 180;
const CEDE_DESCRIPCION = 20;
const DESCRIPCION_LEGIBLE = 340;
// Más ancha, al abrir la hoja no se vería casi nada más.
const PARTE_DESCRIPCION = 0.36;

const sumar = (anchos: readonly number[]): number => anchos.reduce((suma, ancho) => suma + ancho, 0);

export const sumarAnchos = (anchos: readonly number[]): number => ANCHO_NUMERO + sumar(anchos);

const SIN_TOPE = 1e6;

/** Hasta dónde se ensanchan, por turnos: que todo se lea, los motivos al final; que nada se apriete, y lo que sobra. */
const TOPES: readonly ((columna: Medidas) => number)[] = [
  ({ entero, resumido }) => (resumido ? 0 : entero),
  ({ entero }) => entero,
  ({ ancho }) => ancho,
  ({ crece }) => (crece ? SIN_TOPE : 0),
];

/** A la que le falta poco se le completa; las demás se reparten lo que sobra. Da lo que queda. */
function completar(anchos: number[], faltas: readonly number[], sobra: number): number {
  const orden = faltas.map((falta, i) => ({ i, falta })).filter(({ falta }) => falta > 0);
  orden.sort((a, b) => a.falta - b.falta);
  return orden.reduce((queda, { i, falta }, puesto) => {
    const parte = Math.min(falta, Math.floor(queda / (orden.length - puesto)));
    anchos[i]! += parte;
    return queda - parte;
  }, sobra);
}

interface Reparto {
  columnas: readonly Medidas[];
  disponible: number;
  /** Los anchos que puso el usuario, que no cambian. */
  ajustados: ReadonlyMap<string, number>;
  /** Las columnas que, si la hoja se desplaza, esperan en su borde derecho. */
  alBorde: readonly number[];
}

/** Lo que a cada columna le falta para ese ancho; las que ajustó el usuario no piden nada. */
const faltas = (
  { columnas, ajustados }: Reparto,
  anchos: readonly number[],
  tope: (columna: Medidas) => number,
) =>
  columnas.map((columna, i) => (ajustados.has(columna.campo) ? 0 : Math.max(0, tope(columna) - anchos[i]!)));

/** La hoja no cabe: lo que se ve sin desplazarla termina en una columna entera. */
function repartirAVista(reparto: Reparto, anchos: number[]): number[] {
  const { columnas, disponible, ajustados, alBorde } = reparto;
  const descripcion = Math.min(DESCRIPCION_LEGIBLE, Math.floor(disponible * PARTE_DESCRIPCION));
  faltas(reparto, anchos, ({ entero, crece }) => (crece ? Math.min(entero, descripcion) : 0)).forEach(
    (falta, i) => {
      anchos[i]! += falta;
    },
  );
  const fijas = lasQueCaben(anchos, alBorde, disponible);
  const pasan = columnas.map((_, i) => i).filter(i => !fijas.includes(i));
  let libre = disponible - sumarAnchos(fijas.map(i => anchos[i]!));
  let caben = pasan.findIndex(i => (libre -= anchos[i]!) < 0);
  const mediada = pasan[caben]!;
  libre += anchos[mediada]!;
  const { campo, crece } = columnas[mediada]!;
  if (crece) {
    // Una descripción a medias todavía dice algo.
    if (libre >= DESCRIPCION_MINIMA && !ajustados.has(campo)) anchos[mediada] = libre;
    libre = 0;
  }
  const porLeer = faltas(reparto, anchos, ({ entero }) => entero);
  const cortado = () => sumar([...fijas, ...pasan.slice(0, caben)].map(i => porLeer[i]!));
  // Una columna vacía no vale un texto cortado.
  while (!crece && caben > 1 && columnas[pasan[caben - 1]!]!.estrecha && libre < cortado()) {
    caben--;
    libre += anchos[pasan[caben]!]!;
  }
  // Lo que mostraría media columna, una cifra a medias, es de las que tiene al lado. Más allá, cortar un texto
  // no gana nada.
  const ocultas = new Set(pasan.slice(caben));
  for (const tope of [...TOPES, () => SIN_TOPE]) {
    const piden = faltas(reparto, anchos, tope);
    libre = completar(
      anchos,
      piden.map((falta, i) => (ocultas.has(i) ? 0 : falta)),
      libre,
    );
  }
  return anchos.map((ancho, i) => (ocultas.has(i) && !columnas[i]!.crece ? ancho + porLeer[i]! : ancho));
}

export function repartirAncho(
  columnas: readonly Medidas[],
  disponible: number,
  ajustados: ReadonlyMap<string, number>,
  alBorde: readonly number[] = [],
): number[] {
  const reparto = { columnas, disponible, ajustados, alBorde };
  const anchos = columnas.map(({ campo, justo }) => ajustados.get(campo) ?? justo);
  let sobra = disponible - sumarAnchos(anchos);
  // Si por poco no cabe, los estados se resumen y la descripción cede antes que dejar fuera de la vista la última
  // columna.
  const cesiones = columnas.map(({ campo, crece, resumido }, i) => {
    const minimo = crece
      ? Math.max(DESCRIPCION_MINIMA, anchos[i]! - CEDE_DESCRIPCION)
      : (resumido ?? SIN_TOPE);
    return ajustados.has(campo) ? 0 : Math.max(0, anchos[i]! - minimo);
  });
  if (sobra < 0 && sobra + sumar(cesiones) >= 0) {
    for (const cedeDescripcion of [false, true]) {
      columnas.forEach(({ crece }, i) => {
        const cede = crece === cedeDescripcion ? Math.min(cesiones[i]!, -sobra) : 0;
        anchos[i]! -= cede;
        sobra += cede;
      });
    }
    return anchos;
  }
  if (sobra < 0) return repartirAVista(reparto, anchos);
  for (const tope of TOPES) sobra = completar(anchos, faltas(reparto, anchos, tope), sobra);
  return anchos;
}

// Más de dos, o más de la mitad de la hoja, no dejarían ver lo demás.
export const MAX_BORDE = 2;
const PARTE_BORDE = 0.4;

/**
 * Las columnas que, si la hoja no cabe, se quedan en su borde derecho. La primera ya está siempre a la vista. Si la
 * pantalla no pide ninguna, el estado, que dice qué le falta a la fila, y los últimos totales.
 */
export function columnasDeBorde(
  columnas: readonly Pick<ColumnaDibujada, "aLaVista" | "total" | "resumido">[],
): readonly number[] {
  const cuales = (elige: (columna: (typeof columnas)[number]) => boolean | undefined) =>
    columnas.flatMap((columna, i) => (i > 0 && elige(columna) ? [i] : []));
  const pedidas = cuales(({ aLaVista }) => aLaVista);
  if (pedidas.length > 0) return pedidas.slice(-MAX_BORDE);
  const estado = cuales(({ resumido, aLaVista }) => resumido !== undefined && aLaVista !== false).slice(-1);
  const totales = cuales(({ total, aLaVista }) => total && aLaVista !== false);
  return [...totales.slice(estado.length - MAX_BORDE), ...estado].sort((a, b) => a - b);
}

/** Si taparían casi toda la hoja, se desplazan como las demás. */
const lasQueCaben = (anchos: readonly number[], alBorde: readonly number[], visible: number) =>
  sumar(alBorde.map(i => anchos[i]!)) <= visible * PARTE_BORDE ? alBorde : [];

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
  const caben = lasQueCaben(anchos, alBorde, visible).length > 0;
  let fin = hasta(1);
  return alBorde.map((columna, n) => {
    const ancho = anchos[columna]!;
    const salto = hasta(columna) - fin;
    fin = hasta(columna + 1);
    const derecha = sumar(alBorde.slice(n + 1).map(i => anchos[i]!));
    const recorrido = caben ? Math.max(0, fin + derecha - visible) : 0;
    // Lejos del borde, la columna se desplaza como las demás.
    return { columna, ancho, salto, derecha: caben ? derecha : -1e5, recorrido };
  });
}
