// Cómo se guarda una foto: su ficha y, como adjuntos, la copia ligera y el original en trozos.
import { sha256, sinVedados } from "../../db/archivo/archivos";
import { capturaExif } from "./exif";
import type { FotoGuardada } from "./imagen";

/** A quién pertenece cada adjunto de la galería. */
export const REF = "galeria_foto";
/**
 * almacen.ts recognises the copy by this ending, so changing it would leave copies already stored
 * unfound.
 */
export const COPIA = "-optimizada.jpg";
const TROZO = 8 * 1024 * 1024;

/**
 * Drops any folder path with either kind of slash, replaces forbidden characters, cuts to 160 and
 * falls back to "foto" when nothing remains.
 */
export const nombreFoto = (nombre: string): string =>
  sinVedados(nombre.replace(/^.*[\\/]/s, ""), "_").slice(0, 160) || "foto";

interface FotoNueva {
  id: string;
  nombre: string;
  /** Como se recibió. */
  bytes: Uint8Array;
  copia: FotoGuardada;
  carga: string;
  /** Guarda también lo recibido. */
  original?: boolean;
}

export function filasFoto({ id, nombre, bytes, copia, carga, original = false }: FotoNueva) {
  const adjunto = (nombre: string, mime: string, contenido: Uint8Array) => ({
    ref_tbl: REF,
    ref_id: id,
    nombre,
    mime,
    sha256: sha256(contenido),
    bytes: contenido,
  });
  const optimizada = adjunto(id + COPIA, "image/jpeg", copia.bytes);
  // A 9 MiB file gives original-000 with 8 MiB and original-001 with the rest; without original
  // there are no pieces. The padding to three digits keeps text order equal to piece order, which
  // originalGaleria relies on.
  const trozos = Array.from({ length: original ? Math.ceil(bytes.length / TROZO) : 0 }, (_, i) =>
    adjunto(
      `original-${String(i).padStart(3, "0")}`,
      "application/octet-stream",
      bytes.subarray(i * TROZO, (i + 1) * TROZO),
    ),
  );
  // Read from the bytes as received, not from the compressed copy.
  const captura = capturaExif(bytes);
  // The title is the name without its last extension; a name such as ".jpg" would leave it empty,
  // so the full name is used instead.
  const foto = {
    ...captura,
    id,
    nombre,
    fuente: captura.fecha ? "EXIF" : "Sin fecha",
    carga,
    titulo: nombre.replace(/\.[^.]*$/, "") || nombre,
    descripcion: "",
    etiquetas: "",
    frente: "",
    par: "",
    hash_original: sha256(bytes),
    hash_jpeg: optimizada.sha256,
    ancho: copia.ancho,
    alto: copia.alto,
    bytes_original: bytes.length,
    bytes_jpeg: copia.bytes.length,
    original: original ? 1 : 0,
  };
  return { foto, adjuntos: [optimizada, ...trozos] };
}
