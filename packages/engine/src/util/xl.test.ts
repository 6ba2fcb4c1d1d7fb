/*
 * Checks cell conversion, arithmetic, comparison, dates, criteria and exact search through the
 * `xl` namespace, and row groups through `agg`. Most cases are tables of inputs and expected
 * results, and several loops repeat the input on both sides of the assertion so that a failure
 * shows which case broke. Errors are tested by the identity of `NAE`, not by message. The cases
 * share no mutable state, so their order does not matter.
 */
import { describe, expect, it } from "vitest";
import { countG, Grp, sumG } from "./agg";
import * as xl from "./xl";

const { NAE } = xl;
/**
 * True when the formula throws or returns `NAE`; any other exception passes through `cell` and
 * fails the test.
 */
const falla = (f: () => unknown) => xl.cell(f) === NAE;

describe("valores de celda", () => {
  it("solo null toma la clase del otro lado; los números comparan con tolerancia", () => {
    const iguales: [xl.Valor, xl.Valor][] = [
      [null, 0],
      [null, ""],
      [null, false],
      ["ABC", "abc"],
      [0.3, 0.1 + 0.2],
      [1e15, 1e15 + 0.1],
    ];
    for (const [a, b] of iguales) expect([a, b, xl.eq(a, b)]).toEqual([a, b, true]);
    // "" is already a text, so it does not become 0 as null does.
    expect(xl.eq("", 0)).toBe(false);
    // The tolerance is relative to the first operand: with 0 the margin is 0, and even 1e-300 is
    // different.
    expect(xl.eq(0, 1e-300)).toBe(false);
    expect(xl.lt(5, "1")).toBe(true);
    expect(xl.sub(0.3, 0.1 + 0.2)).toBe(0);
    expect(xl.add(0.1 + 0.2, -0.3)).toBe(0);
  });

  it("un error llega a todo lo que lo usa, y nada más que el error se convierte en celda", () => {
    for (const f of [
      () => xl.cmp(NAE, 1),
      () => xl.num2("12,5"),
      () => xl.num2(""),
      () => xl.div(1, 0),
      () => xl.SUM([1, NAE]),
      () => xl.crit(NAE),
      () => xl.dma(1e20),
    ])
      expect(falla(f)).toBe(true);
    // A foreign exception must leave `cell` untouched, so a programming fault is not published as
    // a cell error.
    expect(() => xl.cell(() => JSON.parse("{"))).toThrow(SyntaxError);
    // `COUNT` passes over an error, while `SUM` throws on it, as the list above checks.
    expect(xl.COUNT([1, "2", NAE])).toBe(1);
    expect(xl.SUM([1, "2", true, null])).toBe(1);
  });

  it("lee como número solo lo que la hoja de cálculo lee", () => {
    // "1e999" has the form of a number but overflows to Infinity, so it is rejected after
    // conversion.
    const casos: [string, number | null][] = [
      ["  12.5 ", 12.5],
      ["5.", 5],
      [".5", 0.5],
      [" -2e3 ", -2000],
      ["1,5", null],
      ["1 000", null],
      ["Infinity", null],
      ["", null],
      ["1e999", null],
    ];
    for (const [texto, n] of casos) expect([texto, xl.numText(texto)]).toEqual([texto, n]);
    // Una celda así no puede detener el cálculo.
    expect(xl.numText(`${"9".repeat(300_000)}x`)).toBeNull();
  });

  it("escribe números y fechas", () => {
    // From 1e15 on, integers are also cut to 15 significant digits, which is why the last one ends
    // in 60 instead of 56.
    expect([1e21, 1.5e-7, 0.1 + 0.2, -0, 1234567890123456].map(xl.numStr)).toEqual([
      "1E+21",
      "1.5E-7",
      "0.3",
      "0",
      "1234567890123460",
    ]);
    expect([xl.FIXED(1234567.891, 2), xl.FIXED(-0.004, 2), xl.FIXED(-1234.5, 0), xl.text00(-3)]).toEqual([
      "1,234,567.89",
      "0.00",
      "-1,235",
      "-03",
    ]);
    expect(xl.isoToSerial("2024-01-01")).toBe(45292);
    // February 2024 has 29 days, so day 30 rolls over to March 1.
    expect(xl.serialToIso(xl.isoToSerial("2024-02-30")!)).toBe("2024-03-01");
    expect(xl.serialToIso(xl.EOMONTH(45292, -1))).toBe("2023-12-31");
    expect(xl.dma(45292)).toBe("01/01/2024");
  });

  it("publica cada clase de vacío a su manera", () => {
    // "" comes out as null but null comes out as 0 in `oNum`; `oMix` differs from it only for
    // booleans.
    const celdas: xl.Celda[] = [NAE, "", null, true, 2];
    expect(celdas.map(xl.oNum)).toEqual(["#N/A", null, 0, 1, 2]);
    expect(celdas.map(xl.oTxt)).toEqual(["#N/A", "", "", "TRUE", "2"]);
    expect(celdas.map(xl.oMix)).toEqual(["#N/A", null, 0, "TRUE", 2]);
  });
});

