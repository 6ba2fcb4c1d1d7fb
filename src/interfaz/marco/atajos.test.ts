import { expect, it, vi } from "vitest";
import { registrarPendiente } from "../nucleo/pendientes";
import { invocar } from "../nucleo/puente";
import { asentar, ponerPuente } from "../nucleo/puente.doble";
import { atenderAtajo } from "./atajos";

it("deshacer espera a lo escrito que aún se está guardando: eso es lo que deshace", async () => {
  vi.stubGlobal("Element", class {});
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
  atenderAtajo({ key: "z", ctrlKey: true, preventDefault: () => {} } as KeyboardEvent);
  await vi.waitFor(() => expect(canales()).toEqual(["datos:guardar", "datos:deshacer"]));
});
