// Las fotos de una obra no cambian: sus copias las comparten, guardadas una sola vez en una carpeta junto a ellas.
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ObraDb } from "../filas/obra-db";
import { leerArchivo, quitarRestosViejos, sha256, temporalDe } from "./archivos";
import { carpetasRespaldos } from "./carpetas-respaldo";
import { leerAparte } from "./leer-aparte";

const CARPETA = "fotos";
/** Qué archivo guarda cada foto que falta en la copia. */
export const FOTOS_APARTE = "fotos_aparte";
type FotoAparte = [tabla: string, id: string, huella: string];

/** Las tablas que guardan archivos, y cómo queda la celda del que está aparte. */
const TABLAS: Readonly<Record<string, string>> = { adjuntos: "NULL", gestion_archivos: "x''" };

/** Con el disco ocupado, la primera copia de una galería llena tarda minutos. */
const PLAZO_MS = 10 * 60_000;

// ——— Sacarlas de una copia ———

/**
 * Saca las fotos de la copia que se está escribiendo. Ya están enteras en el disco cuando la copia deja de
 * llevarlas. Si falla, el archivo no sirve.
 */
export const sacarFotos = (copia: string, dir: string): Promise<void> =>
  leerAparte(
    separar,
    { copia, ligera: temporalDe(copia), carpeta: join(dir, CARPETA), clave: FOTOS_APARTE, tablas: TABLAS },
    PLAZO_MS,
  );

interface Separar {
  copia: string;
  ligera: string;
  carpeta: string;
  clave: string;
  tablas: Readonly<Record<string, string>>;
}

async function separar(
  { copia, ligera, carpeta, clave, tablas }: Separar,
  cargar: NodeJS.Require,
): Promise<void> {
  const Base: typeof import("better-sqlite3") = cargar("better-sqlite3");
  const fs: typeof import("node:fs") = cargar("node:fs");
  const { createHash }: typeof import("node:crypto") = cargar("node:crypto");
  const { join }: typeof import("node:path") = cargar("node:path");

  const asentar = (ruta: string, modo: string) => {
    const fd = fs.openSync(ruta, modo);
    try {
      fs.fsyncSync(fd);
    } finally {
      fs.closeSync(fd);
    }
  };
  /** Lo que quedó a medias ocuparía un disco ya lleno. */
  const descartar = (temporal: string, error: unknown): never => {
    if (fs.existsSync(temporal)) fs.unlinkSync(temporal);
    throw error;
  };
  const guardada = (archivo: string, bytes: Buffer) => {
    if (fs.statSync(archivo, { throwIfNoEntry: false })?.size !== bytes.length) return false;
    return fs.readFileSync(archivo).equals(bytes);
  };
  /** Una que el disco dañó se escribe de nuevo. La fecha dice cuándo la necesitó una copia por última vez. */
  const guardar = (bytes: Buffer): string => {
    const huella = createHash("sha256").update(bytes).digest("hex");
    const archivo = join(carpeta, huella);
    if (guardada(archivo, bytes)) {
      const ahora = new Date();
      fs.utimesSync(archivo, ahora, ahora);
      return huella;
    }
    const temporal = `${archivo}.${ligera.slice(-12)}`;
    try {
      fs.writeFileSync(temporal, bytes);
      asentar(temporal, "r+");
      fs.renameSync(temporal, archivo);
    } catch (error) {
      descartar(temporal, error);
    }
    return huella;
  };

  const base = new Base(copia);
  try {
    // Si algo falla, la copia entera se escribe de nuevo.
    base.pragma("journal_mode = MEMORY");
    base.pragma("synchronous = OFF");
    const aparte: Record<string, [string, string, string]> = {};
    for (const tabla of Object.keys(tablas)) {
      const fotos = base.prepare(`SELECT id, bytes FROM ${tabla} WHERE length(bytes) > 0`).raw();
      for (const foto of fotos.iterate()) {
        const [id, bytes] = foto as [string, Buffer];
        fs.mkdirSync(carpeta, { recursive: true });
        aparte[`${tabla} ${id}`] = [tabla, id, guardar(bytes)];
      }
    }
    if (Object.keys(aparte).length === 0) return;
    if (process.platform !== "win32") asentar(carpeta, "r");
    for (const [tabla, vacia] of Object.entries(tablas)) {
      base.exec(`UPDATE ${tabla} SET bytes = ${vacia} WHERE length(bytes) > 0`);
    }
    // Las que ya le faltaban a la obra siguen anotadas.
    const faltaban = base.prepare("SELECT valor FROM local WHERE clave = ?").pluck().get(clave);
    for (const foto of JSON.parse(String(faltaban ?? "[]"))) aparte[`${foto[0]} ${foto[1]}`] ??= foto;
    base
      .prepare("INSERT OR REPLACE INTO local (clave, valor) VALUES (?, ?)")
      .run(clave, JSON.stringify(Object.values(aparte)));
    base.prepare("VACUUM INTO ?").run(ligera);
  } catch (error) {
    descartar(ligera, error);
  } finally {
    base.close();
  }
  asentar(ligera, "r+");
  fs.renameSync(ligera, copia);
}

// ——— Quitar las que ya no usa ninguna copia ———

/** Si una copia no se puede leer, no se sabe cuáles usa: no se quita ninguna. */
export async function quitarFotosSueltas(dir: string): Promise<void> {
  const carpeta = join(dir, CARPETA);
  if (!existsSync(carpeta)) return;
  quitarRestosViejos(carpeta);
  await leerAparte(limpiar, { dir, carpeta, clave: FOTOS_APARTE }, PLAZO_MS);
}

