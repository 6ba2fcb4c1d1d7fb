/*
 * Checks how a selection moves by direction and where it lands once rows are deleted, hidden or
 * reordered. The pure functions run against one fixed table size; the class needs fijar before
 * seguir, which does nothing until something has been chosen.
 */
import { describe, expect, it } from "vitest";
import { type Direccion, destino, Eleccion, reubicar, unaCelda } from "./seleccion";
import type { ColumnaGrilla } from "./tipos";

const tamano = { filas: 10, columnas: 4 };
const celda = (fila: number, col: number) => ({ fila, col });

describe("destino", () => {
  // Results are clamped to the table: 20 down from row 5 gives 25, cut to the last row, 9.
  it.each<[Direccion, number, { fila: number; col: number }]>([
    ["arriba", 1, celda(4, 3)],
    ["abajo", 20, celda(9, 3)],
    ["derecha", 1, celda(5, 3)],
    ["izquierda", 1, celda(5, 2)],
    ["inicio", 1, celda(5, 0)],
  ])("%s × %i", (direccion, saltos, esperada) =>
    expect(destino(celda(5, 3), direccion, tamano, saltos)).toEqual(esperada),
  );
});

describe("reubicar", () => {
  const rango = { ancla: celda(3, 1), foco: celda(5, 2) };
  // A position of -1 means deleted, null hidden. A lone survivor takes the anchor's column, hence
  // (4, 1) and not (4, 2).
  it.each([
    ["sigue a sus filas", { ancla: 5, foco: 7 }, { ancla: celda(5, 1), foco: celda(7, 2) }],
    [
      "si se borró un extremo, queda el otro",
      { ancla: -1, foco: 4 },
      { ancla: celda(4, 1), foco: celda(4, 1) },
    ],
    [
      "si se borró todo, queda la fila que ocupó su lugar",
      { ancla: -1, foco: -1 },
      { ancla: celda(3, 1), foco: celda(3, 1) },
    ],
    ["si un filtro la esconde, no hay selección", { ancla: null, foco: null }, null],
  ])("%s", (_, posicion, esperado) => expect(reubicar(rango, posicion, tamano)).toEqual(esperado));

  it("no sale de una tabla que se acortó", () => {
    expect(reubicar(rango, { ancla: -1, foco: -1 }, { filas: 2, columnas: 4 })?.ancla).toEqual(celda(1, 1));
    // With no rows, clamping would still give row 0, which does not exist.
    expect(reubicar(rango, { ancla: -1, foco: -1 }, { filas: 0, columnas: 4 })).toBeNull();
  });
});

it("tras borrar una fila se sigue en la de al lado; si solo salió de la lista, en ninguna", () => {
  const columnas: ColumnaGrilla[] = [{ campo: "desc", titulo: "", tipo: "texto" }];
  const tras = (escondida: boolean) => {
    const eleccion = new Eleccion();
    eleccion.fijar(unaCelda({ fila: 0, col: 0 }), { filas: [{ id: "a" }, { id: "b" }], columnas }, false);
    // Row "a" is gone: false keeps its position at -1, so "b" in row 0 is chosen; true makes it
    // null, clearing rango.
    eleccion.seguir({ filas: [{ id: "b" }], columnas }, () => escondida);
    return eleccion.rango;
  };
  expect([tras(false), tras(true)]).toEqual([unaCelda({ fila: 0, col: 0 }), null]);
});
