// La galería de la Demo: fotos dibujadas, con la fecha que les habría puesto una cámara.
import sharp from "sharp";
import { FOTOS, type FotoDemo } from "../../../datos/demo/fotos";
import type { ObraSesion } from "../db/sesion";
import { codecImagen } from "../escritorio/imagen";
import { filasFoto } from "../servicios/galeria/filas-foto";
import { comprimirFoto, type FotoGuardada } from "../servicios/galeria/imagen";
import { escenaSvg } from "./dibujo";

export interface FotoDibujada extends FotoDemo {
  bytes: Uint8Array;
  copia: FotoGuardada;
}

const LECTOR_SVG = { operation: ["VipsForeignLoadSvg"] };

export async function dibujarFotos(): Promise<FotoDibujada[]> {
  const dibujadas: FotoDibujada[] = [];
  for (const foto of FOTOS) {
    // Blocking in libvips applies to the whole process, not to one image, so the SVG loader is
    // opened just for this conversion and blocked again once the JPEG is in memory.
    sharp.unblock(LECTOR_SVG);
    // EXIF writes dates with colons and a space: a toma of 2026-04-10T09:30:00 becomes 2026:04:10
    // 09:30:00, while the offset goes in a tag of its own.
    const bytes = await sharp(Buffer.from(escenaSvg(foto.escena)))
      .withExif({
        IFD2: {
          DateTimeOriginal: foto.toma.replaceAll("-", ":").replace("T", " "),
          OffsetTimeOriginal: "-05:00",
        },
      })
      .jpeg()
      .toBuffer();
    sharp.block(LECTOR_SVG);
    dibujadas.push({ ...foto, bytes, copia: await comprimirFoto(bytes, codecImagen) });
  }
  return dibujadas;
}

/** Cada una va al informe de su mes; las de una partida, a su valorización, y las de un asiento, a él. */
export function guardarFotos(sesion: ObraSesion, fotos: readonly FotoDibujada[]): void {
  const filas = fotos.map(
    ({ bytes, copia, toma, titulo, descripcion, frente, par = "", seace, asiento }, i) => {
      const id = `demo-foto-${i + 1}`;
      // A toma of 2026-04-10T09:30:00 leaves the digits 20260410093000, and the underscore after
      // the eighth gives IMG_20260410_093000.jpg.
      const nombre = `IMG_${toma.replace(/\D/g, "").replace(/^(.{8})/, "$1_")}.jpg`;
      const guardada = filasFoto({ id, nombre, bytes, copia, carga: `${toma.slice(0, 10)}T22:00:00.000Z` });
      const datos = { frente, par };
      // April becomes period 1 and May period 2, so the numbering holds for photos taken from
      // April onwards.
      const per = Number(toma.slice(5, 7)) - 3;
      // The fixed fields are spread last, so otros can add columns such as seace or registro but
      // can't replace the id, the photo or the period.
      const uso = (documento: string, otros = {}) => ({
        ...datos,
        ...otros,
        id: `demo-uso-${documento}-${i + 1}`,
        foto: id,
        documento,
        per,
        leyenda: descripcion,
        fecha: toma.slice(0, 10),
      });
      return {
        foto: { ...guardada.foto, ...datos, titulo, descripcion },
        adjuntos: guardada.adjuntos.map(adjunto => ({ ...adjunto, id: `${id}-copia` })),
        usos: [
          uso("informe"),
          ...(par ? [uso("valorizacion", { seace: seace ? 1 : 0 })] : []),
          ...(asiento ? [uso("bitacora", { registro: `demo-bitacora-${asiento}` })] : []),
        ],
      };
    },
  );
  // A photo with both par and asiento adds one row to galeria_foto and three to galeria_uso, which
  // point back to it through foto.
  sesion.editarVarias("Fotos de la Demo", [
    { tabla: "galeria_foto", filas: filas.map(({ foto }) => foto) },
    { tabla: "adjuntos", filas: filas.flatMap(({ adjuntos }) => adjuntos) },
    { tabla: "galeria_uso", filas: filas.flatMap(({ usos }) => usos) },
  ]);
}
