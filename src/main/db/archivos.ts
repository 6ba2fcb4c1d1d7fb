import { createHash } from "node:crypto";
import {
  accessSync,
  closeSync,
  constants,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname } from "node:path";
import { mensajeDe } from "@marevia/shared/errores";
import { ErrorGuardado } from "./errores";

export { ErrorGuardado } from "./errores";

/** Fallos de un destino que otro programa tiene tomado por un momento. */
export const REINTENTABLES: ReadonlySet<string> = new Set([
  "EPERM",
  "EACCES",
  "EBUSY",
  "EAGAIN",
  "ENOTEMPTY",
]);
const SIN_ESPACIO = new Set(["ENOSPC", "EDQUOT"]);
const SIN_PERMISO = new Set(["EACCES", "EPERM", "EROFS"]);
const ESPERA_MAX_MS = 1000;

export const codigoDe = (error: unknown): string => (error as NodeJS.ErrnoException)?.code ?? "";

/** SHA-256 en hexadecimal y minúsculas. */
export const sha256 = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** Lo que Windows reserva para sus dispositivos, también con extensión: «Aux.vantrel». */
const RESERVADO = /^(con|prn|aux|nul|com\d|lpt\d)(?=\s*(\.|$))/i;

/** El nombre con `reemplazo` en lugar de cada carácter que algún sistema no admite. */
export const sinVedados = (nombre: string, reemplazo = ""): string =>
  nombre
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows no los admite en un nombre.
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, reemplazo)
    .replace(RESERVADO, "$1_");

export const leerArchivo = (archivo: string): Uint8Array => readFileSync(archivo);

/** Si no existe, no hace nada. En Windows, `rmSync` de Node 24 no borra una ruta con tildes, y tampoco falla. */
export function borrarArchivo(archivo: string): void {
  try {
    unlinkSync(archivo);
  } catch (error) {
    if (codigoDe(error) !== "ENOENT") throw error;
  }
}

interface OpcionesEscritura {
  reintentosMs?: number;
  esperaInicialMs?: number;
}

/** Deja en `destino` el contenido anterior o el nuevo, nunca uno a medias. */
export function escribirAtomico(destino: string, bytes: Uint8Array, opciones: OpcionesEscritura = {}): void {
  const temporal = `${destino}.tmp`;
  try {
    escribirAlDisco(temporal, bytes, permisosDe(destino));
  } catch (error) {
    descartar(temporal);
    throw errorGuardado(
      destino,
      causa(error),
      "libere espacio o revise los permisos de la carpeta, o use",
      error,
    );
  }
  try {
    renombrar(temporal, destino, opciones);
  } catch (error) {
    descartar(temporal);
    if (esSoloLectura(destino)) {
      const consejo = "quite esa marca en las propiedades del archivo, o use";
      throw errorGuardado(destino, "el archivo es de solo lectura", consejo, error);
    }
    if (REINTENTABLES.has(codigoDe(error))) throw errorOcupado(destino, error);
    const consejo = "revise el espacio en disco y los permisos de la carpeta, o use";
    throw errorGuardado(destino, codigoDe(error) || mensajeDe(error), consejo, error);
  }
  if (process.platform !== "win32") asentarCarpeta(dirname(destino));
}

/** Una obra que su dueño hizo privada lo sigue siendo al guardarla. */
const permisosDe = (archivo: string): number =>
  (statSync(archivo, { throwIfNoEntry: false })?.mode ?? 0o666) | 0o200;

function escribirAlDisco(archivo: string, bytes: Uint8Array, permisos: number): void {
  mkdirSync(dirname(archivo), { recursive: true });
  // En una carpeta compartida, otro pudo dejar ahí un enlace a un archivo distinto.
  borrarArchivo(archivo);
  const fd = openSync(archivo, "wx", permisos);
  try {
    writeFileSync(fd, bytes);
    fsyncSync(fd);
  } finally {
    closeSync(fd);
  }
}

function renombrar(temporal: string, destino: string, opciones: OpcionesEscritura): void {
  const limite = Date.now() + (opciones.reintentosMs ?? 10_000);
  let espera = opciones.esperaInicialMs ?? 50;
  for (;;) {
    try {
      renameSync(temporal, destino);
      return;
    } catch (error) {
      if (!REINTENTABLES.has(codigoDe(error)) || Date.now() >= limite || esSoloLectura(destino)) throw error;
      dormir(espera);
      espera = Math.min(espera * 2, ESPERA_MAX_MS);
    }
  }
}

/** Esperar no lo remedia, y el programa no responde mientras espera. */
function esSoloLectura(archivo: string): boolean {
  try {
    accessSync(archivo, constants.W_OK);
    return false;
  } catch (error) {
    return SIN_PERMISO.has(codigoDe(error));
  }
}

// Un guardado no puede quedar a medias entre dos vueltas del bucle de eventos.
const dormir = (ms: number): void => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

/** Sin esto, un corte de energía puede deshacer el cambio de nombre. */
function asentarCarpeta(carpeta: string): void {
  try {
    const fd = openSync(carpeta, "r");
    try {
      fsyncSync(fd);
    } finally {
      closeSync(fd);
    }
  } catch {}
}

function descartar(temporal: string): void {
  try {
    borrarArchivo(temporal);
  } catch {}
}

function causa(error: unknown): string {
  const codigo = codigoDe(error);
  if (SIN_ESPACIO.has(codigo)) return "el disco está lleno";
  if (SIN_PERMISO.has(codigo)) return "no hay permiso para escribir en esa carpeta";
  return codigo || mensajeDe(error);
}

const errorGuardado = (destino: string, motivo: string, consejo: string, error: unknown): ErrorGuardado =>
  new ErrorGuardado(
    `No se pudo guardar "${basename(destino)}" (${motivo}). Sus cambios siguen en Marevia; ${consejo} "Guardar como".`,
    error,
  );

const errorOcupado = (destino: string, error: unknown): ErrorGuardado =>
  new ErrorGuardado(
    `No se pudo guardar "${basename(destino)}": otro programa lo tiene abierto (OneDrive, un antivirus o el indexador de archivos). Sus cambios siguen en Marevia; vuelva a intentar en unos segundos o use "Guardar como".`,
    error,
  );
