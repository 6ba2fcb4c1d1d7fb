/*
 * Checks when a line of general expenses stays linked to the term of the works. A global or
 * percentage unit, or a time of its own, gives "No"; a monthly or empty unit keeps the value it
 * had.
 */
import { expect, it } from "vitest";
import { conSuVinculo } from "./vinculo";

it.each([
  ["un global deja de ir vinculado", { und: "glb" }, "No"],
  ["también si nace con los valores de la fila nueva", { und: "%", vinc: "Sí" }, "No"],
  ["lo mensual sigue como estaba", { und: "mes", vinc: "Sí" }, "Sí"],
  ["un tiempo propio vale más que el plazo", { tiempo: 0.1 }, "No"],
  ["borrarlo no la vincula ni la suelta", { tiempo: null }, undefined],
  ["otro dato no lo toca", { pu: 500 }, undefined],
  ["ni una unidad vacía", { und: null, vinc: "Sí" }, "Sí"],
])("vinculado al plazo: %s", (_, fila, vinc) => {
  // Undefined means the result carries no decision about the link.
  expect(conSuVinculo(fila).vinc).toBe(vinc);
});
