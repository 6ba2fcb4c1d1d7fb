// Las fotos de un panel, con lo que se lee bajo cada una.
import { texto } from "@marevia/shared/base/leer";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type DestinoFoto, MAX_FOTOS_DOCUMENTO } from "@marevia/shared/programa/galeria";
import type { ObraSesion } from "../../db/sesion";
import { porId } from "../filas";
import { bytesGaleria, ErrorGaleria, type FotoGaleria } from "./almacen";
import { bytesUso, destinoValido, fotosDocumento } from "./vinculos";

/**
 * A photo ready to be laid out: texts already cleaned and composed, with no need to go back to the
 * database.
 */
export interface FotoPanel {
  id: string;
  /** Desde 1, en el orden en que se leen. */
  n: number;
  leyenda: string;
  /** Cuándo y dónde se tomó. */
  pie: string;
  ancho: number;
  alto: number;
  /** JPEG; null si la imagen ya no está. */
  bytes: Uint8Array | null;
}

/**
 * The common ground between a photo linked to a document and one picked in the gallery;
 * `fotoPanel` treats both alike.
 */
interface DatosFoto {
  id: string;
  leyenda: string;
  fecha: string | null;
  frente: string | null;
  par: string | null;
  ancho: number | null;
  alto: number | null;
}

/**
 * Empty parts are dropped along with their separator: without a date or partida, and with front
 * Norte, it reads `Sin fecha de toma · Frente: Norte`.
 */
const pieFoto = ({ fecha, frente, par }: Pick<DatosFoto, "fecha" | "frente" | "par">): string =>
  [fechaPe(fecha) || "Sin fecha de toma", frente && `Frente: ${frente}`, par && `Partida: ${par}`]
    .filter(Boolean)
    .join(" · ");

/**
 * The index counts from 0 and `n` from 1. Line breaks in the caption become single spaces. Unknown
 * or zero measures become 1, so a proportion taken from them does not divide by zero.
 */
export const fotoPanel = (foto: DatosFoto, i: number, bytes: Uint8Array | null): FotoPanel => ({
  id: foto.id,
  n: i + 1,
  leyenda: foto.leyenda.replace(/\s+/g, " ").trim(),
  pie: pieFoto(foto),
  ancho: Math.max(1, foto.ancho ?? 1),
  alto: Math.max(1, foto.alto ?? 1),
  bytes,
});

/** Las del documento, también las que perdieron su imagen. */
export const fotosVinculadas = (sesion: ObraSesion, destino: DestinoFoto): FotoPanel[] =>
  fotosDocumento(sesion, destino).map((foto, i) => fotoPanel(foto, i, bytesUso(sesion, foto.id)));

/** Las del documento, o las elegidas en la galería. */
export function fotosPanel(sesion: ObraSesion, pedido: { destino?: unknown; ids?: unknown }): FotoPanel[] {
  // If there is a destination, `ids` is ignored. The `false` skips the closed period check, since
  // here the photos are only read.
  const fotos = pedido.destino
    ? fotosVinculadas(sesion, destinoValido(sesion, pedido.destino, false))
    : sueltas(sesion, pedido.ids).map((foto, i) =>
        fotoPanel(
          { ...foto, leyenda: texto(foto.descripcion) || texto(foto.titulo) },
          i,
          bytesGaleria(sesion, foto.id),
        ),
      );
  if (fotos.length === 0) throw new ErrorGaleria("No hay fotos seleccionadas o vinculadas para este panel.");
  // A single missing image stops the whole panel, unlike `fotosVinculadas`, which returns it with
  // null bytes.
  if (fotos.some(({ bytes }) => !bytes))
    throw new ErrorGaleria("Una imagen vinculada no está disponible. Revise la galería antes de exportar.");
  return fotos;
}

function sueltas({ db }: ObraSesion, ids: unknown): FotoGaleria[] {
  // The limit applies to the list as it arrives, before repeats are removed.
  if (!Array.isArray(ids) || ids.length < 1 || ids.length > MAX_FOTOS_DOCUMENTO)
    throw new ErrorGaleria(`Seleccione de 1 a ${MAX_FOTOS_DOCUMENTO} fotos para el panel.`);
  const fotos = porId(db.listado("galeria_foto"));
  // Repeats go and the order of choice stays: b, a, b gives b, a, and the panel is numbered that
  // way.
  return [...new Set(ids.map(String))].map(id => {
    const foto = fotos.get(id);
    if (!foto) throw new ErrorGaleria("Una foto ya no existe.");
    return foto as FotoGaleria;
  });
}
