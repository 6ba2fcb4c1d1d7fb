/*
 * Checks whether a delete request empties cells or removes rows. Each case selects one column over
 * a span of rows, asks planVaciado for its plan and compares the whole object, so a plan to delete
 * can't also carry cells to empty.
 */
import { describe, expect, it } from "vitest";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";
import { type PedidoVaciado, planVaciado } from "./vaciado";

const columnas: ColumnaGrilla[] = [
  { campo: "cod", titulo: "Código", tipo: "codigo", entrada: true },
  { campo: "desc", titulo: "Descripción", tipo: "texto", entrada: true },
  { campo: "est", titulo: "Estado", tipo: "estado" },
];
const [COD, DESC, EST] = [0, 1, 2];

/**
 * The second row has no code, so emptying its description leaves nothing written and it is
 * deleted. The first keeps M1 and would only lose a cell.
 */
const filas: FilaGrilla[] = [
  { id: "cemento", cod: "M1", desc: "Cemento" },
  { id: "sin-codigo", cod: null, desc: "Arena" },
  { id: "titulo", _bloq: true, _tipo: "titulo", desc: "Materiales" },
  { id: "cerrada", _bloq: true, cod: "M3", desc: "Piedra" },
];

/**
 * Both row limits are inclusive, and cambios goes last so that a case can override any default.
 */
const vaciar = (arriba: number, abajo: number, col: number, cambios: Partial<PedidoVaciado> = {}) =>
  planVaciado({
    rango: { arriba, abajo, izquierda: col, derecha: col },
    filas,
    columnas,
    tabla: "recursos",
    filasEnteras: false,
    puedeBorrar: true,
    ...cambios,
  });

describe("planVaciado", () => {
  // Over rows 0 to 1, the deletion of the second row leaves the first out of the plan altogether.
  it.each([
    [
      "una celda de una fila con más datos se vacía",
      vaciar(0, 0, DESC!),
      { vaciar: [{ id: "cemento", desc: null }] },
    ],
    ["sin su clave la fila se borra", vaciar(0, 0, COD!), { borrar: [filas[0]] }],
    ["la fila que quedaría sin datos se borra, y solo ella", vaciar(0, 1, DESC!), { borrar: [filas[1]] }],
    ["títulos, cerradas y calculadas no cambian", vaciar(2, 3, DESC!), { vaciar: [] }],
    ["columna calculada", vaciar(0, 0, EST!), { vaciar: [] }],
    [
      "filas elegidas por su número",
      vaciar(0, 2, EST!, { filasEnteras: true }),
      { borrar: [filas[0], filas[1]] },
    ],
    [
      "donde no se borran filas, la clave solo se vacía",
      vaciar(0, 0, COD!, { puedeBorrar: false }),
      { vaciar: [{ id: "cemento", cod: null }] },
    ],
  ])("%s", (_, plan, esperado) => expect(plan).toEqual(esperado));
});
