/*
 * Runs the tree helpers on a small hand-built tree and checks which rows are shown, where headings
 * fall and which partida is next. Rows are listed with titles ahead of what hangs from them,
 * because nodosVisibles walks them in order with a stack of open titles. Results are reduced to
 * item codes or labels, so the cases compare plain strings.
 */
import { describe, expect, it } from "vitest";
import type { NodoMetrados } from "../datos";
import { conSeparadores, type FiltrosArbol, nodosVisibles, vecina } from "./nodos";

/**
 * The id joins subp and item, so title 01 of 001 becomes "00101", the key that a folded set must
 * hold.
 */
const nodo = (item: string, desc: string, resto: Partial<NodoMetrados> = {}) =>
  ({
    id: `${resto.subp ?? ""}${item || desc}`,
    item,
    desc,
    tipo: "Partida",
    cod: desc,
    esp: "Estructuras",
    ...resto,
  }) as NodoMetrados;
const titulo = (item: string, desc: string, resto: Partial<NodoMetrados> = {}) =>
  nodo(item, desc, { tipo: "Título", cod: null, ...resto });

const ARBOL = [
  titulo("01", "ESTRUCTURAS"),
  titulo("01.01", "Cimientos"),
  nodo("01.01.01", "Zapata Z-1"),
  nodo("01.01.02", "Solado"),
  titulo("01.02", "Columnas"),
  nodo("01.02.01", "Columna C-1"),
  titulo("02", "ARQUITECTURA", { esp: "Arquitectura" }),
  nodo("02.01", "Zapatero de madera", { esp: "Arquitectura" }),
  nodo("", "Sin ítem", { esp: "Sin especialidad" }),
];
const TODO: FiltrosArbol = { esp: "", subp: "", texto: "", plegados: new Set() };
const ver = (filtros: Partial<FiltrosArbol>, arbol = ARBOL) =>
  nodosVisibles(arbol, { ...TODO, ...filtros }).map(({ item, desc }) => item || desc);

describe("lo que se ve", () => {
  it.each([
    ["todo", {}, ARBOL.map(({ item, desc }) => item || desc)],
    ["lo buscado, con sus títulos", { texto: " zapat" }, ["01", "01.01", "01.01.01", "02", "02.01"]],
    [
      "sin lo que un título plegado guarda",
      { plegados: new Set(["01.01"]), texto: "zapata z" },
      ["01", "01.01"],
    ],
    ["una especialidad", { esp: "Arquitectura" }, ["02", "02.01"]],
    ["nada", { texto: "techo" }, []],
  ])("%s", (_, filtros, visto) => {
    expect(ver(filtros)).toEqual(visto);
  });

  it("un título de otro subpresupuesto no esconde a los de este", () => {
    // Both groups reuse items 01 and 01.01, so only subp tells them apart. Folding "00101" hides
    // 01.01 of 001 and leaves 002 whole.
    const dos = ["001", "002"].flatMap(subp => [titulo("01", "T", { subp }), nodo("01.01", "P", { subp })]);
    expect(ver({ plegados: new Set(["00101"]) }, dos)).toEqual(["01", "01", "01.01"]);
    expect(ver({ subp: "002" }, dos)).toEqual(["01", "01.01"]);
  });
});

it("separa los subpresupuestos y, en cada uno, las especialidades", () => {
  // The blank subp comes last because conSeparadores starts from "": placed first, it would get no
  // heading. "Gas" repeats since each new subp resets the specialty.
  const filas = [
    nodo("01", "a", { subp: "001" }),
    nodo("02", "b", { subp: "001", esp: "Gas" }),
    nodo("01", "c", { subp: "002", esp: "Gas" }),
    nodo("02", "d", { subp: "", esp: "Gas" }),
  ];
  const rotulos = conSeparadores(filas, true).flatMap(linea => ("rotulo" in linea ? linea.rotulo : []));
  expect(rotulos).toEqual([
    "Subpresupuesto 001",
    "Estructuras",
    "Gas",
    "Subpresupuesto 002",
    "Gas",
    "Subpresupuesto (sin asignar)",
    "Gas",
  ]);
});

// With null the search index is -1, so a step of 1 starts at row 0 and skips two titles.
it.each([
  ["01.01.02", 1, "01.02.01"],
  ["01.02.01", -1, "01.01.02"],
  ["01.01.01", -1, undefined],
  [null, 1, "01.01.01"],
  [null, -1, undefined],
] as const)("desde %s, la vecina a %s es %s", (desde, paso, esperada) => {
  expect(vecina(ARBOL, desde, paso)?.item).toBe(esperada);
});
