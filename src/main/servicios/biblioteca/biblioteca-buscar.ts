// Buscar partidas y recursos en la biblioteca, y el precio de referencia que se muestra con ellos.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { normaliza } from "@marevia/shared/texto/valores";
import type { BaseSql } from "../../db/filas/sqlite";

/**
 * What callers receive: completar replaces null cod, desc and und with "", while categoria, origen
 * and pu may still be null.
 */
interface ItemBiblioteca {
  id: string;
  cod: string;
  desc: string;
  und: string;
  categoria: string | null;
  origen: string | null;
  /** Líneas de su análisis. */
  lineas: number;
  /** Precio unitario de referencia; el de la obra lo da el motor. */
  pu: number | null;
}
interface RecursoBiblioteca {
  id: string;
  cod: string;
  desc: string;
  tipo: string;
  und: string;
  precio: number | null;
  iu: string | null;
  origen: string | null;
}
export interface ResultadoBiblioteca {
  partidas: ItemBiblioteca[];
  recursos: RecursoBiblioteca[];
}

/**
 * The row as stored, where anything but the id may be missing.
 */
interface Partida {
  id: string;
  cod: string | null;
  desc: string | null;
  und: string | null;
  rend: number | null;
  jor: number | null;
  categoria: string | null;
  origen: string | null;
}
/**
 * par and rec hold the cod of the partida and of the resource, not their ids. met decides which
 * fields count: cuad for "Cuadrilla", pct for "% MO", and cant with desp for the rest.
 */
interface Linea {
  par: string;
  rec: string | null;
  met: string | null;
  cant: number | null;
  cuad: number | null;
  pct: number | null;
  desp: number | null;
}
type Recurso = Omit<RecursoBiblioteca, "desc" | "tipo" | "und"> &
  Record<"desc" | "tipo" | "und", string | null>;

/**
 * Deleted rows stay in the tables with a mark, so each query has to carry this condition.
 */
const VIVAS = "deleted = 0";
/**
 * rowid breaks ties when ord is repeated or null; without it, a LIMIT could cut at a different row
 * each time.
 */
const EN_ORDEN = "ORDER BY ord, rowid";
const PARTIDA = 'id, cod, "desc", und, rend, jor, categoria, origen';
const RECURSO = 'id, cod, "desc", tipo, und, precio, iu, origen';

// ——— Buscar ———

/** SQLite solo iguala mayúsculas sin tilde; «albañilería» también tiene que hallar ALBAÑILERÍA. */
const SIN_TILDE = ["áÁa", "éÉe", "íÍi", "óÓo", "úÚu", "üÜu", "ñÑn"];
/**
 * Nests two replace calls per letter, so ALBAÑILERÍA becomes ALBAnILERiA, and LIKE already ignores
 * case in plain letters. coalesce makes a null column behave as empty text. The column name goes
 * into the SQL as it is, so it must be a constant.
 */
const plegada = (columna: string): string =>
  SIN_TILDE.reduce(
    (sql, [min, may, letra]) => `replace(replace(${sql}, '${min}', '${letra}'), '${may}', '${letra}')`,
    `coalesce("${columna}", '')`,
  );

/**
 * Adds one placeholder per column, so the pattern must be passed as many times as there are
 * columns: three for partidas, two for resources. The outer parentheses keep the OR from escaping
 * the deleted filter.
 */
const contiene = (...columnas: string[]): string =>
  `(${columnas.map(columna => `${plegada(columna)} LIKE ? ESCAPE '!'`).join(" OR ")})`;

const BUSCAR_PARTIDAS = `SELECT ${PARTIDA} FROM bib_partidas
  WHERE ${VIVAS} AND ${contiene("cod", "desc", "categoria")} ${EN_ORDEN} LIMIT ?`;
const BUSCAR_RECURSOS = `SELECT ${RECURSO} FROM bib_recursos
  WHERE ${VIVAS} AND ${contiene("cod", "desc")} ${EN_ORDEN} LIMIT ?`;

const LIMITE = 30;

