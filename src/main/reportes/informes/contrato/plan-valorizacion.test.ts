/*
 * Checks how the valuation's column plan reacts as the figures in columns 4 to 12 grow: the font
 * shrinks first, then the description narrows, and the widths still add up to about 100 %.
 */
import { expect, it } from "vitest";
import { planValorizacion } from "./plan-valorizacion";

const conCifrasDe = (largo: number) =>
  planValorizacion([4, 5, 6, 7, 8, 9, 10, 11, 12].map(columna => ({ columna, texto: "9".repeat(largo) })));

it("las cifras largas achican la letra y, al límite, la descripción", () => {
  const [holgado, justo, lleno] = [6, 9, 14].map(conCifrasDe);
  expect(holgado!.fuente).toBe(8);
  expect(justo!.fuente).toBeGreaterThan(7);
  expect(justo!.fuente).toBeLessThan(8);
  expect(justo!.anchos[2]).toBeGreaterThanOrEqual(16);
  expect([lleno!.fuente, lleno!.anchos[2]]).toEqual([7, 10]);
  for (const { anchos } of [holgado!, justo!, lleno!])
    expect(anchos.reduce((a, b) => a + b)).toBeCloseTo(100, 0);
});
