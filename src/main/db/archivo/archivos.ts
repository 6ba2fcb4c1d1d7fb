// Leer, escribir y borrar archivos sin dejarlos a medias, y por qué no se pudo: disco lleno, permiso, en uso…
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fsyncSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as esperar } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { mensajeDe } from "@marevia/shared/base/errores";
import { ErrorGuardado } from "../filas/errores";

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
const SIN_CARPETA = new Set(["ENOENT", "ENODEV", "EIO"]);
const EN_SU_LUGAR = new Set(["EEXIST", "ENOTDIR"]);
const ESPERA_MAX_MS = 1000;

export const codigoDe = (error: unknown): string => (error as NodeJS.ErrnoException)?.code ?? "";
export const sinEspacio = (error: unknown): boolean => SIN_ESPACIO.has(codigoDe(error));

/** SHA-256 en hexadecimal y minúsculas. */
export const sha256 = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** Hasta este tamaño, calcularla aquí detiene menos que arrancar otro hilo. */
const LIGERO = 8 * 1024 * 1024;
const EN_OTRO_HILO = `
  const { parentPort, workerData } = require("node:worker_threads");
  const huella = require("node:crypto").createHash("sha256");
  require("node:fs").createReadStream(workerData, { highWaterMark: 2 ** 20 })
    .on("data", trozo => huella.update(trozo))
    .on("end", () => parentPort.postMessage(huella.digest("hex")));`;

/** La misma, de unos bytes que ya están en `archivo`. Otro hilo lee el archivo: pasarle los bytes los copiaría. */
export async function sha256Aparte(bytes: Uint8Array, archivo: string): Promise<string> {
  if (bytes.length <= LIGERO) return sha256(bytes);
  const [huella] = await once(new Worker(EN_OTRO_HILO, { eval: true, workerData: archivo }), "message");
  return huella;
}

/** Lo que Windows reserva para sus dispositivos, también con extensión: «Aux.vantrel». */
const RESERVADO = /^(con|prn|aux|nul|com\d|lpt\d)(?=\s*(\.|$))/i;

/** El nombre con `reemplazo` en lugar de cada carácter que algún sistema no admite. */
export const sinVedados = (nombre: string, reemplazo = ""): string =>
  nombre
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows no los admite en un nombre.
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, reemplazo)
    .replace(RESERVADO, "$1_");

/** El comienzo que cabe en esos bytes: un sistema de archivos mide el nombre así, y una «ñ» ocupa dos. */
export const recortar = (nombre: string, bytes: number): string =>
  Buffer.from(nombre)
    .subarray(0, bytes)
    .toString()
    .replace(/\uFFFD$/, "");

/**
 * El archivo al que lleva un enlace. Guardar reemplaza el archivo: hecho sobre el enlace, la obra quedaría en
 * dos sitios.
 */
export function sinEnlace(archivo: string): string {
  try {
    return lstatSync(archivo).isSymbolicLink() ? realpathSync(archivo) : archivo;
  } catch {
    return archivo;
  }
}

export const leerArchivo = (archivo: string): Uint8Array => readFileSync(archivo);

/** Si no existe, no hace nada. En Windows, `rmSync` de Node 24 no borra una ruta con tildes, y tampoco falla. */
export function borrarArchivo(archivo: string): void {
  try {
    unlinkSync(archivo);
  } catch (error) {
    if (codigoDe(error) !== "ENOENT") throw error;
  }
}

export interface OpcionesEscritura {
  reintentosMs?: number;
  esperaInicialMs?: number;
  /** Corre justo antes de reemplazar el archivo; si falla, el archivo queda como estaba. */
  comprobar?: () => void;
  /** Corre cuando todo está escrito en el archivo temporal. */
  alEscribir?: (temporal: string) => Promise<void>;
}

