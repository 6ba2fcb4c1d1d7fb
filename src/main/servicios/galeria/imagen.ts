// De la foto de una cámara a la que se guarda en la obra.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { CALIDAD_FOTO, LADO_FOTO, MAX_FOTO_ORIGINAL, MAX_PIXELES } from "@marevia/shared/programa/galeria";
import { MAX_BYTES_ADJUNTO } from "@marevia/shared/sync/tablas";
import type { CodecImagen, OpcionesJpeg, Tamano } from "../../escritorio/contrato";

export class ErrorFoto extends ErrorUsuario {
  override name = "ErrorFoto";
}

// ——— Lo que dice de sí misma antes de decodificarla ———

const FIRMA_PNG = [137, 80, 78, 71, 13, 10, 26, 10];

const vistaDe = ({ buffer, byteOffset, byteLength }: Uint8Array): DataView =>
  new DataView(buffer, byteOffset, byteLength);

export const esJpeg = (bytes: Uint8Array): boolean =>
  bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff;
export const esPng = (bytes: Uint8Array): boolean =>
  bytes.length >= 33 && FIRMA_PNG.every((byte, i) => bytes[i] === byte);
export const esFoto = (bytes: Uint8Array): boolean => esJpeg(bytes) || esPng(bytes);

function tamanoPng(bytes: Uint8Array): Tamano | null {
  const datos = vistaDe(bytes);
  const primero = String.fromCharCode(...bytes.subarray(12, 16));
  if (datos.getUint32(8) !== 13 || primero !== "IHDR") return null;
  return { ancho: datos.getUint32(16), alto: datos.getUint32(20) };
}

const sinLargo = (marca: number): boolean => marca === 0x01 || (marca >= 0xd0 && marca <= 0xd7);
const esMarco = (marca: number): boolean =>
  marca >= 0xc0 && marca <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marca);

/** El de la cabecera del marco; null si falta, se repite o está cortada. */
function tamanoJpeg(bytes: Uint8Array): Tamano | null {
  if (!esJpeg(bytes)) return null;
  const datos = vistaDe(bytes);
  let hallado: Tamano | null = null;
  let i = 2;
  while (i < bytes.length) {
    while (i < bytes.length && bytes[i] !== 0xff) i++;
    while (bytes[i] === 0xff) i++;
    const marca = bytes[i++];
    if (marca === undefined) return null;
    if (marca === 0xda || marca === 0xd9) return hallado;
    if (sinLargo(marca)) continue;
    if (i + 2 > bytes.length) return null;
    const largo = datos.getUint16(i);
    if (largo < 2 || i + largo > bytes.length) return null;
    if (esMarco(marca)) {
      if (hallado || largo < 8 || largo !== 8 + 3 * bytes[i + 7]!) return null;
      hallado = { alto: datos.getUint16(i + 3), ancho: datos.getUint16(i + 5) };
    }
    i += largo;
  }
  return null;
}

/** Su tamaño según la cabecera, si la foto se puede decodificar sin agotar la memoria. */
export function dimensionesSeguras(bytes: Uint8Array): Tamano {
  if (bytes.length > MAX_FOTO_ORIGINAL) throw new ErrorFoto("La foto supera 30 MB.");
  const tamano = esPng(bytes) ? tamanoPng(bytes) : tamanoJpeg(bytes);
  if (!tamano?.ancho || !tamano.alto) {
    throw new ErrorFoto(
      "No se pudo leer la imagen: dimensiones ausentes; el archivo está dañado o incompleto.",
    );
  }
  const { ancho, alto } = tamano;
  if (ancho * alto > MAX_PIXELES) {
    throw new ErrorFoto(
      `La imagen es demasiado grande (${ancho} × ${alto} px). Reduzca sus dimensiones antes de incorporarla.`,
    );
  }
  return tamano;
}

// ——— Las copias ———

export type FotoGuardada = Tamano & { bytes: Uint8Array };

/** La copia que se guarda: derecha, ligera y sin el lugar donde se tomó. */
export async function comprimirFoto(
  bytes: Uint8Array,
  codec: CodecImagen,
  opciones: Partial<OpcionesJpeg> = {},
): Promise<FotoGuardada> {
  if (!esFoto(bytes)) throw new ErrorFoto("Formato no admitido: use fotos JPG o PNG.");
  dimensionesSeguras(bytes);
  const foto = await codec.jpeg(bytes, { lado: LADO_FOTO, calidad: CALIDAD_FOTO, ...opciones }).catch(() => {
    throw new ErrorFoto("No se pudo leer la imagen (archivo dañado o incompleto).");
  });
  if (foto.bytes.length > MAX_BYTES_ADJUNTO) throw new ErrorFoto("La foto comprimida supera 10 MB.");
  return foto;
}

/** Un cuarto de vuelta; positivo, en el sentido de las agujas del reloj. */
export const girarFoto = (jpeg: Uint8Array, sentido: number, codec: CodecImagen): Promise<FotoGuardada> =>
  comprimirFoto(jpeg, codec, { girar: sentido > 0 ? 1 : 3, calidad: 90 });

export const miniatura = async (bytes: Uint8Array, codec: CodecImagen, lado = 360): Promise<Uint8Array> =>
  (await comprimirFoto(bytes, codec, { lado, calidad: 72 })).bytes;
