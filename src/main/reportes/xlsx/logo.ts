// El logo de la empresa, medido para la cabecera de las hojas.
import type { Logo } from "./documento";

/** Dónde cabe, en píxeles. */
const CAJA = { ancho: 118, alto: 38 };

const tamanoPng = (bytes: Buffer): [ancho: number, alto: number] => [
  bytes.readUInt32BE(16),
  bytes.readUInt32BE(20),
];

/** Recorre los segmentos hasta el que describe la imagen. */
function tamanoJpeg(bytes: Buffer): [ancho: number, alto: number] {
  let i = 2;
  while (!/^c[0-35-79-bd-f]$/.test(bytes.toString("hex", i + 1, i + 2))) i += 2 + bytes.readUInt16BE(i + 2);
  return [bytes.readUInt16BE(i + 7), bytes.readUInt16BE(i + 5)];
}

/** Null cuando no es una imagen PNG o JPEG que se pueda leer. */
export function leerLogo(dataUri: string): Logo | null {
  const [, tipo, base64] = /^data:image\/(png|jpeg|jpg);base64,(.+)$/is.exec(dataUri.trim()) ?? [];
  if (!tipo || !base64) return null;
  const bytes = Buffer.from(base64, "base64");
  const extension = tipo.toLowerCase() === "png" ? "png" : "jpeg";
  try {
    const [ancho, alto] = extension === "png" ? tamanoPng(bytes) : tamanoJpeg(bytes);
    const escala = Math.min(CAJA.ancho / ancho, CAJA.alto / alto);
    return { bytes, extension, ancho: ancho * escala, alto: alto * escala };
  } catch {
    return null;
  }
}
