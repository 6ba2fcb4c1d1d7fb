// Formas que comparten la base de datos, las reglas, el motor y la página.

/** Valor de una columna: texto, número o bytes; lo vacío es null. */
export type ValorFila = string | number | Uint8Array | null;

/** Una fila viva, sin sello ni marca de borrado. */
export type FilaObra = { id: string; ord: number } & { [campo: string]: ValorFila };

/** Lo que cambió una escritura: `antes` null es un alta, `despues` null un borrado. */
export interface CambioFila {
  tbl: string;
  id: string;
  antes: FilaObra | null;
  despues: FilaObra | null;
}

/** Vista de solo lectura de la obra que reciben las reglas; ve la escritura que se examina. */
export interface LectorObra {
  listar(tabla: string): readonly FilaObra[];
  obtener(tabla: string, id: string): FilaObra | null;
  /** Las filas que tenía la tabla al cerrar ese mes. */
  alCerrar?(tabla: string, per: number): readonly FilaObra[];
}

/** Cambios documentados que levantan una regla. */
export interface PermisosRegla {
  para(tabla: string, campo?: string): boolean;
  formula(): boolean;
  indices(): boolean;
  /** El tipo de los índices de ese período cerrado volvió a «Provisional», y con él se corrigieron. */
  provisionales?(per: number): boolean;
}
