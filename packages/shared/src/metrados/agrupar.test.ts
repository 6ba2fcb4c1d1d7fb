/*
 * Pins down how item numbers sort, how title rows with totals are woven into budget lists, and how
 * resources are grouped by type. The title cases pass the output of `titulosDe` to `conTitulos`
 * and reduce the result to short tuples, so an expectation reads top to bottom like the finished
 * list. Totals follow the rounding of `sumar`, which has its own cases.
 */
import { describe, expect, it, test } from "vitest";
import {
  compararItem,
  conTitulos,
  esSintetica,
  itemAgrupar,
  porTipoRecurso,
  sumar,
  titulosDe,
} from "./agrupar";

// Segments compare as numbers when both are numeric, so 01 equals 1; otherwise Spanish collation
// decides, which puts ñ before z. Null reads as empty text and sorts first.
it.each([
  ["1.9", "1.10", -1],
  ["01", "1", 0],
  ["1", "1.1", -1],
  ["2", "10", -1],
  ["A.1", "b.1", -1],
  ["ñ", "z", -1],
  [null, "1", -1],
])("%s frente a %s", (a, b, signo) => {
  expect(Math.sign(compararItem(a, b))).toBe(signo);
  // `0 - signo` gives 0 for the equal pair; `-signo` would give -0, which `toBe` tells apart.
  expect(Math.sign(compararItem(b, a))).toBe(0 - signo);
});

describe("títulos", () => {
  const partidas = [
    { tipo: "Título", item: "01", desc: "OBRAS" },
    { tipo: "Título", item: "01.02", desc: "MUROS" },
    { tipo: "Título", item: "02", desc: "VACÍO" },
    { tipo: "Partida", item: "01.02.03", desc: "Ladrillo" },
  ];
  const resumen = (filas: readonly object[]) =>
    filas.map(f => {
      const { _tipo = "", _nivel, item, m } = f as Record<string, unknown>;
      return [_tipo, _nivel, item, m];
    });

  test("cada título una vez, sobre lo suyo y con su suma; lo que no tiene ítem, al final", () => {
    // Title 01 adds 1.004 as 1.00, so 1 + 2 + 3 = 6, while the row keeps 1.004. Leading zeros
    // don't count, so 1.2.4 hangs from 01.02; title 02 has no rows and is left out.
    const filas = [{ m: 9 }, { item: "1.5", m: 1.004 }, { item: "1.2.4", m: 2 }, { item: "01.02.03", m: 3 }];
    expect(resumen(conTitulos(filas, titulosDe(partidas), { sumas: ["m"] }))).toEqual([
      ["titulo", 1, "01", 6],
      ["titulo", 2, "01.02", 5],
      ["", 3, "01.02.03", 3],
      ["", 3, "1.2.4", 2],
      ["", 2, "1.5", 1.004],
      ["", 1, undefined, 9],
    ]);
  });

  test("cada subpresupuesto reúne sus propios capítulos", () => {
    const propias = partidas.flatMap(p => [
      { ...p, subp: "A.1" },
      { ...p, subp: "B" },
    ]);
    const titulos = titulosDe(propias, [{ cod: "A.1", desc: "Casa" }, { cod: "B" }]);
    // The dot of the code is escaped so that A.1 stays a single segment and takes one level.
    expect(itemAgrupar("01", "A.1")).toBe("s:A%2E1.01");
    expect(titulos[0]).toEqual({ item: "s:A%2E1", ver: "A.1", desc: "Subpresupuesto A.1 · Casa" });
    const filas = [
      { item: "01.01", subp: "B", m: 1 },
      { item: "01.01", subp: "A.1", m: 2 },
    ];
    expect(resumen(conTitulos(filas, titulos, { sumas: ["m"] }))).toEqual([
      ["titulo", 1, "A.1", 2],
      ["titulo", 2, "01", 2],
      ["", 3, "01.01", 2],
      ["titulo", 1, "B", 1],
      ["titulo", 2, "01", 1],
      ["", 3, "01.01", 1],
    ]);
  });
});

test("sumar: un motivo pasa al total; sin números no hay suma", () => {
  expect(sumar([{ m: 1.005 }, { m: null }], "m")).toBe(1.01);
  // Values are rounded before adding; rounding the raw 2.008 would give 2.01.
  expect(sumar([{ m: 1.004 }, { m: 1.004 }], "m")).toBe(2);
  expect(sumar([{ m: 0.1 }, { m: 0.2 }], "m", false)).toBe(0.3);
  expect(sumar([{ m: 1 }, { m: "Revisar" }, { m: 2 }], "m")).toBe("Revisar");
  expect(sumar([{ m: " " }, {}], "m")).toBeNull();
});

test("recursos por tipo, con los que no lo tienen al final", () => {
  const filas = [
    { id: "a", tipo: "Materiales", costo: 1 },
    { id: "b", tipo: "Material", costo: 2 },
    { id: "c", tipo: "Mano de obra", costo: 3 },
    { id: "d", tipo: null, costo: 4 },
  ];
  const grupos = porTipoRecurso(filas, { sumas: ["costo"] });
  expect(grupos.map(f => f.id)).toEqual(["g:Mano de obra", "c", "g:Material", "b", "g:sin", "a", "d"]);
  expect(grupos[4]).toMatchObject({ desc: "Sin tipo (revise el recurso)", costo: 5, _grupo: "" });
  expect(grupos.map(esSintetica)).toEqual([true, false, true, false, true, false, false]);
  expect([esSintetica({ _tipo: "doc" }), esSintetica({ _tipo: "titulo" }), esSintetica(null)]).toEqual([
    true,
    false,
    false,
  ]);
});