/** Con `literal`, "%" y "_" se buscan a sí mismos; sin él, son los comodines de siempre. */
export function buscar(
  base: BaseSql,
  texto: string,
  limite: number = LIMITE,
  literal = false,
): ResultadoBiblioteca {
  // 2.9 becomes 2, -5 becomes 1 and 9000 becomes 5000; NaN and infinity fall back to 30. The
  // minimum matters because SQLite reads a negative LIMIT as no limit.
  const cuantos = Number.isFinite(limite) ? Math.min(Math.max(Math.trunc(limite), 1), 5000) : LIMITE;
  // "!" is the escape character, so it is escaped in both modes. With literal, "50%" becomes
  // "%50!%%", where only the outer signs are wildcards.
  const patron = `%${normaliza(texto).replace(literal ? /[!%_]/g : /!/g, "!$&")}%`;
  const partidas = base.filas<Partida>(BUSCAR_PARTIDAS, patron, patron, patron, cuantos);
  const recursos = base.filas<Recurso>(BUSCAR_RECURSOS, patron, patron, cuantos);
  return {
    partidas: completar(base, partidas),
    recursos: recursos.map(r => ({ ...r, desc: r.desc ?? "", tipo: r.tipo ?? "", und: r.und ?? "" })),
  };
}

const VACIAS = new Set(["y", "de", "del", "la", "en"]);
/**
 * "muro de ladrillo" gives muro and ladrillo. A text made only of connecting words gives an empty
 * list, which buscarParaIa must handle, since every() on an empty list would accept all the
 * partidas.
 */
const palabras = (texto: string): string[] =>
  normaliza(texto)
    .split(/[^a-z0-9]+/)
    .filter(palabra => palabra && !VACIAS.has(palabra));

/** Para el asistente, que no nombra las partidas letra por letra: si nada coincide, basta con las palabras. */
export function buscarParaIa(base: BaseSql, dado: string): ResultadoBiblioteca {
  const texto = dado.trim().slice(0, 250);
  const exacto = buscar(base, texto, LIMITE, true);
  const pedidas = palabras(texto);
  // Only missing partidas lead to the word search; resources found do not prevent it. A text with
  // "%" or "_" stays with the literal result.
  if (pedidas.length === 0 || /[%_]/.test(texto) || exacto.partidas.length > 0) return exacto;
  const halladas = base
    .filas<Partida>(`SELECT ${PARTIDA} FROM bib_partidas WHERE ${VIVAS} ${EN_ORDEN}`)
    .filter(({ cod, desc }) => {
      // Whole words count, in any order: "ladrillo muro" finds "Muro de ladrillo", but "ladri"
      // does not.
      const suyas = new Set(palabras(`${cod ?? ""} ${desc ?? ""}`));
      return pedidas.every(palabra => suyas.has(palabra));
    });
  // The cut comes before completar, so analyses are read for 30 partidas at most. The resources
  // are still those of the literal search.
  return { ...exacto, partidas: completar(base, halladas.slice(0, LIMITE)) };
}

// ——— Composición y precio ———

const MAX_LINEAS = 25;

export interface DetalleApuBiblioteca
  extends Pick<Partida, "cod" | "desc" | "und" | "rend" | "jor" | "origen"> {
  /**
   * recurso is null when the line points to no live resource.
   */
  lineas: (Omit<Linea, "par"> & { recurso: Pick<Recurso, "desc" | "und" | "tipo" | "precio"> | null })[];
  omitidas: number;
}

export function detalleParaApu(base: BaseSql, codigo: string): DetalleApuBiblioteca | null {
  const partida = partidaDe(base, codigo);
  if (!partida) return null;
  const { lineas, recursos } = analisisDe(base, [codigo]);
  const suyas = lineas.get(codigo) ?? [];
  const { cod, desc, und, rend, jor, origen } = partida;
  return {
    cod,
    desc,
    und,
    rend,
    jor,
    origen,
    lineas: suyas.slice(0, MAX_LINEAS).map(({ par: _, ...linea }) => {
      const r = recursos.get(linea.rec ?? "");
      return { ...linea, recurso: r ? { desc: r.desc, und: r.und, tipo: r.tipo, precio: r.precio } : null };
    }),
    omitidas: Math.max(0, suyas.length - MAX_LINEAS),
  };
}

/**
 * null covers two cases: there is no such partida, or it has no lines to price.
 */
export function puEstimado(base: BaseSql, codigo: string): number | null {
  const partida = partidaDe(base, codigo);
  return partida ? completar(base, [partida])[0]!.pu : null;
}

