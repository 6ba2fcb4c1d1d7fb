/*
 * Checks the pure functions of the proposal module with small hand-built data, without a screen or
 * a server. Most cases first pass the data through propuestaDe, which settles the formula shown
 * and its saved assignments, and hand that result to filasPorAsignar to see which table rows an
 * edit would write. The Map given to filasPorAsignar carries ids from one call to the next, so
 * cases about repeated edits share one Map and depend on call order. The rest cover the index
 * list, the saved setting of a monomial and the text of its index.
 */
import { expect, it } from "vitest";
import {
  ajustePorGuardar,
  type DatosPolinomica,
  filasPorAsignar,
  indicesALaVista,
  type Monomio,
  PONDERADO,
  type Propuesta,
  propuestaDe,
  REPRESENTATIVO,
  textoIndice,
} from "./propuesta";

/**
 * The defaults describe a row that has a cost but no monomial yet, so each case spells out only
 * what departs from that.
 */
const indice = (id: string, iu: string, costo = 10, mono: number | null = null) => ({
  id,
  iu,
  desc: "",
  inc: 0,
  costo,
  mono,
});
/**
 * Rows "a" and "b" have a cost, "c" has neither cost nor monomial, and "d" costs 0 but already
 * sits in monomial 2. Only "c" should therefore drop out of the visible list.
 */
const propuesta = (formula?: string) =>
  ({
    formula,
    filas: [indice("a", "21"), indice("b", "47"), indice("c", "39", 0), indice("d", "03", 0, 2)],
  }) as unknown as Propuesta;
/**
 * Without arguments polinomicas is null and the single proposal has no formula name, which
 * propuestaDe reads as F1. Saved assignments exist for F1 alone, so F2 starts out empty.
 */
const datos = (...formulas: string[]) =>
  ({
    polinomica: propuesta(),
    polinomicas: formulas.length > 0 ? formulas.map(propuesta) : null,
    adicionales: [],
    asignaciones: { "21": { id: "fila-21", mono: 1 } },
    asignacionesPor: { F1: { "21": { id: "fila-21", mono: 1 } } },
  }) as unknown as DatosPolinomica;

it.each([
  ["la elegida", ["F1", "F2"], "F2", "F2"],
  ["la primera, si la elegida dejó de usarse", ["F2", "F3"], "F1", "F2"],
  ["la única", [], "F4", "F1"],
])("se muestra la fórmula %s", (_, formulas, elegida, esperada) => {
  expect(propuestaDe(datos(...formulas), elegida).formula).toBe(esperada);
});

it("se listan los índices con costo y los que ya tienen monomio", () => {
  expect(indicesALaVista(propuesta()).map(({ iu }) => iu)).toEqual(["21", "47", "03"]);
});

// Index 21 already has the saved row "fila-21" in F1, so its edits reuse that id, while 47 has
// none and needs a new row. In the F2 case nothing is inherited, because the only row with a
// monomial, "d", costs 0.
it.each([
  ["cambia la fila que ya lo asignaba", "F1", { id: "a", mono: 3 }, [{ id: "fila-21", mono: 3 }]],
  ["la deja vacía", "F1", { id: "a", mono: null }, [{ id: "fila-21", mono: null }]],
  ["agrega una sin fórmula en la F1", "F1", { id: "b", mono: 3 }, [{ iu: "47", mono: 3, formula: null }]],
  ["agrega una propia de la F2", "F2", { id: "a", mono: 3 }, [{ iu: "21", mono: 3, formula: "F2" }]],
  ["no guarda nada si no había qué quitar", "F1", { id: "b", mono: null }, []],
  ["no guarda otros campos", "F1", { id: "a", desc: "x" }, []],
])("asignar un monomio %s", (_, formula, editada, esperadas) => {
  const filas = filasPorAsignar([editada], propuestaDe(datos("F1", "F2"), formula), new Map());
  expect(filas).toMatchObject(esperadas);
  expect(filas).toHaveLength(esperadas.length);
});

it("corregir un monomio antes de que llegue la vista cambia la misma fila, y también la vacía", () => {
  const creadas = new Map<string, string>();
  // Both later calls find the key "F1|47" in creadas and reuse its id. Without that entry,
  // clearing the monomial would return no row at all.
  const asignar = (mono: number | null) =>
    filasPorAsignar([{ id: "b", mono }], propuestaDe(datos(), "F1"), creadas)[0];
  const primera = asignar(1);
  expect([asignar(2), asignar(null)]).toEqual([
    { ...primera, mono: 2 },
    { ...primera, mono: null },
  ]);
});

it("el adicional parte del agrupamiento de F1, que toma como suyo al cambiarlo", () => {
  const filas = [
    indice("a", "21", 10, 1),
    indice("b", "47", 10, 2),
    indice("c", "17"),
    indice("d", "03", 0, 3),
  ];
  // F2 has no assignments of its own, so the first edit of "c" also returns "a" and "b" with their
  // current monomials; "d" is left out because it costs 0. That call fills creadas with F2 keys,
  // so the second edit returns "b" alone.
  const conAdicional = { ...datos("F1"), adicionales: [{ filas, formula: "F2", doc: "AD-01" }] };
  const creadas = new Map<string, string>();
  const asignar = (id: string, mono: number) =>
    filasPorAsignar([{ id, mono }], propuestaDe(conAdicional as unknown as DatosPolinomica, "F2"), creadas);
  expect(asignar("c", 1)).toMatchObject([
    { iu: "17", mono: 1, formula: "F2" },
    { iu: "21", mono: 1, formula: "F2" },
    { iu: "47", mono: 2, formula: "F2" },
  ]);
  expect(asignar("b", 1)).toMatchObject([{ iu: "47", mono: 1 }]);
});

// F1 is stored as null and F2 by its name. The id appears only when a previous setting exists, so
// the second call yields a row without one.
it("un promedio ponderado no guarda índice representativo", () => {
  const previo = { id: "m2", ord: 2, formula: "", mono: 2, modo: null, iu_rep: null };
  expect(ajustePorGuardar(previo, "F1", 2, { modo: PONDERADO, iu_rep: "21" })).toEqual({
    id: "m2",
    formula: null,
    mono: 2,
    modo: PONDERADO,
    iu_rep: null,
  });
  expect(ajustePorGuardar(undefined, "F2", 2, { modo: REPRESENTATIVO, iu_rep: "21" })).toMatchObject({
    formula: "F2",
    iu_rep: "21",
  });
});

it("el índice de un monomio se lee con sus pesos solo si de verdad es un promedio", () => {
  const ius = [
    { iu: "21", desc: "Cemento", w: 0.6 },
    { iu: "05", desc: "Agregado", w: 0.4 },
  ];
  // With a single index the weighted mode has nothing to average, so only its description is
  // expected, without a percentage.
  const monomio = (cuantos: number, modo: string) =>
    ({ desc: "", indice: { ius: ius.slice(0, cuantos), modo } }) as unknown as Monomio;
  expect(textoIndice(monomio(2, PONDERADO))).toBe("Promedio ponderado: Cemento (60.00%); Agregado (40.00%)");
  expect(textoIndice(monomio(1, PONDERADO))).toBe("Cemento");
  expect(textoIndice(monomio(2, REPRESENTATIVO))).toBe("Cemento");
});
