// El candado del archivo de la obra (bloqueo .lock): si otra persona la tiene abierta, y tomarla de todos modos.
import { closeSync, existsSync, openSync, readFileSync, statSync, writeFileSync, writeSync } from "node:fs";
import { hostname, uptime, userInfo } from "node:os";
import { resolve } from "node:path";
import { ErrorAbierta } from "../filas/errores";
import type { InfoLock } from "../filas/titular";
import { borrarArchivo, codigoDe, intentar, leerArchivo, sha256, sinEnlace, temporalDe } from "./archivos";

/** Sin renovarse durante este tiempo, el bloqueo de otro equipo ya no cuenta. */
const LOCK_VENCE_MS = 5 * 60_000;
const APP = "Marevia";

/** `sinArchivo`: la obra ya no está en su carpeta; `sinVerificar`: la obra no se pudo leer. */
export type EstadoLock = "propio" | "ajeno" | "sinArchivo" | "sinVerificar";

/** Los bloqueos que escribió este proceso, por ruta de la obra. */
const propios = new Map<string, InfoLock>();

/** Dos rutas son el mismo archivo cuando su clave es igual (Windows no distingue mayúsculas). */
export function claveRuta(archivo: string): string {
  const ruta = resolve(sinEnlace(archivo));
  return process.platform === "win32" ? ruta.toLowerCase() : ruta;
}

export const rutaLock = (archivo: string): string => `${archivo}.lock`;

export function leerLock(archivo: string): InfoLock | null {
  try {
    return interpretar(leerTexto(archivo));
  } catch {
    return null;
  }
}

const leerTexto = (archivo: string): string => readFileSync(rutaLock(archivo), "utf8");

function interpretar(texto: string): InfoLock | null {
  try {
    const info = JSON.parse(texto);
    return typeof info?.pid === "number" && typeof info.host === "string" ? info : null;
  } catch {
    return null;
  }
}

const desconocido = (ms: number): InfoLock => ({
  pid: 0,
  host: "?",
  app: "?",
  fecha: new Date(ms).toISOString(),
  usuario: "?",
});

const mismoLock = (a: InfoLock | null | undefined, b: InfoLock | null | undefined): boolean =>
  !!a && !!b && a.pid === b.pid && a.host === b.host && a.fecha === b.fecha;

export function procesoVive(pid: number): boolean {
  // El cero y los negativos nombran grupos de procesos.
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codigoDe(error) === "EPERM";
  }
}

/**
 * La hora según el disco donde está la obra: el bloqueo lleva la suya, y los relojes de dos equipos
 * pueden diferir en más de lo que dura.
 */
function horaDelDisco(archivo: string): number {
  const muestra = temporalDe(rutaLock(archivo));
  try {
    writeFileSync(muestra, "", { flag: "wx" });
    return statSync(muestra).mtimeMs;
  } catch {
    return Date.now();
  } finally {
    intentar(() => borrarArchivo(muestra));
  }
}

/** Después de reiniciar el equipo, otro programa puede tener el número del que dejó el bloqueo. */
const deAntesDeArrancar = (info: InfoLock, modificado: number): boolean =>
  Math.max(modificado, Date.parse(info.fecha) || 0) < Date.now() - uptime() * 1000;

/** Quién tiene la obra abierta ahora, si alguien la tiene. */
export function lockVigente(archivo: string): InfoLock | null {
  let modificado: number;
  try {
    modificado = statSync(rutaLock(archivo)).mtimeMs;
  } catch {
    return null;
  }
  const info = leerLock(archivo);
  if (info?.host === hostname()) {
    if (info.pid === process.pid) return mismoLock(info, propios.get(claveRuta(archivo))) ? info : null;
    if (!procesoVive(info.pid) || deAntesDeArrancar(info, modificado)) return null;
  }
  if (horaDelDisco(archivo) - modificado >= LOCK_VENCE_MS) return null;
  return info ?? desconocido(modificado);
}

export function tomarLock(archivo: string, appName = APP): InfoLock {
  rechazarSiEsPropio(archivo);
  const titular = lockVigente(archivo);
  if (titular) throw new ErrorAbierta(titular);
  return escribirLock(archivo, appName, !existsSync(rutaLock(archivo)));
}

/** Toma la obra aunque otro la tenga: el usuario ya vio quién es y eligió abrirla. */
export function forzarLock(archivo: string, appName = APP): InfoLock {
  rechazarSiEsPropio(archivo);
  return escribirLock(archivo, appName);
}

