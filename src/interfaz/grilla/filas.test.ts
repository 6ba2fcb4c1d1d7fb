import { expect, it } from "vitest";
import { formatoNumero } from "../nucleo/formato";
import { sumarColumna } from "./filas";

it.each([
  [2, "6.00"],
  [3, "6.008"],
])("el total es la suma de lo que se ve con %i decimales", (dec, total) => {
  const filas = [1.0034, 2.0034, 3.0024].map((costo, i) => ({ id: `${i}`, costo }));
  const grupo = { id: "g:Material", _tipo: "grupo", _bloq: true, costo: 99 };
  expect(formatoNumero(sumarColumna("costo", [grupo, ...filas], dec), dec)).toBe(total);
});
