// El cuadro F-01 de la liquidación: lo que corresponde por cada concepto, lo que ya se reconoció y lo que se cobró.

/** Conceptos que otras partes buscan por su clave. */
export type ClaveF01 =
  | "valorizacion"
  | "reajuste"
  | "amortizacion"
  | "mgg"
  | "mcd"
  | "saldoGG"
  | "incentivo"
  | "penalidades"
  | "otro"
  | "amortPendiente"
  | "intereses"
  | "supervision"
  | "utilidad"
  | "subsanacion"
  | "retencion"
  | "pagosLiq"
  | "igv"
  | "garantia"
  | "cuentaMancomunada"
  | "redondeoUtilidad"
  | "subtotal"
  | "total"
  | "neto";

/** El impuesto de lo que falta reconocer de un concepto. */
interface DetalleIgvF01 {
  dif: number;
  /** El que reconocieron valorizaciones que el motor no cuenta. */
  val: number;
  /** Los importes que lo causan. */
  partes?: readonly number[];
  /** La tasa de cada parte; sin ella, la de hoy. */
  tasas?: readonly number[];
}

export interface ImportesF01 {
  calculado: number;
  valorizado: number;
  /** Calculado menos valorizado. */
  saldo: number;
  pagado: number;
  /** Calculado menos pagado. */
  porPagar: number;
}

export interface FilaF01 extends ImportesF01 {
  clave: ClaveF01;
  concepto: string;
  /** De dónde sale el importe. */
  base: string;
  /** Ausente en un concepto; "info" es una nota sin importes. */
  tipo?: "sub" | "tot" | "info";
  /** Antes del IGV, después, o un pago a cuenta del saldo. */
  seccion?: "igv" | "post" | "pago";
  igv?: DetalleIgvF01;
}

export type AFavor = "saldado" | "del contratista" | "de la entidad" | "del cliente";

export interface GarantiaF01 {
  /** Fianzas vigentes. */
  monto: number;
  /** Si alcanzan para un saldo a favor de la entidad. */
  cubre: boolean | null;
  porRetencion?: true;
  retenido?: number;
}

export interface LiquidacionF01 {
  aplica: boolean;
  /** Por qué no aplica. */
  motivo: string;
  /** No aplica porque la obra usa la versión de cálculo 1. */
  migrar: boolean;
  filas: readonly FilaF01[];
  netoCalculado: number;
  netoValorizado: number;
  cobrado: number;
  /** Positivo, a favor del contratista. */
  saldo: number;
  aFavor: AFavor;
  retencionPorDevolver: number;
  tasaIgv: number;
  igvValorizaciones: number;
  igvDiferencias: readonly { concepto: string; base: number; igv: number }[];
  /** Del saldo que calcula el motor al del cuadro; un motivo en lugar del que no se pudo calcular. */
  conciliacion: readonly { concepto: string; importe: number | string }[];
  /** Lo que la conciliación no explica: debe ser cero. Sin el saldo del motor, su motivo. */
  diferenciaMotor: number | string;
  garantia: GarantiaF01;
  plantilla: "privado" | "publico";
  /** Meses abiertos con avances, o mora que solo se cuenta por faltar la culminación. */
  avisoAbiertos?: string;
}

/** La parte de un subpresupuesto. */
export interface F01Subpresupuesto extends LiquidacionF01 {
  subp: string;
  desc: string;
  tipo: string;
  doc: string;
}
