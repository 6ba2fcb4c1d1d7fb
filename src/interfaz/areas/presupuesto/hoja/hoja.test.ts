/*
 * Checks the pure functions behind the budget sheet: grouping and searching the detail, matching
 * concepts with their amounts, and preparing signatures for saving. Small fixtures are shared by
 * the grouping and search cases, and `leer` reduces the lines to short texts so that order and
 * membership can be compared at once.
 */
import { expect, it } from "vitest";
import { agruparPorSubpresupuesto, buscarEnDetalle, esGrupo, type LineaDetalle } from "./agrupar-detalle";
import { conMontos, firmasPorGuardar } from "./conceptos";
import type { FilaDetalle, Firma } from "./datos";

/**
 * The id joins item and subpresupuesto because "01" appears under two of them.
 */
const fila = (item: string, subp: string | null, desc = "") =>
  ({ id: item + subp, item, subp, desc }) as FilaDetalle;
/**
 * Covers the awkward inputs: a code with a leading space, a row with no code, a code that is not
 * registered and a row without item, which must vanish.
 */
const DETALLE = [
  fila("01", "001", "Excavación"),
  fila("01", "002", "Tarrajeo"),
  fila("02", " 001", "Concreto"),
  fila("03", null, "Letrero"),
  fila("04", "009", "Limpieza"),
  fila("", "001"),
];
/**
 * Listed with 002 before 001 to prove that groups follow this list and not the code order.
 */
const SUBPRESUPUESTOS = [
  { cod: "002", desc: "Arquitectura", cd: 20 },
  { cod: "001", desc: "Estructuras", cd: 10 },
];
/**
 * Brackets tell a group heading from a detail row.
 */
const leer = (lineas: readonly LineaDetalle[]) =>
  lineas.map(linea => (esGrupo(linea) ? `[${linea.cod}]` : linea.desc));

it.each([
  ["sin subpresupuestos, como viene", [], "", ["Excavación", "Tarrajeo", "Concreto", "Letrero", "Limpieza"]],
  [
    "en el orden de los subpresupuestos, y lo que no tiene uno registrado al final",
    SUBPRESUPUESTOS,
    "",
    ["[002]", "Tarrajeo", "[001]", "Excavación", "Concreto", "[—]", "Letrero", "Limpieza"],
  ],
  ["con uno elegido, solo lo suyo", SUBPRESUPUESTOS, "001", ["[001]", "Excavación", "Concreto"]],
])("el detalle se agrupa %s", (_, subpresupuestos, elegido, esperado) => {
  expect(leer(agruparPorSubpresupuesto(DETALLE, subpresupuestos, elegido))).toEqual(esperado);
});

it("la búsqueda mira ítem y descripción y deja los grupos", () => {
  const lineas = agruparPorSubpresupuesto(DETALLE, SUBPRESUPUESTOS, "");
  // Spaces around the text and capitals do not matter, and the match runs across item and
  // description: "02 Concreto" is found. Groups left empty remain.
  expect(leer(buscarEnDetalle(lineas, " 02 CONC "))).toEqual(["[002]", "[001]", "Concreto", "[—]"]);
  // A blank search must return the same array, not a copy.
  expect(buscarEnDetalle(lineas, "  ")).toBe(lineas);
});

it("cada concepto fuera de la obra toma su importe aunque otro empiece igual", () => {
  const fuera = [
    { concepto: "Supervisión de obra (3.00 %)", monto: 30 },
    { concepto: "Supervisión", monto: 5 },
  ];
  // The unnamed row in the middle uses up no amount, so the third concept still takes the second
  // one, 5.
  const conceptos = [
    { id: "1", desc: "Supervisión de obra" },
    { id: "2", desc: null },
    { id: "3", desc: "Supervisión" },
  ];
  expect(conMontos(conceptos, fuera).map(({ monto }) => monto)).toEqual([30, null, 5]);
});

it("las firmas guardan solo los cargos con nombre; sin ninguno, nada", () => {
  const firmas = (...nombres: string[]) =>
    nombres.map((nombre, i) => ({ cargo: `Cargo ${i}`, nombre }) as unknown as Firma);
  // Names are trimmed, and those made only of spaces are dropped together with their position.
  expect(firmasPorGuardar(firmas(" ", " Ana Ruiz ", ""))).toBe('{"Cargo 1":"Ana Ruiz"}');
  expect(firmasPorGuardar(firmas("", " "))).toBeNull();
});
