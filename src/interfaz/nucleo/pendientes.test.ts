/*
 * Covers the registry of unsaved edits, the single closing of an edit and the equality of cells.
 * The registry is shared by the module, so a test that registers editors must withdraw them before
 * it ends.
 */
import { expect, it, vi } from "vitest";
import { hayPendientes, mismoValor, registrarPendiente, sesionEdicion, vaciarPendientes } from "./pendientes";

/**
 * When told to fail, the editor throws before clearing its flag, so it logs its name and stays
 * pending.
 */
const editor = (nombre: string, hechos: string[], falla = false) => {
  let pendiente = true;
  return {
    hayPendiente: () => pendiente,
    vaciar: async () => {
      hechos.push(nombre);
      if (falla) throw new Error(nombre);
      pendiente = false;
    },
    soltar: () => {
      pendiente = false;
    },
  };
};

it("vacía en orden, salta lo que ya se guardó y se detiene en el primer fallo", async () => {
  const hechos: string[] = [];
  const b = editor("b", hechos);
  const a = editor("a", hechos);
  const vaciarA = a.vaciar;
  // Saving a also settles b. Each editor is asked again just before its turn, so b is skipped and
  // the log reads a, c.
  a.vaciar = async () => {
    await vaciarA();
    b.soltar();
  };
  const retirar = [a, b, editor("c", hechos, true), editor("d", hechos)].map(registrarPendiente);
  await expect(vaciarPendientes()).rejects.toThrow("c");
  expect(hechos).toEqual(["a", "c"]);
  // c failed and d was not reached, so both are still pending.
  expect(hayPendientes()).toBe(true);
  for (const fin of retirar) fin();
  expect(hayPendientes()).toBe(false);
});

it("una edición se confirma una vez aunque retirar el editor le quite el foco", () => {
  const confirmar = vi.fn();
  const terminar = vi.fn();
  const sesion = sesionEdicion({
    validar: () => ({ ok: true, valor: 5 }),
    // Imitates the loss of focus on removal: the session is already closed, so this second call
    // returns true without sending 5 again.
    retirar: () => sesion.confirmar(),
    confirmar,
    terminar,
  });
  expect(sesion.confirmar()).toBe(true);
  expect(confirmar.mock.calls).toEqual([[5]]);
  expect(terminar).toHaveBeenCalledTimes(1);
});

it("con un valor no válido sigue abierta, y cancelar no valida", () => {
  const validar = vi.fn(() => ({ ok: false as const }));
  const terminar = vi.fn();
  const sesion = sesionEdicion({ validar, retirar: () => {}, confirmar: () => {}, terminar });
  expect([sesion.confirmar(), sesion.abierta()]).toEqual([false, true]);
  expect([sesion.cancelar(), sesion.abierta()]).toEqual([true, false]);
  // Cancelling skips validation, and the rejected value did not close the session, so each step
  // ran once.
  expect(validar).toHaveBeenCalledTimes(1);
  expect(terminar).toHaveBeenCalledTimes(1);
});

// Only null and undefined become empty text; 0 stays 0.
it("lo vacío es igual a lo vacío, pero no a cero", () => {
  expect([mismoValor("", null), mismoValor(undefined, ""), mismoValor(0, "")]).toEqual([true, true, false]);
});
