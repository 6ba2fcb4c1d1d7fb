// Las fotos de cada documento del mes: un vínculo guarda su propia leyenda, su fecha y su lugar.
import { randomUUID } from "node:crypto";
import { soloTexto, texto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import {
  type DestinoFoto,
  DOCUMENTOS,
  MAX_FOTOS_DOCUMENTO,
  MAX_FOTOS_SEACE,
  MAX_LEYENDA,
  mismoDocumento,
  type TipoDocumento,
} from "@marevia/shared/programa/galeria";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { porId, proyectoDe } from "../filas";
import {
  bytesGaleria,
  type Cambios,
  comprobarEdicion,
  copias,
  ErrorGaleria,
  elegidas,
  limpiarCambios,
} from "./almacen";

export type UsoFoto = Readonly<Fila<"galeria_uso">>;

export interface FotoDocumento {
  /** El del vínculo. */
  id: string;
  /**
   * Place within the document; `ordenarUsos` numbers it from 1.
   */
  ord: number;
  leyenda: string;
  fecha: string | null;
  frente: string;
  par: string;
  /**
   * The measures, size and hash come from the gallery photo, not from the link, and are empty if
   * that photo is gone.
   */
  ancho: number | null;
  alto: number | null;
  bytes: number;
  sha256: string | null;
  /** El adjunto con la imagen. */
  adjunto: string | null;
}

// ——— El documento ———

const esDocumento = (v: unknown): v is TipoDocumento => typeof v === "string" && Object.hasOwn(DOCUMENTOS, v);

/**
 * Turns the empty values of a row into 0 and text, so that it can be compared with a requested
 * destination.
 */
const destinoDe = ({ documento, per, registro }: UsoFoto): DestinoFoto => ({
  documento: documento as TipoDocumento,
  per: per ?? 0,
  registro: texto(registro),
});

function exigirAbierto({ db }: ObraSesion, per: number): void {
  if (periodosCerrados(db).has(per))
    throw new ErrorGaleria(`El período ${per} está cerrado: sus fotos y leyendas se conservan.`);
}

/**
 * Turns what was asked for into a destination with a checked document and period. `paraEditar`
 * also requires the period to be open; reading and exporting pass `false`.
 */
export function destinoValido(sesion: ObraSesion, pedido: unknown, paraEditar = true): DestinoFoto {
  // `Object` turns null or undefined into an empty object, so a missing request ends in the
  // message below and not in a TypeError.
  const { documento, per: pedidoPer, registro: dado } = Object(pedido) as Cambios;
  if (!esDocumento(documento)) throw new ErrorGaleria("Elija el documento de destino.");
  const registro = soloTexto(dado);
  let per = Number(pedidoPer);
  if (documento === "bitacora") {
    const asiento = sesion.db.obtener("bitacora", registro);
    if (!asiento) throw new ErrorGaleria("Seleccione un registro de Bitácora guardado.");
    // For the bitácora the period comes from the date of the entry and the requested one is
    // ignored. If it cannot be worked out it becomes 0, which the next check refuses.
    per = periodoDeFecha(proyectoDe(sesion)?.inicio, asiento.fecha) ?? 0;
  }
  if (!Number.isInteger(per) || per < 1 || per > NP_MAX)
    throw new ErrorGaleria("El período no es válido. Revise la fecha de inicio y la fecha del registro.");
  if (paraEditar) exigirAbierto(sesion, per);
  // Other documents carry no record, so one sent by mistake does not create a different
  // destination.
  return { documento, per, registro: documento === "bitacora" ? registro : "" };
}

export const usosDe = ({ db }: ObraSesion, destino: DestinoFoto): UsoFoto[] =>
  db.listado("galeria_uso").filter(uso => mismoDocumento(destinoDe(uso), destino));

/** Las fotos no suben con una obra compartida. Vacío si este equipo tiene las del documento, o la obra es solo suya. */
export const fotosEnOtroEquipo = (sesion: ObraSesion, destino: DestinoFoto): string =>
  sesion.db.meta().cloud_obra_id && usosDe(sesion, destino).length === 0
    ? `Este equipo no tiene fotos del período ${destino.per}: las de una obra compartida están en el equipo que las agregó. Si las hay, exporte desde allí.`
    : "";

export function fotosDocumento(sesion: ObraSesion, destino: DestinoFoto): FotoDocumento[] {
  // Both tables are read once and looked up per link, instead of querying for each photo.
  const fotos = porId(sesion.db.listado("galeria_foto"));
  const imagenes = copias(sesion);
  return usosDe(sesion, destino).map(uso => {
    // The link outlives its photo: if the row is missing, the caption, date and place are still
    // returned.
    const foto = fotos.get(texto(uso.foto)) as Fila<"galeria_foto"> | undefined;
    return {
      id: uso.id,
      ord: uso.ord,
      leyenda: texto(uso.leyenda),
      fecha: uso.fecha || null,
      frente: texto(uso.frente),
      par: texto(uso.par),
      ancho: foto?.ancho ?? null,
      alto: foto?.alto ?? null,
      bytes: foto?.bytes_jpeg ?? 0,
      sha256: foto?.hash_jpeg ?? null,
      adjunto: imagenes.get(texto(uso.foto)) ?? null,
    };
  });
}

/**
 * The id is that of the link; the image is reached through the photo it points to.
 */
export function bytesUso(sesion: ObraSesion, id: string): Uint8Array | null {
  const uso = sesion.db.obtener("galeria_uso", id);
  return uso && bytesGaleria(sesion, texto(uso.foto));
}

// ——— Vincular ———

/** Devuelve cuántas fotos son nuevas en el documento. */
export function vincularFotos(sesion: ObraSesion, ids: unknown, pedido: unknown): number {
  comprobarEdicion(sesion);
  const destino = destinoValido(sesion, pedido);
  const fotos = elegidas(sesion, ids, "Una foto ya no existe.");
  // Photos already in the document are skipped without an error, so repeating the same request
  // adds nothing and returns 0.
  const actuales = new Set(usosDe(sesion, destino).map(({ foto }) => foto));
  const nuevas = fotos.filter(({ id }) => !actuales.has(id));
  // Only the new ones add up: with 8 linked and 3 chosen, one of them already there, the total is
  // 10 and not 11.
  if (actuales.size + nuevas.length > MAX_FOTOS_DOCUMENTO)
    throw new ErrorGaleria(`Un documento admite hasta ${MAX_FOTOS_DOCUMENTO} fotos.`);
  if (nuevas.length === 0) return 0;
  // The link starts with a copy of the photo's texts, date and place. From then on `editarUso`
  // changes the copy and leaves the gallery as it was. Without a description, the title serves as
  // the caption.
  const filas = nuevas.map(({ id, descripcion, titulo, fecha, frente, par }) => ({
    ...destino,
    id: `gu-${randomUUID()}`,
    foto: id,
    leyenda: descripcion || titulo,
    fecha,
    frente,
    par,
  }));
  sesion.editarVarias("Vincular fotos al documento", [{ tabla: "galeria_uso", filas }]);
  return nuevas.length;
}

/** El vínculo, si su documento todavía se puede cambiar. */
function usoEditable(sesion: ObraSesion, id: unknown): UsoFoto {
  comprobarEdicion(sesion);
  const uso = sesion.db.listado("galeria_uso").find(u => u.id === id);
  if (!uso) throw new ErrorGaleria("El vínculo ya no existe.");
  // The period is the one stored in the link, so the photos of a closed month can be neither
  // edited, removed nor reordered.
  exigirAbierto(sesion, uso.per ?? 0);
  return uso;
}

export function editarUso(sesion: ObraSesion, id: unknown, cambios: Cambios): void {
  const uso = usoEditable(sesion, id);
  const { fecha, frente, par } = limpiarCambios(sesion, cambios);
  // These two belong to the link and not to the photo, so they are checked here and not in
  // `limpiarCambios`.
  const { leyenda, seace } = cambios;
  if (leyenda !== undefined && (typeof leyenda !== "string" || leyenda.length > MAX_LEYENDA))
    throw new ErrorGaleria(`La leyenda admite hasta ${MAX_LEYENDA} caracteres.`);
  const fila = { id: uso.id, fecha, frente, par, leyenda, seace: marcaSeace(sesion, uso, seace) };
  sesion.editarVarias("Editar leyenda del documento", [{ tabla: "galeria_uso", filas: [fila] }]);
}

/**
 * Undefined means the mark was not part of the request. `true` or 1 sets it, and any other value
 * clears it, which needs no room under the limit.
 */
function marcaSeace(sesion: ObraSesion, uso: UsoFoto, pedida: unknown): 0 | 1 | undefined {
  if (pedida === undefined) return undefined;
  if (uso.documento !== "valorizacion")
    throw new ErrorGaleria("Solo las fotos de la valorización van al SEACE.");
  if (pedida !== true && pedida !== 1) return 0;
  // The photo itself is left out, so marking again one already chosen does not fail when the limit
  // is full.
  const otras = elegidasSeace(sesion, uso.per ?? 0).filter(({ id }) => id !== uso.id);
  if (otras.length >= MAX_FOTOS_SEACE)
    throw new ErrorGaleria(
      `El SEACE recibe hasta ${MAX_FOTOS_SEACE} fotos por valorización: quite primero una de las elegidas.`,
    );
  return 1;
}

/**
 * Its result is counted by `marcaSeace`, so the filter here defines what uses up the limit of the
 * period.
 */
export const elegidasSeace = (sesion: ObraSesion, per: number): UsoFoto[] =>
  usosDe(sesion, { documento: "valorizacion", per, registro: "" }).filter(({ seace }) => seace === 1);

export function quitarUso(sesion: ObraSesion, id: unknown): void {
  const uso = usoEditable(sesion, id);
  // Deletes only the link; the photo stays in the gallery and in other documents.
  sesion.editarVarias("Quitar foto del documento", [{ tabla: "galeria_uso", borrar: [uso.id] }]);
}

export function ordenarUsos(sesion: ObraSesion, ids: unknown): void {
  // Each id goes through the same checks as an edit, so one missing link or closed period stops
  // the whole change before anything is written.
  const usos = (Array.isArray(ids) ? ids : []).map(id => usoEditable(sesion, id));
  const [primero] = usos;
  // An empty list, or something that is not a list, changes nothing.
  if (!primero) return;
  if (new Set(usos).size < usos.length) throw new ErrorGaleria("El orden contiene duplicados.");
  // Comparing with the first is enough: if they all match it, they belong to the same document.
  if (!usos.every(uso => mismoDocumento(destinoDe(uso), destinoDe(primero))))
    throw new ErrorGaleria("Ordene fotos de un solo documento a la vez.");
  // The position in the list becomes the order: c, a, b are saved as 1, 2, 3 in a single edit.
  const filas = usos.map(({ id }, i) => ({ id, ord: i + 1 }));
  sesion.editarVarias("Ordenar fotos del documento", [{ tabla: "galeria_uso", filas }]);
}
