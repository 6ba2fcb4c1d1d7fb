// Qué versión ofrece el servidor, y si quien la firma es de confianza.
import { createHash, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";

export interface ArchivoVersion {
  nombre: string;
  sha512: string;
  bytes: number;
}

/** Como llegó: la firma cubre los bytes del texto `manifiesto`. */
export interface Oferta {
  manifiesto: string;
  firma: string;
}

export interface Version {
  version: string;
  archivo: ArchivoVersion;
}

interface Condiciones {
  publicas: readonly string[];
  canal: string;
  /** La que está en marcha. */
  actual: string;
}

const VERSION = /^\d{1,6}\.\d{1,6}\.\d{1,6}$/;
const SHA512 = /^[0-9a-f]{128}$/;

const esPosterior = (una: string, otra: string): boolean =>
  una.localeCompare(otra, "en", { numeric: true }) > 0;

function firmada({ manifiesto, firma }: Oferta, publicas: readonly string[]): boolean {
  const [bytes, sello] = [Buffer.from(manifiesto), Buffer.from(firma, "base64")];
  return publicas.some(clave => verify(null, bytes, clave, sello));
}

export const leerOferta = (datos: unknown): Oferta =>
  esRegistro(datos)
    ? { manifiesto: soloTexto(datos.manifiesto), firma: soloTexto(datos.firma) }
    : { manifiesto: "", firma: "" };

/** Nulo si no hay una versión posterior para este equipo; falla si la firma o la forma no valen. */
export function comprobarOferta(oferta: Oferta, { publicas, canal, actual }: Condiciones): Version | null {
  if (!firmada(oferta, publicas)) throw new Error("La versión no lleva una firma de confianza.");
  const leido: unknown = JSON.parse(oferta.manifiesto);
  if (!esRegistro(leido) || leido.canal !== canal) throw new Error("La versión es de otro canal.");
  const version = soloTexto(leido.version);
  if (!VERSION.test(version)) throw new Error("La versión no tiene un número válido.");
  const archivos = esRegistro(leido.archivos) ? leido.archivos : {};
  const archivo = archivos[`${process.platform}-${process.arch}`];
  if (!esPosterior(version, actual) || !esRegistro(archivo)) return null;
  const [nombre, sha512, bytes] = [soloTexto(archivo.nombre), soloTexto(archivo.sha512), archivo.bytes];
  if (!SHA512.test(sha512) || typeof bytes !== "number") throw new Error("La versión está incompleta.");
  return { version, archivo: { nombre, sha512, bytes } };
}

export async function esElArchivo(ruta: string, { sha512 }: ArchivoVersion): Promise<boolean> {
  const huella = createHash("sha512");
  try {
    for await (const parte of createReadStream(ruta)) huella.update(parte as Buffer);
  } catch {
    return false;
  }
  return huella.digest("hex") === sha512;
}
