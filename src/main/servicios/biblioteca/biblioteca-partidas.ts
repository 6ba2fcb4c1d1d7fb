// Partidas con su análisis que pasan de la biblioteca a una obra y de una obra a la biblioteca.
import { toIso } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { NOMBRES_IU } from "@marevia/shared/indices/iu";
import type { TablaBiblioteca } from "@marevia/shared/sync/tablas";
import type { FilaSql } from "../../db/filas/sqlite";
import type { ObraSesion } from "../../db/sesion";
import { clave, proyectoDe, type Registro, texto } from "../filas";
import { enSuLugar } from "../presupuesto/orden-partidas";
import { CAMPOS_OBRA } from "./biblioteca-esquema";
import type { FilasBiblioteca } from "./biblioteca-filas";
import { adaptarIuSegunBase } from "./biblioteca-iu";

type FilaGuardada = FilaSql & { id: string; ord: number };

/**
 * A listed column that the row lacks still gets its key, with undefined as its value.
 */
const tomar = (fila: Registro, campos: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(campos.map(campo => [campo, fila[campo]]));

const hoy = (): string => toIso(Date.now());

/**
 * Table and column names go into the SQL text itself, so they must be fixed names from the code,
 * as in each call here; only the value is bound. Sorting by ord and then rowid makes the first row
 * a stable choice when a caller takes just one.
 */
const vivas = ({ base }: FilasBiblioteca, tabla: TablaBiblioteca, campo: string, valor: string) =>
  base.filas<FilaGuardada>(
    `SELECT * FROM ${tabla} WHERE deleted = 0 AND "${campo}" = ? ORDER BY ord, rowid`,
    valor,
  );

/** También las borradas: la versión que se guarda dice de cada una que no está, aunque otro equipo todavía la tenga. */
export const lineasDe = ({ base }: FilasBiblioteca, par: string): string[] =>
  base.listas("SELECT id FROM bib_apu WHERE par = ?", par).map(([id]) => String(id));

/** Cómo escribe la obra cada código, por su clave. */
const codigosDe = (sesion: ObraSesion, fuente: "partidas" | "recursos"): ReadonlyMap<string, string> =>
  new Map(sesion.opcionesFuente(fuente).map(cod => [clave(cod), cod]));

/** Las líneas de la obra, que pueden citar un código con otras mayúsculas: la biblioteca las distingue. */
export function analisisDe(sesion: ObraSesion) {
  // Two codes that share a clave leave one entry in the map, the last one listed.
  const [partidas, recursos] = [codigosDe(sesion, "partidas"), codigosDe(sesion, "recursos")];
  // Returns copies with par and rec respelled as the project's own lists write them: a line citing
  // "mur" comes out as "MUR" if the list has "MUR". A code found in no list stays as the line has
  // it. guardarPartida relies on this to compare codes with ===.
  return sesion.db.listado("apu").map(linea => ({
    ...linea,
    par: partidas.get(clave(linea.par)) ?? linea.par,
    rec: recursos.get(clave(linea.rec)) ?? linea.rec,
  }));
}

// ——— De la biblioteca a la obra ———

export interface PartidaInsertada {
  cod: string;
  lineas: number;
  recursos: number;
}

/**
 * Gathers everything first and writes at the end, so both user errors are thrown before the
 * project is touched. Missing resources and index entries come along with the partida.
 */
export function insertarPartida(
  biblioteca: FilasBiblioteca,
  sesion: ObraSesion,
  datos: Registro,
): PartidaInsertada {
  const { db } = sesion;
  const buscada = texto(datos.cod);
  // The library is searched by exact code, while the duplicate check in the project compares by
  // clave.
  const [partida] = vivas(biblioteca, "bib_partidas", "cod", buscada);
  if (!partida) throw new ErrorUsuario(`La partida ${buscada} no está en la biblioteca.`);
  const cod = texto(datos.codNuevo) || buscada;
  if (db.listado("partidas").some(fila => clave(fila.cod) === clave(cod))) {
    throw new ErrorUsuario(`La obra ya tiene una partida con código ${cod}. Indique otro código.`);
  }

  const lineas = vivas(biblioteca, "bib_apu", "par", buscada);
  const enObra = codigosDe(sesion, "recursos");
  const baseIu = proyectoDe(sesion)?.base_io === "1992" ? "1992" : "2025";
  // Only resources the project lacks are brought, so those it already has keep their own data. The
  // Set drops repeated codes, and slice keeps one live row per code. A code without a live row in
  // the library adds no resource, though its line is still inserted.
  const recursos = [...new Set(lineas.map(({ rec }) => String(rec)))]
    .filter(rec => !enObra.has(clave(rec)))
    .flatMap(rec => vivas(biblioteca, "bib_recursos", "cod", rec).slice(0, 1))
    .map(recurso => ({
      ...tomar(recurso, CAMPOS_OBRA.recursos),
      iu: adaptarIuSegunBase(recurso.iu, baseIu),
    }));
  const iuEnObra = new Set(db.listado("iu").map(fila => texto(fila.cod)));
  // Resources without an index give null and are skipped; an index with no known name gets a
  // description such as "IU 39".
  const indices = [...new Set(recursos.map(({ iu }) => iu))]
    .filter(iu => iu !== null && !iuEnObra.has(iu))
    .map(iu => ({ cod: iu, desc: NOMBRES_IU[baseIu].get(iu!) ?? `IU ${iu}`, base: baseIu }));

  // The fields after the spread replace those copied from the library. Number.isFinite does not
  // convert, so an ord that arrives as text is ignored.
  const nueva = {
    ...tomar(partida, CAMPOS_OBRA.partidas),
    cod,
    item: texto(datos.item) || null,
    tipo: "Partida",
    subp: texto(datos.subp) || null,
    ...(Number.isFinite(datos.ord) ? { ord: datos.ord as number } : {}),
  };
  const analisis = lineas.map(linea => ({
    ...tomar(linea, CAMPOS_OBRA.apu),
    par: cod,
    rec: enObra.get(clave(linea.rec)) ?? linea.rec,
  }));
  // Lo que quedó de otra que se eliminó se sumaría al suyo.
  const anteriores = db.listado("apu").flatMap(({ id, par }) => (clave(par) === clave(cod) ? id : []));
  // Rows are written before those that cite them: indices, resources, the partida and finally its
  // analysis.
  sesion.edicionesJuntas(() => {
    if (indices.length > 0) sesion.guardarFilas("iu", indices, "Biblioteca: catálogo IU");
    if (recursos.length > 0) sesion.guardarFilas("recursos", recursos, "Biblioteca: recursos");
    sesion.guardarFilas("partidas", enSuLugar(sesion, [nueva]), "Biblioteca: partida");
    // Also runs when the new analysis is empty but old lines under this code must go.
    if (analisis.length + anteriores.length > 0)
      sesion.editarLote("apu", analisis, anteriores, "Biblioteca: APU");
  });
  // recursos counts those added to the project, not all those the analysis uses.
  return { cod, lineas: lineas.length, recursos: recursos.length };
}

// ——— De la obra a la biblioteca ———

export async function guardarPartida(
  biblioteca: FilasBiblioteca,
  sesion: ObraSesion,
  datos: Registro,
): Promise<{ cod: string; lineas: number }> {
  const { db } = sesion;
  const cod = texto(datos.cod);
  // Title rows never match, and the code must be written exactly as in the project.
  const partida = db.listado("partidas").find(fila => fila.tipo === "Partida" && fila.cod === cod);
  if (!partida) throw new ErrorUsuario(`No existe la partida ${cod} en la obra.`);
  const lineas = analisisDe(sesion).filter(({ par }) => par === cod);
  const usados = new Set(lineas.map(({ rec }) => rec));
  const marca = { origen: "Usuario", actualizado: hoy() };

  // What the library held under this code is deleted before the current version is written, so
  // lines that left the analysis do not survive.
  biblioteca.base.transaccion(() => {
    for (const { id } of vivas(biblioteca, "bib_partidas", "cod", cod)) biblioteca.borrar("bib_partidas", id);
    for (const id of lineasDe(biblioteca, cod)) biblioteca.borrar("bib_apu", id);
    const { categoria, etiquetas } = datos;
    // Saving again moves the partida to the end, because its ord is one above the current maximum.
    biblioteca.insertar(
      "bib_partidas",
      { ...partida, item: null, categoria, etiquetas, ...marca },
      biblioteca.ordMaximo("bib_partidas") + 1,
    );
    lineas.forEach((linea, i) => void biblioteca.insertar("bib_apu", linea, i + 1));
    // Only resources cited by the analysis are stored. One already in the library keeps its ord; a
    // new one takes 9999.
    for (const recurso of db.listado("recursos")) {
      if (!usados.has(recurso.cod)) continue;
      const [previo] = vivas(biblioteca, "bib_recursos", "cod", String(recurso.cod));
      biblioteca.insertar("bib_recursos", { ...recurso, ...marca }, previo?.ord ?? 9999);
    }
  });
  await biblioteca.publicar();
  return { cod, lineas: lineas.length };
}