/** El nombre aparece con el archivo completo, y solo si estaba libre: si no, falla. Nadie lo tiene tomado: no espera. */
export function escribirNuevo(destino: string, bytes: Uint8Array): void {
  const temporal = temporalDe(destino);
  try {
    escribirAlDisco(temporal, bytes, 0o666);
    try {
      linkSync(temporal, destino);
    } catch (error) {
      // Una memoria USB no admite enlaces.
      if (existsSync(destino)) throw error;
      renameSync(temporal, destino);
    }
  } finally {
    descartar(temporal);
  }
  if (process.platform !== "win32") asentarCarpeta(dirname(destino));
}

/** Los archivos que se están escribiendo: el que espera a otro programa no puede dejar después lo más antiguo. */
const turnos = new Map<string, Promise<void>>();

/**
 * Deja en `destino` el contenido anterior o el nuevo, nunca uno a medias. Escribe el sistema, sin copiar los bytes, y
 * el programa no se detiene aunque otro tenga el archivo.
 */
export function escribirAparte(
  destino: string,
  bytes: Uint8Array,
  opciones: OpcionesEscritura = {},
): Promise<void> {
  const escrito = (turnos.get(destino) ?? Promise.resolve()).then(() => escribir(destino, bytes, opciones));
  const turno = escrito
    .catch(() => {})
    .then(() => void (turnos.get(destino) === turno && turnos.delete(destino)));
  turnos.set(destino, turno);
  return escrito;
}

/** Igual, para lo que no es la obra abierta: de un fallo llega solo su causa. */
export const escribirSuelto = (
  destino: string,
  bytes: Uint8Array,
  opciones?: OpcionesEscritura,
): Promise<void> =>
  escribirAparte(destino, bytes, opciones).catch(error => {
    throw error.cause ?? error;
  });

/** Cuando no quede nada escribiéndose: antes, el programa no termina. */
export async function todoEscrito(): Promise<void> {
  await Promise.all(turnos.values());
}

async function escribir(destino: string, bytes: Uint8Array, opciones: OpcionesEscritura): Promise<void> {
  const temporal = temporalDe(destino);
  try {
    await escribirAlDiscoAparte(temporal, bytes, permisosDe(destino));
    await opciones.alEscribir?.(temporal);
  } catch (error) {
    const fallo = sinEscribir(destino, temporal, error);
    // Quien toma la obra borra lo que otros dejaron a medias: entonces, eso es lo que pasó.
    opciones.comprobar?.();
    throw fallo;
  }
  for (const ms of reemplazar(temporal, destino, opciones)) await esperar(ms);
}

/** Deja sitio en el nombre para lo que lleva detrás el temporal. */
const LARGO_TEMPORAL = 240;

/** Propio de cada escritura: dos equipos pueden escribir el mismo archivo a la vez. */
export const temporalDe = (destino: string): string =>
  join(
    dirname(destino),
    `${recortar(basename(destino), LARGO_TEMPORAL)}.${randomBytes(4).toString("hex")}.tmp`,
  );

/** Borra lo que dejó a medias quien escribía el archivo. */
export function quitarRestos(archivo: string): void {
  const nombre = recortar(basename(archivo), LARGO_TEMPORAL);
  borrarTemporales(dirname(archivo), resto => {
    return resto.startsWith(nombre) && /^(\.lock)?(\.[0-9a-f]{8})?\.tmp$/.test(resto.slice(nombre.length));
  });
}

const DIA_MS = 24 * 3_600_000;
/** Un editor de textos deja los suyos, con otra forma, junto al documento abierto. */
const PROPIO = /\.(vantrel|[0-9a-f]{8})\.tmp(-journal)?$/;

/** Los de una carpeta donde varios escriben: el que lleva un día ya no es de nadie. */
export const quitarRestosViejos = (carpeta: string, edadMs = DIA_MS): void =>
  borrarTemporales(
    carpeta,
    resto => PROPIO.test(resto) && Date.now() - statSync(join(carpeta, resto)).mtimeMs >= edadMs,
  );

const borrarTemporales = (carpeta: string, sobra: (nombre: string) => boolean): void =>
  intentar(() => {
    for (const nombre of readdirSync(carpeta)) {
      intentar(() => {
        if (sobra(nombre)) borrarArchivo(join(carpeta, nombre));
      });
    }
  });

