// Qué fila nombra cada código, número o ítem. Con los códigos cambiados por las filas que nombran, dos versiones de la obra
// se pueden comparar y juntar aunque en cada una se llamen distinto.
import { clave, texto } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type DefCampo, sustentadaPor, TABLE_NAMES, TABLES } from "@marevia/shared/catalogo";
import { padreDe } from "@marevia/shared/metrados/metrados-planilla";
import type { DatosSync } from "@marevia/shared/sync/filas";
import { tieneCitas } from "../../db/edicion/seguir-codigos";
import type { ObraDb } from "../../db/filas/obra-db";

/** La columna con que se nombra a las filas de cada tabla. */
const SE_LLAMAN: Readonly<Record<string, string>> = {
  ...Object.fromEntries(TABLE_NAMES.filter(tieneCitas).map(tabla => [tabla, "cod"])),
  bitacora: "asiento",
  cierres: "per",
};

/** De cada tabla, qué columna nombra a qué filas. */
const NOMBRA = new Map(
  Object.values(TABLES).map(({ name, fields }) => [
    name as string,
    (fields as readonly DefCampo[]).flatMap(({ key, cita = [] }) => {
      const citadas = cita.filter(tabla => tabla in SE_LLAMAN);
      return citadas.length > 0 ? [[key, citadas] as const] : [];
    }),
  ]),
);

export const columnasQueNombran = (tbl: string): readonly string[] =>
  (NOMBRA.get(tbl) ?? []).map(([columna]) => columna);

const MARCA = "\0";
/** Una fila nombrada y, de una partida, su lugar en el título. */
export interface Cita {
  tabla: string;
  id: string;
  resto: string;
}
export const marcar = (tabla: string, id: string, resto = ""): string =>
  MARCA + [tabla, id, resto].join(MARCA);
export function leerCita(valor: unknown): Cita | null {
  if (typeof valor !== "string" || !valor.startsWith(MARCA)) return null;
  const [, tabla = "", id = "", resto = ""] = valor.split(MARCA);
  return { tabla, id, resto };
}

const TITULO = "Título";
const lugarDe = (subp: unknown, item: string): string => `${clave(subp)} ${item}`;

/** Los nombres de la obra en un momento: no cambian aunque después se escriba en ella. */
export class Nombres {
  readonly #filas: ReadonlyMap<string, readonly FilaObra[]>;
  readonly #indices = new Map<string, ReadonlyMap<string, string>>();
  #titulos: ReadonlyMap<string, string> | undefined;

  constructor(db: ObraDb) {
    this.#filas = new Map(
      Object.keys(SE_LLAMAN).map(tabla => [tabla, db.listado(tabla) as readonly FilaObra[]]),
    );
  }

  /** La primera fila con cada nombre, ya marcada. */
  #marcas(tabla: string): ReadonlyMap<string, string> {
    let indice = this.#indices.get(tabla);
    if (!indice) {
      const filas = (this.#filas.get(tabla) ?? []).toReversed();
      indice = new Map(filas.map(fila => [clave(fila[SE_LLAMAN[tabla]!]), marcar(tabla, fila.id)]));
      this.#indices.set(tabla, indice);
    }
    return indice;
  }

  #titulo(subp: unknown, item: string): string | undefined {
    this.#titulos ??= new Map(
      (this.#filas.get("partidas") ?? []).flatMap(({ id, tipo, subp, item }) =>
        tipo === TITULO && item ? [[lugarDe(subp, texto(item)), id]] : [],
      ),
    );
    return item ? this.#titulos.get(lugarDe(subp, item)) : undefined;
  }

  /** La fila con lo que nombra cada columna en lugar de su código. */
  normal(tbl: string, data: Readonly<DatosSync>): DatosSync {
    const fila = { ...data };
    const dueno = tbl === "adjuntos" ? texto(data.ref_tbl) : sustentadaPor(tbl);
    const columna = tbl === "adjuntos" ? "ref_id" : "reg";
    if (dueno && data[columna]) fila[columna] = marcar(dueno, texto(data[columna]));
    for (const [campo, citadas] of NOMBRA.get(tbl) ?? []) {
      const nombre = clave(data[campo]);
      const tabla = nombre && citadas.find(una => this.#marcas(una).has(nombre));
      if (tabla) fila[campo] = this.#marcas(tabla).get(nombre)!;
    }
    if (tbl !== "partidas") return fila;
    const item = texto(data.item);
    const padre = this.#titulo(data.subp, padreDe(item));
    if (padre) {
      fila.item = marcar("partidas", padre, item.slice(padreDe(item).length));
      fila.subp = marcar("partidas", padre);
    }
    return fila;
  }
}

export const comoSeLlama = (tabla: string): string | undefined => SE_LLAMAN[tabla];

/** Entre lo perdido, la fila que nombraba cada código: después puede llamarse de otra manera. */
export const CITAS = "citas";
export function conCitas(pierde: DatosSync, normal: DatosSync): DatosSync {
  const citas = Object.entries(normal).flatMap(([columna, valor]) => {
    const cita = leerCita(valor);
    // Un período se nombra igual aunque se cierre otra vez.
    const seLlama = cita && cita.tabla !== "cierres" && comoSeLlama(cita.tabla);
    // El subpresupuesto de una partida es el de su título, y no se llama como él.
    if (columna === "subp" && cita?.tabla === "partidas") return [];
    return cita && seLlama && cita.resto === "" ? [[columna, [cita.tabla, cita.id]]] : [];
  });
  return citas.length > 0 ? { ...pierde, [CITAS]: JSON.stringify(Object.fromEntries(citas)) } : pierde;
}
