// El informe del residente impreso por el navegador de verdad.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ClaveSeccion } from "@marevia/shared/programa/informe-residente";
import sharp from "sharp";
import { afterAll, expect, it } from "vitest";
import { ImpresoraNavegador } from "../src/main/escritorio/impresora";
import type { BloqueInforme, ModeloInforme } from "../src/main/puente/informe-residente/bloques";
import { pdfInforme } from "../src/main/reportes/informe-residente/pdf";
import { textoDePdf } from "../src/main/servicios/texto-pdf";

/**
 * Prints reports with a real browser and examines the resulting PDF, once through its text and
 * once through its raw bytes. Both tests share one printer, whose profile lives in a temporary
 * folder, and the same workshop settings.
 */
const carpeta = mkdtempSync(join(tmpdir(), "informe-"));
const impresora = new ImpresoraNavegador(join(carpeta, "perfil"));
afterAll(async () => {
  // The browser is closed before its profile folder is deleted, since it may still hold files open
  // there.
  await impresora.cerrar();
  rmSync(carpeta, { recursive: true, force: true });
});

const informe = { per: 1, titulo: "Informe", subtitulo: "", obra: "Puente", portada: [] };
/**
 * Long enough to fill several pages, so that the second section starts well after the index.
 */
const filas = Array.from({ length: 130 }, (_, i) => [`Partida ${i + 1}`]);
const secciones: [clave: ClaveSeccion, bloque: BloqueInforme][] = [
  ["metrados", { tipo: "tabla", columnas: [{ t: "Partida" }], filas }],
  ["sst", { tipo: "nota", texto: "Sin accidentes" }],
];

const identidad = { membrete: "Andina", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true };
const taller = {
  escritorio: { impresora, rutas: { usuario: carpeta, documentos: carpeta, temporal: carpeta } },
  dirRenderer: carpeta,
  identidad,
};

it("el índice dice la página en que empieza cada sección", async () => {
  const modelo: ModeloInforme = {
    ...informe,
    indice: true,
    secciones: secciones.map(([clave, bloque], i) => ({
      clave,
      num: i + 1,
      titulo: clave,
      bloques: [bloque],
    })),
  };
  const { bytes, paginas } = await pdfInforme(taller, modelo);
  const texto = await textoDePdf(bytes);
  // If the text is not found, the empty list leaves undefined, and the test fails in the
  // expectations below.
  const [, enIndice] = /2\. sst\s+(\d+)/.exec(texto) ?? [];
  // La sección está en la hoja cuyo pie es el primero que la sigue.
  const [, enHoja, total] = /Sin accidentes.*?Página (\d+) de (\d+)/s.exec(texto) ?? [];
  // Rules out a match by chance on an early page: the long table must really have pushed the
  // section forward.
  expect(Number(enIndice)).toBeGreaterThan(3);
  expect(enHoja).toBe(enIndice);
  expect(total).toBe(String(paginas));
});

it("cada foto llega al PDF como está guardada, también las que se parecen", async () => {
  const lienzo = { width: 400, height: 300, channels: 3 as const, background: "#888" };
  const jpeg = (gris: boolean) =>
    sharp({ create: lienzo })
      .toColourspace(gris ? "b-w" : "srgb")
      .jpeg();
  // The first two are identical and the third is grey, so the set covers both equal images and a
  // different colour format.
  const guardadas = await Promise.all([false, false, true].map(gris => jpeg(gris).toBuffer()));
  const fotos = guardadas.map((bytes, i) => {
    // Distintas solo al final: el navegador recibe lo mismo de las tres.
    const suya = Buffer.concat([bytes, Buffer.from(`foto ${i}`)]);
    return { id: `gu-${i}`, n: i + 1, leyenda: "", pie: "", ancho: 400, alto: 300, bytes: suya };
  });
  const bloques = [{ tipo: "fotos" as const, porPagina: 4 as const, fotos }];
  const secciones = [{ clave: "fotos" as const, num: 1, titulo: "Fotos", bloques }];
  const { bytes } = await pdfInforme(taller, { ...informe, indice: false, secciones });
  const pdf = Buffer.from(bytes);
  // The search includes the bytes added after each image, so a recompressed photo, or one stored
  // once for two equal ones, would fail.
  expect(fotos.map(foto => pdf.includes(foto.bytes))).toEqual([true, true, true]);
});
