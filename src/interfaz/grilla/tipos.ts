// Formas que comparten la grilla, sus distribuciones de columnas y las pantallas.

import type { NombreTabla } from "@marevia/shared/catalogo";
import type { DefCampo } from "@marevia/shared/catalogo/campos";
import type { Ref } from "react";

export type TipoColumna =
  "texto" | "codigo" | "memo" | "num" | "int" | "pct" | "mix" | "fecha" | "fechahora" | "lista" | "estado";

export interface FilaGrilla {
  id: string;
  /** Fila de un período cerrado o generada: no se edita, no se pega en ella ni se borra. */
  _bloq?: boolean;
  _tipo?: string;
  _nivel?: number;
  /** En la línea de fila nueva, el id de la fila que ya se creó. */
  _idReal?: string;
  /** Su copia en una fila nueva repite lo que ella guarda, y además esto, que no está en sus columnas. */
  _copia?: Readonly<Record<string, unknown>>;
  [campo: string]: unknown;
}

export interface ColumnaGrilla {
  campo: string;
  titulo: string;
  tipo: TipoColumna;
  /** Ancho preferido en píxeles. */
  ancho?: number;
  dec?: number;
  entrada?: boolean;
  bloqueada?: boolean;
  oculta?: boolean;
  /** Solo se muestra cuando alguna fila trae un valor en ella. */
  siDatos?: boolean;
  /** Trámite o registro ante el Estado: no se muestra en una obra privada. */
  soloPublica?: boolean;
  /** La descripción: toma el ancho que sobra. */
  crecer?: boolean;
  /** Su texto se corre según el nivel de la fila. */
  corrida?: boolean;
  /**
   * Lo que se viene a ver: si la hoja no cabe, se queda en su borde derecho. Donde ninguna lo dice, el estado
   * y los últimos totales.
   */
  aLaVista?: boolean;
  total?: boolean;
  clase?: (valor: unknown, fila: FilaGrilla) => string | undefined;
  editableEn?: (fila: FilaGrilla) => boolean;
  /** `editableEn` lo sabe por lo que se va escribiendo, antes de que la fila exista. */
  tambienEnNueva?: true;
  opciones?: readonly string[];
  /** Nombre de la lista de códigos que ofrece la cabecera de la vista. */
  fuente?: string;
  /** Campo que se guarda, cuando no es el que se muestra. */
  campoGuardar?: string;
  formato?: (valor: unknown, fila: FilaGrilla) => string;
  /** Cambios sobre el campo del catálogo que valida la columna. */
  def?: Partial<DefCampo>;
  /** Explicación que se añade al globo del encabezado. */
  ayuda?: string;
  /** De dónde sale lo que no se escribe, o no en esa fila: «es el precio del insumo en Recursos». */
  origen?: string | ((fila: FilaGrilla) => string);
}

/** Fila parcial que se guarda: con `id` actualiza, sin él inserta. */
export type FilaParcial = { id?: string } & Record<string, unknown>;

export type GuardarFilas = (filas: FilaParcial[], etiqueta: string) => Promise<boolean>;

export interface ApiGrilla {
  filasSeleccionadas(): FilaGrilla[];
  /** Alguna fila se está escribiendo. */
  readonly escribe: boolean;
  buscar(texto: string): void;
  enfocar(): void;
  scrollX(posicion: number): void;
  /** Sin mover el foco de donde se está trabajando. */
  elegir(id: string): void;
  irAFila(id: string): void;
}

export interface PropsGrilla {
  id: string;
  tabla?: NombreTabla;
  columnas: readonly ColumnaGrilla[];
  filas: readonly FilaGrilla[];
  editable?: boolean;
  filaNueva?: boolean;
  /** Las filas las pone la pantalla, estén o no en la tabla: ninguna se borra mientras se edita. */
  filasFijas?: boolean;
  valoresNuevaFila?: Record<string, unknown>;
  contextoNueva?: string;
  opciones?: Readonly<Record<string, readonly string[]>>;
  /** Si la pantalla no lo decide, los filtros se abren al buscar en la grilla. */
  verFiltros?: boolean;
  onFiltros?: (activos: number) => void;
  apiRef?: Ref<ApiGrilla>;
  claseFila?: (fila: FilaGrilla) => string | undefined;
  vacio?: string;
  contexto?: (fila: FilaGrilla) => string;
  onSeleccionar?: (fila: FilaGrilla) => void;
  /** Qué filas se están escribiendo: lo que todavía les falta no es una falla hasta dejarlas. */
  onEnCurso?: (ids: readonly string[]) => void;
  onEliminarFilas?: (filas: FilaGrilla[]) => void;
  onGuardar?: GuardarFilas;
  seleccion?: string | null;
  revelarFila?: string | null;
  /** La primera vez se abre por las últimas filas: lo que se anota cada día. */
  porElFinal?: boolean;
  altura?: number | string;
  sinCabecera?: boolean;
  onScrollX?: (posicion: number) => void;
}

/** La altura con que una grilla muestra todas sus filas. */
export const ALTO_FILAS = "var(--gr-entera)";

/** Id de la línea en que se escribe una fila nueva; siempre es la última. */
export const ID_FILA_NUEVA = "__nueva__";

export const SIN_FILAS = "Sin filas registradas.";

/** Lo recibe una grilla cuando se pide buscar y la pantalla no tiene dónde. */
export const EVENTO_BUSCAR = "buscar-en-columnas";

/** Ancho mínimo de cada tipo de columna, en píxeles. */
export const ANCHO_MIN_COLUMNA: Readonly<Partial<Record<TipoColumna, number>>> = {
  num: 64,
  int: 48,
  pct: 64,
  mix: 56,
  fecha: 88,
  fechahora: 124,
  lista: 72,
  codigo: 56,
  texto: 48,
  memo: 160,
  estado: 96,
};

/** Píxeles de una columna de tantos caracteres. */
export const anchoColumna = (caracteres: number): number => Math.round(caracteres * 7.2 + 10);
