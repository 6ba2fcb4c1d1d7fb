/*
 * Saves twice through guardarPorClave against a fake bridge that records the requests, and checks
 * that both carry the natural key.
 */
import { expect, it } from "vitest";
import { bien, ponerPuente } from "../nucleo/puente.doble";
import { guardarPorClave } from "./clave-natural";

it("lo escrito llega por su clave natural, antes y después de que la fila exista en la tabla", async () => {
  const { pedidos } = ponerPuente(() => bien({}));
  // These ids exist just on screen; the view is what links them back to a code.
  const vista = [
    { id: "mf:01.01", cod: "01.01" },
    { id: "mf:01.02", cod: "01.02" },
  ];
  const guardar = guardarPorClave("metrado_final", vista, ({ cod }) => ({ par: cod }));
  await guardar([{ id: "mf:01.02", cant_final: 12 }], "Recepción: metrado final");
  await guardar([{ id: "mf:01.02", sust: "Planilla" }], "Recepción: metrado final");
  expect(pedidos.map(([, datos]) => datos)).toMatchObject([
    { filas: [{ par: "01.02", cant_final: 12 }], etiqueta: "Recepción: metrado final" },
    { filas: [{ par: "01.02", sust: "Planilla" }] },
  ]);
  // Searches the whole request, so a screen id leaking into another field fails too.
  expect(JSON.stringify(pedidos)).not.toContain("mf:");
});
