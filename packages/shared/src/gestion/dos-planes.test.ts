import { expect, it } from "vitest";
import { notaDelPlan } from "./dos-planes";

it.each([
  [
    "contrato",
    -2.68,
    "Según el cronograma operativo, al 30/05/2026 sus actividades van 2.68 puntos por debajo.",
  ],
  [
    "cronograma",
    0.36,
    "Según el programa valorizado del contrato, al 30/05/2026 la obra va 0.36 puntos por encima.",
  ],
  ["contrato", 0, "sus actividades van al día."],
  ["contrato", null, "Curva según el programa valorizado del contrato."],
] as const)("bajo la curva del %s, con %s en el otro plan", (propio, puntos, dice) => {
  // Both plans get the same reading, so the expected sentence depends on which one propio leaves
  // as the other.
  const leido = puntos === null ? null : { puntos, al: "2026-05-30" };
  const planes = { contrato: leido, cronograma: leido };
  // Only the ending is compared, because each note opens with the curve's own plan.
  expect(notaDelPlan(propio, planes).endsWith(dice)).toBe(true);
});
