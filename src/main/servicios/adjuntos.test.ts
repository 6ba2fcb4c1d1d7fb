/*
 * Exercises attachments from entry to removal with a session and real files on disk. Each test
 * gets its own root folder and a new session, both discarded at the end. Ordinary cases go in
 * through agregarAdjunto, while rows that it would refuse or could not produce, such as names with
 * slashes, are written straight to the table. The last group checks that names and identifiers
 * carried by a work cannot move the written file out of the temporary folder.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../db/sesion";
import { codecImagen } from "../escritorio/imagen";
import { abrirAdjunto, agregarAdjunto, quitarAdjunto } from "./adjuntos";

let raiz: string;
let temporal: string;
let sesion: ObraSesion;
beforeEach(async () => {
  const ctx = await contextoDePrueba();
  raiz = ctx.raiz;
  temporal = join(raiz, "temporal");
  // The link test creates an entry directly in this folder, so it must exist beforehand.
  mkdirSync(temporal);
  sesion = ObraSesion.nueva(ctx);
});
afterEach(async () => {
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
});

function archivo(nombre: string, contenido: string | Uint8Array): string {
  const ruta = join(raiz, nombre);
  writeFileSync(ruta, contenido);
  return ruta;
}
/**
 * Bypasses the checks of agregarAdjunto. fila is spread last, so its fields replace the defaults,
 * and one byte is enough because abrirAdjunto just asks for a Uint8Array.
 */
const guardado = (fila: object) =>
  sesion.db.escribir("adjuntos", { bytes: new Uint8Array([1]), nombre: "acta.pdf", ...fila }).id;

it("un archivo entra, se abre igual y se quita; y todo se puede deshacer", async () => {
  // The upper-case extension stays in the name, while the MIME type is looked up in lower case.
  const { id, nombre } = await agregarAdjunto(sesion, "costos", "c1", archivo("Factura.PDF", "total 10"));
  expect(sesion.db.obtener("adjuntos", id)).toMatchObject({
    ref_tbl: "costos",
    ref_id: "c1",
    mime: "application/pdf",
  });
  const ruta = abrirAdjunto(sesion, id, temporal);
  // The mask drops the file type bits from the mode and leaves the permissions, which
  // carpetaPrivada sets to 0o700.
  expect([nombre, readFileSync(ruta, "utf8"), statSync(dirname(ruta)).mode & 0o777]).toEqual([
    "Factura.PDF",
    "total 10",
    0o700,
  ]);
  // The second opening deletes the earlier copy and writes it again at the same path; without the
  // deletion, the "wx" flag would fail on the existing file.
  expect(abrirAdjunto(sesion, id, temporal)).toBe(ruta);
  expect(quitarAdjunto(sesion, id)).toBe(1);
  expect(() => abrirAdjunto(sesion, id, temporal)).toThrow("No se encontró el adjunto.");
  // Undoing returns the label that quitarAdjunto gave to the deletion.
  expect(sesion.deshacer()).toBe("Quitar sustento");
});

// The first case is 10 485 760 + 60 000 bytes, or 10.057 MB, shown as 10.1. It keeps the ordinary
// limit despite the codec, because its name is not that of a photo.
it.each([
  ["costos", 10 * 1024 * 1024 + 60_000, "El archivo supera el máximo de 10 MB (10.1 MB)."],
  ["informe_foto", 1, "Las fotos del informe del residente"],
  ["no_existe", 1, "Tabla de referencia desconocida."],
])("en %s con %i bytes se rechaza", async (tabla, bytes, texto) => {
  const ruta = archivo("grande.pdf", new Uint8Array(bytes));
  await expect(agregarAdjunto(sesion, tabla, "x", ruta, { codec: codecImagen })).rejects.toThrow(texto);
  expect(sesion.db.contar("adjuntos")).toBe(0);
});

it("una foto entra como JPG ligero, aunque pese más que otro archivo; una dañada se rechaza", async () => {
  const png = await sharp({ create: { width: 2000, height: 10, channels: 3, background: "red" } })
    .png()
    .toBuffer();
  // The 11 MB of zeros put the file above the ordinary limit, but its extension and the codec give
  // it the larger limit for originals. Once compressed, it is measured again against the ordinary
  // one.
  const pesada = archivo("plano.PNG", Buffer.concat([png, Buffer.alloc(11 * 1024 * 1024)]));
  const { id, ...resto } = await agregarAdjunto(sesion, "costos", "c1", pesada, { codec: codecImagen });
  expect(resto).toEqual({ nombre: "plano.jpg", comprimida: true });
  const guardada = sesion.db.obtener("adjuntos", id)!;
  // The 2000 × 10 image is scaled by 0.8, which gives 1600 × 8.
  expect([guardada.mime, await codecImagen.tamano(guardada.bytes!)]).toEqual([
    "image/jpeg",
    { ancho: 1600, alto: 8 },
  ]);
  // The first 60 bytes are still recognised as a photo, so the failure comes from compressing it
  // and carries the code "foto".
  const rota = agregarAdjunto(sesion, "costos", "c1", archivo("a.png", png.subarray(0, 60)), {
    codec: codecImagen,
  });
  await expect(rota).rejects.toMatchObject({ codigo: "foto", message: expect.stringContaining("dañado") });
});

it("las fotos de la galería y del informe no se quitan desde aquí", () => {
  expect(() => quitarAdjunto(sesion, guardado({ ref_tbl: "galeria_foto" }))).toThrow("Galería de fotos");
  expect(() => quitarAdjunto(sesion, guardado({ ref_tbl: "informe_foto" }))).toThrow("Informe del residente");
});

describe("una obra ajena no escribe fuera de la carpeta temporal", () => {
  it.each(["../../fuera", "..", "/etc", "a/b", ""])("con el identificador «%s»", obraId => {
    // None of these is a valid work identifier, so the folder is named with its SHA-256, hence the
    // 64 hexadecimal digits.
    sesion.db.setMeta({ obra_id: obraId });
    const ruta = abrirAdjunto(sesion, guardado({}), temporal);
    expect(relative(temporal, ruta)).toMatch(/^vantrel-adjuntos\/[0-9a-f]{64}\/acta\.pdf$/);
  });

  it.each([
    ["acta 1/2.pdf", "acta 1_2.pdf"],
    ["../../x.pdf", ".._.._x.pdf"],
    ["..", "fila"],
    [null, "fila"],
  ])("con el nombre «%s»", (nombre, escrito) => {
    // The id is fixed so the fallback can be seen: ".." and null leave no usable name, and the
    // file takes that of the row.
    const ruta = abrirAdjunto(sesion, guardado({ id: "fila", nombre }), temporal);
    expect(relative(join(temporal, "vantrel-adjuntos", sesion.obraId), ruta)).toBe(escrito);
  });

  it("ni sigue un enlace preparado por otro", () => {
    const ajena = join(raiz, "ajena");
    mkdirSync(ajena);
    // mkdirSync accepts a link to an existing folder; it is lstatSync, which does not follow
    // links, that gives it away.
    symlinkSync(ajena, join(temporal, "vantrel-adjuntos"));
    expect(() => abrirAdjunto(sesion, guardado({}), temporal)).toThrow(
      "No se puede usar la carpeta temporal",
    );
    // The refusal comes before any permission change or write, so the linked folder stays empty.
    expect(readdirSync(ajena)).toEqual([]);
  });
});
