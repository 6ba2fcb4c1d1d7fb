// Las formas que comparten las hojas del motor. Solo tipos.
import type { ClaveLista, FilaEntrada, FilaNorm } from "./entrada";

export type { ClaveLista, ClaveNorm, FilaEntrada, FilaNorm } from "./entrada";
export type * from "./tipos/calculo";
export type * from "./tipos/columnas-calendario";
export type * from "./tipos/control";
export type * from "./tipos/resultado";
export type { Salida } from "./util/salida";
export type { Celda, Celdas, Dato, Valor } from "./util/valores";

/**
 * Una obra completa: cada clave trae las filas vivas de su tabla, en el orden de pantalla. Una lista congelada
 * promete que tampoco cambian sus filas: solo entonces se recuerda lo que se calcula de ella.
 */
export type ObraInput = { readonly proyecto: FilaEntrada } & {
  readonly [K in ClaveLista]: readonly FilaEntrada[];
};

/** Lo que puede llegar al motor: una clave ausente cuenta como lista vacía. */
export type EntradaParcial = { readonly [K in keyof ObraInput]?: ObraInput[K] | null };

export interface OpcionesCalculo {
  /** Fecha ISO de la evaluación. */
  hoy: string;
  /** Período de corte que reemplaza al de la obra. */
  corte?: number | null;
}

export type FilaIu = FilaNorm<"iu">;
export type FilaRecurso = FilaNorm<"recursos">;
export type FilaPartida = FilaNorm<"partidas">;
export type FilaApu = FilaNorm<"apu">;
export type FilaMetrado = FilaNorm<"metrados">;
export type FilaContrato = FilaNorm<"contrato">;
export type FilaModificacion = FilaNorm<"modificaciones">;
export type FilaPrograma = FilaNorm<"programa">;
export type FilaAvance = FilaNorm<"avances">;
export type FilaCosto = FilaNorm<"costos">;
export type FilaCobro = FilaNorm<"cobros">;
export type FilaBitacora = FilaNorm<"bitacora">;
export type FilaCierre = FilaNorm<"cierres">;

/** Lo que devuelve una operación del motor: las filas que el llamador debe guardar, o por qué no procede. */
export type ResultadoOperacion =
  | { ok: false; mensaje: string; detalle: string; confirmar?: string }
  | {
      ok: true;
      mensaje: string;
      /** Filas completas por tabla, que se insertan o reemplazan por `id`. */
      upserts: Record<string, FilaSalida[]>;
      /** Ids que se borran, por tabla. */
      deletes: Record<string, string[]>;
      per?: number;
      respaldo?: string;
    };

/** Una fila que el motor propone guardar. */
export type FilaSalida = { id: string; ord: number } & { [campo: string]: string | number | null };

export interface OpcionesOperacion {
  /** Fecha y hora local de la operación. */
  fecha: string;
  usuario: string;
  newId?: () => string;
}
