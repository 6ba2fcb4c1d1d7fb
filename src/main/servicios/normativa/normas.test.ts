/*
 * Exercises the norm library from end to end with small PDFs made on the spot. The first three
 * tests drive ServicioNormativa directly over a temporary folder, and the last goes through the
 * application channels with a simulated company server. Several steps depend on the state left by
 * the previous ones, so their order within a test matters.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import { afterEach, beforeEach, expect, it } from "vitest";
import { canalesDePrueba } from "../../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../../pruebas/servidor-nube";
import { ServicioNormativa } from "./normas";

let carpeta: string;
let normas: ServicioNormativa;
// Each test gets an empty folder and a service that has read nothing yet, so no list, file or
// search index carries over.
beforeEach(() => {
  carpeta = mkdtempSync(join(tmpdir(), "normas-"));
  normas = new ServicioNormativa(carpeta);
});
afterEach(() => rmSync(carpeta, { recursive: true, force: true }));

/**
 * Builds one page per string with real, extractable text, which is what the service needs to index
 * it.
 */
async function pdf(...paginas: string[]): Promise<Uint8Array> {
  const documento = await PDFDocument.create();
  const font = await documento.embedFont(StandardFonts.Helvetica);
  for (const texto of paginas) documento.addPage().drawText(texto, { font, x: 40, y: 700, size: 10 });
  return documento.save();
}

const PAGINAS = [
  "Artículo 1. Objeto de la ley",
  "Artículo 2. La ampliación de plazo se solicita por escrito",
];

it("la norma se lee por páginas y una palabra sin su tilde la encuentra", async () => {
  await normas.agregar(await pdf(...PAGINAS), "x", "ley-32069");
  // Page 9 of a two-page norm is brought back to the last page instead of failing.
  expect(normas.leer("ley-32069", 9)).toMatchObject({ pagina: 2, total: 2, texto: PAGINAS[1] });
  // "plaz" finds "plazo" because each word is searched as a prefix, and both words must be on the
  // same page, which leaves out page 1.
  expect(normas.buscar("ampliacion plaz")).toEqual([
    expect.objectContaining({
      id: "ley-32069",
      pagina: 2,
      extracto: expect.stringContaining("«ampliación»"),
    }),
  ]);
  // Nada de lo escrito es una orden para el buscador.
  for (const texto of ['"', "a* OR", "NEAR(", "  "]) expect(() => normas.buscar(texto)).not.toThrow();
});

it("lo agregado, retirado y apuntado sigue al abrir de nuevo", async () => {
  const propia = await normas.agregar(await pdf("Directiva interna"), "Directiva 7");
  normas.marcar(propia.id, true);
  await normas.guardarApunte({ norma: propia.id, pagina: 1, texto: " Ver plazo " }, "2026-05-31T10:00:00");
  // A second service over the same folder has no shared memory, so what it shows was read from
  // disk.
  const otra = new ServicioNormativa(carpeta);
  expect(otra.norma(propia.id)).toMatchObject({ titulo: "Directiva 7", retirada: true });
  expect(otra.apuntes(propia.id)).toMatchObject([{ texto: "Ver plazo", pagina: 1 }]);
  // The text does contain the word; the empty result comes from the norm being retired.
  expect(otra.buscar("directiva")).toEqual([]);
});

it("un PDF dañado no cambia la biblioteca, y una lista ilegible no se pisa", async () => {
  await expect(normas.agregar(Buffer.from("%PDF-1.7 roto"), "x", "rlgcp")).rejects.toThrow(/dañado/);
  // The PDF is parsed before anything is written, so a failed read leaves no files behind.
  expect(readdirSync(carpeta)).toEqual([]);
  writeFileSync(join(carpeta, "normas.json"), "{");
  // The constructor does not read the list; the error appears at the first use, before any write.
  await expect(new ServicioNormativa(carpeta).marcar("rlgcp", true)).rejects.toThrow(/No se pudo leer/);
  expect(readdirSync(carpeta)).toEqual(["normas.json"]);
});

it("las del servidor de la empresa se listan, se descargan y se ponen al día", async () => {
  const servidor = new ServidorNube();
  servidor.cuentas.set("clave", { usuario: "ana", ia: false });
  servidor.normas.push({
    id: "interna-7",
    titulo: "Directiva interna 7",
    pdf: await pdf("Plazo de entrega"),
  });
  const p = await canalesDePrueba({ conexion: servidor.conexion });
  expect(await p.invocar("norma:actualizar")).toMatchObject({
    error: "Agregue la norma desde un archivo PDF.",
  });
  await p.pedir("sync:configurar", { servidor: "https://nube.example", clave: "clave" });

  expect(await p.pedir("norma:actualizar")).toMatchObject({ nuevas: ["interna-7"] });
  expect(await p.pedir("norma:descargar", { id: "interna-7" })).toMatchObject({ porDescargar: false });
  expect(await p.pedir("norma:buscar", { texto: "entrega" })).toHaveLength(1);

  // New bytes give another hash, and that is how the same id is reported as updated and becomes
  // pending download again.
  servidor.normas[0]!.pdf = await pdf("Plazo nuevo");
  expect(await p.pedir("norma:actualizar")).toMatchObject({ nuevas: [], actualizadas: ["interna-7"] });
  expect(await p.pedir("norma:catalogo")).toContainEqual(
    expect.objectContaining({ id: "interna-7", porDescargar: true }),
  );

  servidor.normas.length = 0;
  expect(await p.pedir("norma:actualizar")).toMatchObject({ retiradas: ["interna-7"] });
  // Withdrawal by the server does not remove the downloaded copy, which can still be read.
  expect(await p.pedir("norma:leer", { id: "interna-7", pagina: 1 })).toMatchObject({ total: 1 });
  p.escritorio.limpiar();
});
