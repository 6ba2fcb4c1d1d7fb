import { expect, it } from "vitest";
import { leerDocumentosXdg, sistema } from "./sistema";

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
