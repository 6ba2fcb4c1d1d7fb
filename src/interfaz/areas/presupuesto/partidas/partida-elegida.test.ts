/*
 * Checks the two pure functions behind the chosen partida, without mounting the hook:
 * `codigoPedido` reads what a link asks for, and `partidaVigente` decides what to show once the
 * list changes.
 */
import { expect, it } from "vitest";
import type { FilaPartida } from "./datos";
import { codigoPedido, partidaVigente } from "./usePartidaElegida";

const fila = (id: string, tipo: string, cod: string | null) => ({ id, tipo, cod }) as FilaPartida;
const LISTA = [fila("t", "Título", null), fila("a", "Partida", "P-1"), fila("b", "Partida", "P-2")];

// A code in `par` wins without being looked up, so "P-9" is returned although the list lacks it.
it.each([
  ["la pedida por su código", { par: "P-9" }, "P-9"],
  ["la de la fila pedida", { tabla: "partidas", fila: "b" }, "P-2"],
  ["ninguna, de un título", { tabla: "partidas", fila: "t" }, null],
  ["ninguna, de una fila de otra tabla", { tabla: "apu", fila: "b" }, null],
])("un enlace lleva a %s", (_, params, cod) => {
  expect(codigoPedido(params, LISTA)).toBe(cod);
});

it("la elegida se conserva mientras esté a la vista; si no, vale la que quedó en su lugar o la primera", () => {
  expect(partidaVigente("P-2", LISTA)).toBe("P-2");
  expect(partidaVigente("P-9", LISTA, "b")).toBe("P-2");
  // The row in its place is a title, so the search continues downwards to the first partida.
  expect(partidaVigente("P-9", LISTA, "t")).toBe("P-1");
  expect(partidaVigente("P-9", LISTA)).toBe("P-1");
  expect(partidaVigente(null, [LISTA[0]!])).toBeNull();
  // Otra persona ya usaba su código.
  const renombrada = [fila("ajena", "Partida", "P-1"), fila("a", "Partida", "P-1-2")];
  // Row "a" is followed by its id to its new code; matching by code would pick the other row.
  expect(partidaVigente("P-1", renombrada, undefined, LISTA[1])).toBe("P-1-2");
  expect(partidaVigente("P-2", LISTA, undefined, LISTA[1])).toBe("P-2");
});
