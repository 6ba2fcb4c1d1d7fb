// Fotos y documentos que sustentan un registro de gestión, guardados dentro de la obra.
import { createHash, randomUUID } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { basename, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { buscar } from "@marevia/shared/gestion/modelo";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { sinVedados } from "../../db/archivo/archivos";
import type { ObraSesion } from "../../db/sesion";
import { dimensionesSeguras } from "../galeria/imagen";
import { ejecutarGestion, leerGestion } from "./servicio";

/**
 * Keeps PDF, PNG and JPEG attachments as blobs in one table of the project database. A chosen path
 * passes the size, extension and signature checks, is hashed, and is then handed to
 * ejecutarGestion together with a callback that writes the row. Reading one back hashes the bytes
 * again before returning them, while listings carry the size without the content.
 */
const MB = 1024 * 1024;
export const MAX_ARCHIVO = 10 * MB;
/**
 * Applies to the sum over the whole table, and adjuntarEvidencia checks it; guardarEvidencia
 * writes without looking at it.
 */
const MAX_OBRA = 100 * MB;

export interface EvidenciaGestion {
  id: string;
  tabla: string;
  registro: string;
  nombre: string;
  mime: TipoEvidencia;
  sha256: string;
  tamano: number;
  fecha: string;
}

/** Cada clase admitida: sus extensiones y cómo empieza su contenido. */
export const TIPOS_EVIDENCIA = {
  "application/pdf": { extensiones: ["pdf"], firma: [..."%PDF-"].map(c => c.charCodeAt(0)) },
  "image/png": { extensiones: ["png"], firma: [137, 80, 78, 71, 13, 10, 26, 10] },
  "image/jpeg": { extensiones: ["jpg", "jpeg"], firma: [255, 216, 255] },
} as const;
export type TipoEvidencia = keyof typeof TIPOS_EVIDENCIA;

export const extensionesDe = (mime: TipoEvidencia): readonly string[] => TIPOS_EVIDENCIA[mime].extensiones;
export const tieneExtension = (ruta: string, mime: TipoEvidencia): boolean =>
  extensionesDe(mime).includes(extname(ruta).slice(1).toLowerCase());

export const sha256DeBytes = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** La clase del archivo, si su extensión y su contenido dicen lo mismo. */
function tipoEvidencia(bytes: Uint8Array, ruta: string): TipoEvidencia {
  // Both tests must hold for the same type. A PNG renamed to .pdf matches by extension, but its
  // first byte is 137 and not 37, the code of "%", so nothing is found. A file shorter than the
  // signature also fails, because the missing bytes are undefined.
  const tipo = (Object.keys(TIPOS_EVIDENCIA) as TipoEvidencia[]).find(
    mime => tieneExtension(ruta, mime) && TIPOS_EVIDENCIA[mime].firma.every((byte, i) => bytes[i] === byte),
  );
  if (!tipo) {
    throw new ErrorUsuario("Formato no admitido. Use PDF, PNG o JPEG con su extensión correcta.");
  }
  if (tipo !== "application/pdf") dimensionesSeguras(bytes);
  return tipo;
}

export interface ArchivoElegido {
  nombre: string;
  mime: TipoEvidencia;
  bytes: Uint8Array;
}

export function leerArchivoElegido(ruta: string, mensaje: string): ArchivoElegido {
  const archivo = statSync(ruta, { throwIfNoEntry: false });
  // The size is checked before reading, so an oversized file is not loaded into memory. A missing
  // path, a folder and an empty file all end in the caller's message.
  if (!archivo?.isFile() || archivo.size < 1 || archivo.size > MAX_ARCHIVO) throw new ErrorUsuario(mensaje);
  const bytes = readFileSync(ruta);
  return { nombre: sinVedados(basename(ruta), "_"), mime: tipoEvidencia(bytes, ruta), bytes };
}

/**
 * The size is measured by SQLite, so a listing does not bring the blobs over.
 */
const COLUMNAS = "id, tabla, registro, nombre, mime, sha256, length(bytes) AS tamano, fecha";

export function listarEvidencias(sesion: ObraSesion, tabla: TablaG, registro: string): EvidenciaGestion[] {
  buscar(leerGestion(sesion), tabla, registro);
  return sesion.db.sql.filas<EvidenciaGestion>(
    `SELECT ${COLUMNAS} FROM gestion_archivos WHERE tabla = ? AND registro = ? ORDER BY fecha`,
    tabla,
    registro,
  );
}

export interface FilaEvidencia extends Omit<EvidenciaGestion, "tamano"> {
  bytes: Uint8Array;
}

export const guardarEvidencia = ({ db }: ObraSesion, e: FilaEvidencia): void => {
  db.sql.ejecutar(
    `INSERT OR REPLACE INTO gestion_archivos (id, tabla, registro, nombre, mime, sha256, bytes, fecha)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    ...[e.id, e.tabla, e.registro, e.nombre, e.mime, e.sha256, e.bytes, e.fecha],
  );
  db.version++;
};

/** Guarda el archivo y la constancia en el historial, o ninguno de los dos. */
export function adjuntarEvidencia(
  sesion: ObraSesion,
  tabla: TablaG,
  registro: string,
  ruta: string,
  revision: number,
  autor: string,
): EvidenciaGestion {
  buscar(leerGestion(sesion), tabla, registro);
  const archivo = leerArchivoElegido(ruta, "Elija una foto o PDF válido, de hasta 10 MB.");
  const { sql } = sesion.db;
  const { nombre, mime, bytes } = archivo;
  // The sum over an empty table is null, hence the zero. With 95 MB stored, a 6 MB file is refused
  // and a 5 MB one still fits, since reaching the limit exactly is allowed.
  const guardado = Number(sql.valor("SELECT sum(length(bytes)) FROM gestion_archivos") ?? 0);
  if (guardado + bytes.length > MAX_OBRA) {
    throw new ErrorUsuario("Esta obra alcanzó 100 MB de evidencias de gestión.");
  }
  const sha256 = sha256DeBytes(bytes);
  // Duplicates are sought by content within this record only: a renamed copy is refused, yet the
  // same file may be attached to another record and then counts again towards the total.
  if (listarEvidencias(sesion, tabla, registro).some(e => e.sha256 === sha256)) {
    throw new ErrorUsuario("Esta evidencia ya está vinculada al registro.");
  }
  // The operation and the stored row share this id and the same date, which ties the history entry
  // to its file.
  const id = randomUUID();
  const fecha = new Date().toISOString();
  const evidencia = { id, tabla, registro, nombre, mime, sha256, fecha };
  // The operation's data hold just the record and the file name; the bytes travel in the callback.
  ejecutarGestion(
    sesion,
    { id, revision, accion: "adjuntar_evidencia", tabla, datos: { id: registro, nombre } },
    autor,
    { ahora: fecha, alFinal: () => guardarEvidencia(sesion, { ...evidencia, bytes }) },
  );
  return { ...evidencia, tamano: bytes.length };
}

export function leerEvidencia({ db }: ObraSesion, id: string): ArchivoElegido {
  const fila = db.sql.fila("SELECT nombre, mime, sha256, bytes FROM gestion_archivos WHERE id = ?", id);
  // Covers both an unknown id and a row whose content is not a blob.
  if (!(fila?.bytes instanceof Uint8Array)) throw new ErrorUsuario("No se encontró la evidencia.");
  const { nombre, mime, sha256, bytes } = fila;
  if (sha256DeBytes(bytes) !== sha256) {
    throw new ErrorUsuario("La evidencia está dañada. Recupere una copia verificada.");
  }
  return { nombre: String(nombre), mime: String(mime) as TipoEvidencia, bytes };
}
