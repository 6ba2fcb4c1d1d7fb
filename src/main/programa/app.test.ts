/*
 * Drives the life of a window and its obra against a fake desktop, with real files on disk:
 * closing, vanishing, quitting, losing the lock to another machine, and what the page is told. The
 * usual path is conObra to open a window with a new obra, editar to leave it unsaved, then a close
 * or destroy on the fake window. Dialog answers are queued before the action that asks, and the
 * questions shown are read back from the same fake. A close request gives no promise to await, so
 * tests poll with waitFor and then reopen the file to see what was really saved.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as siguienteVuelta } from "node:timers/promises";
import type { AvisoVentana } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type AppDePrueba, appDePrueba } from "../../../pruebas/app-de-prueba";
import { tomarDesdeOtroEquipo } from "../../../pruebas/sesion-de-prueba";
import { rutaLock } from "../db/archivo/lock";
import { ObraSesion } from "../db/sesion";
import type { VentanaFalsa } from "../escritorio/falso";
import type { VentanaObra } from "./ventana";

let prueba: AppDePrueba;

beforeEach(async () => {
  prueba = await appDePrueba();
});
afterEach(async () => {
  // Real timers come back first: one test leaves fake ones installed, and closing could then wait
  // on a timeout that never fires.
  vi.useRealTimers();
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

async function conObra(nombre: string) {
  const abierta = prueba.abrirVentana();
  await prueba.app.nuevaObra(abierta.ventana, { nombre });
  // The path is read only after nuevaObra has attached the session to the window; both assertions
  // rely on that order.
  return { ...abierta, ruta: abierta.ventana.sesion!.ruta! };
}

/**
 * Changes the open session only, leaving it unsaved until something calls guardar. It touches the
 * same single row that clienteGuardado later reads from disk.
 */
const editar = ({ sesion }: VentanaObra, cliente: string) =>
  sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente }]);
const avisos = ({ pagina }: VentanaFalsa) =>
  pagina.recibidos<AvisoVentana>("aviso").map(({ texto }) => texto);
/**
 * Dialogs without a message count as an empty string, so positions and totals still match the
 * order in which dialogs appeared.
 */
const preguntas = () =>
  prueba.escritorio.dialogos.vistos.map(({ opciones }) => ("mensaje" in opciones ? opciones.mensaje : ""));
