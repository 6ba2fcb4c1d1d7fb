import {
  type Dirent,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { join } from "node:path";
import { utf8 } from "@marevia/shared/codec";
import { escribirAtomico } from "./archivos";
import { ErrorEspacio } from "./errores";

export { ErrorEspacio } from "./errores";

/** Un respaldo es una obra completa: se abre como cualquier otra. */
export const EXT = ".vantrel";
export const RESPALDOS_ROTATIVOS = 10;
export const RESPALDOS_DIARIOS = 7;
export const RESERVA_RESPALDO = 200 * 1024 * 1024;

export type TipoRespaldo = "cierre" | "premigracion" | "diario" | "rotativo" | "operacion";

export interface EntradaRespaldo {
  archivo: string;
  nombre: string;
  nombreObra: string;
  obraId: string;
  bytes: number;
  fecha: string;
  cierre: boolean;
  tipo: TipoRespaldo;
}

export interface CarpetaObra {
  dir: string;
  obraId: string;
  nombreObra: string;
}

const ID_OBRA = /^[A-Za-z0-9_-]{1,100}$/;
const ROTATIVO = /^(\d{8}-\d{6})(?:-(\d+))?\.vantrel$/;
const DIARIO = /^diario-(\d{8})\.vantrel$/;
const FICHA = "obra.json";

const dos = (n: number): string => String(n).padStart(2, "0");

/** Momento local como aaaaMMdd-HHmmss. */
export function selloTiempo(ahora: number): string {
  const f = new Date(ahora);
  const dia = `${f.getFullYear()}${dos(f.getMonth() + 1)}${dos(f.getDate())}`;
  return `${dia}-${dos(f.getHours())}${dos(f.getMinutes())}${dos(f.getSeconds())}`;
}

const diaDeLima = new Intl.DateTimeFormat("sv-SE", { timeZone: "America/Lima" });

/** Primer nombre libre de la carpeta: base, base-1, base-2… */
export function nombreLibre(dir: string, base: string, ext = EXT): string {
  let archivo = join(dir, base + ext);
  for (let n = 1; existsSync(archivo); n++) archivo = join(dir, `${base}-${n}${ext}`);
  return archivo;
}

// --- Carpetas

function leerFicha(dir: string): { obraId: string; nombre: string } | null {
  try {
    const ficha = JSON.parse(readFileSync(join(dir, FICHA), "utf8"));
    if (typeof ficha?.obraId !== "string" || !ID_OBRA.test(ficha.obraId)) return null;
    return { obraId: ficha.obraId, nombre: typeof ficha.nombre === "string" ? ficha.nombre : "" };
  } catch {
    return null;
  }
}

function entradas(dir: string): Dirent[] {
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
  nombre
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows no los admite en un nombre.
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, " ")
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
  if (!ID_OBRA.test(obraId)) throw new Error("Identificador de obra no válido.");
  const dir = nombre ? elegirCarpeta(raiz, obraId, nombre) : join(raiz, obraId);
  if (lstatSync(dir, { throwIfNoEntry: false })?.isSymbolicLink())
    throw new Error("La carpeta de respaldo no puede ser un enlace.");
  mkdirSync(dir, { recursive: true });
  if (nombre && leerFicha(dir)?.nombre !== nombre)
    escribirAtomico(join(dir, FICHA), utf8(JSON.stringify({ obraId, nombre })));
  return dir;
}

// --- Copias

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
  escribirAtomico(archivo, bytes);
  return archivo;
}

/** Borra las copias más antiguas; la que esté en uso se borrará con la siguiente. */
function podar(dir: string, deAntiguoANuevo: string[], max: number): void {
  for (const nombre of deAntiguoANuevo.slice(0, Math.max(0, deAntiguoANuevo.length - max))) {
    try {
      rmSync(join(dir, nombre), { force: true });
    } catch {}
  }
}

