// Lo que informes y libros leen de una obra: la sesión abierta, o unas filas que se presentan como ella.
import type { ValorFila } from "@marevia/shared/tipos";
import type { ObraDb } from "./obra-db";

type Lecturas = "listado" | "listar" | "obtener" | "contar" | "columnas" | "conMemoria";

export interface SesionLectura {
  readonly nombre: string;
  readonly db: Pick<ObraDb, Lecturas> & { readonly version?: number };
}

type FilaSuelta = { readonly id: string } & { readonly [campo: string]: ValorFila };

/** Filas ya leídas, o de un cálculo aparte. Nada se escribe en ninguna parte. */
export function sesionDeFilas(filasDe: (tabla: string) => readonly FilaSuelta[], nombre = ""): SesionLectura {
  const db = {
    listado: filasDe,
    listar: (tabla: string) => filasDe(tabla).map(fila => ({ ...fila })),
    obtener: (tabla: string, id: string) => filasDe(tabla).find(fila => String(fila.id) === id) ?? null,
    contar: (tabla: string) => filasDe(tabla).length,
    columnas: (tabla: string, campos: readonly string[]) =>
      filasDe(tabla).map(fila => Object.fromEntries(campos.map(campo => [campo, fila[campo] ?? null]))),
    conMemoria: <R>(leer: () => R): R => leer(),
  };
  return { nombre, db: db as SesionLectura["db"] };
}
