// El informe mensual con todas las fotos que admite: lo que espera el usuario por su PDF y por su documento de Word.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { codecImagen } from "../../src/main/escritorio/imagen";
import { ImpresoraNavegador } from "../../src/main/escritorio/impresora";
import type { ModeloInforme } from "../../src/main/puente/informe-residente/bloques";
import { pdfInforme } from "../../src/main/reportes/informe-residente/pdf";
import { informeWord } from "../../src/main/reportes/informe-residente/word";
import type { FotoPanel } from "../../src/main/servicios/galeria/reportes";

const VECES = 3;

/** Con grano, para que pesen como las de una cámara. */
async function foto(i: number): Promise<FotoPanel> {
  // The mean climbs with the index, from 60 for the first photo to 179 for the last of the 120, so
  // the pictures differ in brightness as well as in grain.
  const noise = { type: "gaussian" as const, mean: 60 + i, sigma: 22 };
  const grano = sharp({ create: { width: 400, height: 300, channels: 3, background: "#888", noise } }).png();
  // The grain is drawn at 400 × 300 and enlarged four times per side, so noise is generated for a
  // sixteenth of the final pixels. The size given to resize has to match the ancho and alto
  // returned below.
  const bytes = await sharp(await grano.toBuffer())
    .resize(1600, 1200)
    .jpeg({ quality: 82 })
    .toBuffer();
  return { id: `gu-${i}`, n: i + 1, leyenda: `Vaciado ${i}`, pie: "", ancho: 1600, alto: 1200, bytes };
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const carpeta = mkdtempSync(join(tmpdir(), "fotos-"));
  const impresora = new ImpresoraNavegador(join(carpeta, "perfil"));
  // The photos are finished before any clock starts, so encoding them is not charged to the
  // reports.
  const fotos = await Promise.all(Array.from({ length: 120 }, (_, i) => foto(i)));
  const modelo: ModeloInforme = {
    ...{ per: 1, titulo: "Informe", subtitulo: "", obra: "Puente", portada: [], indice: true },
    secciones: [
      { clave: "fotos", num: 1, titulo: "Fotos", bloques: [{ tipo: "fotos", porPagina: 4, fotos }] },
    ],
  };
  const taller = {
    escritorio: {
      impresora,
      imagen: codecImagen,
      rutas: { usuario: carpeta, documentos: carpeta, temporal: carpeta },
    },
    dirRenderer: carpeta,
    identidad: { membrete: "Andina", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true },
  };
  // Keeps the fastest of the runs, one after another, so a first run slowed by start-up work does
  // not show: 900, 610 and 640 ms give 610.
  const menor = async (tarea: () => Promise<unknown>) => {
    const tiempos: number[] = [];
    for (let i = 0; i < VECES; i++) {
      const inicio = performance.now();
      await tarea();
      tiempos.push(performance.now() - inicio);
    }
    return Math.min(...tiempos);
  };
  const mb = Math.round(fotos.reduce((suma, { bytes }) => suma + bytes!.length, 0) / 2 ** 20);
  try {
    // The literal is evaluated in order, so the Word runs begin once the three PDF runs have ended
    // and the two do not compete for the processor.
    return [
      {
        nombre: `un informe con 120 fotos (${mb} MB) en PDF`,
        ms: await menor(() => pdfInforme(taller, modelo)),
      },
      { nombre: "y en Word", ms: await menor(() => informeWord(taller, modelo)) },
    ];
  } finally {
    // The browser profile lives inside the folder, so the printer is closed before the folder is
    // deleted.
    await impresora.cerrar();
    rmSync(carpeta, { recursive: true, force: true, maxRetries: 9 });
  }
}
