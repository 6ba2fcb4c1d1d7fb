// El catálogo completo: toda tabla que dan estos archivos, con lo que dice de sí misma, es de la obra.

import type { DefCampo, DefTabla } from "./campos";
import * as cierre from "./cierre";
import * as contrato from "./contrato";
import * as ejecucion from "./ejecucion";
import * as presupuesto from "./presupuesto";
import * as proyecto from "./proyecto";
import * as sustento from "./sustento";

export type { DefCampo, DefTabla, TipoCampo } from "./campos";
export { LISTAS } from "./listas";
export * from "./rotulos";

export const TABLES = { ...proyecto, ...presupuesto, ...contrato, ...sustento, ...ejecucion, ...cierre };

export type NombreTabla = keyof typeof TABLES;
type Valor<K> = K extends "num" | "pct" | "int"
  ? number | null
  : K extends "blob"
    ? Uint8Array | null
    : K extends "any"
      ? string | number | null
      : string | null;
type CampoDe<T extends NombreTabla> = (typeof TABLES)[T]["fields"][number];
/** Una fila como la devuelven las lecturas: Fila<"partidas">["metd"] es number | null. */
export type Fila<T extends NombreTabla> = { id: string; ord: number } & {
  [C in CampoDe<T> as C["key"]]: Valor<C["kind"]>;
};

/** Lo que admite un campo de texto: si es de lista, solo sus opciones. */
export type Opcion<T extends NombreTabla, C> =
  Extract<CampoDe<T>, { readonly key: C }> extends { readonly opciones: readonly (infer O)[] } ? O : string;

/** Valores que el programa pone en una fila. */
export type Valores<T extends NombreTabla> = {
  readonly [C in Exclude<keyof Fila<T>, "id" | "ord">]?: Opcion<T, C> | Exclude<Fila<T>[C], string>;
};

export const TABLE_NAMES = Object.keys(TABLES) as NombreTabla[];

/** Las que no quedan como estaban al cerrar un mes. */
export const tablasQueSiguen = (cuando: DefTabla["sigue"]): readonly NombreTabla[] =>
  TABLE_NAMES.filter(nombre => (TABLES[nombre] as DefTabla).sigue === cuando);

export const isTableName = (valor: unknown): valor is NombreTabla =>
  typeof valor === "string" && Object.hasOwn(TABLES, valor);

/** Vacías, si no es una tabla. */
export const marcasDe = (tabla: string): Partial<DefTabla> => (isTableName(tabla) ? TABLES[tabla] : {});

type Cita = readonly [tabla: NombreTabla, campo: string];
const NOMBRAN = new Map<string, Cita[]>();
for (const tabla of TABLE_NAMES)
  for (const { key, cita = [] } of TABLES[tabla].fields as readonly DefCampo[])
    for (const citada of cita) NOMBRAN.set(citada, [...(NOMBRAN.get(citada) ?? []), [tabla, key]]);

/** Los campos con que otras filas, o las suyas, nombran a las de esa tabla. */
export const quienesNombran = (tabla: string): readonly Cita[] => NOMBRAN.get(tabla) ?? [];

const CAMPOS = new Map<string, Map<string, DefCampo>>(
  TABLE_NAMES.map(n => [n, new Map(TABLES[n].fields.map(c => [c.key, c as DefCampo]))]),
);

export const fieldOf = (tabla: string, clave: string): DefCampo | undefined => CAMPOS.get(tabla)?.get(clave);

/** Las tablas que escribe el usuario: ni los cierres ni el registro. */
export const TABLAS_EDITABLES = TABLE_NAMES.filter(nombre => marcasDe(nombre).cierre !== "operacion");

const editables: ReadonlySet<string> = new Set(TABLAS_EDITABLES);
export const esEditable = (tabla: string): tabla is NombreTabla => editables.has(tabla);

export const admiteSustentos = (tabla: string): boolean => marcasDe(tabla).sustentos === true;

/** La tabla de lo que mide una planilla. */
export const sustentadaPor = (planilla: string): string | undefined => marcasDe(planilla).mide;
const PLANILLAS = new Map(TABLE_NAMES.map(nombre => [sustentadaPor(nombre), nombre]));
/** La planilla que mide las filas de una tabla. */
export const tablaSustentoDe = (tabla: string): NombreTabla | undefined => PLANILLAS.get(tabla);
