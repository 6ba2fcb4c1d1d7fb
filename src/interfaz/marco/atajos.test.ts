/*
 * Checks that undo sends its channel only after pending writes are saved, and sends nothing while
 * a dialog is open, by passing a fake key event to atenderAtajo and reading the channels used.
 */
import { expect, it, vi } from "vitest";
import { registrarPendiente } from "../nucleo/pendientes";
import { invocar } from "../nucleo/puente";
import { asentar, ponerPuente } from "../nucleo/puente.doble";
import { atenderAtajo } from "./atajos";

const CTRL_Z = { key: "z", ctrlKey: true, preventDefault: () => {} } as KeyboardEvent;
let velo: object | null = null;
// The shortcut code evaluates "target instanceof Element", which throws if no such global exists;
// the fake event has no target, so that test gives false.
vi.stubGlobal("Element", class {});
vi.stubGlobal("document", { querySelector: () => velo });

it("deshacer espera a lo escrito que aún se está guardando: eso es lo que deshace", async () => {
  const { canales } = ponerPuente();
  let pendiente = true;
  registrarPendiente({
    hayPendiente: () => pendiente,
    vaciar: async () => {
      await asentar();
      await invocar("datos:guardar");
      pendiente = false;
    },
  });
  atenderAtajo(CTRL_Z);
  await vi.waitFor(() => expect(canales()).toEqual(["datos:guardar", "datos:deshacer"]));
});

it("detrás de una pregunta abierta no se deshace nada", async () => {
  const { canales } = ponerPuente();
  velo = {};
  atenderAtajo(CTRL_Z);
  await asentar();
  expect(canales()).toEqual([]);
});