describe("criterios", () => {
  it("comparan número con número y texto con texto", () => {
    // The mix sets numbers against their text spellings: ">=10" must take 12 and leave out the
    // text "20".
    const celdas: xl.Celda[] = [5, "5", "5.0", 12, "20", "Abc", "*", "", null, NAE];
    const casos: [xl.Celda, xl.Celda[]][] = [
      ["5", [5, "5"]],
      [5, [5]],
      [">=10", [12]],
      ["a*", ["Abc"]],
      ["a?c", ["Abc"]],
      ["~*", ["*"]],
      ["", ["", null]],
      ["<>", [5, "5", "5.0", 12, "20", "Abc", "*"]],
      ["<>5", ["5.0", 12, "20", "Abc", "*", "", null]],
    ];
    for (const [criterio, cumplen] of casos)
      expect([criterio, celdas.filter(xl.crit(criterio))]).toEqual([criterio, cumplen]);
  });

  it("un patrón lleno de asteriscos no detiene el programa", () => {
    // The final "b" makes a match impossible, the worst case for a matcher that retries every
    // asterisk; returning to the last one alone keeps it short.
    const patron = xl.wildRe("*a".repeat(500));
    expect(patron.test("a".repeat(20_000) + "b")).toBe(false);
  });

  it("un grupo cuenta los blancos del rango y encuentra el número escrito como texto", () => {
    const filas = [
      { cod: "1", n: 10 },
      { cod: 1, n: 5 },
      { cod: "B", n: "x" },
      { cod: "b", n: NAE },
    ];
    // The range is declared with 10 rows and only four are given, so the expected count for "" is
    // the other 6.
    const g = new Grp<{ cod: xl.Celda; n: xl.Celda }>(filas, f => f.cod, 10);
    expect(g.get("1")).toEqual(filas.slice(0, 2));
    expect([g.count("b"), g.count(""), g.count("<>")]).toEqual([2, 6, 4]);
    expect(countG(g, "", [f => f.n, ""])).toBe(6);
    expect(sumG(g, f => f.n, "1", [f => f.n, ">5"])).toBe(10);
    // One of the rows under "B" holds `NAE` in the summed field, and the whole sum must become an
    // error.
    expect(falla(() => sumG(g, f => f.n, "B"))).toBe(true);
  });

  it("la búsqueda exacta da la primera fila y no confunde números con textos", () => {
    const m = new xl.Matcher(["x", 3, "X", 0]);
    // Null finds the 0 in fourth place, and the text "3" does not find the number 3.
    expect([m.match("X"), m.match(null), m.has("3")]).toEqual([1, 4, false]);
    expect(falla(() => m.match("z"))).toBe(true);
  });
});
