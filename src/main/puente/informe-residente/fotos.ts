// Las fotos del informe mensual: las propias, de antes de la galería, y las que la galería le vincula.
import { texto } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import { sha256 } from "../../db/archivo/archivos";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { MSG_SOLO_LECTURA } from "../../db/sesion-archivo";
import type { CodecImagen } from "../../escritorio/contrato";
import type { Cambios } from "../../servicios/galeria/almacen";
import { girarFoto } from "../../servicios/galeria/imagen";
import {
  bytesUso,
  editarUso,
  type FotoDocumento,
  fotosDocumento,
  quitarUso,
} from "../../servicios/galeria/vinculos";
import { ErrorInforme } from "./error";

/**
 * Serves both as the table name and as the ref_tbl value by which attachments point to their
 * photo; the two must stay equal.
 */
const REF_FOTO = "informe_foto";
/**
 * Null and undefined both give null, so a field can be cleared; other values are cut to the
 * length.
 */
const recortado = (v: unknown, largo: number): string | null =>
  v == null ? null : String(v).slice(0, largo);

function exigirEscritura({ soloLectura }: ObraSesion): void {
  if (soloLectura) throw new ErrorInforme(MSG_SOLO_LECTURA, "solo_lectura");
}

/**
 * The two kinds of photo share one id parameter in this module, and the presence of a link row
 * with that id decides which path a call takes.
 */
export const esVinculo = ({ db }: ObraSesion, id: string): boolean => db.obtener("galeria_uso", id) !== null;

function fotoPropia({ db }: ObraSesion, id: string): Fila<"informe_foto"> {
  const foto = db.obtener(REF_FOTO, id);
  if (!foto) throw new ErrorInforme("La foto ya no existe.");
  return foto;
}

/** Primero las imágenes, y de ellas la última que se guardó. */
const adjuntosDeFoto = ({ db }: ObraSesion, id: string): string[] =>
  db.sql
    .listas(
      `SELECT id FROM adjuntos WHERE deleted = 0 AND ref_tbl = ? AND ref_id = ?
       ORDER BY mime = 'image/jpeg' DESC, hlc DESC`,
      REF_FOTO,
      id,
    )
    .map(([adjunto]) => String(adjunto));

/**
 * Loads the image data of the own photos in one query instead of one per photo, and asks for the
 * length of the bytes without bringing them. Rows come in ascending hlc, so when a photo has
 * several JPEGs the last one overwrites the others in the Map, matching the first that
 * adjuntosDeFoto returns.
 */
function fotosPropias({ db }: ObraSesion, per: number): FotoDocumento[] {
  const imagenes = new Map(
    db.sql
      .listas(
        `SELECT ref_id, id, length(bytes), sha256 FROM adjuntos
         WHERE deleted = 0 AND ref_tbl = ? AND mime = 'image/jpeg' ORDER BY hlc`,
        REF_FOTO,
      )
      .map(([foto, ...imagen]) => [foto, imagen]),
  );
  return db.listarDonde(REF_FOTO, "per", per).map(foto => {
    // A photo without a JPEG is still listed, with size 0 and null for its attachment and hash.
    const [adjunto, bytes, huella] = imagenes.get(foto.id) ?? [];
    return {
      id: foto.id,
      ord: foto.ord,
      leyenda: texto(foto.leyenda),
      fecha: foto.fecha || null,
      frente: texto(foto.frente),
      par: texto(foto.par),
      ancho: foto.ancho,
      alto: foto.alto,
      bytes: Number(bytes ?? 0),
      sha256: texto(huella) || null,
      adjunto: texto(adjunto) || null,
    };
  });
}

/**
 * Both kinds are numbered on one ord scale. The sort is stable, so on equal ord the own photos
 * come before the linked ones.
 */
export const fotosPeriodo = (sesion: ObraSesion, per: number): FotoDocumento[] =>
  [...fotosPropias(sesion, per), ...fotosDocumento(sesion, { documento: "informe", per, registro: "" })].sort(
    (a, b) => a.ord - b.ord,
  );

export function bytesFoto(sesion: ObraSesion, id: string): Uint8Array | null {
  if (esVinculo(sesion, id)) return bytesUso(sesion, id);
  const [adjunto] = adjuntosDeFoto(sesion, id);
  // JPEGs are preferred, but an attachment of another type is returned if there is no JPEG.
  // Without an attachment or bytes the result is null.
  return (adjunto && sesion.db.obtener("adjuntos", adjunto)?.bytes) || null;
}

