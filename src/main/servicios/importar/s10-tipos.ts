// Lo que se lee de las hojas de un libro de S10, antes de armar las filas de la obra.
export interface FilaPresupuestoS10 {
  /** Fila de la hoja, desde 1. */
  filaExcel: number;
  item: string;
  tipo: "Título" | "Partida";
  desc: string;
  und: string;
  /** Null si su celda está vacía: la partida queda por medir. */
  metrado: number | null;
  pu: number;
  /** El que dice la hoja. */
  parcial: number | null;
}

export interface LineaApuS10 {
  /** El rótulo bajo el que está: "Mano de obra", "Materiales"… */
  seccion: string;
  cod: string;
  desc: string;
  und: string;
  cuad: number | null;
  cant: number | null;
  precio: number | null;
  parcial: number | null;
}

/** El análisis de una partida o de una subpartida; sus cantidades son por unidad. */
export interface BloqueApuS10 {
  /** Fila del presupuesto a la que su ítem hace referencia. */
  filaPresupuestoRef: number | null;
  /** El ítem de la partida o el código de la subpartida. */
  identificador: string;
  rendMo: number | null;
  rendEq: number | null;
  jor: number;
  puCabecera: number | null;
  lineas: LineaApuS10[];
}

export interface InsumoS10 {
  cod: string;
  desc: string;
  und: string;
  precio: number | null;
  seccion: string;
}
