// Cuándo se tomó una foto, según la cámara.
import { isIsoDate } from "@marevia/shared/base/dates";
import { esJpeg, esPng } from "./imagen";

/**
 * fecha and toma are either both present or both null; zona can be null on its own.
 */
export interface Captura {
  fecha: string | null;
  /** Fecha y hora como las escribió la cámara, sin huso. */
  toma: string | null;
  /** Su diferencia con la hora universal. */
  zona: string | null;
}

const SIN_DATOS: Captura = { fecha: null, toma: null, zona: null };
const SUBDIRECTORIO = 34665;
const TOMA = 36867;
const ZONA = 36881;
const TEXTO = 2;

/**
 * The offset matters because subarray shares the parent's buffer; without it, reads would start at
 * the beginning of the whole file.
 */
const vistaDe = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer, byteOffset, byteLength);
const letras = (bytes: Uint8Array): string => String.fromCharCode(...bytes);

function bloqueJpeg(bytes: Uint8Array): Uint8Array | null {
  const datos = vistaDe(bytes);
  // Starts after the two opening bytes. A segment's length includes its own two bytes, so at i = 2
  // a length of 16 gives fin = 20.
  for (let i = 2; i + 4 < bytes.length && bytes[i] === 0xff; ) {
    const marca = bytes[i + 1]!;
    const fin = i + 2 + datos.getUint16(i + 2);
    // Stops at the image data or the end of the file. A length under 2 is also refused, so i
    // always moves forward.
    if (marca === 0xd9 || marca === 0xda || fin < i + 4 || fin > bytes.length) return null;
    // Other data can use the same marker, so the text is checked too. The returned block starts
    // after it, where the offsets inside are counted from.
    if (marca === 0xe1 && letras(bytes.subarray(i + 4, i + 10)) === "Exif\0\0")
      return bytes.subarray(i + 10, fin);
    i = fin;
  }
  return null;
}

function bloquePng(bytes: Uint8Array): Uint8Array | null {
  const datos = vistaDe(bytes);
  // Chunks follow the 8-byte signature: length, type, data and a 4-byte checksum. A 13-byte chunk
  // at 8 ends its data at 29, and the next starts at 33.
  for (let i = 8; i + 12 < bytes.length; ) {
    const fin = i + 8 + datos.getUint32(i);
    if (fin + 4 > bytes.length) return null;
    if (letras(bytes.subarray(i + 4, i + 8)) === "eXIf") return bytes.subarray(i + 8, fin);
    i = fin + 4;
  }
  return null;
}

/** Los textos de la captura por su etiqueta; lo que se sale del bloque no se lee. */
function leerTextos(tiff: Uint8Array): ReadonlyMap<number, string> {
  const textos = new Map<number, string>();
  // Also covers an image without EXIF, which arrives as an empty array.
  if (tiff.length < 8) return textos;
  const datos = vistaDe(tiff);
  const menorPrimero = letras(tiff.subarray(0, 2)) === "II";
  if (datos.getUint16(2, menorPrimero) !== 42) return textos;

  // Only the first directory may open another, so one that points to itself cannot recurse without
  // end.
  const leerDirectorio = (inicio: number, esPrimero: boolean) => {
    if (inicio < 8 || inicio + 2 > tiff.length) return;
    const entradas = datos.getUint16(inicio, menorPrimero);
    if (entradas > 500 || inicio + 2 + entradas * 12 > tiff.length) return;
    // Each entry takes 12 bytes: tag, type at 2, count at 4 and value at 8.
    for (let i = inicio + 2; i < inicio + 2 + entradas * 12; i += 12) {
      const etiqueta = datos.getUint16(i, menorPrimero);
      const largo = datos.getUint32(i + 4, menorPrimero);
      const valor = datos.getUint32(i + 8, menorPrimero);
      if (etiqueta === SUBDIRECTORIO && esPrimero) leerDirectorio(valor, false);
      if ((etiqueta !== TOMA && etiqueta !== ZONA) || datos.getUint16(i + 2, menorPrimero) !== TEXTO)
        continue;
      // Texts of up to 4 bytes sit inside the entry itself, so valor is an offset only for longer
      // ones.
      if (largo > 4 && largo <= 80 && valor + largo <= tiff.length)
        textos.set(etiqueta, letras(tiff.subarray(valor, valor + largo)).replace(/\0+$/, ""));
    }
  };
  leerDirectorio(datos.getUint32(4, menorPrimero), true);
  return textos;
}

const FECHA_HORA = /^(\d{4}):(\d\d):(\d\d) ((?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d)$/;
/**
 * Allows offsets up to 13:59, plus exactly 14:00.
 */
const DESFASE = /^[+-](?:(?:0\d|1[0-3]):[0-5]\d|14:00)$/;

export function capturaExif(bytes: Uint8Array): Captura {
  const tiff = esJpeg(bytes) ? bloqueJpeg(bytes) : esPng(bytes) ? bloquePng(bytes) : null;
  const textos = leerTextos(tiff ?? new Uint8Array());
  // Without a match the parts are undefined, and the date built from them fails isIsoDate below.
  const [, anio, mes, dia, hora] = FECHA_HORA.exec(textos.get(TOMA) ?? "") ?? [];
  const fecha = `${anio}-${mes}-${dia}`;
  if (!isIsoDate(fecha) || fecha < "1900" || fecha > "2100-12-31") return SIN_DATOS;
  const zona = textos.get(ZONA) ?? "";
  return { fecha, toma: `${fecha}T${hora}`, zona: DESFASE.test(zona) ? zona : null };
}