function rechazarSiEsPropio(archivo: string): void {
  const propio = propios.get(claveRuta(archivo));
  if (propio) throw new ErrorAbierta(propio);
}

function escribirLock(archivo: string, appName = APP, exclusivo = false): InfoLock {
  const info: InfoLock = {
    pid: process.pid,
    host: hostname(),
    app: appName,
    fecha: new Date().toISOString(),
    usuario: usuarioDelSistema() || "?",
  };
  try {
    escribir(archivo, info, exclusivo);
  } catch (error) {
    if (codigoDe(error) !== "EEXIST") throw error;
    throw new ErrorAbierta(leerLock(archivo) ?? desconocido(Date.now()));
  }
  propios.set(claveRuta(archivo), info);
  return info;
}

function escribir(archivo: string, info: InfoLock, exclusivo: boolean): void {
  const ruta = rutaLock(archivo);
  // Reemplazar sin abrir: un enlace con ese nombre llevaría la escritura a otro archivo.
  if (!exclusivo) borrarArchivo(ruta);
  const fd = openSync(ruta, "wx");
  let completo = false;
  try {
    writeFileSync(fd, JSON.stringify(info));
    completo = true;
  } finally {
    closeSync(fd);
    // Un bloqueo a medias impediría abrir la obra hasta que venza.
    if (!completo) borrarArchivo(ruta);
  }
}

/** Vacío si el sistema no lo dice. */
export function usuarioDelSistema(): string {
  try {
    return userInfo().username;
  } catch {
    return "";
  }
}

export function huellaArchivo(archivo: string): string | null {
  try {
    return sha256(leerArchivo(archivo));
  } catch {
    return null;
  }
}

const noExiste = (error: unknown): boolean => ["ENOENT", "ENOTDIR"].includes(codigoDe(error));

function archivoAusente(archivo: string): boolean {
  try {
    statSync(archivo);
    return false;
  } catch (error) {
    return noExiste(error);
  }
}

/** `huella`: la del contenido que la sesión leyó o escribió por última vez. */
export function estadoLock(archivo: string, huella?: string | null): EstadoLock {
  const propio = propios.get(claveRuta(archivo));
  if (!propio) return "ajeno";
  try {
    if (!mismoLock(interpretar(leerTexto(archivo)), propio)) return "ajeno";
    // Cambiarle el nombre o moverla deja el bloqueo: guardar haría otra obra con el nombre anterior.
    return huella && archivoAusente(archivo) ? "sinArchivo" : "propio";
  } catch (error) {
    // Un antivirus o la red pueden negar la lectura un momento: eso no es perder el bloqueo.
    if (!noExiste(error)) return "sinVerificar";
  }
  if (huella) {
    const actual = huellaArchivo(archivo);
    if (!actual) return archivoAusente(archivo) ? "sinArchivo" : "sinVerificar";
    if (actual !== huella) return "ajeno";
  }
  try {
    escribir(archivo, propio, true);
  } catch (error) {
    if (codigoDe(error) === "EEXIST") return mismoLock(leerLock(archivo), propio) ? "propio" : "ajeno";
  }
  return "propio";
}

const lockEsPropio = (archivo: string, huella?: string | null): boolean =>
  estadoLock(archivo, huella) !== "ajeno";

/** Falla si otro tomó la obra. */
export function exigirLock(archivo: string): void {
  if (estadoLock(archivo) === "ajeno") throw new ErrorAbierta(leerLock(archivo) ?? desconocido(Date.now()));
}

/** Mantiene vigente el bloqueo; false cuando ya es de otro. */
export function renovarLock(archivo: string, huella?: string | null): boolean {
  if (!lockEsPropio(archivo, huella)) return false;
  intentar(() => volverAEscribir(rutaLock(archivo)));
  return true;
}

/** Los mismos bytes en su lugar: la hora la pone el disco, no este equipo, y nadie lo lee a medias. */
function volverAEscribir(ruta: string): void {
  const fd = openSync(ruta, "r+");
  try {
    writeSync(fd, readFileSync(fd), 0, undefined, 0);
  } finally {
    closeSync(fd);
  }
}

export function soltarLock(archivo: string): void {
  const propio = propios.get(claveRuta(archivo));
  if (!propio) return;
  if (mismoLock(leerLock(archivo), propio)) borrarArchivo(rutaLock(archivo));
  olvidarLock(archivo);
}

/** Olvida el bloqueo sin tocar el disco: ahora es de otra sesión. */
export const olvidarLock = (archivo: string): void => void propios.delete(claveRuta(archivo));
