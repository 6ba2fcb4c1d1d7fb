// Leer, girar y achicar imágenes.

import { MAX_PIXELES } from "@marevia/shared/programa/galeria";
import sharp, { type Sharp } from "sharp";
import type { CodecImagen } from "./contrato";

// Lo que llega de fuera es una foto o un logo: ningún otro formato pasa por sus decodificadores.
const LECTORES = ["Jpeg", "Png", "Webp"].map(formato => `VipsForeignLoad${formato}`);
sharp.block({ operation: ["VipsForeignLoad"] });
sharp.unblock({ operation: LECTORES });
sharp.cache(false);

const abrir = (bytes: Uint8Array): Sharp => sharp(bytes, { limitInputPixels: MAX_PIXELES, failOn: "error" });

/** Una foto abierta ocupa cientos de MB: pasan de una en una. */
let turno: Promise<unknown> = Promise.resolve();

function enTurno<T>(hacer: () => Promise<T>): Promise<T> {
  const hecho = turno.then(hacer).catch((error: unknown) => {
    throw new Error("No se pudo leer la imagen.", { cause: error });
  });
  turno = hecho.catch(() => {});
  return hecho;
}

export const codecImagen: CodecImagen = {
  tamano: async bytes => {
    try {
      const { width: ancho, height: alto } = await abrir(bytes).metadata();
      return { ancho, alto };
    } catch {
      return null;
    }
  },

  jpeg: (bytes, { lado, calidad, girar = 0 }) =>
    enTurno(async () => {
      const { data, info } = await abrir(bytes)
        .autoOrient()
        .rotate(girar * 90)
        .resize({ width: lado, height: lado, fit: "inside", withoutEnlargement: true })
        .flatten({ background: "white" })
        .jpeg({ quality: calidad })
        .toBuffer({ resolveWithObject: true });
      return { bytes: data, ancho: info.width, alto: info.height };
    }),

  png: (bytes, { ancho, alto }) =>
    enTurno(() =>
      abrir(bytes)
        .autoOrient()
        .resize({ width: ancho, height: alto, fit: "inside", withoutEnlargement: true })
        .png()
        .toBuffer(),
    ),
};