/** Lo que quedó escrito en el archivo. */
function clienteGuardado(ruta: string): unknown {
  const sesion = ObraSesion.abrir(prueba.app.ctxSesion(), ruta, { soloLectura: true });
  const { cliente } = sesion.db.obtener("proyecto", "proyecto")!;
  // The value is already read, so the close is not awaited and the helper can stay synchronous
  // inside expect.
  void sesion.cerrar();
  return cliente;
}
/** La unidad de la obra desaparece y vuelve con la función devuelta. */
function desconectar(ruta: string): () => void {
  renameSync(ruta, `${ruta}.fuera`);
  // Only the obra comes back later: the lock stays deleted, and a save after reconnecting is still
  // expected to succeed.
  rmSync(rutaLock(ruta));
  return () => renameSync(`${ruta}.fuera`, ruta);
}
describe("cerrar una ventana", () => {
  it("guarda también lo que la página tenía a medio escribir, sin preguntar", async () => {
    const { ventana, nativa, ruta } = await conObra("Puente");
    // The session is clean when the close is requested; the edit appears only while vaciarRenderer
    // runs. This fails if alPedirCierre lets windows without changes close straight away.
    nativa.pagina.funciones.__vantrelVaciarPendientes = () => editar(ventana, "MTC");
    nativa.cerrar();
    await vi.waitFor(() => expect(nativa.destruida).toBe(true));
    expect([clienteGuardado(ruta), existsSync(rutaLock(ruta)), preguntas()]).toEqual(["MTC", false, []]);
  });

  it("con el disco negado pregunta: cancelar la deja abierta, reintentar la cierra guardada", async () => {
    const { ventana, nativa, ruta } = await conObra("Puente");
    editar(ventana, "MTC");
    const reconectar = desconectar(ruta);
    prueba.escritorio.dialogos.responder("Cancelar");
    nativa.cerrar();
    // The second request finds the first decision still running, so it is held back without a new
    // question. Only one answer is queued and one question expected.
    nativa.cerrar();
    await vi.waitFor(() => expect(preguntas()).toEqual(["No se pudo guardar la obra"]));
    // waitFor returns as soon as the question is shown. One more turn lets the cancel branch run
    // before checking that the window survived.
    await siguienteVuelta();
    expect([nativa.destruida, ventana.sesion!.sucio]).toEqual([false, true]);

    prueba.escritorio.dialogos.responder(
      new Promise(resolver => {
        reconectar();
        resolver("Reintentar");
      }),
    );
    nativa.cerrar();
    await vi.waitFor(() => expect(nativa.destruida).toBe(true));
    expect(clienteGuardado(ruta)).toBe("MTC");
  });

  it("si otro equipo tomó la obra, ofrece una copia y no escribe encima", async () => {
    const { ventana, nativa, ruta } = await conObra("Puente");
    editar(ventana, "MTC");
    tomarDesdeOtroEquipo(ruta);
    const copia = join(prueba.app.ent.carpetaObras, "Mi copia.vantrel");
    // Two answers in order: the button of the question, then the path for the save dialog, because
    // guardarComo is called without one.
    prueba.escritorio.dialogos.responder("Guardar como…", copia);
    nativa.cerrar();
    await vi.waitFor(() => expect(nativa.destruida).toBe(true));
    expect(preguntas()[0]).toBe("Otra PC tomó esta obra y hay cambios sin guardar");
    // The null shows that the edit went to the copy and never reached the file the other machine
    // took.
    expect([clienteGuardado(copia), clienteGuardado(ruta)]).toEqual(["MTC", null]);
  });

  it("no se cierra si la página no termina de guardar", async () => {
    const { ventana, nativa } = await conObra("Puente");
    // This promise never settles, so only the deadline in vaciarRenderer can end the wait.
    nativa.pagina.funciones.__vantrelVaciarPendientes = () => new Promise(() => {});
    // Installed after conObra, which does real work, and before the call below, whose setTimeout
    // must be the fake one. Advancing 15,000 ms reaches the deadline exactly.
    vi.useFakeTimers();
    const puede = prueba.app.guardarAntesDeCerrar(ventana);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await puede).toBe(false);
    expect(avisos(nativa)).toContain(
      "La ventana sigue abierta. Corrija o guarde la edición pendiente antes de salir.",
    );
  });

  it("recuerda dónde estaba, salvo maximizada", async () => {
    // With no obra the request is not held back, so alPedirCierre goes on to store the frame.
    const { nativa } = prueba.abrirVentana();
    nativa.marco = { x: 5, y: 6, w: 1100, h: 700 };
    nativa.cerrar();
    const otra = prueba.abrirVentana().nativa;
    expect(otra.marco).toEqual({ x: 5, y: 6, w: 1100, h: 700 });
    // A maximized window returns before setConfig, so the stored width stays 1100 instead of
    // becoming 1920.
    otra.maximizada = true;
    otra.marco = { x: 0, y: 0, w: 1920, h: 1080 };
    otra.cerrar();
    expect(prueba.app.ent.cfg.ventana!.w).toBe(1100);
  });
});

describe("una ventana que desaparece", () => {
  it("deja su obra guardada y libre", async () => {
    const { ventana, nativa, ruta } = await conObra("Puente");
    editar(ventana, "MTC");
    // Destroying skips the close request and its questions; saving depends on alDesaparecer alone.
    nativa.destruir();
    // The lock goes when the session closes, which comes after the save, so its absence means the
    // file can be read.
    await vi.waitFor(() => expect(existsSync(rutaLock(ruta))).toBe(false));
    expect(clienteGuardado(ruta)).toBe("MTC");
  });

  it("y si no se puede guardar, otra ventana muestra el trabajo", async () => {
    const { ventana, nativa, ruta } = await conObra("Puente");
    editar(ventana, "MTC");
    const reconectar = desconectar(ruta);
    nativa.destruir();
    // alDesaparecer removes the lost window from the map before trying to save, so the one found
    // here is its replacement.
    await vi.waitFor(() => expect(prueba.app.ventanas.size).toBe(1));
    const [nueva] = prueba.app.ventanas.values();
    // The same session moves to the new window, so the edit is there although it never reached the
    // disk.
    expect(nueva!.sesion!.db.obtener("proyecto", "proyecto")!.cliente).toBe("MTC");
    expect(avisos(nueva!.win as VentanaFalsa)).toEqual([
      "No se pudo guardar la obra. Sus cambios siguen abiertos en Marevia.",
    ]);
    reconectar();
    await nueva!.sesion!.guardar();
    expect(clienteGuardado(ruta)).toBe("MTC");
  });
});

