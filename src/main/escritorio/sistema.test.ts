/*
 * Checks how the system layer takes the documents folder from XDG text, refuses addresses that are
 * not https, and keeps the Linux temporary folder private to one user.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { carpetaTemporal, leerDocumentosXdg, sistema } from "./sistema";

it.each([
  [
    'XDG_DESKTOP_DIR="$HOME/Escritorio"\nXDG_DOCUMENTS_DIR="$HOME/Mis documentos"',
    "/home/ana/Mis documentos",
  ],
  ['XDG_DOCUMENTS_DIR="/datos/ana"', "/datos/ana"],
  ['#XDG_DOCUMENTS_DIR="$HOME/Viejo"', null],
])("carpeta de documentos en %j", (texto, esperada) => {
  expect(leerDocumentosXdg(texto, "/home/ana")).toBe(esperada);
});

it.each(["http://ejemplo.pe", "file:///etc/passwd", "javascript:alert(1)"])("no abre %s", async direccion => {
  await expect(sistema.abrirEnlace(direccion)).rejects.toThrow("Solo se abren enlaces https");
});

it.runIf(process.platform === "linux")(
  "la carpeta temporal es solo de este usuario, aunque otro tome su nombre",
  () => {
    const comun = mkdtempSync(join(tmpdir(), "comun-"));
    // tmpdir() reads TMPDIR on each call, so the stub moves the whole test into its own folder.
    vi.stubEnv("TMPDIR", comun);
    const permisos = () => statSync(carpetaTemporal()).mode & 0o777;
    expect([carpetaTemporal(), permisos()]).toEqual([carpetaTemporal(), 0o700]);
    rmSync(carpetaTemporal(), { recursive: true });
    // A plain file now holds the expected name, so mkdirSync throws and carpetaTemporal falls back
    // to a new mkdtemp folder, also 0o700.
    writeFileSync(join(comun, `marevia-${userInfo().uid}`), "");
    expect(permisos()).toBe(0o700);
    vi.unstubAllEnvs();
    rmSync(comun, { recursive: true });
  },
);
