/*
 * Checks which base a month belongs to, which areas each base admits, and that the regrouping
 * table agrees with both catalogues.
 */
import { expect, it, test } from "vitest";
import { areaIuValida, baseIuDeMes, CATALOGO_IU_1992, CATALOGO_IU_2025, REAGRUPADOS_2025 } from "./iu";

test("la base cambia en enero de 2026", () => {
  expect(["202512", "202601", 202601].map(baseIuDeMes)).toEqual(["1992", "2025", "2025"]);
  for (const mes of ["202513", "2025-12", "21001", "210001"]) {
    expect(() => baseIuDeMes(mes)).toThrow(new RangeError("Mes inválido: use AAAAMM."));
  }
});

it.each([
  ["1992", "6", true],
  ["1992", "7", false],
  ["2025", "13", true],
  ["2025", "14", false],
  ["2025", "01", false],
  ["2025", 1, false],
])("base %s, área %j", (base, area, vale) => expect(areaIuValida(base, area)).toBe(vale));

test("se reagrupan justo los códigos que la base 2025 dejó de tener, en otros que tiene", () => {
  const nuevos = new Set(CATALOGO_IU_2025.map(([cod]) => cod));
  expect([CATALOGO_IU_1992.length, nuevos.size]).toEqual([69, 78]);
  // Order matters in this comparison. Object.keys lists integer-like keys in ascending order, so
  // the 1992 catalogue must also run in ascending order for the codes missing from 2025 to match.
  expect(CATALOGO_IU_1992.map(([cod]) => cod).filter(cod => !nuevos.has(cod))).toEqual(
    Object.keys(REAGRUPADOS_2025),
  );
  expect(Object.values(REAGRUPADOS_2025).every(cod => nuevos.has(cod))).toBe(true);
});
