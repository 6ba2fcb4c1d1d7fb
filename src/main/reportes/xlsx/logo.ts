// El logo de la empresa en la cabecera de una hoja.
import type { Workbook, Worksheet } from "exceljs";

export interface Logo {
  id: number;
  ancho: number;
  alto: number;
}

/** Dónde cabe, en píxeles. */
const CAJA = { ancho: 118, alto: 38 };
const EMU_POR_PIXEL = 9525;
const ANCHO_POR_DEFECTO = 64;

function tamanoPng(bytes: Buffer): [ancho: number, alto: number] {
  return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
}

/** Recorre los segmentos hasta el que describe la imagen (SOF). */
function tamanoJpeg(bytes: Buffer): [ancho: number, alto: number] {
  let i = 2;
  while (!/^c[0-35-79-bd-f]$/.test(bytes.toString("hex", i + 1, i + 2))) i += 2 + bytes.readUInt16BE(i + 2);
  return [bytes.readUInt16BE(i + 7), bytes.readUInt16BE(i + 5)];
}

/** Null cuando no es una imagen PNG o JPEG que se pueda leer. */
export function agregarLogo(libro: Workbook, dataUri: string): Logo | null {
  const [, tipo, base64] = /^data:image\/(png|jpeg|jpg);base64,(.+)$/is.exec(dataUri) ?? [];
  if (!tipo || !base64) return null;
  const extension = tipo.toLowerCase() === "png" ? "png" : "jpeg";
  try {
    const bytes = Buffer.from(base64, "base64");
    const [ancho, alto] = extension === "png" ? tamanoPng(bytes) : tamanoJpeg(bytes);
    const escala = Math.min(CAJA.ancho / ancho, CAJA.alto / alto);
    return { id: libro.addImage({ base64, extension }), ancho: ancho * escala, alto: alto * escala };
  } catch {
    return null;
  }
}

/** Con la letra por defecto, cada carácter del ancho ocupa siete píxeles. */
function pixeles(hoja: Worksheet, columna: number): number {
  const { width } = hoja.getColumn(columna);
  return width === undefined ? ANCHO_POR_DEFECTO : Math.round(width * 7);
}

/** `posicion` cuenta columnas desde la A y puede caer dentro de una. */
export function ponerLogo(hoja: Worksheet, { id, ancho, alto }: Logo, posicion: number): void {
  const columna = Math.floor(posicion);
  // Sin la posición exacta, la biblioteca lo ubica como si todas las columnas fueran iguales.
  const esquina = {
    nativeCol: columna,
    nativeColOff: Math.round((posicion - columna) * pixeles(hoja, columna + 1) * EMU_POR_PIXEL),
    nativeRow: 0,
    nativeRowOff: 3 * EMU_POR_PIXEL,
  };
  hoja.addImage(id, {
    tl: esquina as unknown as { col: number; row: number },
    ext: { width: ancho, height: alto },
  });
}