const nombres = (dir: string, forma: RegExp): string[] =>
  entradas(dir)
    .filter(e => e.isFile() && forma.test(e.name))
    .map(e => e.name);

/**
 * Orden de escritura. Un sello posterior a `ahora` se escribió con el reloj adelantado: cuenta como
 * el más antiguo, o desplazaría a todas las copias siguientes.
 */
function porSello(forma: RegExp, ahora: string) {
  const partes = (nombre: string) => {
    const [, sello = "", n = "0"] = forma.exec(nombre) ?? [];
    return { futuro: sello > ahora, sello, n: Number(n) };
  };
  return (x: string, y: string): number => {
    const a = partes(x);
    const b = partes(y);
    if (a.futuro !== b.futuro) return a.futuro ? -1 : 1;
    return a.sello < b.sello ? -1 : a.sello > b.sello ? 1 : a.n - b.n;
  };
}

export function respaldoRotativo(
  raiz: string,
  obraId: string,
  bytes: Uint8Array,
  max = RESPALDOS_ROTATIVOS,
  ahora = Date.now(),
  nombreObra?: string,
): string {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  const sello = selloTiempo(ahora);
  const archivo = escribirRespaldo(nombreLibre(dir, sello), dir, bytes);
  podar(dir, nombres(dir, ROTATIVO).sort(porSello(ROTATIVO, sello)), max);
  return archivo;
}

/** El primer guardado del día vale; los siguientes no lo reemplazan. */
export function respaldoDiario(
  raiz: string,
  obraId: string,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombre?: string,
  max = RESPALDOS_DIARIOS,
): string {
  const dir = carpetaRespaldo(raiz, obraId, nombre);
  const dia = diaDeLima.format(ahora).replaceAll("-", "");
  const archivo = join(dir, `diario-${dia}${EXT}`);
  if (!existsSync(archivo)) escribirAtomico(archivo, bytes);
  podar(dir, nombres(dir, DIARIO).sort(porSello(DIARIO, dia)), max);
  return archivo;
}

export function respaldoCierre(
  raiz: string,
  obraId: string,
  per: number,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombreObra?: string,
): string {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  return escribirRespaldo(nombreLibre(dir, `cierre-P${dos(per)}-${selloTiempo(ahora)}`), dir, bytes);
}

export function respaldoOperacion(
  raiz: string,
  obraId: string,
  etiqueta: string,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombreObra?: string,
): string {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  const limpia = etiqueta.toLowerCase().replace(/[^a-z0-9-]+/g, "-");
  return escribirRespaldo(nombreLibre(dir, `${limpia}-${selloTiempo(ahora)}`), dir, bytes);
}

// --- Lista

function tipoDe(nombre: string): TipoRespaldo {
  if (nombre.startsWith("cierre-")) return "cierre";
  if (nombre.startsWith("premigracion-")) return "premigracion";
  if (nombre.startsWith("diario-")) return "diario";
  return ROTATIVO.test(nombre) ? "rotativo" : "operacion";
}

const descendente = (a: string, b: string): number => (a < b ? 1 : a > b ? -1 : 0);

/** De la copia más reciente a la más antigua. */
export const listarRespaldos = (raiz: string, obraId?: string): EntradaRespaldo[] =>
  carpetasRespaldos(raiz)
    .filter(c => obraId === undefined || c.obraId === obraId)
    .flatMap(({ dir, ...obra }) =>
      nombres(dir, /\.vantrel$/).flatMap(nombre => {
        const archivo = join(dir, nombre);
        const estado = statSync(archivo, { throwIfNoEntry: false });
        if (!estado) return [];
        const tipo = tipoDe(nombre);
        const fecha = estado.mtime.toISOString();
        return [{ archivo, nombre, ...obra, bytes: estado.size, fecha, cierre: tipo === "cierre", tipo }];
      }),
    )
    .sort((a, b) => descendente(a.fecha, b.fecha) || descendente(a.nombre, b.nombre));