/** Devuelve lo que el usuario debe saber de los datos que escribió. */
export function actualizarFoto(sesion: ObraSesion, id: string, cambios: Cambios): { avisos: string[] } {
  if (esVinculo(sesion, id)) {
    editarUso(sesion, id, cambios);
    return { avisos: [] };
  }
  // Called for its error: without it, an edit to a deleted photo would go on to guardarFilas.
  fotoPropia(sesion, id);
  const { leyenda, frente, fecha, par } = cambios;
  // Fields not named stay out of the row. Caption and frente are cut to length here, while the
  // date goes on unchanged; an empty par is stored as null.
  const fila = {
    id,
    ...(leyenda !== undefined && { leyenda: recortado(leyenda, 400) }),
    ...(frente !== undefined && { frente: recortado(frente, 120) }),
    ...(fecha !== undefined && { fecha }),
    ...(par !== undefined && { par: par || null }),
  };
  const { avisos } = sesion.guardarFilas(REF_FOTO, [fila], "Editar foto del informe");
  return { avisos: avisos.map(({ campo, mensaje }) => `${campo}: ${mensaje}`) };
}

/** Una foto de la galería sigue en ella. */
export function borrarFoto(sesion: ObraSesion, id: string): void {
  if (esVinculo(sesion, id)) {
    quitarUso(sesion, id);
    return;
  }
  exigirEscritura(sesion);
  fotoPropia(sesion, id);
  // Attachments and photo go in one edit, so they are removed under a single label and no image is
  // left without its photo.
  sesion.editarVarias("Quitar foto del informe", [
    { tabla: "adjuntos", borrar: adjuntosDeFoto(sesion, id) },
    { tabla: REF_FOTO, borrar: [id] },
  ]);
}

export function reordenarFotos(sesion: ObraSesion, per: number, ids: readonly string[]): void {
  exigirEscritura(sesion);
  if (periodosCerrados(sesion.db).has(per))
    throw new ErrorInforme("El período está cerrado: se conserva el orden de sus fotos.");
  // Repeats are refused before the order is completed; the Set below would otherwise hide them.
  if (new Set(ids).size < ids.length) throw new ErrorInforme("El orden contiene fotos repetidas.");
  const actuales = fotosPeriodo(sesion, per).map(({ id }) => id);
  if (!ids.every(id => actuales.includes(id)))
    throw new ErrorInforme("El orden contiene una foto de otro documento.");
  // The ids given come first, then the remaining photos in their current order; the Set keeps the
  // first appearance. With photos A, B, C and the order [C], the result is C=1, A=2, B=3.
  const orden = [...new Set([...ids, ...actuales])].map((id, i) => ({ id, ord: i + 1 }));
  // The numbering is computed over the whole list and then split by table, so ord stays comparable
  // between the two kinds.
  sesion.editarVarias("Ordenar fotos del informe", [
    { tabla: "galeria_uso", filas: orden.filter(({ id }) => esVinculo(sesion, id)) },
    { tabla: REF_FOTO, filas: orden.filter(({ id }) => !esVinculo(sesion, id)) },
  ]);
}

export async function girar(
  sesion: ObraSesion,
  id: string,
  sentido: number,
  codec: CodecImagen,
  comprobar: () => void = () => {},
): Promise<void> {
  if (esVinculo(sesion, id))
    throw new ErrorInforme(
      "Esta imagen se comparte desde la Galería. Conservamos la foto original de los documentos vinculados; corrija la orientación antes de cargar otra versión.",
    );
  // Runs before and after the turn, repeating the checks for write access, for the photo and for
  // its bytes, since any of them may change during the wait.
  const imagen = () => {
    exigirEscritura(sesion);
    fotoPropia(sesion, id);
    const [adjunto = ""] = adjuntosDeFoto(sesion, id);
    const bytes = sesion.db.obtener("adjuntos", adjunto)?.bytes;
    if (!bytes) throw new ErrorInforme("La foto no tiene imagen guardada.");
    return { adjunto, bytes };
  };
  const previa = imagen();
  const girada = await girarFoto(previa.bytes, sentido, codec);
  // Lets the caller stop the operation by throwing, when the turn is done but nothing has been
  // saved.
  comprobar();
  const { adjunto, bytes } = imagen();
  // The same attachment id may hold other bytes by now, so the hashes are compared as well.
  // Without this, the turned copy of the old image would overwrite the newer one.
  if (adjunto !== previa.adjunto || sha256(bytes) !== sha256(previa.bytes))
    throw new ErrorInforme("La foto cambió mientras se giraba. Vuelva a intentar.");
  const { bytes: nuevos, ancho, alto } = girada;
  // Bytes, hash and dimensions change in one edit; otherwise the row would describe an image of
  // another shape.
  sesion.editarVarias("Girar foto del informe", [
    { tabla: "adjuntos", filas: [{ id: adjunto, bytes: nuevos, sha256: sha256(nuevos) }] },
    { tabla: REF_FOTO, filas: [{ id, ancho, alto }] },
  ]);
}
