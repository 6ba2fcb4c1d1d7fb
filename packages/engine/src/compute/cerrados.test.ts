/*
 * Checks that cierresCanonicos keeps one closing per period, favours the exact state, spares rows
 * without a period and preserves input order.
 */
import { expect, it } from "vitest";
import { cierresCanonicos } from "./cerrados";

it("queda una fila por período: la que dice «Cerrado», o la primera", () => {
  const cierre = (per: unknown, estado: string | null) => ({ per, estado });
  const cerrado = cierre(3, "Cerrado");
  const abierto = cierre(4, "Abierto");
  const sinPeriodo = cierre(null, "Cerrado");
  const cierres = [
    cierre(3, "Abierto"),
    sinPeriodo,
    cierre("3", " Cerrado"),
    cerrado,
    abierto,
    cierre(4, null),
  ];
  expect(cierresCanonicos(cierres)).toEqual([sinPeriodo, cerrado, abierto]);
  const sinRepetidos = [cerrado, abierto];
  // toBe demands the same array, not an equal copy.
  expect(cierresCanonicos(sinRepetidos)).toBe(sinRepetidos);
});
