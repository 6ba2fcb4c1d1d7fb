// Las tablas de la biblioteca, sus columnas y qué identifica a cada fila.

import { fieldOf } from "@marevia/shared/catalogo";
import { COLUMNAS_SYNC, TABLAS_BIBLIOTECA, type TablaBiblioteca } from "@marevia/shared/sync/tablas";
import { sha256 } from "../../db/archivo/archivos";
import type { BaseSql } from "../../db/filas/sqlite";
import type { Registro } from "../filas";

const columnasDe = (tabla: TablaBiblioteca): string[] =>
  Object.keys(COLUMNAS_SYNC[tabla]!).filter(columna => columna !== "ord");
const COLUMNAS = Object.fromEntries(TABLAS_BIBLIOTECA.map(tabla => [tabla, columnasDe(tabla)])) as Record<
  TablaBiblioteca,
  string[]
>;

const comunes = (tabla: "recursos" | "partidas" | "apu"): string[] =>
  COLUMNAS[`bib_${tabla}`].filter(columna => fieldOf(tabla, columna));
/** Lo que pasa de una obra a la biblioteca y al revés. */
export const CAMPOS_OBRA = {
  recursos: comunes("recursos"),
  partidas: comunes("partidas"),
  apu: comunes("apu"),
};

const DE_SISTEMA = ["id", "ord", "hlc", "deleted"];

/** Reemplaza la fila entera: los valores van en el orden de `valoresDe`. */
export const ESCRIBIR = Object.fromEntries(
  TABLAS_BIBLIOTECA.map(tabla => {
    const columnas = [...DE_SISTEMA, ...COLUMNAS[tabla]];
    const lista = columnas.map(columna => `"${columna}"`).join(", ");
    return [
      tabla,
      `INSERT OR REPLACE INTO ${tabla} (${lista}) VALUES (${columnas.map(() => "?").join(", ")})`,
    ];
  }),
) as Record<TablaBiblioteca, string>;

export const valoresDe = (tabla: TablaBiblioteca, fila: Registro): unknown[] =>
  COLUMNAS[tabla].map(columna => fila[columna] ?? null);

// ——— Identidad ———

const CLAVE_NATURAL: Record<TablaBiblioteca, readonly string[]> = {
  bib_recursos: ["cod"],
  bib_partidas: ["cod"],
  bib_apu: ["par", "ord"],
  iu_catalogo: ["base", "cod"],
  iu_valores: ["base", "area", "cod", "yyyymm"],
};

/** Dos equipos que escriben lo mismo escriben la misma fila. `alterno` vale cuando falta parte de la clave. */
export function idBiblioteca(tabla: TablaBiblioteca, fila: Registro, ord: number, alterno: string): string {
  const conDefectos: Registro = { ...fila, ord, base: fila.base || "1992" };
  const partes = CLAVE_NATURAL[tabla].map(columna => conDefectos[columna] ?? "");
  if (partes.includes("")) return alterno;
  return `b${sha256(Buffer.from(JSON.stringify([tabla, ...partes])))}`;
}

// ——— Esquema ———

const FIJAS = `
  CREATE TABLE IF NOT EXISTS outbox (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, tbl TEXT NOT NULL, row_id TEXT NOT NULL, hlc TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS meta (clave TEXT PRIMARY KEY, valor TEXT);
  CREATE TABLE IF NOT EXISTS conflictos_sync (id INTEGER PRIMARY KEY AUTOINCREMENT, contenido TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS bib_apu_par ON bib_apu (par);`;

const declarar = (tabla: TablaBiblioteca, columna: string): string =>
  `"${columna}" ${COLUMNAS_SYNC[tabla]![columna] === "num" ? "REAL" : "TEXT"}`;

/** Crea lo que falte; a las tablas de un archivo anterior les agrega sus columnas nuevas. */
export function prepararEsquema(base: BaseSql): void {
  base.transaccion(() => {
    for (const tabla of TABLAS_BIBLIOTECA) {
      base.guion(
        `CREATE TABLE IF NOT EXISTS ${tabla} (id TEXT PRIMARY KEY, ord REAL NOT NULL DEFAULT 0,
           hlc TEXT NOT NULL DEFAULT '', deleted INTEGER NOT NULL DEFAULT 0,
           ${COLUMNAS[tabla].map(columna => declarar(tabla, columna)).join(", ")})`,
      );
      const hay = new Set(
        base.filas<{ name: string }>(`PRAGMA table_info(${tabla})`).map(({ name }) => name),
      );
      for (const columna of COLUMNAS[tabla]) {
        if (!hay.has(columna)) base.guion(`ALTER TABLE ${tabla} ADD COLUMN ${declarar(tabla, columna)}`);
      }
    }
    for (const tabla of ["iu_valores", "iu_catalogo"]) {
      base.guion(`UPDATE ${tabla} SET base = '1992' WHERE base IS NULL OR base = ''`);
    }
    base.guion("DROP INDEX IF EXISTS iu_val_u");
    base.guion("CREATE UNIQUE INDEX iu_val_u ON iu_valores (base, area, cod, yyyymm)");
    base.guion(FIJAS);
  });
}

/** El sello más reciente de las filas, sin pasar de `limite`. */
export function ultimoSello(base: BaseSql, limite = "\uffff"): string | null {
  const sellos = TABLAS_BIBLIOTECA.map(tabla =>
    String(base.valor(`SELECT max(hlc) FROM ${tabla} WHERE hlc <= ?`, limite) ?? ""),
  );
  return sellos.sort().at(-1) || null;
}
