// El informe del residente impreso por el navegador de verdad.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { ImpresoraNavegador } from "../src/main/escritorio/impresora";
import type { BloqueInforme, ModeloInforme } from "../src/main/informe-residente/bloques";
import { pdfInforme } from "../src/main/informe-residente/pdf";
import { textoDePdf } from "../src/main/servicios/texto-pdf";

const carpeta = mkdtempSync(join(tmpdir(), "informe-"));
const impresora = new ImpresoraNavegador(join(carpeta, "perfil"));
afterAll(async () => {
  await impresora.cerrar();
  rmSync(carpeta, { recursive: true, force: true });
});

const filas = Array.from({ length: 130 }, (_, i) => [`Partida ${i + 1}`]);
const secciones: [clave: string, bloque: BloqueInforme][] = [
  ["metrados", { tipo: "tabla", columnas: [{ t: "Partida" }], filas }],
  ["sst", { tipo: "nota", texto: "Sin accidentes" }],
];

it("el índice dice la página en que empieza cada sección", async () => {
  const modelo: ModeloInforme = {
    per: 1,
    titulo: "Informe",
    subtitulo: "",
    obra: "Puente",
    portada: [],
    indice: true,
    secciones: secciones.map(([clave, bloque], i) => ({
      clave,
      num: i + 1,
      titulo: clave,
      bloques: [bloque],
    })),
  };
  const identidad = { membrete: "Andina", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true };
  const escritorio = { impresora, rutas: { usuario: carpeta, documentos: carpeta, temporal: carpeta } };
  const { bytes, paginas } = await pdfInforme({ escritorio, dirRenderer: carpeta, identidad }, modelo);
  const texto = await textoDePdf(bytes);
  const [, enIndice] = /2\. sst\s+(\d+)/.exec(texto) ?? [];
  // La sección está en la hoja cuyo pie es el primero que la sigue.
  const [, enHoja, total] = /Sin accidentes.*?Página (\d+) de (\d+)/s.exec(texto) ?? [];
  expect(Number(enIndice)).toBeGreaterThan(3);
  expect(enHoja).toBe(enIndice);
  expect(total).toBe(String(paginas));
});
