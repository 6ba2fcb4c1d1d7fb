// De dónde se traen metrados: un libro, un texto delimitado, un rango pegado u otra obra.
import { basename, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { leerTexto } from "@marevia/shared/metrados/metrados-importar";
import type { Celda } from "@marevia/shared/metrados/metrados-importar-numeros";
import { ErrorArchivo } from "../../db/filas/errores";
import { exigirSoloDatos } from "../../db/filas/solo-datos";
import type { BaseSql, MotorSql } from "../../db/filas/sqlite";
import { ErrorLibro, type HojaLibro, leerLibro, type ValorCelda } from "../leer-libro";
import { leerLimitado } from "../leer-limitado";

const MAX_MB = 50;
/**
 * Row limit for each sheet. Text is read with one extra row, so that a cut can be told apart from
 * a sheet that ends exactly at the limit.
 */
const MAX_FILAS = 20_000;
/**
 * Also the exclusive upper bound for the column indexes accepted by planillaElegida, so valid
 * positions run from 0 to 39.
 */
export const MAX_COLS = 40;

/**
 * The object itself serves as a cache key in clasificarElegida, so reviewing and importing must
 * receive the same sheet object, not a copy, to share one classification.
 */
export interface HojaImportada {
  readonly nombre: string;
  readonly filas: readonly (readonly Celda[])[];
  /** Tenía más filas de las que se leen. */
  readonly cortada: boolean;
}
export interface FuentePlanilla {
  readonly tipo: "planilla";
  readonly nombre: string;
  readonly hojas: readonly HojaImportada[];
}
export interface FuenteObra {
  readonly tipo: "obra";
  readonly nombre: string;
  readonly partidas: readonly FilaObra[];
  readonly metrados: readonly FilaObra[];
  readonly subpresupuestos: readonly FilaObra[];
  readonly proyecto: FilaObra | null;
}
/**
 * Callers narrow the union through tipo before touching hojas or partidas.
 */
export type FuenteImportacion = FuentePlanilla | FuenteObra;

/**
 * The trim only tests for emptiness. The text is passed on untouched, because leading tabs stand
 * for empty first cells and removing them would shift the columns.
 */
export function leerPegado(texto: string): FuentePlanilla {
  if (texto.trim() === "") throw new ErrorUsuario("Pegue el rango copiado de Excel.");
  return { tipo: "planilla", nombre: "Rango pegado", hojas: [hojaDeTexto("Pegado", texto)] };
}

/**
 * The extension alone picks the reader, in lower case so that PLAN.XLSX finds .xlsx. An extension
 * that is not in the map fails before the file is read.
 */
export async function leerArchivo(SQL: MotorSql, ruta: string): Promise<FuenteImportacion> {
  const nombre = basename(ruta);
  const leer = LECTORES.get(extname(ruta).toLowerCase());
  if (!leer) throw new ErrorUsuario("Elija un libro de Excel (.xlsx), un CSV o una obra (.vantrel).");
  return leer(await leerLimitado(ruta, MAX_MB, "divídalo en archivos más pequeños."), nombre, SQL);
}

/**
 * A reader may answer directly or with a promise. leerArchivo is async, so either result works and
 * a synchronous throw reaches the caller as a rejection.
 */
type Lector = (
  bytes: Uint8Array,
  nombre: string,
  SQL: MotorSql,
) => FuenteImportacion | Promise<FuenteImportacion>;

const deLibro: Lector = async (bytes, nombre) => ({
  tipo: "planilla",
  nombre,
  hojas: await leerExcel(bytes),
});
/**
 * Delimited text has no sheet names, so its single sheet takes the file name.
 */
const deTexto: Lector = (bytes, nombre) => ({
  tipo: "planilla",
  nombre,
  hojas: [hojaDeTexto(nombre, decodificarTexto(bytes))],
});
/**
 * Keys carry the dot and are lower case, as leerArchivo looks them up. The map must come after
 * deLibro and deTexto, which are constants read when the module loads.
 */
const LECTORES: ReadonlyMap<string, Lector> = new Map([
  [".xlsx", deLibro],
  [".xlsm", deLibro],
  [".csv", deTexto],
  [".txt", deTexto],
  [".vantrel", (bytes, nombre, SQL) => leerObra(bytes, nombre, SQL)],
  [
    ".xls",
    () => {
      throw new ErrorUsuario(
        "Marevia lee libros .xlsx. En Excel: Archivo → Guardar como → Libro de Excel (.xlsx).",
      );
    },
  ],
]);

// ——— Texto ———

function hojaDeTexto(nombre: string, texto: string): HojaImportada {
  // Asking for 20,001 rows reveals the cut: if they all arrive, 20,000 are kept and cortada is
  // true; with exactly 20,000 it is false.
  const filas = leerTexto(texto, MAX_FILAS + 1);
  return { nombre, filas: filas.slice(0, MAX_FILAS), cortada: filas.length > MAX_FILAS };
}

/** Excel guarda el CSV en la codificación de Windows salvo que se le pida otra. */
export function decodificarTexto(bytes: Uint8Array): string {
  // Empty input leaves both bytes undefined, skips the two UTF-16 marks and decodes as an empty
  // UTF-8 text.
  const [primero, segundo] = bytes;
  if (primero === 0xff && segundo === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (primero === 0xfe && segundo === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  // UTF-8 has to be tried first, since windows-1252 accepts any bytes. With fatal, an invalid
  // sequence throws instead of turning into replacement characters: the single byte F3 for "ó"
  // followed by "n" is not UTF-8, so the text goes to the fallback.
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}

// ——— Libros ———

async function leerExcel(bytes: Uint8Array): Promise<HojaImportada[]> {
  try {
    const hojas = (await leerLibro(bytes, { filas: MAX_FILAS, columnas: MAX_COLS }))
      .filter(({ estado }) => estado !== "muy oculta")
      .map(leerHoja);
    // Thrown inside the try, so the catch has to let ErrorUsuario through or this message would be
    // replaced by the general one.
    if (hojas.length === 0) throw new ErrorUsuario("El libro no tiene hojas con datos.");
    return hojas;
  } catch (error) {
    if (error instanceof ErrorLibro) throw new ErrorUsuario(`No se pudo leer el libro: ${error.message}`);
    if (error instanceof ErrorUsuario) throw error;
    throw new ErrorUsuario(
      "No se pudo leer el libro de Excel. Guárdelo como .xlsx y vuelva a intentarlo.",
      undefined,
      error,
    );
  }
}

/**
 * The error set uses "row,column" keys counted from 1 while map counts from 0: the third cell of
 * the first row is looked up as "1,3". Cells in the set become null.
 */
const leerHoja = ({ nombre, filas, errores, cortada }: HojaLibro): HojaImportada => ({
  nombre,
  filas: filas.map((celdas, i) =>
    celdas.map((valor, k) => (errores.has(`${i + 1},${k + 1}`) ? null : valorCelda(valor))),
  ),
  cortada,
});

function valorCelda(valor: ValorCelda): Celda {
  // The validity check goes first because toISOString throws on an invalid date. A valid one keeps
  // only its UTC day, the first ten characters, as in "2024-03-05".
  if (valor instanceof Date) return Number.isNaN(valor.getTime()) ? null : valor.toISOString().slice(0, 10);
  if (typeof valor === "boolean") return valor ? "VERDADERO" : "FALSO";
  return typeof valor === "number" && !Number.isFinite(valor) ? null : valor;
}

// ——— Otra obra ———

const esTabla =
  "SELECT count(*) FROM sqlite_master WHERE type = 'table' AND name IN ('partidas', 'metrados')";

const CON_SUBPRESUPUESTOS =
  "SELECT count(*) FROM sqlite_master WHERE type = 'table' AND name = 'subpresupuestos'";

const MSG_DANADA =
  "La obra de la que quiere traer los metrados está dañada. La suya no cambió: pida otra copia, o use un respaldo de ella.";

/**
 * All rows are read before the finally closes the database, so nothing in the returned object
 * needs it open. If opening fails, base is still undefined, hence the optional call.
 */
function leerObra(bytes: Uint8Array, nombre: string, SQL: MotorSql): FuenteObra {
  let base: BaseSql | undefined;
  try {
    base = SQL.abrir(bytes);
    // Both tables must exist: a database with only one of them counts 1 and is rejected.
    if (base.valor(esTabla) !== 2) throw new ErrorUsuario("El archivo no es una obra de Marevia.");
    exigirSoloDatos(base);
    // The default turns an empty table into null, which is how FuenteObra says there is no project
    // row.
    const [proyecto = null] = filasVivas(base, "proyecto");
    return {
      tipo: "obra",
      nombre,
      partidas: filasVivas(base, "partidas"),
      metrados: filasVivas(base, "metrados"),
      subpresupuestos: base.valor(CON_SUBPRESUPUESTOS) === 1 ? filasVivas(base, "subpresupuestos") : [],
      proyecto,
    };
  } catch (error) {
    // These two kinds keep their own message; any other failure, such as a query on a missing
    // column, is reported as a damaged file.
    if (error instanceof ErrorUsuario || error instanceof ErrorArchivo) throw error;
    throw new ErrorUsuario(MSG_DANADA);
  } finally {
    base?.cerrar();
  }
}

/**
 * A table name cannot be a bound parameter, so it is interpolated; the literal union limits it to
 * four names. Each table needs the deleted and ord columns, and rows marked as deleted stay out.
 */
const filasVivas = (
  base: BaseSql,
  tabla: "partidas" | "metrados" | "subpresupuestos" | "proyecto",
): FilaObra[] => base.filas<FilaObra>(`SELECT * FROM ${tabla} WHERE deleted = 0 ORDER BY ord`);
