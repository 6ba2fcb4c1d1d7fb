import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Borrador } from "./borrador";
import { fijarEstado, leerEstado } from "./estado";
import { anotarMovimiento } from "./historial";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const visto = <T>(borrador: Borrador<T>) => Object.values(borrador.visto.leer());

it("guarda una vez, un rato después de dejar de escribir", async () => {
  const guardar = vi.fn(async () => true);
  const borrador = new Borrador("");
  for (const texto of ["H", "Ho", "Hola"]) {
    borrador.cambiar(texto, guardar, 900);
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
  anotarMovimiento();
  borrador.recibir("a");
  expect(visto(borrador)).toEqual(["a", "listo"]);
  await escribirB();
  expect(guardar).toHaveBeenCalledTimes(2);
});

it("lo que otra persona puso mientras se escribía no se reemplaza en silencio", async () => {
  const avisos = () => leerEstado().avisos.map(({ texto }) => texto);
  const llega = (borrador: Borrador<string>, valor: string, ultima: string) => {
    fijarEstado({ sync: { estado: "listo", ultima } });
    borrador.recibir(valor);
  };
  fijarEstado({ avisos: [] });
  const borrador = new Borrador("Huaraz");
  const escribir = (valor: string) => borrador.cambiar(valor, async () => true, null);
  escribir("Carhuaz");
  llega(borrador, "Caraz", "10:00");
  expect(visto(borrador)).toEqual(["Carhuaz", "pendiente"]);
  await borrador.vaciar();
  expect(avisos()).toEqual(["Mientras usted escribía, otra persona puso «Caraz» en ese dato."]);

  // Lo que ya estaba a la vista al empezar, lo propio y lo que se descarta no se avisan.
  fijarEstado({ avisos: [] });
  llega(borrador, "Recuay", "10:05");
  escribir("Yungay");
  await borrador.vaciar();
  llega(borrador, "Yungay", "10:10");
  escribir("Casma");
  llega(borrador, "Recuay", "10:15");
  borrador.descartar();
  escribir("Casma");
  await borrador.vaciar();
  expect(avisos()).toEqual([]);
});
