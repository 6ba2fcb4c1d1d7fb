/*
 * Exercises saving without a button at three levels: the queue of one row, the session of the
 * new-row line, and the time limit around a save. The first two use a save answered by hand, so
 * edits can be slipped in while one is in flight. The time limit runs on fake timers instead.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { colaFila, guardarConLimite, sesionesFilaNueva } from "./guardado";
import type { FilaParcial } from "./tipos";

/** Un guardado que se resuelve a mano, para intercalar ediciones. */
function guardadoManual() {
  const enviadas: FilaParcial[] = [];
  const esperando: ((exito: boolean) => void)[] = [];
  return {
    enviadas,
    guardar: (fila: FilaParcial) => {
      enviadas.push(fila);
      // The promise stays open until responder settles it; answers go to the oldest save first.
      return new Promise<boolean>(resolver => esperando.push(resolver));
    },
    async responder(exito: boolean) {
      esperando.shift()!(exito);
      // Lets the pending promise callbacks run, so the queue has closed this batch and sent the
      // next one. Otherwise a second responder would find nobody waiting.
      await new Promise(setImmediate);
    },
  };
}

describe("colaFila", () => {
  it("inserta una vez con los valores iniciales y junta lo escrito mientras tanto", async () => {
    const { enviadas, guardar, responder } = guardadoManual();
    const cola = colaFila("f1", guardar, () => ({ estado: "Borrador" }));
    // The first edit is sent at once, alone. Both cant edits wait behind it and travel together,
    // where the last value, 6, wins; the row exists by then, so its initial values are not
    // repeated.
    const primera = cola.editar("ref", "AV-1");
    void cola.editar("cant", 5);
    const ultima = cola.editar("cant", 6);
    await responder(true);
    expect(await primera).toBe(true);
    await responder(true);
    expect(await ultima).toBe(true);
    await cola.reposo();
    expect(enviadas).toEqual([
      { id: "f1", estado: "Borrador", ref: "AV-1" },
      { id: "f1", cant: 6 },
    ]);
  });

  it("si la inserción falla, la siguiente edición vuelve a insertar con el mismo id", async () => {
    // A failed insert leaves the row as not created, so the next edit carries the initial values
    // again under the same id.
    const { enviadas, guardar, responder } = guardadoManual();
    const cola = colaFila("f1", guardar, () => ({ estado: "Borrador" }));
    const fallida = cola.editar("ref", "AV-1");
    await responder(false);
    expect(await fallida).toBe(false);
    void cola.editar("ref", "AV-2");
    await responder(true);
    expect(enviadas[1]).toEqual({ id: "f1", estado: "Borrador", ref: "AV-2" });
  });
});

describe("sesionesFilaNueva", () => {
  function abrir() {
    const manual = guardadoManual();
    const sesiones = sesionesFilaNueva({ nuevoId: () => "f1" });
    sesiones.contexto({
      clave: "g|",
      guardar: ([fila]) => manual.guardar(fila!),
      valoresNuevaFila: {},
    });
    return { ...manual, sesiones };
  }

  it("muestra lo guardado hasta que la vista lo confirma o pasa su plazo", async () => {
    const { sesiones, responder } = abrir();
    const { fila, guardado } = sesiones.editar("cant", "cant", 5, "Editar");
    await responder(true);
    await guardado;
    // The save happened at this moment or just before. At +1000 the 1500 ms retention still hides
    // the view's old 4; at +1600 it has run out and the typed 5 is dropped even though the view
    // never showed it.
    const ahora = Date.now();
    expect(sesiones.valoresVisibles(fila, undefined, ahora)).toEqual({ cant: 5 });
    expect(sesiones.valoresVisibles(fila, { id: "f1", cant: 4 }, ahora + 1000)).toEqual({ cant: 5 });
    expect(sesiones.valoresVisibles(fila, { id: "f1", cant: 4 }, ahora + 1600)).toEqual({});
  });

  it("un fallo tardío no borra un valor escrito después en la misma celda", async () => {
    const { sesiones, responder } = abrir();
    const { fila } = sesiones.editar("cant", "cant", 5, "Editar");
    // This edit replaces the note left by the first one. When the first save fails, its note is no
    // longer the current one for the cell, so nothing is removed.
    sesiones.editar("cant", "cant", 6, "Editar");
    await responder(false);
    expect(sesiones.valoresVisibles(fila, undefined, Date.now())).toEqual({ cant: 6 });
  });

  it("otro contexto olvida la fila a medio escribir", () => {
    const { sesiones, guardar } = abrir();
    sesiones.editar("cant", "cant", 5, "Editar");
    sesiones.contexto({ clave: "g|F2", guardar: ([fila]) => guardar(fila!), valoresNuevaFila: {} });
    expect(sesiones.enCurso()).toBeNull();
  });
});

describe("guardarConLimite", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it.each([
    ["un error", () => Promise.reject(new Error("Sin permiso.")), /^Sin permiso\.$/],
    ["un guardado que no responde", () => new Promise(() => {}), /a tiempo/],
  ])("%s se avisa y cuenta como no guardado", async (_, guardar, texto) => {
    const avisar = vi.fn();
    const guardado = guardarConLimite(guardar, avisar);
    // Reaches the limit without a real wait. In the error case the timer was already cleared, so
    // no second notice follows.
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await guardado).toBe(false);
    expect(avisar).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(texto));
  });
});