/**
 * If several live partidas share the code, the first in order is used.
 */
const partidaDe = (base: BaseSql, codigo: string): Partida | undefined =>
  base.fila<Partida>(
    `SELECT ${PARTIDA} FROM bib_partidas WHERE ${VIVAS} AND cod = ? ${EN_ORDEN} LIMIT 1`,
    codigo,
  );

interface Analisis {
  lineas: ReadonlyMap<string, readonly Linea[]>;
  recursos: ReadonlyMap<string, Recurso>;
}

/** Los análisis de varias partidas y los recursos que usan, leídos de una vez. */
function analisisDe(base: BaseSql, codigos: readonly (string | null)[]): Analisis {
  // The codes travel as a single JSON parameter, so their number does not change the SQL or run
  // into the limit on placeholders.
  const filas = base.filas<Linea>(
    `SELECT par, rec, met, cant, cuad, pct, desp FROM bib_apu
     WHERE ${VIVAS} AND par IN (SELECT value FROM json_each(?)) ${EN_ORDEN}`,
    JSON.stringify(codigos),
  );
  // The Set avoids repeating resources shared by several lines. A null rec ends up as NULL inside
  // the IN, where it matches nothing.
  const recursos = base.filas<Recurso>(
    `SELECT ${RECURSO} FROM bib_recursos WHERE ${VIVAS} AND cod IN (SELECT value FROM json_each(?)) ${EN_ORDEN}`,
    JSON.stringify([...new Set(filas.map(({ rec }) => rec))]),
  );
  return {
    lineas: agruparPor(filas, ({ par }) => par),
    recursos: new Map(recursos.map(r => [r.cod, r])),
  };
}

function completar(base: BaseSql, partidas: readonly Partida[]): ItemBiblioteca[] {
  // One call for the whole list, instead of two queries for each partida.
  const { lineas, recursos } = analisisDe(
    base,
    partidas.map(({ cod }) => cod),
  );
  return partidas.map(partida => {
    const { id, cod, desc, und, categoria, origen } = partida;
    const suyas = lineas.get(cod ?? "") ?? [];
    return {
      id,
      cod: cod ?? "",
      desc: desc ?? "",
      und: und ?? "",
      categoria,
      origen,
      lineas: suyas.length,
      pu: precioDe(partida, suyas, recursos),
    };
  });
}

/**
 * Example with rend 10 and jor 8: a crew of 1 at 25 costs 1 × 8 / 10 × 25 = 20; a material of 2
 * with desp 0.05 at 10 costs 21; a "% MO" line with pct 0.03 adds 0.03 × 20 = 0.60. The total is
 * 41.60.
 */
function precioDe(partida: Partida, lineas: readonly Linea[], recursos: Analisis["recursos"]): number | null {
  // No analysis means no price, which is not the same as a price of 0.
  if (lineas.length === 0) return null;
  // With || a jor of 0 also becomes 8, not just a null one.
  const jor = partida.jor || 8;
  const rend = partida.rend ?? 0;
  const costos = lineas
    .filter(({ met }) => met !== "% MO")
    .map(({ met, cuad, cant, desp, rec }) => {
      // Without a positive rend there is nothing to divide by, and the crew line costs 0.
      const porCuadrilla = rend > 0 ? ((cuad ?? 0) * jor) / rend : 0;
      const cantidad = met === "Cuadrilla" ? porCuadrilla : (cant ?? 0) * (1 + (desp ?? 0));
      const recurso = recursos.get(rec ?? "");
      return { costo: cantidad * (recurso?.precio ?? 0), deMano: recurso?.tipo === "Mano de obra" };
    });
  const suma = (filas: typeof costos) => filas.reduce((total, { costo }) => total + costo, 0);
  const mano = suma(costos.filter(({ deMano }) => deMano));
  // These lines were left out of costos because their base is the labour total, known only after
  // the others are added.
  const porcentajes = lineas.reduce((total, { met, pct }) => total + (met === "% MO" ? (pct ?? 0) : 0), 0);
  // importeVisible is applied once, to the final sum, so the partial costs keep their decimals
  // until then.
  return importeVisible(suma(costos) + porcentajes * mano);
}
