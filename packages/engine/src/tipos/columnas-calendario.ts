// Las columnas del calendario de valorizaciones. Sus nombres están en los cierres guardados: no se cambian.
import type { Celdas } from "../util/valores";

/** Las que se publican como números. */
export const NUMEROS = [
  /** Costo directo programado del período. */
  "cdp",
  /** Costo directo programado, acumulado. */
  "cdpa",
  /** Costo directo valorizado del período. */
  "cde",
  /** Costo directo valorizado, acumulado. */
  "cdea",
  /** Gastos generales. */
  "gg",
  /** Utilidad. */
  "ut",
  /** Valorización sin IGV: costo directo, gastos generales y utilidad. */
  "v",
  /** Coeficiente de reajuste K. */
  "k",
  /** Reajuste de la valorización. */
  "reaj",
  /** Deducción del reajuste que no corresponde por el adelanto directo. */
  "ddir",
  /** Deducción del reajuste que no corresponde por el adelanto para materiales. */
  "dmat",
  /** Amortización del adelanto directo. */
  "adir",
  /** Amortización del adelanto para materiales. */
  "amat",
  /** Regularización de reajustes anteriores que se paga en el período. */
  "rreg",
  /** Subtotal sin IGV. */
  "sub",
  /** IGV. */
  "igv",
  /** Total con IGV. */
  "tot",
  /** Retención de garantía. */
  "ret",
  /** Neto a pagar. */
  "neto",
  /** Costo real. */
  "cr",
  /** Costo real, acumulado. */
  "cra",
  /** Regularización del reajuste de un período cerrado, con los índices vigentes. */
  "rsug",
  /** K de un período cerrado, con los índices vigentes. */
  "kvig",
  /** 1 si el período tiene una regularización por cobrar; 0 si no. */
  "rsugf",
  /** Curva del gráfico: programado acumulado. */
  "ch_pla",
  /** Curva del gráfico: valorizado acumulado. */
  "ch_eje",
  /** Barra del gráfico: programado del período. */
  "ch_cdp",
  /** Barra del gráfico: valorizado del período. */
  "ch_cde",
] as const;

/** Las que agrega la versión de cálculo 2. */
export const NUMEROS_V2 = [
  /** Detracción que se deposita en el Banco de la Nación. */
  "detr",
  /** Lo que se abona en la cuenta del contratista. */
  "abono",
  /** Amortización del adelanto por avance. */
  "aav",
  /** Deducción del reajuste que no corresponde por el adelanto por avance. */
  "dav",
  /** Reajuste que se retiene, o se devuelve, por atraso. */
  "dr",
  /** Parte de `dr` que corrige lo retenido hasta el período anterior, con los índices de hoy. */
  "drAj",
  /** Reajuste que tendría lo programado. */
  "rprog",
  /** Parte de `reaj` que viene de las fórmulas propias de adicionales y subpresupuestos. */
  "rad",
  /** Ajuste ingresado a mano a lo retenido por atraso, cuando la obra lo retiene. */
  "draj",
] as const;

export type NumeroCalendario =
  | (typeof NUMEROS)[number]
  /** Valorizado entre programado, acumulados. */
  | "spi"
  /** Valorizado entre costo real, acumulados. */
  | "cpi";
export type NumeroCalendarioV2 = (typeof NUMEROS_V2)[number];

export type NumeroPenalidad =
  /** Penalidades que se descuentan en el período. */
  | "pen"
  /** Penalidad por mora. */
  | "penm"
  /** Otras penalidades. */
  | "peno"
  /** Días de atraso que penaliza el período. */
  | "diasPen"
  /** Penalidad que no alcanzó a descontarse. */
  | "penPend"
  /** Días de atraso que no se descontaron. */
  | "diasNoDesc"
  /** Monto de otras penalidades que no se descontó. */
  | "otrasNoDesc";

/** Montos que el usuario ingresa a mano en un período; cada uno reemplaza al calculado de su columna. */
export type ManualPeriodo = Celdas<
  /** `adir`. */
  | "adirm"
  /** `amat`. */
  | "amatm"
  /** `rreg`. */
  | "rregm"
  /** `aav`. */
  | "aavm"
  /** `dav`. */
  | "davm"
  /** `draj`. */
  | "drajm"
  /** Documento que sustenta `drajm`. */
  | "drdoc"
>;

export type ColumnaCal =
  | keyof ManualPeriodo
  | NumeroCalendario
  | NumeroCalendarioV2
  | NumeroPenalidad
  /** "Cerrado", "Abierto", "Programado", "Atraso"…: el estado del período. */
  | "estado"
  /** Primer y último día, y nombre del mes. */
  | "ini"
  | "fin"
  | "mes"
  /** Texto JSON: lo valorizado con cada fórmula propia, por su clave. */
  | "bfad"
  /** Texto JSON: lo programado con cada fórmula propia, por su clave. */
  | "bprog"
  /** Texto JSON: lo que `amat` amortizó de cada adelanto, por su id, cuando hay varios. */
  | "amatPor"
  /** Material utilizado según el texto del D.S. 011-79-VC: base de `dmat` cuando la obra lo elige. */
  | "dmatA"
  /** Factor con que se deduce el reajuste de lo amortizado: adelanto directo, para materiales y por avance. */
  | "fdd"
  | "fdm"
  | "fda"
  /** Lo que los índices de hoy cambian de lo retenido hasta el último cierre; 0 en los demás períodos. */
  | "drPend"
  /** `reaj` como se valorizaría hoy: un cierre puede haber usado índices provisionales. */
  | "reajv"
  /** Columnas cuyo monto se ingresó a mano, separadas por comas. */
  | "ingresados"
  /** `drdoc` cuando su ajuste rige. */
  | "drdocv"
  /** Retención del IGV. */
  | "rigv"
  /** Lo que hay que revisar del período; "OK" cuando nada. */
  | "val"
  /** Rótulo del mes en el gráfico. */
  | "ch_mes"
  /** Deducción que darían hoy las fórmulas, menos la del cierre. */
  | "ddf"
  /** Qué cambió desde el cierre: "F" la fórmula, "I" los índices. */
  | "huella"
  /** Lo que falta cobrar de `rsug`. */
  | "rsugp";

/** Las cifras del resumen de la valorización, en el orden en que se leen. */
export const RESUMEN_KEYS = [
  "cde",
  "gg",
  "ut",
  "v",
  "k",
  "reaj",
  "ddir",
  "dmat",
  "adir",
  "amat",
  "rreg",
  "sub",
  "igv",
  "tot",
  "ret",
  "neto",
] as const satisfies readonly NumeroCalendario[];
export type ClaveResumen = (typeof RESUMEN_KEYS)[number];
