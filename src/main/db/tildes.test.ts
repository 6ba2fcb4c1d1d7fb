import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { expect, it, vi } from "vitest";
import { escribirAparte, quitarRestos } from "./archivo/archivos";
import { forzarLock, soltarLock, tomarLock } from "./archivo/lock";

// Así falla Node 24 en Windows: con tildes en la ruta no borra nada, y no lo dice.
vi.mock("node:fs", async original => {
  const fs = await original<typeof import("node:fs")>();
  const rmSync: typeof fs.rmSync = (ruta, opciones) =>
    /[^ -~]/.test(String(ruta)) ? undefined : fs.rmSync(ruta, opciones);
  return { ...fs, rmSync };
});

it("una obra con tildes en su ruta se guarda, se cierra y se vuelve a abrir", async () => {
  const dir = mkdtempSync(join(tmpdir(), "tildes-"));
  const obra = join(dir, "Construcción.vantrel");
  writeFileSync(`${obra}.tmp`, "resto de un corte");
  tomarLock(obra);
  await escribirAparte(obra, utf8("obra"));
  quitarRestos(obra);
  soltarLock(obra);
  forzarLock(obra);
  soltarLock(obra);
  expect([readdirSync(dir), readFileSync(obra, "utf8")]).toEqual([["Construcción.vantrel"], "obra"]);
  rmSync(dir, { recursive: true });
});
