/*
 * Checks where a new row lands and which references follow the existing ones. Each placement case
 * applies the returned moves, inserts the new `ord` after the given row and asks for a strictly
 * rising list, so it tests the order reached and not exact values.
 */
import type { FilaMetrado } from "@marevia/shared/metrados/metrados-planilla";
import { expect, it } from "vitest";
import { lugarFila } from "./metrados-lugar";
import { referenciasNuevas } from "./metrados-refs";

const conOrden = (ordenes: readonly number[]): FilaMetrado[] =>
  ordenes.map((ord, i) => ({ id: `f${i}`, ord, par: "A" }));

// The last number is how many rows move. In the third case the gap after 2 is only 1e-8, so that
// row drops to about 1.5 and the new one takes about 1.75.
it.each([
  ["hay hueco", [1, 2, 3], 1, 0],
  ["es la última", [1, 2, 3], 2, 0],
  ["hay que correr las de antes", [1, 2, 2 + 1e-8, 3], 1, 1],
  ["casi todas están juntas", [1, 1 + 1e-8, 1 + 2e-8, 1 + 3e-8], 2, 3],
])("una fila nueva queda justo tras la dada cuando %s", (_, ordenes, tras, corridas) => {
  const filas = conOrden(ordenes);
  const { ord, mover } = lugarFila(filas, "A", filas[tras]!);
  expect(mover).toHaveLength(corridas);
  const nuevos = new Map(mover.map(fila => [fila.id, fila.ord]));
  const quedan = filas.map(fila => nuevos.get(fila.id) ?? fila.ord).toSpliced(tras + 1, 0, ord);
  for (const [i, actual] of quedan.entries()) if (i > 0) expect(actual).toBeGreaterThan(quedan[i - 1]!);
});

it("sin fila que seguir va tras las suyas, o tras las de su grupo", () => {
  const filas = [
    { id: "g", ord: 1, par: "A", tipo: "Grupo" },
    { id: "1", ord: 2, par: "A", grupo: "g" },
    { id: "2", ord: 3, par: "A" },
    { id: "3", ord: 4, par: "B" },
  ];
  // A falls between 3 and 4, B follows 4, and C, with no rows, follows the whole table.
  expect(["A", "B", "C"].map(cod => lugarFila(filas, cod, null).ord)).toEqual([3.5, 5, 5]);
  expect(lugarFila(filas, "A", null, "g").ord).toBe(2.5);
});

it.each([
  [
    ["M001", "M012", "X-1"],
    ["M013", "M014"],
  ],
  [
    ["X-09", "a"],
    ["X-10", "X-11"],
  ],
  [
    ["B1", "A1"],
    ["B2", "B3"],
  ],
  [[], ["M001", "M002"]],
])("tras %j siguen %j", (refs, siguientes) => {
  expect(
    referenciasNuevas(
      refs.map(ref => ({ ref })),
      2,
    ),
  ).toEqual(siguientes);
});
