/*
 * Starts the whole program on a simulated desktop and checks what a user would notice: the page it
 * serves, which window each work opens in, and how it exits. Each test gets its own temporary
 * folders, creates real work files with obra and launches with arrancar; otroInicio plays a second
 * launch of the program. Opening and closing go on after those calls return, so most checks wait
 * with vi.waitFor. Dialog answers must be queued before the launch that needs them.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AvisoVentana } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { tomarDesdeOtroEquipo } from "../../pruebas/sesion-de-prueba";
import { rutaLock } from "./db/archivo/lock";
import { ObraSesion } from "./db/sesion";
import { EscritorioFalso, type VentanaFalsa } from "./escritorio/falso";
import { archivoDeArgv, cargarSql, iniciar } from "./main";
import type { AppVantrel } from "./programa/app";
import { Entorno } from "./programa/entorno";
import { CSP, type VentanaObra } from "./programa/ventana";

let escritorio: EscritorioFalso;
let ent: Entorno;
let dirRenderer: string;

beforeEach(() => {
  escritorio = new EscritorioFalso();
  dirRenderer = join(escritorio.raiz, "pagina");
  mkdirSync(join(dirRenderer, "assets"), { recursive: true });
  writeFileSync(join(dirRenderer, "index.html"), "<p>Marevia");
  // Placed one level above the page folder, as the target of the path that tries to climb out of
  // it.
  writeFileSync(join(escritorio.raiz, "secreto.txt"), "");
  const { usuario: userData, documentos } = escritorio.rutas;
  ent = new Entorno({ userData, documentos, recursos: escritorio.raiz, empaquetada: false, test: false });
});
afterEach(() => escritorio.limpiar());

/**
 * The first argument stands for the executable, as in a real command line; the works to open come
 * after it.
 */
const arrancar = (...argumentos: string[]) =>
  iniciar(escritorio, ent, { dirRenderer, recursos: escritorio.raiz }, ["marevia", ...argumentos]);
/**
 * Lists the windows in the order the app keeps them, with null for one that has no work.
 */
const nombres = (app: AppVantrel) => [...app.ventanas.values()].map(({ sesion }) => sesion?.nombre ?? null);
/**
 * Passes the works folder as the current one, so a bare name such as "B.vantrel" resolves there.
 */
const otroInicio = (...argumentos: string[]) =>
  escritorio.provocar("segundoInicio", { argumentos: ["marevia", ...argumentos], carpeta: ent.carpetaObras });

/**
 * Creates a real work and closes it at once, so the program under test finds it free to open. It
 * also creates the works folder, which other tests rely on.
 */
async function obra(nombre: string): Promise<string> {
  const ruta = join(ent.carpetaObras, nombre);
  mkdirSync(ent.carpetaObras, { recursive: true });
  const ctx = {
    SQL: await cargarSql(),
    nodeId: "n1n1",
    appVersion: "1",
    carpetaRespaldos: ent.carpetaRespaldos,
  };
  await ObraSesion.nueva(ctx, ruta).cerrar();
  return ruta;
}

it("abre la primera obra que existe entre los argumentos, desde la carpeta de quien los dio", async () => {
  const ruta = await obra("PUENTE.VANTREL");
  await obra("Otra.vantrel");
  // The first three names match no file on disk. PUENTE.VANTREL is the first that exists, its
  // extension counts in capitals too, and it wins over Otra.vantrel, which comes later.
  const argumentos = ["a.vantrel", "notas.txt", "Falta.vantrel", "PUENTE.VANTREL", "Otra.vantrel"];
  expect(archivoDeArgv(argumentos, ent.carpetaObras)).toBe(ruta);
});

describe("la página", () => {
  // The query and the fragment don't affect which file is served. A folder, a climb hidden behind
  // an encoded slash and another host get the same 404, which doesn't reveal whether anything is
  // there.
  it.each([
    ["app://vantrel/", 200],
    ["app://vantrel/index.html?v=1#inicio", 200],
    ["app://vantrel/assets", 404],
    ["app://vantrel/..%2fsecreto.txt", 404],
    ["app://otro/index.html", 404],
  ])("%s responde %i", async (direccion, estado) => {
    await arrancar();
    const respuesta = await escritorio.pedir(direccion);
    expect(respuesta.estado).toBe(estado);
    if (estado === 404) expect(respuesta.cuerpo).toBe("No encontrado");
    else {
      expect([String(respuesta.cuerpo), respuesta.cabeceras]).toEqual([
        "<p>Marevia",
        {
          "content-type": "text/html; charset=utf-8",
          "content-security-policy": CSP,
          "x-content-type-options": "nosniff",
        },
      ]);
    }
  });
});

