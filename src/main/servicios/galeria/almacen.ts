// Las fotos de la obra, guardadas dentro de su archivo.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, texto } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import {
  LARGOS,
  MAX_BYTES_GALERIA,
  MAX_ELEGIDAS,
  MAX_FOTO_ORIGINAL,
  MAX_FOTOS_GALERIA,
} from "@marevia/shared/programa/galeria";
import { parseFecha } from "@marevia/shared/texto/valores";
import { sha256 } from "../../db/archivo/archivos";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import type { CodecImagen } from "../../escritorio/contrato";
import { COPIA, filasFoto, nombreFoto, REF } from "./filas-foto";
import { comprimirFoto } from "./imagen";

/**
 * Raised for gallery rules; failures of the image itself arrive as ErrorFoto. Adding a photo can
 * end in either, and both extend ErrorUsuario.
 */
export class ErrorGaleria extends ErrorUsuario {
  override name = "ErrorGaleria";
}

export type FotoGaleria = Readonly<Fila<"galeria_foto">>;
/**
 * Values are unknown because they are unchecked input; limpiarCambios validates them before they
 * reach a row.
 */
export type Cambios = Readonly<Record<string, unknown>>;

/**
 * Each function here that writes calls this first, and adding a photo calls it again after the
 * compression wait, when the state may have changed.
 */
export function comprobarEdicion({ estaCerrada, soloLectura, cerrojoPerdido }: ObraSesion): void {
  if (estaCerrada || soloLectura || cerrojoPerdido)
    throw new ErrorGaleria("La obra está cerrada o en solo lectura.");
}

// ——— Leer ———

export interface PartidaFoto {
  cod: string;
  desc: string;
  und: string;
}

function partidasDe({ db }: ObraSesion): PartidaFoto[] {
  // Keyed by code, so a contrato row replaces the partidas row with the same code. Rows without a
  // code are left out.
  const partidas = new Map<string, PartidaFoto>();
  for (const fila of [...db.listado("partidas"), ...db.listado("contrato")]) {
    const cod = texto(fila.cod);
    if (cod) partidas.set(cod, { cod, desc: texto(fila.desc), und: texto(fila.und) });
  }
  return [...partidas.values()];
}

/**
 * Counts compressed copies and kept originals alike, but not rows marked as deleted. SQL gives
 * NULL for the sum of no rows, hence the fallback to 0.
 */
const bytesGuardados = ({ db }: ObraSesion): number =>
  Number(db.sql.valor("SELECT sum(length(bytes)) FROM adjuntos WHERE deleted = 0 AND ref_tbl = ?", REF) ?? 0);

export function leerGaleria(sesion: ObraSesion) {
  const { db } = sesion;
  const usos = db.listado("galeria_uso");
  const partidas = partidasDe(sesion);
  const codigos = new Set(partidas.map(({ cod }) => clave(cod)));
  const cuenta = new Map<string, number>();
  // Counts links per photo: one used in a valorización and in an informe ends with usos 2.
  for (const { foto } of usos) cuenta.set(texto(foto), (cuenta.get(texto(foto)) ?? 0) + 1);
  // partidaFaltante is true only when the photo names a partida that is no longer in the work; a
  // photo with no partida is not marked.
  const fotos = db.listado("galeria_foto").map(foto => ({
    ...foto,
    usos: cuenta.get(foto.id) ?? 0,
    partidaFaltante: !!foto.par && !codigos.has(clave(foto.par)),
  }));
  return {
    fotos,
    usos,
    partidas,
    frentes: [...new Set(fotos.map(({ frente }) => texto(frente)).filter(Boolean))],
    cerrados: [...periodosCerrados(db)],
    bytes: bytesGuardados(sesion),
  };
}

const fotoDe = ({ db }: ObraSesion, id: string): FotoGaleria | undefined =>
  db.listado("galeria_foto").find(foto => foto.id === id);

/** Las fotos de un pedido, sin repetir. */
export function elegidas(sesion: ObraSesion, ids: unknown, alFaltar: string): FotoGaleria[] {
  // The limit applies to the list as received, so repeated ids count towards it.
  if (!Array.isArray(ids) || ids.length < 1 || ids.length > MAX_ELEGIDAS)
    throw new ErrorGaleria(`Seleccione de 1 a ${MAX_ELEGIDAS} fotos.`);
  // Duplicates collapse and keep their first position. A single missing id rejects the whole
  // request, before its caller has written anything.
  return [...new Set(ids.map(String))].map(id => {
    const foto = fotoDe(sesion, id);
    if (!foto) throw new ErrorGaleria(alFaltar);
    return foto;
  });
}

