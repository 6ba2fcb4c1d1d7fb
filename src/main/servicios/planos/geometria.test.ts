/*
 * Checks lengths, areas and sampled curves against shapes whose exact result is known, such as
 * circles, squares and straight lines. It also covers the step limit, which must stop an excessive
 * case by throwing.
 */
import { describe, expect, it } from "vitest";
import {
  areaLazos,
  areaPolilineaConSigno,
  DemasiadoComplejo,
  dentro,
  largoElipse,
  largoPolilinea,
  muestrearPorAjuste,
  muestrearSpline,
  type Punto,
  type Punto3,
  puntoInterior,
  type Vertice,
} from "./geometria";

const cuadrado = (lado: number, x = 0, y = 0): Vertice[] => [
  { x, y, b: 0 },
  { x: x + lado, y, b: 0 },
  { x: x + lado, y: y + lado, b: 0 },
  { x, y: y + lado, b: 0 },
];

describe("polilíneas", () => {
  it("dos medios círculos miden un círculo; al revés, el área cambia de signo", () => {
    // A bulge of 1 is tan(θ/4) with θ = π, a half turn; -1 makes the same turn clockwise.
    const circulo = (b: number) => [
      { x: 1, y: 0, b },
      { x: -1, y: 0, b },
    ];
    expect(largoPolilinea(circulo(1), true)).toBeCloseTo(2 * Math.PI, 12);
    expect(areaPolilineaConSigno(circulo(1))).toBeCloseTo(Math.PI, 12);
    expect(areaPolilineaConSigno(circulo(-1))).toBeCloseTo(-Math.PI, 12);
  });

  // Nested loops alternate sign: 100 - 4 + 1 = 97. Separate ones add up: 100 + 4 = 104.
  it.each([
    ["islas dentro de islas", [cuadrado(10), cuadrado(2, 4, 4), cuadrado(1, 4.5, 4.5)], 97],
    ["contornos separados", [cuadrado(10), cuadrado(2, 20, 0)], 104],
    ["ninguno", [], 0],
  ])("área neta: %s", (_, lazos, area) => expect(areaLazos(lazos)).toBeCloseTo(area, 10));

  it("mil islas en fila y un contorno dentro de otro, miles de veces: se mide o se deja, pero termina", () => {
    const islas = Array.from({ length: 1000 }, (_, i) => cuadrado(1, 2 * i + 1, 1));
    expect(areaLazos([cuadrado(2002), ...islas])).toBeCloseTo(2002 ** 2 - 1000, 4);
    // Each square lies inside all the earlier ones, so nearly every pair must be compared and the
    // steps run out.
    const anidados = Array.from({ length: 5_000 }, (_, i) => cuadrado(50_000 - 2 * i, i, i));
    expect(() => areaLazos(anidados)).toThrow(DemasiadoComplejo);
  });

  it("el punto interior cae dentro de una U, donde su centro no está", () => {
    const u: Punto[] = [
      [0, 0],
      [10, 0],
      [10, 10],
      [9, 10],
      [9, 1],
      [1, 1],
      [1, 10],
      [0, 10],
    ];
    expect(dentro([5, 5], u)).toBe(false);
    expect(dentro(puntoInterior(u), u)).toBe(true);
  });
});

describe("curvas", () => {
  it("una elipse de ejes iguales es un círculo, entera o a medias", () => {
    expect(largoElipse(1, 1)).toBeCloseTo(2 * Math.PI, 12);
    // A partial arc is summed in steps rather than by formula, hence the looser tolerance.
    expect(largoElipse(1, 1, 0, Math.PI)).toBeCloseTo(Math.PI, 6);
  });

  const control: Punto3[] = [
    [0, 0, 0],
    [1, 2, 0],
    [3, 2, 0],
    [4, 0, 0],
  ];
  it("una spline empieza y termina en sus extremos; con nudos que faltan, es su polígono", () => {
    const curva = muestrearSpline(3, [0, 0, 0, 0, 1, 1, 1, 1], control, null);
    // One knot span gives 24 samples plus the end point; index 12 is the middle, (0 + 3 + 9 + 4) /
    // 8 = 2 in x.
    expect(curva).toHaveLength(25);
    expect([curva[0], curva.at(-1)]).toEqual([control[0], control[3]]);
    expect(curva[12]).toEqual([2, 1.5, 0]);
    expect(muestrearSpline(3, [0, 0, 0, 1, 1, 1, 1], control, null)).toEqual(control);
  });

  it("el ajuste por puntos en línea recta es la recta", () => {
    const recta = muestrearPorAjuste([
      [0, 0, 0],
      [1, 1, 0],
      [2, 2, 0],
    ]);
    // Two stretches of 24 samples plus the last point.
    expect(recta).toHaveLength(49);
    for (const [x, y] of recta) expect(y).toBeCloseTo(x, 12);
  });
});
