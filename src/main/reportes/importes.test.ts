/*
 * Checks that printed parts and printed totals agree to the cent.
 */
import { cuotasVisibles } from "@marevia/shared/base/centimos";
import { expect, it } from "vitest";
import { ajusteVisible } from "./importes";

it("lo que falta a las partes impresas para dar el total impreso", () => {
  expect(ajusteVisible([1.004, 1.004, "Revisar", 1.004], 3.01)).toBe(0.01);
  // Un total exacto se compara como se imprime: 3.00.
  expect(ajusteVisible([1, 2], 2.995)).toBe(0);
  expect(ajusteVisible([1, 2], "Revisar")).toBe(0);
});

it("las cuotas impresas suman la parte de la base acumulada", () => {
  // The running base is what gets rounded: 0.0054, 0.0108 and 0.0162 print as 0.01, 0.01 and 0.02,
  // and the differences are 0.01, 0 and 0.01.
  expect(cuotasVisibles([0.03, 0.03, 0.03], 0.18)).toEqual([0.01, 0, 0.01]);
});
