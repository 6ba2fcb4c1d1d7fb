/*
 * Checks the small pure helpers for rounding, dates, base 64 and document numbers against fixed
 * tables of input and expected result. No case shares state with another, so order is free. Most
 * rows sit on an edge: a tie, a day that does not exist, a broken text.
 */
import { describe, expect, it, test } from "vitest";
import { base64Decode, base64Encode, utf8 } from "./codec";
import { addDays, diffDays, isIsoDate, monthsBetween, parseIso, toIso } from "./dates";
import { numeroDocumento } from "./leer";
import { r2, roundHalfAwayFromZero } from "./round";

describe("redondeo", () => {
  // 1.005 is stored slightly below the tie, yet must go up. 1.005 - 1e-10 must not: scaled it is
  // 100.49999999, too far from the tie for the binary correction, so it gives 1.
  it.each([
    [1.005, 2, 1.01],
    [1.255, 2, 1.26],
    [10.075, 2, 10.08],
    [0.285, 2, 0.29],
    [-1.005, 2, -1.01],
    [1.005 - 1e-10, 2, 1],
    [0.5, 0, 1],
    [2.5, 0, 3],
    [-2.5, 0, -3],
    [-7, 4, -7],
    [1250, -2, 1300],
    [-1250, -2, -1300],
    [1249.999, -2, 1200],
    [Number.POSITIVE_INFINITY, 2, Number.POSITIVE_INFINITY],
  ])("%d con %d decimales da %d", (x, d, r) => expect(roundHalfAwayFromZero(x, d)).toBe(r));
  test("lo que se anula es +0 y lo que no es número sigue sin serlo", () => {
    expect(Object.is(r2(-0.004), 0)).toBe(true);
    expect(r2(Number.NaN)).toBeNaN();
  });
});

// `parseIso` lets 30 February roll on to 2 March; `isIsoDate` rejects such days because the text
// does not survive the round trip.
test("fechas: solo días reales, sin hora local", () => {
  expect([isIsoDate("2025-02-29"), isIsoDate("2024-02-29"), isIsoDate("2024-02-29T00:00")]).toEqual([
    false,
    true,
    false,
  ]);
  expect(toIso(parseIso("2025-02-30"))).toBe("2025-03-02");
  expect(addDays("2025-01-31", 1)).toBe("2025-02-01");
  expect(monthsBetween("2025-01-31", "2025-02-01")).toBe(1);
  expect(diffDays("2025-03-01", "2025-02-01")).toBe(28);
  expect(() => parseIso("1/2/2025")).toThrow("Fecha inválida: 1/2/2025");
});

// "Y" and "ñ" fail on length (one character left over), "Y=Q" on a filler that is not at the end.
// Since 37 is odd, the 257 bytes cover all 256 values, and 257 = 3·85 + 2 also forces a filler.
test("base64: rellenos, los dos alfabetos y los textos rotos", () => {
  expect(["abc", "ab", "a"].map(t => base64Encode(utf8(t)))).toEqual(["YWJj", "YWI=", "YQ=="]);
  for (const t of ["YQ", "YQ=", "YQ=="]) expect(base64Decode(t)).toEqual(utf8("a"));
  expect(base64Decode("-_8")).toEqual(base64Decode("+/8="));
  expect(base64Decode("")).toHaveLength(0);
  for (const t of ["Y", "Y=Q", "ñ"]) expect(() => base64Decode(t)).toThrow("Base64 inválido");
  const azar = Uint8Array.from({ length: 257 }, (_, i) => (i * 37) & 255);
  expect(base64Decode(base64Encode(azar))).toEqual(azar);
});

// "R.G.M. N° 033-2026-MDT" becomes "RGM33 2026MDT": the space between digits stays, so 50-2026 is
// not 502026. "-" reduces to nothing and falls back to itself, hence differs from "".
it.each([
  [true, "R.G. 50", ["RG 50", "R.G. N° 50", "r.g. Nº050", "RG Nro.50", "R.G.No. 50", "R.G. N 50"]],
  [true, "R.G.M. N° 033-2026-MDT", ["RGM 33/2026 MDT"]],
  [true, "F001-00123", ["F001 - 123"]],
  [false, "R.G. 50-2026", ["R.G. 50-2025", "R.G. 50", "R.G. 502026", "R.A. 50-2026", "50-2026"]],
  [false, "001-5", ["N001-5", "0015", "1"]],
  [false, "-", ["", "S/N"]],
])("¿es el mismo documento? %s: «%s» y %j", (mismo, numero, otros) => {
  for (const otro of otros)
    expect([otro, numeroDocumento(otro) === numeroDocumento(numero)]).toEqual([otro, mismo]);
});
