/*
 * Drives the application channels through a simulated desktop and checks both the reply and the
 * effect it leaves: files opened or shown, settings kept, log lines written, logo stored. Each
 * test gets its own app and folder from the hooks, so the recorded lists start empty. Requests go
 * through pedir when the data is wanted and through invocar when the whole reply, including a
 * refusal, is being examined.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { codecImagen } from "../escritorio/imagen";

let prueba: CanalesDePrueba;
beforeEach(async () => {
  prueba = await canalesDePrueba();
});
afterEach(() => prueba.escritorio.limpiar());

/**
 * Creates missing parent folders first, so a test can place a file in a folder that does not exist
 * yet.
 */
function archivo(carpeta: string, nombre: string, contenido: string | Uint8Array = "x"): string {
  mkdirSync(carpeta, { recursive: true });
  const ruta = join(carpeta, nombre);
  writeFileSync(ruta, contenido);
  return ruta;
}

describe("abrir fuera del programa", () => {
  it("abre los documentos propios y solo muestra los ejecutables", async () => {
    const { app, escritorio, pedir } = prueba;
    const pdf = archivo(app.ent.carpetaObras, "Acta.PDF");
    const exe = archivo(app.ent.carpetaObras, "virus.exe");
    // Both requests answer true; only the two lists below tell opening from showing. The
    // upper-case extension of the first file also proves that case is ignored.
    for (const ruta of [pdf, exe]) expect(await pedir("app:abrirExterno", { ruta })).toBe(true);
    await pedir("app:abrirExterno", { url: "https://www.gob.pe" });
    expect(escritorio.sistema.abiertos).toEqual([pdf, "https://www.gob.pe"]);
    expect(escritorio.sistema.mostrados).toEqual([exe]);
  });

  it("nada de otras carpetas ni direcciones sin cifrar", async () => {
    const { escritorio, invocar, pedir } = prueba;
    // The file really exists, so the refusal below can only come from its folder.
    const ajeno = archivo(join(escritorio.raiz, "ajena"), "Acta.pdf");
    expect(await invocar("app:abrirExterno", { ruta: ajeno })).toMatchObject({ codigo: "ruta" });
    expect(await invocar("app:abrirExterno", { url: "http://x.pe" })).toMatchObject({
      error: "Solo se abren direcciones https.",
    });
    // Showing a file from elsewhere is ignored without an error, unlike opening it. The empty
    // lists on the next line are what prove that nothing happened.
    expect(await pedir("app:mostrarArchivo", { ruta: ajeno })).toBe(true);
    expect([escritorio.sistema.abiertos, escritorio.sistema.mostrados]).toEqual([[], []]);
  });
});

it("las preferencias que se rechazan lo dicen con su código", async () => {
  expect(await prueba.pedir("app:settings:set", { usuario: "Rosa", nodeId: "x" })).toMatchObject({
    usuario: "Rosa",
  });
  expect(await prueba.invocar("app:settings:set", { servidor: "ftp://x" })).toMatchObject({
    codigo: "config",
  });
  const { nodeId } = prueba.app.ent.cfg;
  // The user name saved first survives the rejected server change.
  expect(await prueba.pedir("app:settings:get")).toMatchObject({ usuario: "Rosa", nodeId });
});

it("un error de la página ocupa una línea del registro, recortada", async () => {
  const mensaje = `Falló\n${"x".repeat(2000)}`;
  await prueba.pedir("app:registrarError", { pantalla: "panel", mensaje, pila: "en a\nen b" });
  const { carpetaLogs } = prueba.app.ent;
  // Splitting by line is the point of the test: the message and the stack both contain line
  // breaks, yet one single line must hold them.
  const lineas = readFileSync(join(carpetaLogs, readdirSync(carpetaLogs)[0]!), "utf8").split("\n");
  const linea = lineas.find(texto => texto.includes("Error de pantalla panel: Falló"))!;
  expect(linea).toContain("en b");
  // The message is cut at 500 characters, and "Falló" plus its line break takes 6 of them, which
  // leaves 494 of the 2000.
  expect(linea.match(/x+/)![0]).toHaveLength(494);
});

describe("logo de la empresa", () => {
  const png = async (ancho: number, alto: number) =>
    sharp({ create: { width: ancho, height: alto, channels: 3, background: "teal" } })
      .png()
      .toBuffer();
  const uri = (bytes: Uint8Array) => `data:image/png;base64,${Buffer.from(bytes).toString("base64")}`;
  const poner = (datos: object) => prueba.invocar<{ empresaLogo: string }>("app:empresaLogo", datos);

  // Proportions are kept: 840 × 140 is halved, 100 × 700 is divided by five, and 300 × 100 is not
  // enlarged.
  it.each([
    [840, 140, 420, 70],
    [300, 100, 300, 100],
    [100, 700, 20, 140],
  ])("de %i × %i queda en %i × %i", async (ancho, alto, anchoFinal, altoFinal) => {
    const respuesta = await poner({ dataUri: uri(await png(ancho, alto)) });
    if (!respuesta.ok) throw new Error(respuesta.error);
    // What follows the comma of the data URI is the stored image, so the size is measured on the
    // saved bytes and not on a reported value.
    const guardado = Buffer.from(respuesta.data.empresaLogo.split(",")[1]!, "base64");
    expect(await codecImagen.tamano(guardado)).toEqual({ ancho: anchoFinal, alto: altoFinal });
  });

  it("se elige de un archivo, se puede cancelar y se quita", async () => {
    const { escritorio, app } = prueba;
    const ruta = archivo(escritorio.raiz, "logo.png", await png(30, 30));
    // One answer for each of the next three requests, in order: a valid file, a cancelled dialog
    // and a path that does not exist.
    escritorio.dialogos.responder(ruta, null, "/no/existe.png");
    expect(await poner({})).toMatchObject({
      data: { empresaLogo: expect.stringMatching(/^data:image\/png/) },
    });
    expect(await poner({})).toEqual({ ok: true, data: null });
    expect(await poner({})).toMatchObject({ error: "No se encontró el archivo de imagen seleccionado." });
    // Neither the cancellation nor the missing file has erased the logo chosen first.
    expect(app.ent.cfg.empresaLogo).toMatch(/^data:/);
    await poner({ accion: "quitar" });
    expect(app.ent.cfg.empresaLogo).toBe("");
  });

  // This table is built while tests are being collected, before beforeEach has assigned prueba, so
  // it may use uri but nothing that depends on the app. The last two rows carry a PNG label over
  // zero bytes: the label alone is not enough.
  it.each([
    ["data:image/svg+xml;base64,PHN2Zz4=", "Formato de logo no válido. Use PNG o JPG."],
    [uri(new Uint8Array(8)), "El archivo de imagen está vacío o incompleto."],
    [uri(new Uint8Array(64)), "Elija una imagen PNG o JPG válida para el logo."],
  ])("%s se rechaza", async (dataUri, error) => {
    expect(await poner({ dataUri })).toMatchObject({ ok: false, codigo: "logo", error });
  });
});