/**
 * Lists attachments without their bytes, so callers can pick by name and load only what they need.
 * The ref_tbl filter leaves out attachments of other tables that share the id.
 */
const adjuntosDe = ({ db }: ObraSesion, id: string) =>
  db.listarDonde("adjuntos", "ref_id", id, { sinBlob: true }).filter(({ ref_tbl }) => ref_tbl === REF);

/** El adjunto con la copia de cada foto. */
export const copias = ({ db }: ObraSesion): ReadonlyMap<string, string> =>
  new Map(
    db
      .listado("adjuntos")
      .filter(({ ref_tbl, nombre }) => ref_tbl === REF && nombre?.endsWith(COPIA))
      .map(({ ref_id, id }) => [texto(ref_id), id]),
  );

export function bytesGaleria(sesion: ObraSesion, id: string): Uint8Array | null {
  // Finds the copy by its name suffix first, then loads the bytes of that single row; the result
  // is null when there is no copy.
  const copia = adjuntosDe(sesion, id).find(({ nombre }) => nombre?.endsWith(COPIA));
  return (copia && sesion.db.obtener("adjuntos", copia.id)?.bytes) ?? null;
}

export function originalGaleria(sesion: ObraSesion, id: string): Uint8Array {
  const foto = fotoDe(sesion, id);
  if (foto?.original !== 1) throw new ErrorGaleria("Esta foto no tiene un original conservado.");
  // The names carry zero-padded numbers, so sorting them as text restores the order of the pieces.
  // A piece without bytes becomes an empty array and is left for the check below to catch.
  const trozos = adjuntosDe(sesion, id)
    .filter(({ nombre }) => /^original-\d+$/.test(nombre ?? ""))
    .sort((a, b) => (a.nombre! < b.nombre! ? -1 : 1))
    .map(trozo => sesion.db.obtener("adjuntos", trozo.id)?.bytes ?? new Uint8Array());
  const original = Buffer.concat(trozos);
  // Length and hash must both match what was recorded on arrival. If a 9 MiB file loses its first
  // 8 MiB piece, 1 MiB remains and the length alone rejects it.
  if (original.length !== foto.bytes_original || sha256(original) !== foto.hash_original)
    throw new ErrorGaleria("El original está incompleto. Recupera una copia de respaldo de la obra.");
  return original;
}

// ——— Agregar ———

interface OpcionesAgregar {
  /** Guarda también el archivo recibido, tal cual. */
  original?: boolean;
  /** Quien la agrega todavía puede hacerlo: corre también tras la espera. */
  comprobar?: () => void;
}

/**
 * When duplicada is true, id belongs to the photo already stored and nothing was written.
 */
export interface FotoAgregada {
  id: string;
  duplicada: boolean;
}

/** Mientras se comprime, la obra puede cerrarse o recibir la misma foto por otro lado. */
export async function agregarFotoGaleria(
  sesion: ObraSesion,
  nombreDado: string,
  bytes: unknown,
  codec: CodecImagen,
  { original = false, comprobar = () => {} }: OpcionesAgregar = {},
): Promise<FotoAgregada> {
  comprobarEdicion(sesion);
  if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > MAX_FOTO_ORIGINAL)
    throw new ErrorGaleria("Seleccione una foto JPG o PNG de hasta 30 MB.");
  const nombre = nombreFoto(nombreDado);
  // Checked by name before decoding, so these files get advice on how to convert them instead of
  // the general format error.
  if (/\.hei[cf]$/i.test(nombre))
    throw new ErrorGaleria(
      "HEIC/HEIF: exporta la foto como JPEG desde Fotos o elige Cámara > Formatos > Más compatible en el iPhone. El original no se modificará.",
    );
  // Hash of the bytes as received, the same value filasFoto stores in hash_original. A renamed
  // file is therefore still a duplicate, while a re-encoded one is not.
  const huella = sha256(bytes);
  // Checks everything that can change during the wait. The duplicate test comes before the limit,
  // so sending a known photo again works even when the gallery is full.
  const repetida = (): FotoAgregada | null => {
    comprobarEdicion(sesion);
    comprobar();
    const fotos = sesion.db.listado("galeria_foto");
    const igual = fotos.find(foto => foto.hash_original === huella);
    if (igual) return { id: igual.id, duplicada: true };
    if (fotos.length >= MAX_FOTOS_GALERIA)
      throw new ErrorGaleria(`La galería admite hasta ${MAX_FOTOS_GALERIA} fotos por obra.`);
    return null;
  };

  // Avoids compressing a photo that is already stored or cannot enter.
  const previa = repetida();
  if (previa) return previa;
  const copia = await comprimirFoto(bytes, codec);
  // Repeats the check after the wait. There is no further await before the write, so another call
  // cannot slip in between.
  const entretanto = repetida();
  if (entretanto) return entretanto;

  // Has to come after compression, because the size of the copy is not known earlier. The original
  // counts only if it is kept.
  if (bytesGuardados(sesion) + copia.bytes.length + (original ? bytes.length : 0) > MAX_BYTES_GALERIA)
    throw new ErrorGaleria(
      "La galería alcanzaría 500 MB. Quita fotos sin uso o carga sin conservar originales.",
    );
  const id = `gf-${randomUUID()}`;
  const carga = new Date(sesion.db.now()).toISOString();
  const { foto, adjuntos } = filasFoto({ id, nombre, bytes, copia, carga, original });
  // One edit for both tables, so the photo and its bytes enter together and are undone together.
  sesion.editarVarias("Agregar foto a la galería", [
    { tabla: "galeria_foto", filas: [foto] },
    { tabla: "adjuntos", filas: adjuntos },
  ]);
  return { id, duplicada: false };
}

