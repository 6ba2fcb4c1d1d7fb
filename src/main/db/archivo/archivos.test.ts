import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { afterEach, beforeEach, expect, it, test, vi } from "vitest";
import { escribirAparte, sinVedados } from "./archivos";

const fallos = vi.hoisted(() => ({ cambioDeNombre: [] as string[], escritura: "", acceso: "" }));
vi.mock("node:fs", async original => {
  const fs = await original<typeof import("node:fs")>();
  const fallar = (code: string) => {
    throw Object.assign(new Error(`falló: ${code}`), { code });
  };
  return {
    ...fs,
    renameSync: (a: string, b: string) => {
      const code = fallos.cambioDeNombre.shift();
      return code ? fallar(code) : fs.renameSync(a, b);
    },
    accessSync: () => fallos.acceso && fallar(fallos.acceso),
  };
});
vi.mock("node:fs/promises", async original => {
  const fs = await original<typeof import("node:fs/promises")>();
  const open: typeof fs.open = async (...como) => {
    const abierto = await fs.open(...como);
    const code = fallos.escritura;
    if (code) abierto.sync = () => Promise.reject(Object.assign(new Error(`falló: ${code}`), { code }));
    return abierto;
  };
  return { ...fs, open };
});

let dir: string;
let obra: string;
beforeEach(async () => {
  fallos.cambioDeNombre = [];
  fallos.escritura = "";
  fallos.acceso = "";
  dir = mkdtempSync(join(tmpdir(), "atomico-"));
  obra = join(dir, "Obra 1.vantrel");
  await escribirAparte(obra, utf8("antes"));
});
afterEach(() => rmSync(dir, { recursive: true }));

const contenido = () => [readdirSync(dir), readFileSync(obra, "utf8")];

test("insiste mientras otro programa tiene el archivo, sin detener el programa ni dejar lo más antiguo", async () => {
  fallos.cambioDeNombre = ["EBUSY", "EPERM"];
  let siguio = false;
  const escritos = ["después", "al final"].map(texto =>
    escribirAparte(obra, utf8(texto), { esperaInicialMs: 1 }).then(() => siguio),
  );
  setImmediate(() => (siguio = true));
  expect(await Promise.all(escritos)).toEqual([true, true]);
  expect(contenido()).toEqual([["Obra 1.vantrel"], "al final"]);
});

test("no espera por un archivo de solo lectura", async () => {
  fallos.cambioDeNombre = ["EPERM"];
  fallos.acceso = "EPERM";
  await expect(escribirAparte(obra, utf8("después"), { esperaInicialMs: 1 })).rejects.toThrow(
    'No se pudo guardar "Obra 1.vantrel" (el archivo es de solo lectura). Sus cambios siguen en Marevia;',
  );
  expect(contenido()).toEqual([["Obra 1.vantrel"], "antes"]);
});

it.each([
  [
    { escritura: "ENOSPC" },
    ' (el disco está lleno). Sus cambios siguen en Marevia; libere espacio o revise los permisos de la carpeta, o use "Guardar como".',
  ],
  [{ escritura: "EROFS" }, " (no hay permiso para escribir en esa carpeta)."],
  [{ cambioDeNombre: ["EXDEV"] }, " (EXDEV). Sus cambios siguen en Marevia; revise el espacio en disco"],
  [{ cambioDeNombre: ["EBUSY"] }, ": otro programa lo tiene abierto (OneDrive,"],
])("%o deja el archivo anterior y ningún temporal", async (fallo, mensaje) => {
  Object.assign(fallos, fallo);
  await expect(escribirAparte(obra, utf8("después"), { reintentosMs: 0 })).rejects.toThrow(
    `No se pudo guardar "Obra 1.vantrel"${mensaje}`,
  );
  expect(contenido()).toEqual([["Obra 1.vantrel"], "antes"]);
});

it.each([
  ["Tramo 1/2: Óvalo", "Tramo 12 Óvalo"],
  ["Aux", "Aux_"],
  ["CON. VIAL", "CON_. VIAL"],
  ["Auxiliar 1", "Auxiliar 1"],
])("%j se escribe %j en cualquier sistema", (nombre, limpio) => {
  expect(sinVedados(nombre)).toBe(limpio);
});

it.skipIf(process.platform === "win32")("una obra privada lo sigue siendo", async () => {
  chmodSync(obra, 0o600);
  await escribirAparte(obra, utf8("después"));
  expect(statSync(obra).mode & 0o777).toBe(0o600);
});
