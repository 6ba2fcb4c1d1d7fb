/*
 * Exercises the library, price index and help channels through a simulated desktop, with the file
 * readers and index services replaced by mocks. Each test starts with its own app and an empty
 * workbook on disk, queues the answers the file dialogs will give, and calls a channel. invocar
 * returns the whole envelope, with ok and data or error, while pedir returns the data alone. What
 * matters most is which file the page may name, when it is read again, and that nothing is written
 * to a work opened in the meantime.
 */
import { existsSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { leerArchivoCatalogoBiblioteca } from "../servicios/importar/importar";
import { aplicarFactoresInei, leerFactoresInei } from "../servicios/indices/importar-inei";
import { completarIndices } from "../servicios/indices/indices";
import { leerCsvIu } from "../servicios/indices/iu-csv";

// Vitest hoists these calls above the imports, so the channels under test load the mocks and no
// real catalogue is parsed.
vi.mock("../servicios/importar/importar", () => ({ leerArchivoCatalogoBiblioteca: vi.fn() }));
vi.mock("../servicios/indices/importar-inei", () => ({
  leerFactoresInei: vi.fn(),
  aplicarFactoresInei: vi.fn(),
}));
vi.mock("../servicios/indices/indices", () => ({ completarIndices: vi.fn(), enlazarBaseIu: vi.fn() }));
vi.mock("../servicios/indices/iu-csv", () => ({ leerCsvIu: vi.fn() }));

/**
 * Stands in for the library methods these tests reach. The numbers are arbitrary but reappear in
 * the expected answers, which shows they came through the channel.
 */
const biblioteca = {
  buscar: vi.fn(),
  guardarLoteEnTramos: vi.fn(() => ({ partidas: 1, lineas: 2, recursos: 3 })),
  cargarValoresIu: vi.fn(() => 1),
  ultimoMesIu: () => "202603",
};
let prueba: CanalesDePrueba;
let libro: string;
beforeEach(async () => {
  // Clears recorded calls but keeps implementations, so the stubs above go on answering in each
  // test.
  vi.clearAllMocks();
  prueba = await canalesDePrueba();
  // Replaces these methods on the app's own library object; its other methods stay as they were.
  Object.assign(prueba.app.servicios.biblioteca, biblioteca);
  libro = join(prueba.escritorio.raiz, "precios.xlsx");
  // The file has to exist even though its readers are mocked, since one test changes its date on
  // disk.
  writeFileSync(libro, "");
});
afterEach(async () => {
  // One case below fakes the clock, so it is restored before the app closes. Closing then comes
  // before the folder is deleted.
  vi.useRealTimers();
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

it("la biblioteca busca con su límite habitual si la página no da un número", async () => {
  // "5" is text, not a number, so the limit falls back to 30. The next call has no text and
  // searches for an empty one, with its 1000 passed on as given.
  await prueba.pedir("bib:buscar", { texto: "muro", limite: "5" });
  await prueba.pedir("bib:buscar", { limite: 1000 });
  expect(biblioteca.buscar.mock.calls).toEqual([
    ["muro", 30],
    ["", 1000],
  ]);
});

/** Lo único de un archivo que la página conoce y puede devolver. */
const fichaDe = (ruta: string): string => prueba.app.ficha(ruta);

describe("catálogo para la biblioteca", () => {
  const catalogo = { archivo: "precios.xlsx", formato: "S10", nombreOrigen: "Colegio", conteo: {} };
  // The content is kept out of the preview: the page sees the summary, and these rows go from the
  // reading straight to the library.
  const contenido = { partidas: [{ cod: "P1" }], apu: [], recursos: [] };
  const importar = (datos: object = {}) => prueba.invocar("bib:importarArchivo", datos);
  beforeEach(() => {
    vi.mocked(leerArchivoCatalogoBiblioteca).mockImplementation(
      async (_, ruta) => ({ ruta, ...catalogo, ...contenido }) as never,
    );
  });

  it("importa lo que mostró sin leerlo otra vez, y nada que no haya mostrado", async () => {
    // The dialogs answer in order: the first call is cancelled and gives null, the second picks
    // the workbook and gives a preview.
    prueba.escritorio.dialogos.responder(null, libro);
    expect(await importar()).toEqual({ ok: true, data: null });
    expect(await importar()).toEqual({ ok: true, data: { previa: true, ruta: fichaDe(libro), ...catalogo } });
    // The real path is refused although that very file was shown, and so is the token of a file
    // never shown. Both fail with the code "ruta" and store nothing.
    for (const ruta of [libro, fichaDe("/otra/ventana.xlsx")])
      expect(await importar({ ruta, confirmado: true })).toMatchObject({ ok: false, codigo: "ruta" });
    expect(biblioteca.guardarLoteEnTramos).not.toHaveBeenCalled();

    const { archivo, formato } = catalogo;
    expect(await importar({ ruta: fichaDe(libro), confirmado: true, categoria: "Muros" })).toEqual({
      ok: true,
      data: { previa: false, archivo, formato, partidas: 1, lineas: 2, recursos: 3 },
    });
    expect(biblioteca.guardarLoteEnTramos).toHaveBeenCalledWith({
      ...contenido,
      categoria: "Muros",
      etiquetas: undefined,
      origen: "precios.xlsx",
    });
    // One reading serves both the preview and the confirmed import.
    expect(leerArchivoCatalogoBiblioteca).toHaveBeenCalledTimes(1);
  });

  // Two ways for a shown reading to expire: a different modification date with the same content,
  // and 16 minutes gone by where 15 are allowed.
  it.each([
    ["cambió en el disco", () => utimesSync(libro, 1, 1)],
    ["se mostró hace más de 15 minutos", () => vi.setSystemTime(Date.now() + 16 * 60_000)],
  ])("lo lee de nuevo si %s", async (_, pasar) => {
    // Only Date is faked. Timers stay real, so whatever waits on them still finishes.
    vi.useFakeTimers({ toFake: ["Date"] });
    prueba.escritorio.dialogos.responder(libro);
    await importar();
    pasar();
    await importar({ ruta: fichaDe(libro), confirmado: true });
    expect(leerArchivoCatalogoBiblioteca).toHaveBeenCalledTimes(2);
  });
});

it("un archivo de índices sin filas válidas no carga nada", async () => {
  // One answer for each of the two imports below: the first finds no rows and fails, the second
  // finds one.
  prueba.escritorio.dialogos.responder(libro, libro);
  vi.mocked(leerCsvIu).mockReturnValueOnce([]);
  expect(await prueba.invocar("iu:importarArchivo")).toMatchObject({
    error: "El archivo no tiene filas válidas (área;código;aaaamm;valor;tipo).",
  });
  vi.mocked(leerCsvIu).mockReturnValueOnce([{}] as never);
  // leidas counts the single row returned by the reader, while cargadas and ultimoMes come from
  // the library stub.
  expect(await prueba.pedir("iu:importarArchivo")).toEqual({ leidas: 1, cargadas: 1, ultimoMes: "202603" });
  expect(leerCsvIu).toHaveBeenLastCalledWith("", "Archivo precios.xlsx");
});

describe("factores del INEI", () => {
  const importar = (datos: object = {}) => prueba.invocar("inei:importarArchivo", datos);
  beforeEach(async () => {
    vi.mocked(leerFactoresInei).mockResolvedValue({ factores: [], origen: "tabla", detalle: "1 mes" });
    await prueba.abrirObra();
  });

  it("si cambia meses registrados pregunta, y sigue con el mismo archivo", async () => {
    const cuenta = { nuevos: 0, iguales: 0, cambian: 1 };
    vi.mocked(aplicarFactoresInei).mockReturnValueOnce({ ok: false, confirmar: "¿Reemplazo?", ...cuenta });
    // A single dialog answer is queued because the confirmation names the file by its token and
    // must not ask again.
    prueba.escritorio.dialogos.responder(libro);
    const pregunta = {
      ok: false,
      confirmar: "¿Reemplazo?",
      ...cuenta,
      ruta: fichaDe(libro),
      detalle: "1 mes",
      origen: "tabla",
    };
    // The question goes back with the token, detail and origin added, which is what the page needs
    // to repeat the request with the same file.
    expect(await importar()).toEqual({ ok: true, data: pregunta });
    vi.mocked(aplicarFactoresInei).mockReturnValueOnce({ ok: true, mensaje: "Listo.", ...cuenta });
    expect(await importar({ ruta: fichaDe(libro), confirmado: true })).toMatchObject({ data: { ok: true } });
    expect(aplicarFactoresInei).toHaveBeenLastCalledWith(prueba.ventana.sesion, [], {
      confirmado: true,
      etiqueta: "Factores del INEI desde precios.xlsx",
    });
  });

  it("no escribe en la obra que se abrió mientras se leía el archivo", async () => {
    vi.mocked(leerFactoresInei).mockImplementation(async () => {
      // Opening another work inside the reader reproduces a change of window content while the
      // import is waiting.
      await prueba.abrirObra("Otra");
      return { factores: [], origen: "tabla", detalle: "" };
    });
    prueba.escritorio.dialogos.responder(libro);
    expect(await importar()).toMatchObject({ error: "La obra ya no está abierta en esta ventana." });
    expect(aplicarFactoresInei).not.toHaveBeenCalled();
  });
});

it("los índices se completan aunque la nube falle, y sin ella si así se pide", async () => {
  await prueba.abrirObra();
  vi.mocked(completarIndices).mockReturnValue({ completados: 4 } as never);
  // The cloud starts out failing. With desdeNube false it isn't even called; otherwise its failure
  // becomes nube null and the local completion still runs.
  const descargarIndices = vi.fn(() => Promise.reject(new Error("Sin red")));
  Object.assign(prueba.app.nube!, { descargarIndices });
  const completar = (datos: object) => prueba.pedir("iu:completarIndices", datos);
  expect(await completar({ desdeNube: false })).toEqual({ completados: 4, nube: null });
  expect(descargarIndices).not.toHaveBeenCalled();
  expect(await completar({})).toEqual({ completados: 4, nube: null });
  descargarIndices.mockResolvedValue({ descargados: 9 } as never);
  expect(await completar({})).toEqual({ completados: 4, nube: { descargados: 9 } });
});

it("la guía de una pantalla se guarda en PDF sin obra abierta; sin guía lo dice", async () => {
  const { dialogos, impresora, raiz } = prueba.escritorio;
  const ruta = join(raiz, "guia.pdf");
  // The first save is cancelled and the second goes to the PDF path, yet a single print is
  // expected below: cancelling must come before printing.
  dialogos.responder(null, ruta);
  expect(await prueba.pedir("ayuda:pdf", { pantalla: "partidas" })).toBeNull();
  expect(await prueba.pedir("ayuda:pdf", { pantalla: "partidas" })).toEqual({ ruta });
  expect(existsSync(ruta)).toBe(true);
  expect(dialogos.vistos[0]!.opciones).toMatchObject({
    propuesta: expect.stringMatching(/Guía - Partidas y APU\.pdf$/),
  });
  expect(impresora.impresos.map(({ html }) => html)).toEqual([
    expect.stringMatching(/Guía de Partidas y APU.*<ol><li>Pulse «Agregar partida o título»/s),
  ]);
  // "constructor" exists on every plain object by inheritance, so a careless lookup by screen name
  // would find something that is not a guide.
  expect(await prueba.invocar("ayuda:pdf", { pantalla: "constructor" })).toMatchObject({
    ok: false,
    error: "Esta página no tiene guía.",
  });
});
