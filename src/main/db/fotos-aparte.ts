// Las fotos de una obra no cambian: sus copias las comparten, guardadas una sola vez en una carpeta junto a ellas.
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { leerArchivo, quitarRestosViejos, sha256, temporalDe } from "./archivos";
import { carpetasRespaldos } from "./carpetas-respaldo";
import { leerAparte } from "./leer-aparte";
import type { ObraDb } from "./obra-db";

const CARPETA = "fotos";
/** Qué archivo guarda cada foto que falta en la copia. */
const CLAVE = "fotos_aparte";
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
    { copia, ligera: temporalDe(copia), carpeta: join(dir, CARPETA), clave: CLAVE, tablas: TABLAS },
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
    fs.writeFileSync(temporal, bytes);
    asentar(temporal, "r+");
    fs.renameSync(temporal, archivo);
    return huella;
  };

  const base = new Base(copia);
  try {
    // Si algo falla, la copia entera se escribe de nuevo.
    base.pragma("journal_mode = MEMORY");
    base.pragma("synchronous = OFF");
    const aparte: [string, string, string][] = [];
    for (const tabla of Object.keys(tablas)) {
      const fotos = base.prepare(`SELECT id, bytes FROM ${tabla} WHERE length(bytes) > 0`).raw();
      for (const foto of fotos.iterate()) {
        const [id, bytes] = foto as [string, Buffer];
        if (aparte.length === 0) fs.mkdirSync(carpeta, { recursive: true });
        aparte.push([tabla, id, guardar(bytes)]);
      }
    }
    if (aparte.length === 0) return;
    if (process.platform !== "win32") asentar(carpeta, "r");
    for (const [tabla, vacia] of Object.entries(tablas)) {
      base.exec(`UPDATE ${tabla} SET bytes = ${vacia} WHERE length(bytes) > 0`);
    }
    base
      .prepare("INSERT OR REPLACE INTO local (clave, valor) VALUES (?, ?)")
      .run(clave, JSON.stringify(aparte));
    base.prepare("VACUUM INTO ?").run(ligera);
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
  await leerAparte(limpiar, { dir, carpeta, clave: CLAVE }, PLAZO_MS);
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

/**
 * Devuelve a la obra las fotos que su copia no lleva: están junto a ella o entre los respaldos de este equipo.
 * Da los nombres de las que no encontró; null si la obra no venía de una copia sin fotos.
 */
export function reponerFotos(db: ObraDb, respaldos: string, copia?: string): string[] | null {
  const aparte = fotosAparte(db);
  if (!aparte) return null;
  const { obra_id } = db.meta();
  const obras = carpetasRespaldos(respaldos).sort(
    (a, b) => Number(b.obraId === obra_id) - Number(a.obraId === obra_id),
  );
  const dirs = [...(copia ? [dirname(copia)] : []), ...obras.map(({ dir }) => dir)]
    .map(dir => join(dir, CARPETA))
    .filter(carpeta => existsSync(carpeta));
  const faltan = new Set<string>();
  db.sql.transaccion(() => {
    for (const [tabla, id, huella] of aparte) {
      const bytes = hallar(dirs, huella);
      if (bytes) db.sql.ejecutar(`UPDATE ${tabla} SET bytes = ? WHERE id = ?`, bytes, id);
      else faltan.add(nombreDe(db, tabla, id));
    }
    db.setLocal(CLAVE, null);
  });
  return [...faltan];
}

const CITADAS = 5;

export function avisoFotosFaltantes(faltan: readonly string[]): string {
  const citadas = faltan.slice(0, CITADAS).map(nombre => `«${nombre}»`);
  const lista = citadas.join(", ") + (faltan.length > CITADAS ? ` y ${faltan.length - CITADAS} más` : "");
  return `La obra está completa, salvo las fotos o archivos que no se encontraron: ${lista}. Los respaldos los guardan aparte, en la carpeta «fotos» que está junto a ellos. Para llevar una obra con sus fotos a otro equipo, restaure el respaldo en el equipo donde se hizo y copie la obra restaurada.`;
}

/** La copia puede venir de otro. */
function fotosAparte(db: ObraDb): FotoAparte[] | null {
  try {
    const lista = JSON.parse(db.getLocal(CLAVE) ?? "null");
    if (!Array.isArray(lista)) return null;
    return lista.filter(
      ([tabla, id, huella]) =>
        Object.hasOwn(TABLAS, tabla) && typeof id === "string" && /^[0-9a-f]{64}$/.test(huella),
    );
  } catch {
    return null;
  }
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
