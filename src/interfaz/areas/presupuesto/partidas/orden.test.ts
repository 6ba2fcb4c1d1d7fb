/*
 * Checks where a new partida lands in the list through the `ord` it receives, a number between
 * those of its neighbours. `conOrden` places rows saved together, while `ordenadorDeGrilla`
 * remembers a row written one cell at a time until its place can be worked out.
 */
import { expect, it } from "vitest";
import type { FilaParcial } from "../../../grilla/tipos";
import { conOrden, ordenadorDeGrilla } from "./orden";

const OBRA = ["01", "01.01", "01.02", "02", "02.01"].map((item, i) => ({
  id: item,
  item,
  subp: "001",
  ord: i + 1,
}));

/** Cómo queda la lista después de guardar. */
function lista(nuevas: readonly FilaParcial[], obra = OBRA, subp = "001"): string[] {
  // A row left without `ord` sorts last thanks to the 99, as happens with "03", which has no row
  // after it.
  const puestas = conOrden(nuevas, obra, subp).map(fila => ({ item: fila.item, ord: fila.ord ?? 99 }));
  return [...obra, ...puestas].sort((a, b) => Number(a.ord) - Number(b.ord)).map(({ item }) => String(item));
}

// For "01.03" the neighbours have 3 and 4, so it gets 3 + min(0.001, 0.5) = 3.001, and "01.04",
// placed after it, gets 3.002. "00" goes before the first row with 0.001.
it.each([
  ["tras la última de su capítulo", ["01.03"], ["01", "01.01", "01.02", "01.03", "02", "02.01"]],
  [
    "en orden entre las pegadas con ella",
    ["01.03", "01.04"],
    ["01", "01.01", "01.02", "01.03", "01.04", "02", "02.01"],
  ],
  ["1.10 después de 1.9", ["01.9", "01.10"], ["01", "01.01", "01.02", "01.9", "01.10", "02", "02.01"]],
  ["antes de todas", ["00"], ["00", "01", "01.01", "01.02", "02", "02.01"]],
  ["al final si nada la sigue", ["03"], ["01", "01.01", "01.02", "02", "02.01", "03"]],
])("una partida nueva queda %s", (_, items, esperada) => {
  expect(lista(items.map(item => ({ item })))).toEqual(esperada);
});

it("busca su lugar solo entre las de su subpresupuesto", () => {
  const otra = [
    ...OBRA,
    { id: "b", item: "01", subp: "002", ord: 6 },
    { id: "c", item: "02", subp: "002", ord: 7 },
  ];
  // Its neighbours are the rows with 6 and 7, so it gets 6.001 even though "001" has the same
  // items.
  expect(lista([{ item: "01.01" }], otra, "002")).toEqual([
    "01",
    "01.01",
    "01.02",
    "02",
    "02.01",
    "01",
    "01.01",
    "02",
  ]);
});

it("no mueve las partidas que ya estaban", () => {
  const cambiadas = [
    { id: "01.02", item: "09" },
    { id: "01", desc: "x" },
  ];
  // A known id returns untouched, even when its item changes.
  expect(conOrden(cambiadas, OBRA)).toEqual(cambiadas);
  expect(ordenadorDeGrilla()([{ id: "01.02", item: "09" }], OBRA)).toEqual([{ id: "01.02", item: "09" }]);
});

it("la que se escribe celda por celda llega a su lugar al saberse su subpresupuesto", () => {
  // One sorter must serve the whole sequence, since it holds the item written in the first call.
  const ordenar = ordenadorDeGrilla();
  expect(ordenar([{ id: "nueva", item: "01.03" }], OBRA)).toEqual([{ id: "nueva", item: "01.03" }]);
  // La vista ya la trae, todavía al final y sin lo último escrito.
  const conNueva = [...OBRA, { id: "nueva", item: "01.03", subp: null, ord: 6 }];
  expect(ordenar([{ id: "nueva", desc: "Solado" }], conNueva)).toEqual([{ id: "nueva", desc: "Solado" }]);
  // Only the subpresupuesto arrives now; joined to the remembered "01.03" it gives 3.001.
  const [fila] = ordenar([{ id: "nueva", subp: "001" }], conNueva);
  expect(fila!.ord).toBeGreaterThan(3);
  expect(fila!.ord).toBeLessThan(4);
});
