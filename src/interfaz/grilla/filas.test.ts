/*
 * Checks that a column's footer adds up the figures as displayed and gives way to a notice when
 * one needs checking.
 */
import { expect, it } from "vitest";
import { formatoNumero } from "../nucleo/formato";
import { sumarColumna, textoTotal } from "./filas";

it.each([
  [2, "6.00"],
  [3, "6.008"],
])("el total es la suma de lo que se ve con %i decimales", (dec, total) => {
  // Rounding comes before adding: 1.003 + 2.003 + 3.002 = 6.008, while the raw sum, 6.0092, would
  // print 6.009.
  const filas = [1.0034, 2.0034, 3.0024].map((costo, i) => ({ id: `${i}`, costo }));
  const grupo = { id: "g:Material", _tipo: "grupo", _bloq: true, costo: 99 };
  expect(formatoNumero(sumarColumna("costo", [grupo, ...filas], dec), dec)).toBe(total);
});

it.each([
  ["con un recurso sin precio no es el total", [{ v: 10 }, { v: "#N/A" }], "Revisar"],
  ["sin el índice de un mes que viene, lo demás se suma", [{ v: 10 }, { v: "#N/A", k: "#N/A" }], "10.00"],
])("el pie: %s", (_, filas, total) => {
  const conId = filas.map((fila, i) => ({ id: String(i), ...fila }));
  expect(textoTotal("v", conId)).toBe(total);
});
