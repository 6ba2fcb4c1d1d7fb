/*
 * Exercises service channels from end to end: each test opens a fresh obra through
 * canalesDePrueba, sends requests as the page would and looks at the answer. Using invocar exposes
 * the whole response with its error code, while pedir gives the result directly. The cases cover
 * role permissions, confirmation in two steps, the timing of recalculation and data that arrives
 * during a sync. Only the offer modules are mocked, and those mocks are shared by all the tests,
 * so their call records are cleared before each one.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { aplicarOferta } from "../servicios/contrato/oferta";
import { leerOferta } from "../servicios/contrato/oferta-lectura";

// With spy the real functions still run and their calls are recorded, until a test gives one
// another implementation. The reader below is replaced outright and returns undefined unless told
// otherwise.
vi.mock("../servicios/contrato/oferta", { spy: true });
vi.mock("../servicios/contrato/oferta-lectura", () => ({ leerOferta: vi.fn() }));

let prueba: CanalesDePrueba;
beforeEach(async () => {
  vi.clearAllMocks();
  prueba = await canalesDePrueba();
  await prueba.abrirObra();
});
afterEach(async () => {
  // The app closes first, so that it has finished with its obra before limpiar clears the desktop
  // around it.
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

it.each<[CanalInvoke, object, boolean]>([
  ["avances:periodo", { op: "estado" }, true],
  ["supervisor:operar", { op: "conforme" }, true],
  ["supervisor:operar", { op: "aplicar" }, false],
  ["liquidacion:operar", { op: "precargarComparativo" }, true],
  ["liquidacion:operar", { op: "precargarInventario" }, false],
  ["liquidacion:operar", { op: "constructor" }, true],
  ["metrados:operar", { op: "guardarConfig" }, false],
  ["contrato:cambios", { ambito: "parametros" }, false],
])("para el supervisor, %s %o: %s", async (canal, datos, puede) => {
  prueba.ventana.rol = "supervisor";
  const respuesta = await prueba.invocar(canal, datos);
  // Only the code "rol" counts as a refusal. An operation that passes the role check and then
  // fails for another reason, such as missing data, still gives true.
  expect(respuesta.ok || respuesta.codigo !== "rol").toBe(puede);
});

it("una planilla que no existe se dice antes de nada", async () => {
  // Plain objects inherit toString, so a bare property lookup would find something under that
  // name. The channel must still treat it as unknown.
  expect(await prueba.invocar("sustentos:operar", { amb: "toString" })).toMatchObject({
    error: "Planilla desconocida.",
  });
});

it("la oferta se confirma con las líneas leídas, sin volver a pedir el archivo", async () => {
  const ruta = join(prueba.escritorio.raiz, "oferta.csv");
  writeFileSync(ruta, "");
  const lineas = [{ cod: "P1", pu: 10 }];
  vi.mocked(leerOferta).mockResolvedValue(lineas as never);
  vi.mocked(aplicarOferta).mockImplementation((_s, _lineas, confirmado) =>
    confirmado ? { ok: true, mensaje: "Listo." } : { ok: false, confirmar: "¿Reemplazo?" },
  );
  // Answers are used in order: the first request cancels the dialog and gets null, the second
  // receives the file.
  prueba.escritorio.dialogos.responder(null, ruta);
  expect(await prueba.pedir("contrato:oferta")).toBeNull();
  const pregunta = await prueba.pedir("contrato:oferta");
  expect(pregunta).toEqual({ ok: false, confirmar: "¿Reemplazo?", lineas });
  expect(await prueba.pedir("contrato:oferta", { lineas, confirmado: true })).toEqual({
    ok: true,
    mensaje: "Listo.",
  });
  // Three requests leave one reading and two dialogs, which proves that the confirmation used the
  // lines sent back to it.
  expect([vi.mocked(leerOferta).mock.calls, prueba.escritorio.dialogos.vistos.length]).toEqual([
    [[{ ruta }]],
    2,
  ]);
});

it("un cambio contractual se habilita con su documento y queda a nombre del usuario", async () => {
  prueba.app.ent.setConfig({ usuario: "Rosa" });
  const pedido = { ambito: "parametros", doc: "Adenda 1", motivo: "Acuerdo" };
  expect(await prueba.pedir("contrato:cambios", pedido)).toMatchObject({ ok: false });
  expect(await prueba.pedir("contrato:cambios", { ...pedido, confirmado: true })).toMatchObject({ ok: true });
  // The array must match in length too, so the unconfirmed attempt left no entry of its own.
  expect(await prueba.pedir("datos:listar", { tabla: "registro" })).toMatchObject([
    { usuario: "Rosa", doc: "Adenda 1" },
  ]);
});

it("lo que cambia un servicio se calcula enseguida, sin la espera de las ráfagas", async () => {
  const { ventana } = prueba;
  // The clock is held at 0 for the first recalculation and moved to 1000 before the request, so
  // the result does not depend on how fast the test runs.
  const reloj = vi.spyOn(performance, "now").mockReturnValue(0);
  ventana.sesion!.db.escribir("partidas", { tipo: "Partida", item: "01", cod: "P1", und: "m" });
  ventana.motor!.recalcular();
  // Spied on only after the initial recalculation, so that one is not counted.
  const enviar = vi.spyOn(ventana, "enviarVistas");
  reloj.mockReturnValue(1000);
  await prueba.pedir("metrados:operar", { op: "agregarFila", cod: "P1" });
  // Yields a single turn of the event loop, enough for work already queued but not for a longer
  // timed wait.
  await new Promise(setImmediate);
  expect(enviar).toHaveBeenCalledOnce();
  // Clearing mocks between tests does not bring back the real clock, so it is restored here.
  reloj.mockRestore();
});

it.each(["aprobarAdicional", "formulaAdicional"])(
  "%s lleva al contrato el presupuesto de todos: si al sincronizar llega algo, antes se lee",
  async op => {
    const { db } = prueba.ventana.sesion!;
    db.setMeta({ cloud_obra_id: "n1" });
    db.setLocal("rol_nube", "propietario");
    // Stands in for the sync: a partida is written just when the service brings the obra up to
    // date.
    const llega = async () => db.escribir("partidas", { id: "p1", metd: 30 });
    Object.assign(prueba.app.nube!, { ponerValorizacionAlDia: llega });
    // Even with confirmado set, the operation must stop and name the table that changed, so the
    // user reads the new data before approving.
    expect(await prueba.invocar("subp:operar", { op, cod: "002", confirmado: true })).toMatchObject({
      codigo: "sincronizado",
      error: expect.stringContaining("(Partidas)"),
    });
  },
);
