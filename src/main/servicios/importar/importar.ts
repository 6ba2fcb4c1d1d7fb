// Catálogos de precios que se leen de una obra o de un libro.
import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esLibro050 } from "@marevia/xlsx050/index";
import type { ContextoSesion } from "../../db/apertura";
import { EXT } from "../../db/archivo/carpetas-respaldo";
import { enTramos } from "../../db/filas/en-tramos";
import { ErrorArchivo, ErrorVersion } from "../../db/filas/errores";
import { ObraDb } from "../../db/filas/obra-db";
import type { LotePartidas } from "../biblioteca/biblioteca-lote";
import { type Registro, texto } from "../filas";
import type { HojaLibro } from "../leer-libro";
import { leer050 } from "./importacion";
import { abrirLibroS10, interpretarLibroS10 } from "./s10-hojas";

/**
 * The rows of a price catalogue plus where they came from. `conteo` holds the figures worked out
 * by each reader, and need not equal the lengths of the three lists: for an obra, titles and rows
 * without code stay in the lists but are not counted.
 */
export interface CatalogoLeido extends Pick<LotePartidas, "partidas" | "apu" | "recursos"> {
  ruta: string;
  archivo: string;
  formato: string;
  nombreOrigen: string;
  conteo: { partidas: number; lineasApu: number; recursos: number };
  /** Sus códigos de partida los inventó la lectura: se repiten en otros presupuestos. */
  deS10?: boolean;
}
/**
 * What the readers return; the path and the file name are added once, at the end of
 * `leerArchivoCatalogoBiblioteca`.
 */
type Contenido = Omit<CatalogoLeido, "ruta" | "archivo">;

/**
 * Compared with the size on disk, so an oversized file is refused before its bytes are loaded into
 * memory.
 */
const MAX_BYTES = 60 * 1024 * 1024;
/**
 * The first 16 bytes of an SQLite database, closing NUL included. Decoding as latin1 gives one
 * character per byte, so the length of this string is also the number of bytes to compare.
 */
const CABECERA_SQLITE = "SQLite format 3\0";

export async function leerArchivoCatalogoBiblioteca(
  app: { ctxSesion(): ContextoSesion },
  ruta: string,
): Promise<CatalogoLeido> {
  const { size } = await stat(ruta);
  if (size === 0) throw new ErrorUsuario("El archivo seleccionado está vacío (0 bytes).");
  if (size > MAX_BYTES) throw new ErrorUsuario("El archivo supera el tamaño máximo permitido (60 MB).");
  const bytes = await readFile(ruta);
  const archivo = basename(ruta);
  // The content decides, not the extension: a database renamed to .xlsx is still opened as an
  // obra. A file shorter than the header yields a shorter string and does not match.
  const esObra = bytes.toString("latin1", 0, CABECERA_SQLITE.length) === CABECERA_SQLITE;
  // Without this, a file with the obra extension but other content would go on to the workbook
  // reader and fail there with an error about the wrong format.
  if (!esObra && ruta.toLowerCase().endsWith(EXT)) throw noEsObra(archivo);
  const leido = esObra
    ? deObraAjena(app.ctxSesion(), bytes, archivo)
    : await deLibro(await abrirLibroS10(ruta, bytes), ruta);
  // `||` and not `??`, because a source without a name gives an empty string, which must also fall
  // back to the file name without its extension.
  const nombreOrigen = leido.nombreOrigen || basename(ruta, extname(ruta));
  return { ...leido, nombreOrigen, ruta, archivo };
}

const conCodigo = (filas: readonly Registro[]): Registro[] => filas.filter(({ cod }) => texto(cod));
const soloPartidas = (filas: readonly Registro[]): Registro[] =>
  conCodigo(filas).filter(({ tipo }) => tipo === "Partida");

const noEsObra = (archivo: string) =>
  new ErrorUsuario(`"${archivo}" no es un archivo de obra válido de Marevia.`);

/** Lo que tenga de malo no es de la obra abierta. */
function deObraAjena(ctx: ContextoSesion, bytes: Uint8Array, archivo: string): Contenido {
  try {
    return deObra(ctx, bytes);
  } catch (error) {
    // The version message is kept, but as a user error; an `ErrorArchivo` passes unchanged, and
    // whatever else fails becomes "not a valid obra" with the file name.
    if (error instanceof ErrorVersion) throw new ErrorUsuario(error.message);
    throw error instanceof ErrorArchivo ? error : noEsObra(archivo);
  }
}

function deObra({ SQL, appVersion }: ContextoSesion, bytes: Uint8Array): Contenido {
  const db = ObraDb.abrir(SQL, bytes, { nodeId: "bib-import", appVersion });
  try {
    const [partidas, apu, recursos] = [db.listado("partidas"), db.listado("apu"), db.listado("recursos")];
    // Distinct codes: two partidas with the same code count once, and an apu line counts only if
    // its `par` is one of these codes, so lines hanging from anything else are left out.
    const codigos = new Set(soloPartidas(partidas).map(({ cod }) => texto(cod)));
    return {
      partidas,
      apu,
      recursos,
      formato: "Obra Marevia (.vantrel)",
      nombreOrigen: texto(db.obtener("proyecto", "proyecto")?.nombre),
      conteo: {
        partidas: codigos.size,
        lineasApu: apu.filter(({ par }) => codigos.has(texto(par))).length,
        recursos: conCodigo(recursos).length,
      },
    };
  } finally {
    // Runs on success and on failure; the lists and counts are already built by then, as the
    // returned object is evaluated first.
    db.cerrar();
  }
}

async function deLibro(libro: readonly HojaLibro[], ruta: string): Promise<Contenido> {
  // Asked first, because whatever does not match is interpreted as an S10 budget.
  if (esLibro050(libro)) return deLibro050(libro, basename(ruta));
  const { previa, partidas, apu, recursos } = await enTramos(interpretarLibroS10(libro, ruta));
  const { conteo, encabezado, modoDetectado } = previa;
  return {
    partidas,
    apu,
    recursos,
    formato: modoDetectado === "completo" ? "Presupuesto S10 con APU (.xlsx)" : "Presupuesto S10 (.xlsx)",
    nombreOrigen: encabezado.nombre,
    conteo: { partidas: conteo.partidas, lineasApu: conteo.lineasApu, recursos: conteo.recursos },
    deS10: true,
  };
}

function deLibro050(libro: readonly HojaLibro[], archivo: string): Contenido {
  const { partidas, apu, recursos, proyecto } = leer050(libro).input;
  const conteo = {
    partidas: soloPartidas(partidas).length,
    lineasApu: apu.length,
    recursos: conCodigo(recursos).length,
  };
  // A workbook with only recursos, or only partidas, is accepted. Apu lines alone are not enough,
  // as they have nothing with a code to belong to.
  if (conteo.partidas + conteo.recursos === 0) {
    throw new ErrorUsuario(
      `No se pudo leer el catálogo desde "${archivo}": el libro no tiene partidas ni recursos con código.`,
    );
  }
  return {
    partidas,
    apu,
    recursos,
    conteo,
    formato: "Libro Excel Marevia",
    nombreOrigen: texto(proyecto.nombre),
  };
}