/** Una obra que su dueño hizo privada lo sigue siendo al guardarla. */
const permisosDe = (archivo: string): number =>
  (statSync(archivo, { throwIfNoEntry: false })?.mode ?? 0o666) | 0o200;

function escribirAlDisco(archivo: string, bytes: Uint8Array, permisos: number): void {
  mkdirSync(dirname(archivo), { recursive: true });
  const fd = openSync(archivo, "wx", permisos);
  try {
    writeFileSync(fd, bytes);
    fsyncSync(fd);
  } finally {
    closeSync(fd);
  }
}

async function escribirAlDiscoAparte(archivo: string, bytes: Uint8Array, permisos: number): Promise<void> {
  await mkdir(dirname(archivo), { recursive: true });
  const abierto = await open(archivo, "wx", permisos);
  try {
    await abierto.writeFile(bytes);
    await abierto.sync();
  } finally {
    await abierto.close();
  }
}

/** Entrega cuánto esperar antes de cada nuevo intento. */
function* reemplazar(temporal: string, destino: string, opciones: OpcionesEscritura): Generator<number> {
  const limite = Date.now() + (opciones.reintentosMs ?? 10_000);
  let espera = opciones.esperaInicialMs ?? 50;
  try {
    for (;;) {
      opciones.comprobar?.();
      try {
        renameSync(temporal, destino);
        break;
      } catch (error) {
        const insistir = REINTENTABLES.has(codigoDe(error)) && Date.now() < limite && !esSoloLectura(destino);
        if (!insistir) throw sinReemplazar(destino, error);
      }
      yield espera;
      espera = Math.min(espera * 2, ESPERA_MAX_MS);
    }
  } catch (error) {
    descartar(temporal);
    throw error;
  }
  if (process.platform !== "win32") asentarCarpeta(dirname(destino));
}

/** Esperar no lo remedia. */
function esSoloLectura(archivo: string): boolean {
  try {
    accessSync(archivo, constants.W_OK);
    return false;
  } catch (error) {
    return SIN_PERMISO.has(codigoDe(error));
  }
}

/** Lo que no debe impedir lo demás si falla. */
export function intentar(accion: () => void): void {
  try {
    accion();
  } catch {}
}

/** Sin esto, un corte de energía puede deshacer el cambio de nombre. */
const asentarCarpeta = (carpeta: string): void =>
  intentar(() => {
    const fd = openSync(carpeta, "r");
    try {
      fsyncSync(fd);
    } finally {
      closeSync(fd);
    }
  });

const descartar = (temporal: string): void => intentar(() => borrarArchivo(temporal));

/** Por qué no se pudo escribir, para ir dentro de una frase. */
export function causa(error: unknown): string {
  if (error instanceof ErrorGuardado && error.cause) return causa(error.cause);
  const codigo = codigoDe(error);
  if (sinEspacio(error)) return "el disco está lleno";
  if (SIN_PERMISO.has(codigo)) return "no hay permiso para escribir en esa carpeta";
  if (REINTENTABLES.has(codigo)) return "otro programa tiene el archivo";
  if (SIN_CARPETA.has(codigo)) return "la carpeta no está, o su unidad está desconectada";
  if (EN_SU_LUGAR.has(codigo)) return "donde debe ir la carpeta hay un archivo";
  return codigo || mensajeDe(error);
}

function sinEscribir(destino: string, temporal: string, error: unknown): ErrorGuardado {
  descartar(temporal);
  const consejo = "libere espacio o revise los permisos de la carpeta, o use";
  return errorGuardado(destino, causa(error), consejo, error);
}

function sinReemplazar(destino: string, error: unknown): ErrorGuardado {
  if (esSoloLectura(destino)) {
    const consejo = "quite esa marca en las propiedades del archivo, o use";
    return errorGuardado(destino, "el archivo es de solo lectura", consejo, error);
  }
  if (REINTENTABLES.has(codigoDe(error))) return errorOcupado(destino, error);
  const consejo = "revise el espacio en disco y los permisos de la carpeta, o use";
  return errorGuardado(destino, codigoDe(error) || mensajeDe(error), consejo, error);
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
