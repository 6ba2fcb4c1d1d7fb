// Filas internas del calendario de valorizaciones y de las hojas de control.
import type { Fila } from "@marevia/shared/catalogo";
import type { GUARDADOS } from "../entrada";
import type { Celda, Celdas } from "../util/valores";
import type { ResultadoReajuste } from "./calculo";
import type { ClaveResumen, ColumnaCal } from "./columnas-calendario";

/** Una fila del calendario en el cálculo; una columna que la versión no usa queda ausente. */
export type FilaCal = { per: number } & { [C in ColumnaCal]?: Celda };

/** Una fórmula de reajuste propia de un adicional o de un subpresupuesto (versión 2). */
export interface FormulaAdicional {
  key: string;
  rj: ResultadoReajuste;
  /** Base valorizada y programada del período que reajusta esta fórmula. */
  base(n: number): number;
  progBase(n: number): number;
}

export interface ControlCierre {
  per: number;
  ctrlv: Celda;
  integ: Celda;
  avq: Celda;
}

/** Con qué reglas se valoriza un período: las de hoy o las que regían en su cierre. */
export interface ModoPeriodo {
  origen: "hoy" | "cierre" | "inferido";
  reaj: boolean;
  /** El reajuste se paga en la liquidación y no en la valorización. */
  reajDif: boolean;
  inei: boolean;
  penVal: boolean;
  penAntesIgv: boolean;
  igv: number | null;
  independiente: boolean;
}

/** La parte de una valorización que corresponde a un documento. Se guarda en el cierre. */
export interface ParteValorizada {
  tipo: "OP" | "AD" | "MM";
  clave: string;
  titulo: string;
  cd: number;
  gg: number;
  ut: number;
  v: number;
  reaj: number;
  lineas: LineaParte[];
}

export interface LineaParte {
  cod: string;
  desc: string;
  subp: string;
  cant: number;
  monto: number;
  acum: number;
  gg: number;
  ut: number;
  reaj: number;
  formula: string;
}

export interface CalcLineaValorizacion {
  fila: Celda;
  item: Celda;
  cod: Celda;
  desc: Celda;
  und: Celda;
  cvig: Celda;
  pu: Celda;
  mvig: Celda;
  cant_ant: Celda;
  cant_act: Celda;
  cant_acum: Celda;
  saldo: Celda;
  pav: Celda;
  m_ant: Celda;
  m_act: Celda;
  m_acum: Celda;
  est: Celda;
  cant_pend: Celda;
  m_pend: Celda;
  cpres: Celda;
  cval_acum: Celda;
  cval_ant: Celda;
}

export interface CalcValorizacion {
  titulo: Celda;
  fechas: Celda;
  resumen: Celdas<ClaveResumen>;
  nota: Celda;
  firmas: Celdas<"residente" | "supervisor">;
  totales: Celdas<"mvig" | "m_ant" | "m_act" | "m_acum" | "m_pend">;
  /** El período está cerrado; el error cuando el corte no es válido. */
  perCerr: Celda;
  /** Posición, desde 0, de la fila de contrato de cada línea; -1 en una línea leída de un cierre. */
  conIdx: number[];
  t6: Celda;
  lineas: CalcLineaValorizacion[];
}

export interface DefRevision {
  id: string;
  lbl: string;
  crit: string;
  bloq: "Sí" | "No";
  tipo: "eq0" | "abs" | "info";
  hoja: string;
}

export interface DefCondicion {
  id: string;
  lbl: string;
}

export interface CalcRevision {
  defs: DefRevision[];
  B: Celda[];
  E: Celda[];
  /** Comprobaciones que bloquean el cierre. */
  C5: number;
  H9: string;
}

export type ClaveCierre = (typeof GUARDADOS)[number];

/** `fila` es la posición de la línea en el contrato. */
export type CalcDetalleCierre = Celdas<"fila" | Exclude<keyof Fila<"cierre_detalle">, "id" | "ord" | "subp">>;

export interface CalcCierre {
  /** Estado: "LISTO PARA CERRAR" cuando el período puede cerrarse. */
  C8: Celda;
  /** Estado de cada condición, en el orden de su tabla. */
  E: Celda[];
  /** Período por cerrar. */
  A20: Celda;
  resumen: Celdas<ClaveCierre>;
  /** Una fila por partida aprobada. */
  detalle(): CalcDetalleCierre[];
}

export interface FilaReajusteDiferido {
  per: number;
  pagado: boolean;
  base: number;
  reg: number;
  neto: number;
  tasaIgv: number;
  igv: number;
  total: number;
}

export interface ParteAmortizacionPendiente {
  adelanto: "directo" | "para materiales" | "por avance";
  pendiente: number;
  criterio: "nada" | "amortizado" | "ultima" | "sin";
  per: number | null;
  factor: number;
  monto: number;
}

export interface DetallePenalidades {
  regla: string;
  monto: number | null;
  plazo: number | null;
  f: number | null;
  valor: number | null;
  diaria: number | null;
  dias: number;
  mora: number | null;
  otras: number | null;
  aplicadas: number | null;
  tope: number | null;
  topeOtras: number | null;
  topePct: number;
  topePrograma: boolean;
  enValorizaciones: number | null;
  porDescontar: number | null;
  porDescontarSaldo: number | null;
  antesIgv: boolean;
}

/** Costo directo ejecutado en un período sin cerrar. */
export interface EjecutadoAbierto {
  per: number;
  cd: number;
}

export interface PagoDelPeriodo {
  per: number;
  importe: number;
}

export interface CalcLiquidacion {
  valores: { [clave: string]: Celda };
  estado: Celda;
  firmas: Celdas<"residente" | "supervisor">;
  abiertos: readonly EjecutadoAbierto[];
  igvRetenido: readonly PagoDelPeriodo[];
  penalidades?: DetallePenalidades;
  reajusteDiferido?: FilaReajusteDiferido[];
}

export interface CalcInforme {
  titulo: Celda;
  izquierda: Celdas<ClaveIzquierda>;
  derecha: Celdas<ClaveDerecha>;
  lectura: Celda;
  firmas: Celdas<"residente" | "supervisor">;
}
export type ClaveIzquierda = "cdvig" | "cdpa" | "cdea" | "avance" | "spi" | "cra" | "cpi";
export type ClaveDerecha = "v" | "reajNeto" | "amort" | "sub" | "igv" | "tot" | "ret" | "neto";

export type ClaveKpi = "contrato" | "avance" | "neto" | "spi" | "cpi";

export interface CalcPanel {
  titulo: Celda;
  estado: Celda;
  kpis: Celdas<ClaveKpi | `${ClaveKpi}Sub`>;
  capCat: Celda[];
  capVal: Celda[];
  costoTipo: Celda[];
}
