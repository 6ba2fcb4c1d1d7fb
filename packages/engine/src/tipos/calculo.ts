// Filas calculadas de presupuesto, contrato, fórmulas, reajuste y avances. Toda columna es una celda.
import type { Celda, Celdas, Dato } from "../util/valores";

/** Las tasas vigentes en una etapa del cálculo, como fracción. */
export interface Tasas {
  readonly gg: Celda;
  readonly ut: Celda;
  readonly igv: Celda;
}

export type CalcRecurso = Celdas<"est" | "idx">;

export type CalcMetrado = Celdas<"est" | "metrado" | "und">;

/** Columnas de una partida que no dependen de su análisis de precios. */
export interface CalcPartidaBase {
  niv: Celda;
  cap: Celda;
  padre: string;
  jore: Celda;
  met: Celda;
  ordcap: Celda;
  idx: Celda;
  clase: "partida" | "titulo" | "";
  /** El metrado viene de sus planillas. */
  conPlanilla: boolean;
  /** Lo que se observa de la fila antes de conocer su costo; "OK" cuando nada. */
  obs: string;
}

/** Lo que suman las líneas de análisis de una partida. */
export interface AnalisisPartida {
  lineas: number;
  parcial: Celda;
  observadas: readonly CalcApu[];
}

export interface CalcPartida {
  base: CalcPartidaBase;
  /** Solo en las filas de tipo Partida. */
  analisis: AnalisisPartida | null;
  pu: Celda;
  parcp: Celda;
  parc: Celda;
  est: Celda;
}

export interface CalcApu {
  desc: Celda;
  tipo: Celda;
  und: Celda;
  prec0: Celda;
  est: Celda;
  aporte: Celda;
  /** Parcial de mano de obra sobre el que se aplican las líneas "% MO". */
  pmo: Celda;
  precio: Celda;
  parcial: Celda;
  metpar: Celda;
  cantot: Celda;
  costot: Celda;
  /** Lugar entre las líneas de su partida del mismo tipo. */
  orden: Celda;
}

/** Una columna del presupuesto; también sirve para el resultado publicado. */
export interface Columna<T> {
  cd: T;
  gg: T;
  ut: T;
  sub: T;
  igv: T;
  tot: T;
}
export type ColumnaPresupuesto = Columna<Celda>;

/** Un capítulo con lo estimado, lo contratado y lo vigente. */
export type Capitulo = Celdas<"item" | "desc" | "subp" | "est" | "ori" | "vig" | "dif">;

export type CalcInsumo = Celdas<"cod" | "desc" | "tipo" | "und" | "iu" | "cant" | "precio" | "costo" | "inc">;

export interface FilaPropuesta {
  iu: Celda;
  desc: Celda;
  costo: Celda;
  inc: Celda;
  /** Monomio asignado al índice, o null. */
  mono: Celda;
  rank: Celda;
  clave: Celda;
}

export interface MonomioPropuesto {
  num: number;
  iu: Celda;
  desc: Celda;
  inc: Celda;
  coefRed: Celda;
  coef: Celda;
  estado: Celda;
}

export interface PropuestaPolinomica {
  filas: FilaPropuesta[];
  sinIu: FilaPropuesta;
  mono: MonomioPropuesto[];
  suma: Celda;
  sinMonomio: Celda;
  estado: Celda;
}

/** Fórmulas que usa el presupuesto y a cuál pertenece cada partida. */
export interface FormulasPresupuesto {
  multi: boolean;
  lista: string[];
  /** De código de partida en mayúsculas a su fórmula. */
  deCod: ReadonlyMap<string, string>;
}

/** El índice, o los índices ponderados, con que se reajusta un monomio. */
export interface IndiceMonomio {
  ius: { iu: string; desc: string; w: number | null }[];
  modo: string;
  obs: string;
}

export type CalcModificacion = Celdas<"val" | "csig" | "monto">;

export interface CalcModificaciones {
  filas: readonly CalcModificacion[];
  adic: Celda;
  ded: Celda;
  neto: Celda;
}

export type CalcContrato = Celdas<
  "cmod" | "cvig" | "cpres" | "val" | "mbase" | "mvig" | "cap" | "idx" | "idxap"
>;

export interface CalcPrograma {
  mvig: Celda;
  est: Celda;
  mprog: Celda;
  /** Monto de cada período de su tramo, que empieza en `ini`. */
  p: readonly Celda[];
  ini: number;
}

/** Lo que un avance muestra de su partida. */
export interface PartidaDelAvance {
  /** Posición en el contrato. */
  fcon: Celda;
  pu: Celda;
  cvig: Celda;
}

export interface CalcAvance {
  partida: PartidaDelAvance;
  per: Celda;
  acum: Celda;
  val: Celda;
  cval: Celda;
  cd: Celda;
}

/** Monto que pone al día una partida cuyo mayor metrado se aprobó después de un cierre. */
export interface AlDia {
  /** Posición de la partida en el contrato, desde 1. */
  fila: number;
  par: Dato;
  per: number;
  monto: number;
}

export type CalcAvances = CalcAvance[] & { alDia: AlDia[] };

/** Los dos o tres índices de un monomio ponderado; cada lista lleva una entrada por índice. */
export interface Ponderado {
  ius: Dato[];
  w: Dato[];
  io: Dato[];
  dic: Dato[];
  iad: Dato[];
  iam: Dato[];
  iaav: Dato[];
  /** Por período, desde el 1. */
  idx: Dato[][];
}

/** Un monomio de la fórmula de reajuste del contrato: siempre hay ocho. */
export interface FilaMonomio {
  num: number;
  elem: Dato;
  iu: Dato;
  coef: Dato;
  io: Dato;
  iad: Dato;
  iam: Dato;
  iaav: Dato;
  iu_dic25: Dato;
  /** Índice de cada período, desde el 1. */
  idx: Dato[];
  pond?: Ponderado;
}

export interface TerminosMonomio {
  elem: Celda;
  iad: Celda;
  iam: Celda;
  iaav?: Celda;
  p: Celda[];
}

export interface ReajusteInei {
  /** Hay factores de mano de obra. */
  conMo: boolean;
  kMoP: Celda[];
  /** Factores hasta el mes de una fecha (serie); el error cuando falta alguno. */
  kMoFecha(fecha: Celda): Celda;
  kFecha(fecha: Celda): Celda;
}

export interface ResultadoReajuste {
  rows: FilaMonomio[];
  est: Celda[];
  sumaCoef: Celda;
  estado: Celda;
  terms: TerminosMonomio[];
  kIad: Celda;
  kIam: Celda;
  /** Solo en la versión 2. */
  kIaav: Celda;
  /** K de cada período, desde el 1. */
  kP: Celda[];
  /** "Definitivo" o "Provisional" por período. */
  tipos: Dato[];
  /** K de los meses 1 a 60, también fuera del horizonte. */
  kMes: (number | null)[];
  inei?: ReajusteInei;
}

export interface FilaGgCalculada {
  id: string;
  tipo: "Fijo" | "Variable" | null;
  tiempo: number | null;
  parcial: number | null;
  est: string;
}

export interface DesagregadoGg {
  cd: number;
  ut: number;
  igv: number;
  plazo: number | null;
  filas: FilaGgCalculada[];
  fijos: number;
  variables: number;
  total: number;
  pctFijos: number | null;
  pctVariables: number | null;
  pct: number | null;
  ggvDiario: number | null;
  baseSubtotal: number | null;
  estado: string;
}

export interface TasasOferta {
  gg: number;
  ut: number;
  cd: number;
}
