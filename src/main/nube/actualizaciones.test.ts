/*
 * Exercises the update service through its channels, from the search to the launch of the
 * installer, with a false network and a false launcher. Each test starts with a correctly signed
 * offer of version 1.0.101 and changes one piece: the signed text, the served file, the file on
 * disk or the user's answer. The fake `fetch` reads `oferta` and `archivo` on every request, so a
 * test can replace them after the service is registered. What was launched and the recorded exits
 * show whether the program really went on to install.
 */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { registrarActualizaciones } from "./actualizaciones";

/**
 * The service is given only the public half of `propia`; `ajena` signs offers that are well formed
 * but must be rejected.
 */
const propia = generateKeyPairSync("ed25519");
const ajena = generateKeyPairSync("ed25519");
const PROGRAMA = "el instalador";
const SHA512 = createHash("sha512").update(PROGRAMA).digest("hex");

/**
 * The published name tries to climb out of the folder on purpose. The service takes only its
 * extension, so the expected file is Marevia-1.0.101.exe. The 13 bytes are the length of
 * `PROGRAMA`.
 */
const manifiesto = (cambios: object = {}) =>
  JSON.stringify({
    version: "1.0.101",
    canal: "stable",
    archivos: {
      [`${process.platform}-${process.arch}`]: { nombre: "../fuera.exe", sha512: SHA512, bytes: 13 },
    },
    ...cambios,
  });
/**
 * The signature covers the exact text, so changing the manifest afterwards invalidates it. The
 * algorithm is null because Ed25519 does not take a separate digest.
 */
const firmar = (texto: string, { privateKey } = propia) => ({
  manifiesto: texto,
  firma: sign(null, Buffer.from(texto), privateKey).toString("base64"),
});

let p: CanalesDePrueba;
let oferta: object;
let archivo: string;
const lanzar = vi.fn(async (_programa: string, _argumentos: string[]) => {});

beforeEach(async () => {
  lanzar.mockClear();
  archivo = PROGRAMA;
  oferta = firmar(manifiesto());
  p = await canalesDePrueba();
  registrarActualizaciones(p.app, {
    fetch: async destino =>
      new Response(String(destino).includes("/archivo/") ? archivo : JSON.stringify(oferta)),
    publicas: [propia.publicKey.export({ type: "spki", format: "pem" }) as string],
    lanzar,
  });
});
afterEach(async () => {
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

const carpeta = () => join(p.app.ent.userData, "actualizaciones");

// Registers the service again without keys, over the one from `beforeEach`, with a `fetch` that
// would reveal any request.
it("sin claves dice cómo se actualiza y no usa la red", async () => {
  const red = vi.fn();
  registrarActualizaciones(p.app, { fetch: red, publicas: [] });
  expect(await p.invocar("update:buscar")).toMatchObject({
    error: "Esta copia se actualiza reemplazando su carpeta.",
  });
  expect(red).not.toHaveBeenCalled();
});

// An offer that cannot be accepted ends in "error", while a valid one with nothing newer for this
// machine ends in "al_dia". The 1.0.9 case needs numeric comparison: as text it would sort after
// 1.0.23.
it.each([
  ["otra firma", () => firmar(manifiesto(), ajena), "error"],
  [
    "un texto cambiado",
    () => ({ ...firmar(manifiesto()), manifiesto: manifiesto({ version: "2.0.0" }) }),
    "error",
  ],
  ["otro canal", () => firmar(manifiesto({ canal: "beta" })), "error"],
  ["la misma versión", () => firmar(manifiesto({ version: "1.0.23" })), "al_dia"],
  ["una anterior", () => firmar(manifiesto({ version: "1.0.9" })), "al_dia"],
  ["otro sistema", () => firmar(manifiesto({ archivos: {} })), "al_dia"],
])("no ofrece %s", async (_, publicar, estado) => {
  oferta = publicar();
  await p.invocar("update:buscar");
  expect(await p.pedir("update:estado")).toMatchObject({ estado });
});

it("descarga en su carpeta, y al salir instala y termina el programa", async () => {
  expect(await p.pedir("update:buscar")).toMatchObject({ estado: "disponible", version: "1.0.101" });
  expect(await p.pedir("update:descargar")).toMatchObject({ estado: "descargada" });
  expect(readdirSync(carpeta())).toEqual(["Marevia-1.0.101.exe"]);
  expect(await p.app.actualizaciones!.instalarAlSalir()).toBe(true);
  expect(lanzar.mock.calls).toEqual([[join(carpeta(), "Marevia-1.0.101.exe"), []]]);
  expect(p.escritorio.salidas).toEqual([0]);
});

it("un archivo que no es el publicado no queda en el equipo", async () => {
  // Also 13 bytes, like the published file, so the size limit is not what stops it: the hash has
  // to differ.
  archivo = "otra cosa 123";
  await p.pedir("update:buscar");
  expect(await p.invocar("update:descargar")).toMatchObject({ ok: false });
  expect(readdirSync(carpeta())).toEqual([]);
  expect(await p.pedir("update:estado")).toMatchObject({ estado: "disponible" });
});

it("un instalador cambiado después de descargarlo no se inicia de ninguna manera", async () => {
  await p.pedir("update:buscar");
  await p.pedir("update:descargar");
  // The replacement keeps the 13 bytes too, and both ways of installing must notice it by reading
  // the file again.
  writeFileSync(join(carpeta(), "Marevia-1.0.101.exe"), "otra cosa 123");
  expect(await p.app.actualizaciones!.instalarAlSalir()).toBe(false);
  expect(await p.invocar("update:instalar")).toMatchObject({ ok: false });
  expect(lanzar).not.toHaveBeenCalled();
  expect(p.escritorio.salidas).toEqual([]);
});

it("reiniciar y actualizar se detiene si el usuario no cierra su obra", async () => {
  await p.pedir("update:buscar");
  await p.pedir("update:descargar");
  // The first request to close is refused and the later ones accepted, so the same downloaded
  // version is tried twice.
  const preparar = vi.spyOn(p.app, "prepararSalida").mockResolvedValueOnce(false);
  await p.pedir("update:instalar");
  expect(p.escritorio.salidas).toEqual([]);
  preparar.mockResolvedValue(true);
  await p.pedir("update:instalar");
  // The test calls this in place of the program's exit handler. The `--reabrir` argument proves
  // that the accepted restart was remembered until the launch.
  expect(await p.app.actualizaciones!.instalarAlSalir()).toBe(true);
  expect(lanzar.mock.calls[0]?.[1]).toEqual(["--reabrir"]);
});