// ——— Editar y borrar ———

/** Los datos comunes de una foto y de sus vínculos. */
export function limpiarCambios(sesion: ObraSesion, cambios: Cambios): Record<string, string | null> {
  const limpios: Record<string, string | null> = {};
  // Only the fields listed in LARGOS, plus the date below, get through. An absent field is skipped
  // and keeps its stored value, whereas an empty text clears it.
  for (const [campo, largo] of Object.entries(LARGOS)) {
    const valor = cambios[campo];
    if (valor === undefined) continue;
    if (typeof valor !== "string" || valor.length > largo)
      throw new ErrorGaleria(`Revise ${campo}: máximo ${largo} caracteres.`);
    limpios[campo] = valor.trim();
  }
  // An empty par skips this check, so a photo can be left without a partida.
  if (limpios.par && !partidasDe(sesion).some(({ cod }) => clave(cod) === clave(limpios.par)))
    throw new ErrorGaleria("La partida no existe en esta obra.");
  if (cambios.fecha !== undefined) {
    const fecha = parseFecha(texto(cambios.fecha));
    // ISO dates sort as text, so plain comparison works: 1899-12-31 comes before "1900" and
    // 1900-01-01 after it.
    if (fecha && (fecha === "invalida" || fecha < "1900" || fecha > "2100-12-31"))
      throw new ErrorGaleria("Fecha no válida. Escriba dd/mm/aaaa.");
    limpios.fecha = fecha;
    // The source follows the date: typing one replaces "EXIF" with "Manual", and removing it
    // leaves "Sin fecha".
    limpios.fuente = fecha ? "Manual" : "Sin fecha";
  }
  return limpios;
}

export function editarFotos(sesion: ObraSesion, ids: unknown, cambios: Cambios): void {
  comprobarEdicion(sesion);
  const fotos = elegidas(sesion, ids, "Una foto seleccionada ya no existe.");
  const limpios = limpiarCambios(sesion, cambios);
  // Each photo gets the same cleaned fields as a partial row. Everything was validated above, so a
  // bad value changes none of them.
  const filas: FilaParcial[] = fotos.map(({ id }) => ({ ...limpios, id }));
  sesion.editarVarias("Editar datos de fotos", [{ tabla: "galeria_foto", filas }]);
}

/** Las vinculadas a un documento se quedan; dice cuántas fueron. */
export function borrarFotos(sesion: ObraSesion, ids: unknown): { borradas: number; vinculadas: number } {
  comprobarEdicion(sesion);
  const fotos = elegidas(sesion, ids, "Una foto seleccionada ya no existe.").map(({ id }) => id);
  const enUso = new Set(sesion.db.listado("galeria_uso").map(({ foto }) => foto));
  const sueltas = fotos.filter(id => !enUso.has(id));
  // Fails only when every chosen photo is linked. With three chosen and one linked, two are
  // deleted and the result is borradas 2, vinculadas 1.
  if (sueltas.length === 0)
    throw new ErrorGaleria(
      "Hay fotos vinculadas a documentos. Quita primero sus vínculos en los documentos abiertos; un documento cerrado conserva sus fotos.",
    );
  const adjuntos = sueltas.flatMap(id => adjuntosDe(sesion, id)).map(({ id }) => id);
  // Attachments go in the same edit as their photos, so no bytes are left without an owner and one
  // undo restores both.
  sesion.editarVarias("Eliminar fotos de la galería", [
    { tabla: "adjuntos", borrar: adjuntos },
    { tabla: "galeria_foto", borrar: sueltas },
  ]);
  return { borradas: sueltas.length, vinculadas: fotos.length - sueltas.length };
}
