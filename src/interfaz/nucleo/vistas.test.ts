/*
 * Checks the life of a calculated view against a fake bridge: who receives each recalculation and
 * when the main process is told to close the view. A test installs the bridge, opens views, lets
 * the pending promises settle, and then emits `calc:listo` or looks at the recorded requests. The
 * bridge has to be in place before `abrirVista`, which sends its request at once through
 * `globalThis`. Double and module are loaded again before each test, so no subscription count or
 * listener passes from one to the next.
 */
import type { RespuestaIpc } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

// La suscripción a los recálculos se hace una vez por página: cada prueba carga el módulo de nuevo.
let modulo: typeof import("./vistas");
let doble: typeof import("./puente.doble");

beforeEach(async () => {
  vi.resetModules();
  doble = await import("./puente.doble");
  modulo = await import("./vistas");
});
afterEach(() => vi.restoreAllMocks());

const receptor = () => ({ datos: vi.fn(), error: vi.fn() });
/**
 * The module takes the key from the reply, so `calc:listo` must carry this same one to reach a
 * listener.
 */
const CLAVE = "panel:{}";
const vista = (n: number): RespuestaIpc => ({ ok: true, data: { clave: CLAVE, datos: { n } } });

it("dos pantallas comparten la vista y solo la última que sale la cierra", async () => {
  const puente = doble.ponerPuente(canal => (canal === "calc:vista" ? vista(1) : doble.bien()));
  const [a, b] = [receptor(), receptor()];
  const cerrarA = modulo.abrirVista("panel", "{}", a);
  const cerrarB = modulo.abrirVista("panel", "{}", b);
  await doble.asentar();
  cerrarA();
  puente.emitir("calc:listo", { vistas: { [CLAVE]: { n: 2 } }, ms: 5 });
  expect(a.datos).toHaveBeenCalledTimes(1);
  expect(b.datos).toHaveBeenLastCalledWith({ n: 2 });
  // Two live subscriptions less one leaves one, so no close request goes out yet.
  expect(puente.canales()).not.toContain("calc:cerrarVista");
  cerrarB();
  expect(puente.pedidos.at(-1)).toEqual(["calc:cerrarVista", { clave: CLAVE }]);
});

it("salir y volver antes de la respuesta no deja la vista sin actualizar", async () => {
  const respuestas: ((r: RespuestaIpc) => void)[] = [];
  const puente = doble.ponerPuente(canal =>
    canal === "calc:vista" ? new Promise(resolve => respuestas.push(resolve)) : doble.bien(),
  );
  // Opened and left at once: the count goes from 1 to 0 while the key is still unknown, so closing
  // has to wait for the reply.
  modulo.abrirVista("panel", "{}", receptor())();
  const b = receptor();
  const cerrarB = modulo.abrirVista("panel", "{}", b);
  respuestas[0]?.(vista(1));
  await doble.asentar();
  // El proceso principal ya sirve la segunda petición: cerrarla ahora la dejaría muda.
  expect(puente.canales()).toEqual(["calc:vista", "calc:vista"]);
  respuestas[1]?.(vista(1));
  await doble.asentar();
  puente.emitir("calc:listo", { vistas: { [CLAVE]: { n: 2 } }, ms: 5 });
  expect(b.datos).toHaveBeenLastCalledWith({ n: 2 });
  cerrarB();
  expect(puente.canales().at(-1)).toBe("calc:cerrarVista");
});

it("quien se fue antes de la respuesta cierra la vista que abrió", async () => {
  const puente = doble.ponerPuente(canal => (canal === "calc:vista" ? vista(1) : doble.bien()));
  const a = receptor();
  modulo.abrirVista("panel", "{}", a)();
  await doble.asentar();
  expect(a.datos).not.toHaveBeenCalled();
  expect(puente.canales()).toEqual(["calc:vista", "calc:cerrarVista"]);
});

it("una vista que falla al recalcular avisa y conserva lo mostrado", async () => {
  const puente = doble.ponerPuente(canal => (canal === "calc:vista" ? vista(1) : doble.bien()));
  const a = receptor();
  modulo.abrirVista("panel", "{}", a);
  await doble.asentar();
  // A string in `_error` goes to `error` instead of `datos`, whose count therefore stays at 1.
  puente.emitir("calc:listo", { vistas: { [CLAVE]: { _error: "Sin plazo" } }, ms: 5 });
  expect(a.error).toHaveBeenCalledWith("Sin plazo");
  expect(a.datos).toHaveBeenCalledTimes(1);
});
