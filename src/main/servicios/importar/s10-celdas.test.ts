/*
 * Checks how cell values are read: formulas without a stored result, numbers written as text, and
 * dates. The formula cases place the formula in A1, surround it with known cells through `valorDe`
 * and read A1 back. Unsupported or doubtful input is expected to give null rather than an
 * approximate value.
 */
import { describe, expect, it } from "vitest";
import { type CeldaDePrueba, hojaDePrueba } from "../libro-de-prueba";
import { crearLector, fechaIsoDeValor, numDe } from "./s10-celdas";

/** El valor de A1, con las demás celdas por columnas: A2, A3… y B1, B2… */
function valorDe(a1: CeldaDePrueba, a: CeldaDePrueba[] = [], b: CeldaDePrueba[] = []) {
  const columnaA = [a1, ...a];
  const filas = Array.from({ length: Math.max(columnaA.length, b.length) }, (_, i) => [
    columnaA[i] ?? null,
    b[i] ?? null,
  ]);
  const hoja = hojaDePrueba("Datos", filas);
  // A second sheet, so that references can leave the first one; the cases also write its name in
  // lower case.
  const otra = hojaDePrueba("Mi hoja", [[7, "1,5"]]);
  return crearLector([hoja, otra]).leer(hoja, 1, 1);
}

describe("una fórmula sin resultado guardado", () => {
  it.each<[formula: string, valor: unknown]>([
    ["A2", 3],
    ["='mi hoja'!$A$1", 7],
    ["Falta!A1", null],
    ["ROUND(A2*B2,2)", 3.02],
    ["ROUND(-2.5,0)", -3],
    ["SUM(B2:B5)", 1201.005],
    ["SUM(B2:B999999999999)", 1201.005],
    ["SUM(A2:B3)", null],
    ["A2+B2+1", 5.005],
    ["A2*'Mi hoja'!A1/2", 10.5],
    ["A2*Datos!B2", 3.015],
    ["A2*B2/0", null],
    ["A2+B2-1", null],
    ["A2+B2*2", null],
    ["A2/B2", null],
  ])("%s", (f, valor) => {
    // Leaves A2 = 3, A3 = 4, B2 = 1.005, B3 = "1,200.00", B4 = "x" and B5 empty. SUM(B2:B5)
    // therefore skips the text and the blank: 1.005 + 1200 = 1201.005.
    const calculado = valorDe({ f }, [3, 4], [null, 1.005, "1,200.00", "x", null]);
    if (typeof valor === "number") expect(calculado).toBeCloseTo(valor, 9);
    else expect(calculado).toBe(valor);
  });

  it("la que guardó su resultado no se calcula, y una circular no vale nada", () => {
    // The stored 8 is returned without looking at the function; a cell that leads back to itself
    // gives null instead of recursing forever.
    expect(valorDe({ f: "MEDIANA(B:B)", v: 8 })).toBe(8);
    expect(valorDe({ f: "A2" }, [{ f: "A1" }])).toBeNull();
  });

  it("una cadena que se duplica en cada paso termina enseguida", () => {
    // A2 to A201 each add the next cell to itself and A202 holds 1, hence 2 ** 200. Evaluating
    // both operands afresh at each step would take about that many reads.
    const cadena = Array.from({ length: 200 }, (_, i): CeldaDePrueba => ({ f: `A${i + 3}+A${i + 3}` }));
    expect(valorDe({ f: "A2" }, [...cadena, 1])).toBe(2 ** 200);
  });
});

it("lee números con separador de millares o con coma decimal", () => {
  // A comma followed by exactly three digits separates thousands, as in "1,234", unless the number
  // starts with zero: "0,500" is one half. Uneven groups such as "1,23,456" give null.
  const casos: [string, number | null][] = [
    ["1,234.50", 1234.5],
    ["1,234", 1234],
    ["12,5", 12.5],
    ["0,500", 0.5],
    ["1,23,456", null],
    ["1.234,50", 1234.5],
    ["1 250,75", 1250.75],
    ["S/ 250.00", 250],
    ["según plano", null],
    [" 7 ", 7],
    ["", null],
  ];
  expect(casos.map(([escrito]) => numDe(escrito))).toEqual(casos.map(([, n]) => n));
});

it("lee fechas", () => {
  // The day comes first, so "5/3/2024" is 5 March. A two-digit year and a bare serial number are
  // not accepted as dates.
  const casos = [new Date("2024-03-15"), "2024-03-15T00:00", "5/3/2024", "05-03-24", 45366];
  expect(casos.map(fechaIsoDeValor)).toEqual(["2024-03-15", "2024-03-15", "2024-03-05", null, null]);
});