async function limpiar(
  { dir, carpeta, clave }: { dir: string; carpeta: string; clave: string },
  cargar: NodeJS.Require,
): Promise<void> {
  const Base: typeof import("better-sqlite3") = cargar("better-sqlite3");
  const fs: typeof import("node:fs") = cargar("node:fs");
  const { join }: typeof import("node:path") = cargar("node:path");
  const DIA_MS = 24 * 3_600_000;

  const usadas = new Set<string>();
  for (const nombre of fs.readdirSync(dir).filter(nombre => nombre.endsWith(".vantrel"))) {
    const base = new Base(join(dir, nombre), { readonly: true, fileMustExist: true });
    try {
      const conLocal = base.prepare("SELECT 1 FROM sqlite_master WHERE name = 'local'").get();
      const valor = conLocal && base.prepare("SELECT valor FROM local WHERE clave = ?").pluck().get(clave);
      for (const [, , huella] of JSON.parse(String(valor ?? "[]"))) usadas.add(huella);
    } finally {
      base.close();
    }
  }
  for (const huella of fs.readdirSync(carpeta)) {
    if (!/^[0-9a-f]{64}$/.test(huella) || usadas.has(huella)) continue;
    // Otra copia puede estar por escribirse contando con ella.
    const archivo = join(carpeta, huella);
    if (Date.now() - fs.statSync(archivo).mtimeMs > DIA_MS) fs.unlinkSync(archivo);
  }
}

// ——— Devolverlas a la obra ———

interface Reposicion {
  repuestas: number;
  /** Los nombres de las que no se encontraron. Siguen anotadas: la obra puede abrirse después donde están. */
  faltan: string[];
}

/** Devuelve a la obra las fotos que su copia no lleva: están junto a ella o entre los respaldos de este equipo. */
export function reponerFotos(db: ObraDb, respaldos: string, copia?: string): Reposicion {
  const aparte = fotosAparte(db);
  if (aparte.length === 0) return { repuestas: 0, faltan: [] };
  const { obra_id } = db.meta();
  const obras = carpetasRespaldos(respaldos).sort(
    (a, b) => Number(b.obraId === obra_id) - Number(a.obraId === obra_id),
  );
  const dirs = [...(copia ? [dirname(copia)] : []), ...obras.map(({ dir }) => dir)]
    .map(dir => join(dir, CARPETA))
    .filter(carpeta => existsSync(carpeta));
  const faltan: FotoAparte[] = [];
  let repuestas = 0;
  db.sql.transaccion(() => {
    for (const foto of aparte) {
      const [tabla, id, huella] = foto;
      const bytes = hallar(dirs, huella);
      if (bytes) {
        db.sql.ejecutar(`UPDATE ${tabla} SET bytes = ? WHERE id = ?`, bytes, id);
        repuestas++;
      } else faltan.push(foto);
    }
    db.setLocal(FOTOS_APARTE, faltan.length > 0 ? JSON.stringify(faltan) : null);
  });
  return { repuestas, faltan: [...new Set(faltan.map(([tabla, id]) => nombreDe(db, tabla, id)))] };
}

const CITADAS = 5;

export function avisoFotosFaltantes(faltan: readonly string[]): string {
  const citadas = faltan.slice(0, CITADAS).map(nombre => `«${nombre}»`);
  const lista = citadas.join(", ") + (faltan.length > CITADAS ? ` y ${faltan.length - CITADAS} más` : "");
  return `La obra está completa, salvo las fotos o archivos que no se encontraron: ${lista}. Los respaldos los guardan aparte, en la carpeta «fotos» que está junto a ellos: abra esta obra en el equipo donde se hizo el respaldo y volverán. Si ya no existen, quítelos de la obra y este aviso no saldrá más.`;
}

/** La copia puede venir de otro. */
function fotosAparte(db: ObraDb): FotoAparte[] {
  try {
    const lista: FotoAparte[] = JSON.parse(db.getLocal(FOTOS_APARTE) ?? "[]");
    return lista.filter(
      ([tabla, id, huella]) =>
        Object.hasOwn(TABLAS, tabla) && /^[0-9a-f]{64}$/.test(huella) && estaVacia(db, tabla, id),
    );
  } catch {
    return [];
  }
}

/** Entre tanto se pudo borrar, o poner otra en su lugar. */
function estaVacia({ sql }: ObraDb, tabla: string, id: string): boolean {
  const viva = tabla === "adjuntos" ? "AND deleted = 0" : "";
  return sql.valor(`SELECT coalesce(length(bytes), 0) FROM ${tabla} WHERE id = ? ${viva}`, id) === 0;
}

function hallar(dirs: readonly string[], huella: string): Uint8Array | null {
  for (const dir of dirs) {
    try {
      const bytes = leerArchivo(join(dir, huella));
      if (sha256(bytes) === huella) return bytes;
    } catch {}
  }
  return null;
}

function nombreDe({ sql }: ObraDb, tabla: string, id: string): string {
  const deGaleria = "SELECT f.nombre FROM adjuntos a JOIN galeria_foto f ON f.id = a.ref_id WHERE a.id = ?";
  const nombre = tabla === "adjuntos" ? sql.valor(deGaleria, id) : null;
  return String(nombre ?? sql.valor(`SELECT nombre FROM ${tabla} WHERE id = ?`, id) ?? "sin nombre");
}
