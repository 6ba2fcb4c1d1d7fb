// El respaldo de una obra antes de actualizar su archivo a una versión nueva, y las copias dañadas que aparta.
import { existsSync, readdirSync, renameSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { borrarArchivo, escribirNuevo, leerArchivo, sha256 } from "./archivos";
import { carpetaRespaldo, EXT, escribirRespaldo, nombreLibre, ts } from "./carpetas-respaldo";

/** Copia verificada del original antes de migrarlo; `apartadas` son las copias dañadas que encontró. */
export function respaldoMigracion(
  raiz: string,
  obraId: string,
  version: number,
  hash: string,
  bytes: Uint8Array,
  nombre?: string,
  ahora = Date.now(),
): { archivo: string; apartadas: string[] } {
  if (!/^[0-9a-f]{64}$/.test(hash) || !Number.isInteger(version) || version < 0)
    throw new Error("Identidad del respaldo previo inválida.");
  if (sha256(bytes) !== hash) throw new Error("La huella del archivo no coincide con su contenido.");
  const dir = carpetaRespaldo(raiz, obraId, nombre);
  const base = `premigracion-v${version}-${hash}`;
  const baseTomada = existsSync(join(dir, base + EXT));
  const forma = new RegExp(`^${base}(-\\d{8}-\\d{6}(-\\d+)?)?\\.vantrel$`);
  const apartadas: string[] = [];
  for (const copia of readdirSync(dir)
    .filter(n => forma.test(n))
    .sort()) {
    const archivo = join(dir, copia);
    if (sha256(leerArchivo(archivo)) === hash) return { archivo, apartadas };
    const apartada = apartarDanada(archivo, hash, ahora);
    if (apartada) apartadas.push(apartada);
  }
  const archivo = nombreLibre(dir, baseTomada ? `${base}-${ts(ahora)}` : base);
  escribirRespaldo(archivo, dir, bytes);
  if (sha256(leerArchivo(archivo)) !== hash) {
    borrarArchivo(archivo);
    throw new Error("La copia escrita no coincide con el original al verificarla.");
  }
  return { archivo, apartadas };
}

/** Conserva la copia dañada con sus datos para el diagnóstico; null si no se pudo renombrar. */
function apartarDanada(archivo: string, esperado: string, ahora = Date.now()): string | null {
  const original = basename(archivo);
  const apartada = nombreLibre(dirname(archivo), `${original}.danada-${ts(ahora)}`, "");
  const bytes = leerArchivo(archivo);
  try {
    renameSync(archivo, apartada);
  } catch {
    return null;
  }
  const ficha = {
    sha256Esperado: esperado,
    sha256Encontrado: sha256(bytes),
    bytes: bytes.length,
    fecha: new Date(ahora).toISOString(),
    original,
  };
  try {
    escribirNuevo(`${apartada}.json`, utf8(JSON.stringify(ficha)));
  } catch {}
  return apartada;
}