describe("otro inicio del programa", () => {
  it("abre su obra en la ventana libre, y si no la hay en otra", async () => {
    const app = await arrancar(await obra("A.vantrel"));
    // The work opens after arrancar has returned, so its name has to be waited for.
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A"]));
    await obra("B.vantrel");
    otroInicio("B.vantrel");
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A", "B"]));
    // An empty, minimised window: C must land in it instead of opening a fourth, and the window
    // must come back restored and focused.
    const libre = app.nuevaVentana().win as VentanaFalsa;
    libre.minimizada = true;
    await obra("C.vantrel");
    otroInicio("C.vantrel");
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A", "B", "C"]));
    expect([libre.minimizada, libre.enfocada]).toEqual([false, true]);
    // A is already open, so asking for it again must leave the count at three.
    otroInicio("A.vantrel");
    expect(nombres(app)).toHaveLength(3);
  });

  it("obras pedidas a la vez van cada una en su ventana, aunque una se repita", async () => {
    const app = await arrancar(await obra("A.vantrel"));
    for (const nombre of ["B.vantrel", "C.vantrel"]) await obra(nombre);
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A"]));
    // Three requests with no wait between them: B and C must not compete for the same window, and
    // the second B must not add another.
    for (const nombre of ["B.vantrel", "C.vantrel", "B.vantrel"]) otroInicio(nombre);
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A", "B", "C"]));
  });

  it("lo que se pide durante el arranque se abre después, sin olvidar lo primero", async () => {
    for (const nombre of ["A.vantrel", "B.vantrel"]) await obra(nombre);
    // Not awaited on purpose, so the launches that follow arrive while the program is still
    // starting.
    const arranque = arrancar(join(ent.carpetaObras, "A.vantrel"));
    // A launch with no file must not wipe out the work requested first.
    otroInicio();
    otroInicio("B.vantrel");
    otroInicio("A.vantrel");
    const app = await arranque;
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A", "B"]));
  });

  it("un archivo que no se puede abrir se explica en su ventana", async () => {
    const rota = join(ent.carpetaObras, "Rota.vantrel");
    // Also creates the folder that the next write needs. A itself is not opened here.
    await obra("A.vantrel");
    writeFileSync(rota, "x");
    const app = await arrancar(rota);
    const { pagina } = [...app.ventanas.values()][0]!.win as VentanaFalsa;
    await vi.waitFor(() =>
      expect(pagina.recibidos<AvisoVentana>("aviso")).toEqual([
        { tipo: "error", texto: expect.stringMatching(/^"Rota.vantrel" no es una obra/) },
      ]),
    );
  });
});

it("una obra que usa otro equipo se ofrece en solo lectura", async () => {
  const ruta = await obra("A.vantrel");
  tomarDesdeOtroEquipo(ruta);
  // The answer is the text of the button, and it is queued before starting because the question
  // comes up while the work opens.
  escritorio.dialogos.responder("Abrir en solo lectura");
  const app = await arrancar(ruta);
  await vi.waitFor(() => expect(nombres(app)).toEqual(["A"]));
  expect([...app.ventanas.values()][0]!.sesion!.soloLectura).toBe(true);
});

describe("salir", () => {
  it("pregunta una vez; cancelar sigue, y aceptar cierra obras y biblioteca", async () => {
    const ruta = await obra("A.vantrel");
    const app = await arrancar(ruta);
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A"]));
    // Just the first question is answered with a cancel; after that the spy falls back to the real
    // method.
    const preparar = vi.spyOn(app, "prepararSalida").mockResolvedValueOnce(false);
    const guardarBiblioteca = vi.spyOn(app.servicios.biblioteca, "guardarSiHace");
    escritorio.salir();
    // The second request arrives while the first is still being decided and must not ask again.
    escritorio.salir();
    await vi.waitFor(() => expect(preparar).toHaveBeenCalledTimes(1));
    // After cancelling, the program has not exited and the lock file is still there, so the work
    // remains open.
    expect([escritorio.salidas, existsSync(rutaLock(ruta))]).toEqual([[], true]);

    // Exit is requested on each retry because a request made while the cancelled one is still
    // finishing may be ignored.
    await vi.waitFor(() => {
      escritorio.salir();
      expect(escritorio.salidas).toEqual([0]);
    });
    // The lock is gone and the library was saved once, however many times exit was requested.
    expect([existsSync(rutaLock(ruta)), guardarBiblioteca.mock.calls.length]).toEqual([false, 1]);
  });

  it("cerrar la última ventana termina el programa", async () => {
    const app = await arrancar();
    for (const ventana of app.todas()) ventana.cerrar();
    await vi.waitFor(() => expect(escritorio.salidas).toEqual([0]));
  });

  it("si la última ventana desaparece y su obra no se puede guardar, el programa sigue con otra ventana", async () => {
    const ruta = await obra("A.vantrel");
    const app = await arrancar(ruta);
    await vi.waitFor(() => expect(nombres(app)).toEqual(["A"]));
    const [{ sesion, win }] = [...app.ventanas.values()] as [VentanaObra];
    // Leaves a change pending, so closing has something to save.
    sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
    // Moving the file away makes that save fail.
    renameSync(ruta, `${ruta}.fuera`);
    win.destruir();
    // The new window must hold the very same session object, since it carries the unsaved change.
    await vi.waitFor(() => expect([...app.ventanas.values()].map(v => v.sesion)).toEqual([sesion]));
    // Waits for the farewells still under way; checking earlier could miss an exit that comes
    // late.
    await Promise.all(app.despedidas);
    expect([escritorio.salidas, sesion!.estaCerrada]).toEqual([[], false]);
  });

  it("una actualización descargada termina ella el programa, aunque la biblioteca no se guarde", async () => {
    const app = await arrancar();
    // Returning true means the installer takes charge of ending the program, which is why no exit
    // from the desktop is expected below.
    const instalarAlSalir = vi.fn(() => true);
    app.actualizaciones = { instalarAlSalir };
    // A library that cannot be saved must not keep the update from being installed.
    vi.spyOn(app.servicios.biblioteca, "guardarSiHace").mockImplementation(() => {
      throw new Error("disco lleno");
    });
    escritorio.salir();
    await vi.waitFor(() => expect(instalarAlSalir).toHaveBeenCalled());
    expect(escritorio.salidas).toEqual([]);
  });
});
