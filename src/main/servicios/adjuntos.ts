// Los archivos que sustentan una fila, guardados dentro de la obra.
import { chmodSync, lstatSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { isTableName } from "@marevia/shared/catalogo";
import { MAX_FOTO_ORIGINAL } from "@marevia/shared/programa/galeria";
import { MAX_BYTES_ADJUNTO } from "@marevia/shared/sync/tablas";
import { borrarArchivo, intentar, sha256, sinVedados } from "../db/archivo/archivos";
import { esIdObra } from "../db/archivo/carpetas-respaldo";
import type { ObraSesion } from "../db/sesion";
import type { CodecImagen } from "../escritorio/contrato";
import { comprimirFoto, esFoto } from "./galeria/imagen";

const MIME: Readonly<Record<string, string>> = {
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".xlsm": "application/vnd.ms-excel.sheet.macroEnabled.12",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".dwg": "application/acad",
  ".txt": "text/plain",
  ".csv": "text/csv",
  ".zip": "application/zip",
};
const MB = 1024 * 1024;
const MSG_FOTO_INFORME =
  "Las fotos del informe del residente se agregan, cambian y quitan desde Informe del residente.";

const deInforme = () => new ErrorUsuario(MSG_FOTO_INFORME, "foto_informe");
const noExiste = () => new ErrorUsuario("No se encontró el adjunto.");

interface OpcionesAdjunto {
  /** Con él, las fotos entran más ligeras. */
  codec?: CodecImagen;
  /** Corre cuando todo está leído: la fila todavía puede recibirlo. */
  comprobar?: () => void;
}

export async function agregarAdjunto(
  sesion: ObraSesion,
  tabla: string,
  id: string,
  ruta: string,
  { codec, comprobar = () => {} }: OpcionesAdjunto = {},
): Promise<{ id: string; nombre: string; comprimida: boolean }> {
  if (tabla === "informe_foto") throw deInforme();
  if (!isTableName(tabla)) throw new ErrorUsuario("Tabla de referencia desconocida.");
  const original = basename(ruta);
  exigirTamano(
    statSync(ruta).size,
    codec && /\.(jpe?g|png)$/i.test(original) ? MAX_FOTO_ORIGINAL : MAX_BYTES_ADJUNTO,
  );
  const leidos = new Uint8Array(await readFile(ruta));
  const foto = codec && esFoto(leidos) ? await comprimir(leidos, codec) : null;
  const nombre = foto ? `${original.replace(/\.(jpe?g|png)$/i, "")}.jpg` : original;
  const bytes = foto ?? leidos;
  exigirTamano(bytes.length, MAX_BYTES_ADJUNTO);
  comprobar();
  const fila = {
    ref_tbl: tabla,
    ref_id: id,
    nombre,
    mime: MIME[extname(nombre).toLowerCase()] ?? "application/octet-stream",
    sha256: sha256(bytes),
    bytes,
  };
  const { ids } = sesion.guardarFilas("adjuntos", [fila], "Adjuntar sustento");
  return { id: ids[0]!, nombre, comprimida: foto !== null };
}

function exigirTamano(bytes: number, maximo: number): void {
  if (bytes <= maximo) return;
  throw new ErrorUsuario(`El archivo supera el máximo de ${maximo / MB} MB (${(bytes / MB).toFixed(1)} MB).`);
}

async function comprimir(bytes: Uint8Array, codec: CodecImagen): Promise<Uint8Array> {
  try {
    return (await comprimirFoto(bytes, codec)).bytes;
  } catch (error) {
    throw new ErrorUsuario(mensajeDe(error), "foto");
  }
}

/** Devuelve cuántas filas borró. */
export function quitarAdjunto(sesion: ObraSesion, id: string): number {
  const adjunto = sesion.db.obtener("adjuntos", id);
  if (!adjunto) throw noExiste();
  if (adjunto.ref_tbl === "informe_foto") throw deInforme();
  if (adjunto.ref_tbl === "galeria_foto") {
    throw new ErrorUsuario("Administra esta imagen desde la Galería de fotos.");
  }
  return sesion.borrarFilas("adjuntos", [id], "Quitar sustento");
}

/** Escribe el adjunto en la carpeta temporal, para abrirlo con otro programa, y devuelve su ruta. */
export function abrirAdjunto(sesion: ObraSesion, id: string, temporal: string): string {
  const adjunto = sesion.db.obtener("adjuntos", id);
  if (!(adjunto?.bytes instanceof Uint8Array)) throw noExiste();
  const general = carpetaPrivada(join(temporal, "vantrel-adjuntos"));
  const carpeta = carpetaPrivada(join(general, nombreCarpeta(sesion.obraId)));
  const ruta = join(carpeta, nombreSeguro(adjunto.nombre) || nombreSeguro(id) || "adjunto");
  // Un enlace con ese nombre llevaría la escritura a otra parte.
  borrarArchivo(ruta);
  writeFileSync(ruta, adjunto.bytes, { flag: "wx", mode: 0o600 });
  if (process.platform === "win32") intentar(() => writeFileSync(`${ruta}:Zone.Identifier`, DE_INTERNET));
  return ruta;
}

/** Con esta marca, Windows abre en vista protegida lo que pudo enviar cualquiera. */
const DE_INTERNET = "[ZoneTransfer]\r\nZoneId=3\r\n";

/** El identificador viene del archivo de la obra. */
const nombreCarpeta = (obraId: string): string => (esIdObra(obraId) ? obraId : sha256(utf8(obraId)));

/** El de un archivo que trae la obra, sin nada que lleve a otra carpeta. */
export function nombreSeguro(nombre: string | null): string {
  const limpio = sinVedados(nombre ?? "", "_");
  return /^\.*$/.test(limpio) ? "" : limpio;
}

/** Otro usuario del equipo pudo dejar preparada la carpeta: un enlace no se usa. */
function carpetaPrivada(carpeta: string): string {
  mkdirSync(carpeta, { recursive: true, mode: 0o700 });
  if (!lstatSync(carpeta).isDirectory()) {
    throw new ErrorUsuario(`No se puede usar la carpeta temporal ${carpeta}.`, "adjuntos");
  }
  chmodSync(carpeta, 0o700);
  return carpeta;
}
