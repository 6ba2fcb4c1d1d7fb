import { expect, it } from "vitest";
import { notaDelPlan } from "./dos-planes";

it.each([
  ["contrato", -2.68, "Según el cronograma operativo, la obra va 2.68 puntos por debajo."],
  ["cronograma", 0.36, "Según el programa valorizado del contrato, la obra va 0.36 puntos por encima."],
  ["contrato", 0, "la obra va al día."],
  ["contrato", null, "Curva según el programa valorizado del contrato."],
] as const)("bajo la curva del %s, con %s en el otro plan", (propio, puntos, dice) => {
  const planes = { contrato: puntos, cronograma: puntos };
  expect(notaDelPlan(propio, planes).endsWith(dice)).toBe(true);
});