describe("salir", () => {
  it("guarda lo que se editó en una ventana mientras otra preguntaba", async () => {
    // Opened in this order because prepararSalida asks in map order: A is clean and passes, then B
    // fails to save and asks.
    const [a, b] = [await conObra("A"), await conObra("B")];
    editar(b.ventana, "MTC");
    const reconectar = desconectar(b.ruta);
    let responder = (_: string) => {};
    // The answer stays pending, which holds B's question open while A is edited.
    prueba.escritorio.dialogos.responder(new Promise(resolver => (responder = resolver)));
    const salida = prueba.app.prepararSalida();
    await vi.waitFor(() => expect(preguntas()).toHaveLength(1));
    // A has already had its turn, so only the second pass of prepararSalida, which looks again for
    // unsaved work, can catch this.
    editar(a.ventana, "De última hora");
    reconectar();
    responder("Reintentar");
    expect(await salida).toBe(true);
    await prueba.app.cerrarTodo();
    expect([clienteGuardado(a.ruta), clienteGuardado(b.ruta)]).toEqual(["De última hora", "MTC"]);
  });

  it("cancelar en una ventana conserva lo que otra aceptó perder, y no pregunta más", async () => {
    const obras = [await conObra("A"), await conObra("B"), await conObra("C")];
    for (const { ventana, ruta } of obras) {
      editar(ventana, "MTC");
      desconectar(ruta);
    }
    // A accepts the loss, B cancels and C is never reached: two questions. A's session must still
    // be open and unsaved, since a discard takes effect only once every window has agreed.
    prueba.escritorio.dialogos.responder("Cerrar sin guardar", "Cancelar");
    expect(await prueba.app.prepararSalida()).toBe(false);
    expect(obras.map(({ ventana }) => [ventana.sesion!.sucio, ventana.cerrando])).toEqual(
      Array(3).fill([true, false]),
    );
    expect(preguntas()).toHaveLength(2);

    // Three answers, because the discards are kept per call: A is asked again despite its earlier
    // answer.
    prueba.escritorio.dialogos.responder("Cerrar sin guardar", "Cerrar sin guardar", "Cerrar sin guardar");
    expect(await prueba.app.prepararSalida()).toBe(true);
  });
});

it("cuando otro equipo toma la obra con cambios, ofrece la copia una sola vez", async () => {
  const { ventana, ruta } = await conObra("Puente");
  editar(ventana, "MTC");
  tomarDesdeOtroEquipo(ruta);
  prueba.escritorio.dialogos.responder("Más tarde");
  const guardado = ventana.sesion!.autoguardar();
  // Autosaving also leads to the offer. Whichever comes first sets preguntandoCerrojo before
  // showing its dialog, and the other returns at once.
  void prueba.app.ofrecerGuardarComo(ventana);
  await guardado;
  await vi.waitFor(() => expect(ventana.preguntandoCerrojo).toBe(false));
  expect(preguntas()).toEqual(["Otra PC tomó esta obra"]);
  // Read-only and unsaved at once: the changes live on in the session but can no longer go to this
  // path.
  expect(prueba.app.estadoObra(ventana)).toMatchObject({
    cerrojoPerdido: true,
    soloLectura: true,
    sucio: true,
  });
  await ventana.sesion!.cerrar({ guardar: false });
});

it("la página conoce el estado de su obra", async () => {
  const { ventana, nativa, ruta } = await conObra("Puente");
  ventana.sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }], "Cambiar cliente");
  // Only the latest message counts, as opening the obra may have sent others. The label given to
  // guardarFilas comes back as the undo text.
  expect(nativa.pagina.recibidos("obra:cambio").at(-1)).toMatchObject({
    abierta: true,
    nombre: "Puente",
    ruta,
    sucio: true,
    sinGuardarDesde: expect.any(String),
    puedeDeshacer: "Cambiar cliente",
    puedeRehacer: null,
    corte: 1,
    moneda: "PEN",
    iaActiva: true,
    nube: { obraId: null, pendientes: 0, conflictos: 0 },
  });
});

it("la página no nombra rutas: solo fichas entregadas antes, o en las pruebas", async () => {
  const { app } = prueba;
  const ficha = app.ficha("/obras/a.vantrel");
  expect([app.ficha("/obras/a.vantrel"), app.rutaDelRenderer(ficha)]).toEqual([ficha, "/obras/a.vantrel"]);
  expect(app.rutaDelRenderer("")).toBeNull();
  // The raw path is refused even though a ficha for it was just handed out; only the ficha itself
  // is accepted.
  expect(() => app.rutaDelRenderer("/obras/a.vantrel")).toThrow(expect.objectContaining({ codigo: "ruta" }));
  const deDesarrollo = await appDePrueba({ test: true });
  expect(deDesarrollo.app.rutaDelRenderer("/x")).toBe("/x");
  // This second app has its own desktop, which afterEach does not know about.
  deDesarrollo.escritorio.limpiar();
});
