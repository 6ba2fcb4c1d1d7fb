// Cómo caben las 15 columnas de la valorización en una hoja apaisada.
import { ANCHO_PT, emDe } from "../../tabla-ancha";

export interface CeldaMedida {
  columna: number;
  texto: string;
  negrita?: boolean;
  /** Segunda línea, en letra pequeña. */
  chica?: boolean;
}

interface PlanValorizacion {
  /** Ancho de cada columna, en porcentaje de la hoja. */
  anchos: number[];
  /** Tamaño de letra, en puntos. */
  fuente: number;
}

const ANCHO = ANCHO_PT;
const RELLENO = 7.5;
const FUENTE = 8;
const FUENTE_MIN = 7;
const DESCRIPCION = 2;
/** Partes de la hoja que la descripción debería tener, y la menor con que se conforma. */
const HOLGADA = 0.16 * ANCHO;
const MINIMA = 0.1 * ANCHO;
/** Descripción y unidad se parten en líneas; las demás columnas crecen con lo que llevan. */
const FIJAS = new Set([DESCRIPCION, 3]);

const PARTES = [5.8, 5.8, 24.8, 3.4, 5.6, 5, 6.6, 5.4, 6.2, 5.4, 6.2, 5.4, 6.4, 4.2, 5.2];
const suma = (valores: readonly number[]): number => valores.reduce((a, b) => a + b, 0);
const BASE = PARTES.map(parte => (parte * ANCHO) / suma(PARTES));

export function planValorizacion(celdas: Iterable<CeldaMedida>): PlanValorizacion {
  const em = BASE.map(() => 0);
  for (const { columna, texto, negrita, chica } of celdas) {
    if (FIJAS.has(columna)) continue;
    const ancho = emDe(texto) * (negrita ? 1.03 : 1) * (chica ? 0.84 : 1);
    if (ancho > em[columna]!) em[columna] = ancho;
  }
  const repartir = (fuente: number): number[] => {
    const anchos = BASE.map((base, i) =>
      i === DESCRIPCION
        ? 0
        : Math.max(((base - RELLENO) * fuente) / FUENTE + RELLENO, em[i]! * fuente + RELLENO),
    );
    anchos[DESCRIPCION] = ANCHO - suma(anchos);
    return anchos;
  };

  let fuente = FUENTE;
  let anchos = repartir(fuente);
  while (anchos[DESCRIPCION]! < HOLGADA && fuente > FUENTE_MIN) {
    fuente = Math.round(fuente * 10 - 1) / 10;
    anchos = repartir(fuente);
  }
  if (anchos[DESCRIPCION]! < MINIMA) {
    const otras = ANCHO - anchos[DESCRIPCION]!;
    anchos = anchos.map((ancho, i) => (i === DESCRIPCION ? MINIMA : (ancho * (ANCHO - MINIMA)) / otras));
  }
  return { anchos: anchos.map(ancho => Number(((100 * ancho) / ANCHO).toFixed(2))), fuente };
}
