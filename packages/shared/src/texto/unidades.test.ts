/*
 * Checks that different spellings of a unit reduce to one form, and that a measure's unit follows
 * from its factors.
 */
import { expect, it } from "vitest";
import { type MedidaPlano, unidadCanonica, unidadDeMedida, unidadNormal } from "./unidades";

it.each([
  [" M2. ", "m2"],
  ["m²", "m2"],
  ["ML", "m"],
  ["Kg.", "kg"],
  ["Glb", "glb"],
  ["bolsa", "bolsa"],
  [null, ""],
])("%j es %j", (escrita, canonica) => expect(unidadCanonica(escrita)).toBe(canonica));

it("un punto de luz se cuenta como una unidad", () => expect(unidadNormal("Pto")).toBe("und"));

// Each factor present raises a length one dimension, so 2.4 alone gives m2; an area looks only at
// the first.
it.each<[MedidaPlano, number | null, number | null, string]>([
  ["longitud", null, null, "m"],
  ["longitud", null, 2.4, "m2"],
  ["perimetro", 0.15, 2.4, "m3"],
  ["area", null, 2, "m2"],
  ["area", 0.2, null, "m3"],
  ["acero", 0.56, null, "kg"],
])("%s con factores %s y %s da %s", (medida, f1, f2, unidad) =>
  expect(unidadDeMedida(medida, f1, f2)).toBe(unidad),
);
