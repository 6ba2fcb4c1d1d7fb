/*
 * Checks that formulaNombrada goes by position in the text, not list order, and by whole words: F2
 * said before F1 wins, and AD-011 does not count as AD-01.
 */
import { expect, it } from "vitest";
import { formulaNombrada } from "./useFormulaElegida";

const FORMULAS = [["F1"], ["F2", "Res. N° 045-2026"], ["AD-01"], [""]] as const;

it.each([
  ["falta el índice de Set-26 (mes de pago) del monomio 1 de la fórmula del adicional AD-01", "AD-01"],
  ["Revise el agrupamiento de su fórmula F2 en Polinómica (sin filas propias se usa el de F1).", "F2"],
  ["La propuesta del adicional Res. N° 045-2026: su fórmula F2, como F1.", "F2"],
  ["falta el índice del adicional AD-011", undefined],
])("«%s» abre %s", (texto, formula) => {
  expect(formulaNombrada(texto, FORMULAS)).toBe(formula);
});
