/*
 * Checks the reader that merges requests, using promises resolved by hand so that each test
 * decides when a read ends. One resolver is kept per read started, and leidas collects what was
 * delivered, failures included.
 */
import { expect, test } from "vitest";
import { crearLector } from "./lector";

function conLecturas() {
  const pendientes: ((valor: string) => void)[] = [];
  const leidas: string[] = [];
  const lector = crearLector(
    () => new Promise<string>(resolver => pendientes.push(resolver)),
    valor => leidas.push(valor),
    () => leidas.push("fallo"),
  );
  const llega = async (valor: string) => {
    pendientes.at(-1)!(valor);
    // A timer fires after the queued promise callbacks, so by then the value was delivered or
    // dropped and any further read has started.
    await new Promise(seguir => setTimeout(seguir));
  };
  return { lector, pendientes, leidas, llega };
}

test("diez cambios seguidos se leen una vez más, no diez", async () => {
  const { lector, pendientes, leidas, llega } = conLecturas();
  for (let i = 0; i < 10; i++) void lector.pedir();
  expect(pendientes).toHaveLength(1);
  await llega("1");
  // The first request started a read; the other nine only left one more owed.
  expect(pendientes).toHaveLength(2);
  await llega("2");
  expect(pendientes).toHaveLength(2);
  expect(leidas).toEqual(["1", "2"]);
});

test("lo leído antes de una operación no borra lo que ella respondió", async () => {
  const { lector, pendientes, leidas, llega } = conLecturas();
  void lector.pedir();
  lector.adelantar();
  await llega("vieja");
  expect(leidas).toEqual([]);
  expect(pendientes).toHaveLength(2);
  lector.terminar();
  await llega("de una pantalla cerrada");
  expect(leidas).toEqual([]);
});
