/*
 * Exercises the naming, path selection and writing of exported reports. Name cases call
 * nombreArchivo directly, while path cases build a test application and window, then go through
 * rutaSalida and carpetaSalida either without dialogs (test: true) or with queued dialog answers.
 * The application lives in a shared variable so that a hook can close it after each test. The last
 * case works on a real temporary folder and makes one write fail.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { type AppDePrueba, appDePrueba } from "../../../pruebas/app-de-prueba";
import { carpetaSalida, escribirSalida, nombreArchivo, rutaSalida } from "./salida";

// The first text has nothing left once the forbidden characters go, so the fixed name is used. In
// the last, 130 characters exceed the limit of 120: 119 are kept and the ellipsis takes the final
// place.
it.each([
  [' <>:"/\\|?* ', "Marevia"],
  ["Puente : tramo / norte", "Puente tramo norte"],
  ["x".repeat(130), `${"x".repeat(119)}…`],
])("«%s» como nombre de archivo", (texto, nombre) => {
  expect(nombreArchivo(texto)).toBe(nombre);
});

it("de una obra de nombre largo se acorta la obra, no el informe", () => {
  // The report part, " - Presupuesto", is 14 characters long, so the work's name may use 120 - 14
  // = 106, ellipsis included. The cut falls back to a space, which is why a whole word must come
  // before the ellipsis.
  const nombre = nombreArchivo(`${"Mejoramiento del servicio educativo ".repeat(6)} - Presupuesto`);
  expect(nombre).toMatch(/ (servicio|educativo|del|Mejoramiento)… - Presupuesto$/);
  expect(nombre.length).toBeLessThanOrEqual(120);
  // Cortar un emoji por la mitad deja un nombre que el disco no admite.
  expect(nombreArchivo("🏗".repeat(80), 20)).toMatch(/^🏗+…$/u);
  // El disco mide el nombre en bytes.
  for (const texto of [`${"€".repeat(120)} - Presupuesto`, `A - ${"€".repeat(95)}`])
    expect(Buffer.byteLength(`${nombreArchivo(texto)} (2).pdf`)).toBeLessThan(256);
});

let prueba: AppDePrueba | undefined;
// Tests that build no application leave the variable undefined, hence the optional calls. The
// application is closed before the desktop it uses is cleaned up.
afterEach(async () => {
  await prueba?.app.cerrarTodo();
  prueba?.escritorio.limpiar();
  prueba = undefined;
});

it("sin preguntar, nunca reemplaza un informe anterior", async () => {
  prueba = await appDePrueba({ test: true });
  const { app } = prueba;
  const { ventana } = prueba.abrirVentana();
  const pedir = () => rutaSalida(app, ventana, "X", "pdf");
  for (const esperado of ["X.pdf", "X (2).pdf", "X (3).pdf"]) {
    const ruta = (await pedir())!;
    expect(basename(ruta)).toBe(esperado);
    // The file must exist on disk before the next request, because a number is added only when the
    // path is already taken.
    writeFileSync(ruta, "");
  }
  // The returned folder has not been created yet. Only after mkdirSync does the same request move
  // on to "X (2)".
  const carpeta = await carpetaSalida(app, ventana, "X", "Carpeta");
  mkdirSync(carpeta!);
  expect(basename((await carpetaSalida(app, ventana, "X", "Carpeta"))!)).toBe("X (2)");
});

it("el usuario elige dónde; la página no puede nombrar una ruta", async () => {
  prueba = await appDePrueba();
  const { app, escritorio } = prueba;
  const { ventana } = prueba.abrirVentana();
  // Answers are used up in order: the first save dialog gets a path, the second is cancelled, and
  // the folder dialog gets "/otra". The last request brings its own path and is rejected before a
  // dialog opens.
  escritorio.dialogos.responder("/otra/Y.xlsx", null, "/otra");
  expect(await rutaSalida(app, ventana, "X", "xlsx")).toBe("/otra/Y.xlsx");
  expect(escritorio.dialogos.vistos[0]!.opciones).toMatchObject({
    titulo: "Guardar reporte",
    propuesta: expect.stringMatching(/Reportes[/\\]X\.xlsx$/),
    filtros: [{ nombre: "Excel", extensiones: ["xlsx"] }],
  });
  expect(await rutaSalida(app, ventana, "X", "pdf")).toBeNull();
  expect(await carpetaSalida(app, ventana, "X", "Carpeta")).toBe(join("/otra", "X"));
  await expect(rutaSalida(app, ventana, "X", "pdf", "/etc/x")).rejects.toMatchObject({ codigo: "ruta" });
});

it("si el informe nuevo no se puede escribir, el anterior sigue entero", async () => {
  const carpeta = mkdtempSync(join(tmpdir(), "salida-"));
  const ruta = join(carpeta, "Informe.pdf");
  writeFileSync(ruta, "anterior");
  const lleno = Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  // The file is opened just to reach the prototype shared by file handles, where writeFile can be
  // replaced for a single call.
  const abierto = await open(ruta);
  const escribir = vi.spyOn(Object.getPrototypeOf(abierto), "writeFile").mockRejectedValueOnce(lleno);
  await abierto.close();
  // toBe asks for the very same error object, so the system's error must come out without a
  // wrapper.
  await expect(escribirSalida(ruta, Buffer.from("nuevo"))).rejects.toBe(lleno);
  escribir.mockRestore();
  // Listing the folder also proves that the failed write left no partial file beside the old one.
  expect([readdirSync(carpeta), readFileSync(ruta, "utf8")]).toEqual([["Informe.pdf"], "anterior"]);
  rmSync(carpeta, { recursive: true });
});
