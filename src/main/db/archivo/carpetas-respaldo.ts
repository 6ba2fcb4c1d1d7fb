// La carpeta de respaldos de cada obra y cómo se escribe una copia en ella.
import {
  type Dirent,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statfsSync,
} from "node:fs";
import { join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { ahoraLocalIso } from "@marevia/shared/texto/hora-local";
import { ErrorEspacio } from "../filas/errores";
import { escribirAparte, escribirNuevo, type OpcionesEscritura, sinVedados } from "./archivos";

/** Un respaldo es una obra: se abre como cualquier otra, aunque sus fotos estén aparte. */
export const EXT = ".vantrel";
export const RESERVA_RESPALDO = 200 * 1024 * 1024;

interface CarpetaObra {
  dir: string;
  obraId: string;
  nombreObra: string;
}

/** Con otra forma, un identificador podría nombrar otra carpeta. */
export const esIdObra = (id: unknown): id is string =>
  typeof id === "string" && /^[A-Za-z0-9_-]{1,100}$/.test(id);
const FICHA = "obra.json";

/** Momento local como aaaaMMdd-HHmmss. */
export const ts = (ahora: number): string =>
  ahoraLocalIso(ahora).slice(0, 19).replace(/[-:]/g, "").replace("T", "-");

/** Los que otra ventana está escribiendo: todavía no se ven en la carpeta. */
const enCamino = new Set<string>();

/** Primer nombre libre de la carpeta: base, base-1, base-2… */
export function nombreLibre(dir: string, base: string, ext = EXT): string {
  let archivo = join(dir, base + ext);
  for (let n = 1; existsSync(archivo) || enCamino.has(archivo); n++)
    archivo = join(dir, `${base}-${n}${ext}`);
  return archivo;
}

/** Escribe en el primer nombre libre, sin detener el programa. */
export async function escribirEnLibre(
  dir: string,
  base: string,
  bytes: Uint8Array,
  opciones?: OpcionesEscritura,
): Promise<string> {
  const archivo = nombreLibre(dir, base);
  enCamino.add(archivo);
  try {
    await escribirAparte(archivo, bytes, opciones);
    return archivo;
  } finally {
    enCamino.delete(archivo);
  }
}

function leerFicha(dir: string): { obraId: string; nombre: string } | null {
  try {
    const ficha = JSON.parse(readFileSync(join(dir, FICHA), "utf8"));
    if (!esIdObra(ficha?.obraId)) return null;
    return { obraId: ficha.obraId, nombre: typeof ficha.nombre === "string" ? ficha.nombre : "" };
  } catch {
    return null;
  }
}

export function entradas(dir: string): Dirent[] {
  try {
    return readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}

export const carpetasRespaldos = (raiz: string): CarpetaObra[] =>
  entradas(raiz)
    .filter(e => e.isDirectory())
    .map(e => {
      const dir = join(raiz, e.name);
      const ficha = leerFicha(dir);
      return ficha
        ? { dir, obraId: ficha.obraId, nombreObra: ficha.nombre || e.name }
        : { dir, obraId: e.name, nombreObra: `Obra ${e.name.slice(0, 8)}` };
    });

const nombreLimpio = (nombre: string): string =>
  sinVedados(nombre, " ")
    .replace(/\s+/g, " ")
    .replace(/^[. ]+|[. ]+$/g, "")
    .slice(0, 80) || "Obra";

function elegirCarpeta(raiz: string, obraId: string, nombre: string): string {
  const existente = entradas(raiz).find(
    e => e.isDirectory() && e.name !== obraId && leerFicha(join(raiz, e.name))?.obraId === obraId,
  );
  if (existente) return join(raiz, existente.name);
  const limpio = nombreLimpio(nombre);
  const corta = join(raiz, `${limpio}-${obraId.slice(0, 8)}`);
  return existsSync(corta) ? join(raiz, `${limpio}-${obraId}`) : corta;
}

/** La carpeta de la obra, creada si falta. Una obra conserva la suya aunque cambie de nombre. */
export function carpetaRespaldo(raiz: string, obraId: string, nombre?: string): string {
  if (!esIdObra(obraId)) throw new Error("Identificador de obra no válido.");
  const dir = nombre ? elegirCarpeta(raiz, obraId, nombre) : join(raiz, obraId);
  if (lstatSync(dir, { throwIfNoEntry: false })?.isSymbolicLink())
    throw new Error("La carpeta de respaldo no puede ser un enlace.");
  mkdirSync(dir, { recursive: true });
  if (nombre && leerFicha(dir)?.nombre !== nombre) ponerFicha(join(dir, FICHA), { obraId, nombre });
  return dir;
}

function ponerFicha(archivo: string, ficha: { obraId: string; nombre: string }): void {
  const bytes = utf8(JSON.stringify(ficha));
  if (!existsSync(archivo)) escribirNuevo(archivo, bytes);
  // Con el nombre anterior la carpeta sirve igual: lo corrige el siguiente respaldo.
  else escribirAparte(archivo, bytes).catch(() => {});
}

/** Exige dos veces el tamaño de la obra más la reserva; si el espacio no se puede leer, no impide nada. */
export function verificarEspacioRespaldo(dir: string, tamanoObra: number): void {
  let libre: number;
  try {
    const disco = statfsSync(dir);
    libre = disco.bavail * disco.bsize;
  } catch {
    return;
  }
  const necesario = 2 * tamanoObra + RESERVA_RESPALDO;
  if (libre < necesario) throw new ErrorEspacio(libre, necesario);
}

export function escribirRespaldo(archivo: string, dir: string, bytes: Uint8Array): string {
  verificarEspacioRespaldo(dir, bytes.length);
  escribirNuevo(archivo, bytes);
  return archivo;
}
