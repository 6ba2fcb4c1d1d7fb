/*
 * Drives Borrador through typing, saving, failure, undo and discard without rendering any
 * component. A test types with cambiar, lets the save run by moving the fake clock or calling
 * vaciar, then looks at the save calls, the visible value and state, or hayPendiente. With a null
 * delay no timer starts, so the save waits for vaciar. The undo count and the viewed version live
 * outside the draft.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Borrador } from "./borrador";
import { anotarMovimiento } from "./historial";
import { verVersion, vistaAlPedir } from "./reemplazo";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const visto = <T>(borrador: Borrador<T>) => Object.values(borrador.visto.leer());

it("guarda una vez, un rato después de dejar de escribir", async () => {
  const guardar = vi.fn(async () => true);
  const borrador = new Borrador("");
  for (const texto of ["H", "Ho", "Hola"]) {
    borrador.cambiar(texto, guardar, 900);
    // Each 500 ms pause is shorter than the 900 ms delay, and the next change restarts the clock.
    // After "Hola" it takes 500 + 400 ms to save.
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(guardar).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(400);
  expect(guardar.mock.calls).toEqual([["Hola", "", ""]]);
  expect(visto(borrador)).toEqual(["Hola", "listo"]);
});

it("lo escrito durante un guardado va en el siguiente, nunca a la vez", async () => {
  const fines: ((ok: boolean) => void)[] = [];
  const guardar = vi.fn((_: string, __: string) => new Promise<boolean>(resolve => fines.push(resolve)));
  const borrador = new Borrador("");
  borrador.cambiar("a", guardar, null);
  const vaciado = borrador.vaciar();
  borrador.cambiar("ab", guardar, null);
  borrador.cambiar("abc", guardar, null);
  expect(guardar).toHaveBeenCalledTimes(1);
  fines[0]?.(true);
  // Lets the loop in #guardar reach its second save. Until then fines[1] does not exist, and
  // vaciado would stay waiting.
  await vi.advanceTimersByTimeAsync(0);
  expect(guardar.mock.calls).toEqual([
    ["a", "", ""],
    ["abc", "a", "a"],
  ]);
  fines[1]?.(true);
  await vaciado;
  expect(borrador.hayPendiente()).toBe(false);
});

it("un guardado fallido conserva el texto, lo sigue debiendo y vuelve a intentarlo", async () => {
  const guardar = vi
    .fn()
    .mockResolvedValueOnce(false)
    .mockRejectedValueOnce(new Error("red"))
    .mockResolvedValue(true);
  const borrador = new Borrador("antes");
  borrador.cambiar("después", guardar, null);
  // A false result and a rejected promise end alike: the value goes back to pending, the state
  // becomes "error" and vaciar throws.
  await expect(borrador.vaciar()).rejects.toThrow("El borrador no se pudo guardar.");
  // Un recálculo no puede llevarse lo escrito.
  borrador.recibir("otro");
  expect([...visto(borrador), borrador.hayPendiente()]).toEqual(["después", "error", true]);
  await expect(borrador.vaciar()).rejects.toThrow();
  await borrador.vaciar();
  expect(visto(borrador)).toEqual(["después", "listo"]);
});

it("volver al valor guardado no guarda nada, y sin nada escrito sigue a la obra", async () => {
  const guardar = vi.fn(async () => true);
  const borrador = new Borrador("a");
  borrador.cambiar("b", guardar, 900);
  borrador.cambiar("a", guardar, 900);
  await vi.advanceTimersByTimeAsync(900);
  expect(guardar).not.toHaveBeenCalled();
  borrador.recibir("c");
  expect(visto(borrador)).toEqual(["c", "listo"]);
});

it("lo que cambia en la obra mientras se escribe no impide guardar, y Escape vuelve a ello", async () => {
  const guardar = vi.fn(async () => true);
  const borrador = new Borrador("a");
  borrador.cambiar("b", guardar, null);
  borrador.cambiar("a", guardar, null);
  // Moves the saved value to "c", so the pending "a" now counts as a change. The third argument
  // still carries the "a" seen when typing began.
  borrador.recibir("c");
  await borrador.vaciar();
  expect(guardar.mock.calls).toEqual([["a", "c", "a"]]);
  borrador.recibir("d");
  borrador.cambiar("x", guardar, null);
  borrador.descartar();
  expect([...visto(borrador), borrador.hayPendiente()]).toEqual(["d", "listo", false]);
});

it("lo deshecho antes de que llegue la vista no se queda en el campo, y se puede volver a escribir", async () => {
  const guardar = vi.fn(async () => true);
  const borrador = new Borrador("a");
  const escribirB = () => {
    borrador.cambiar("b", guardar, null);
    return borrador.vaciar();
  };
  await escribirB();
  borrador.recibir("a");
  expect(visto(borrador)).toEqual(["b", "listo"]);
  // Once the undo count moves, the same "a" is no longer taken for a late view. It becomes the
  // saved value, so typing "b" again is a real change.
  anotarMovimiento();
  borrador.recibir("a");
  expect(visto(borrador)).toEqual(["a", "listo"]);
  await escribirB();
  expect(guardar).toHaveBeenCalledTimes(2);
});

it("lo escrito se guarda con la versión de la obra que se veía al empezar", async () => {
  const vistas: number[] = [];
  const guardar = async () => vistas.push(vistaAlPedir()) > 0;
  const borrador = new Borrador("Huaraz");
  const escribir = (valor: string) => borrador.cambiar(valor, guardar, null);
  verVersion(5);
  escribir("Carhuaz");
  verVersion(6);
  borrador.recibir("Caraz");
  // Typing began at version 5, and this second change keeps that version although 6 is already in
  // view.
  escribir("Carhuaz, Áncash");
  await borrador.vaciar();
  escribir("Yungay");
  // Forgets the version noted for "Yungay"; otherwise "Casma" would be saved under 6 instead of 7.
  borrador.descartar();
  verVersion(7);
  escribir("Casma");
  await borrador.vaciar();
  expect([vistas, vistaAlPedir()]).toEqual([[5, 7], 7]);
  verVersion(0);
});
