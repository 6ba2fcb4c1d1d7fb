/*
 * Checks the monthly rows built by `filasGanttMensual`: sums per partida and per title, and the
 * reuse of row objects between calls. It also fixes the limits of `nivelIntensidad`. The cases
 * share two overlapping stretches of one partida.
 */
import { expect, it } from "vitest";
import { type DatosPrograma, filasGanttMensual, nivelIntensidad } from "./gantt";

type Tramo = DatosPrograma["filas"][number];

/**
 * Fills only the fields the rows read, hence the forced type.
 */
const tramo = (par: string, ini: number, dur: number, p: number[]) =>
  ({ id: `${par}-${ini}`, par, pdesc: `Partida ${par}`, _item: par, ini, dur, p }) as unknown as Tramo;

/**
 * Both stretches work in month 2, so that month adds up to 20 + 15 = 35.
 */
const ZANJAS = [
  tramo("01.01", 1, 2, [20, 20, 0, 0, 0, 0]),
  tramo("01.01", 2, 4, [0, 15, 15, 15, 15, 0]),
] as const;
const TITULOS = [{ item: "01", desc: "Movimiento de tierras" }];

it("una partida suma sus tramos en cada mes, y su título, las partidas", () => {
  const filas = filasGanttMensual([...ZANJAS, tramo("01.02", 6, 1, [0, 0, 0, 0, 0, 125_000])], TITULOS);
  expect(filas.map(({ cod, montos }) => [cod, montos])).toEqual([
    ["01", [20, 35, 15, 15, 15, 125_000]],
    ["01.01", [20, 35, 15, 15, 15, 0]],
    ["01.02", [0, 0, 0, 0, 0, 125_000]],
  ]);
  expect(filas[1]!.activo).toEqual([true, true, true, true, true, false]);
});

// `toBe` compares identity: equal contents in a new object would not pass.
it("la partida cuyos tramos no cambian conserva su fila: no se vuelve a dibujar", () => {
  const antes = filasGanttMensual([...ZANJAS, tramo("01.02", 1, 1, [1])], TITULOS);
  const despues = filasGanttMensual([...ZANJAS, tramo("01.02", 1, 1, [2])], TITULOS);
  expect(despues[1]).toBe(antes[1]);
  expect(despues[2]).not.toBe(antes[2]);
});

// The exact limits 0.25, 0.5 and 0.75 stay on the lower level.
it("la intensidad sube a más de un cuarto, de la mitad y de tres cuartos", () => {
  expect([0, 0.25, 0.26, 0.5, 0.51, 0.75, 0.76].map(nivelIntensidad)).toEqual([1, 1, 2, 2, 3, 3, 4]);
});
