// Los informes y libros que se pueden pedir: su título, su hoja, cómo se identifican y quién los firma.
import { texto } from "@marevia/shared/base/leer";

/**
 * Título y marcas de cada informe. H: hoja apaisada (otros lo deciden al armarse); F: termina con las firmas
 * de la obra, salvo que ya traiga las suyas; P: se identifica por el presupuesto y su fecha de costo; M: es de
 * un mes, y su archivo lo nombra.
 */
const INFORMES = {
  presupuesto: ["Presupuesto", "FP"],
  fichas: ["Análisis de precios unitarios", "FP"],
  insumos: ["Relación de insumos", "FP"],
  polinomica: ["Fórmula polinómica propuesta", "FP"],
  metrados: ["Planilla de metrados", "HF"],
  calendario: ["Calendario valorizado", "HFM"],
  valorizacion: ["Valorización del período", "HFM"],
  reajuste: ["Reajuste por fórmula polinómica", "HFM"],
  cierre: ["Cierre del período", "HFM"],
  liquidacion: ["Liquidación económica", "F"],
  informe: ["Informe del período", "FM"],
  cuaderno: ["Borrador para cuaderno de obra", ""],
  sustento_avances: ["Planilla de metrados ejecutados", "FM"],
  sustento_modif: ["Planilla de sustento de modificaciones", "F"],
  gastos: ["Desagregado de gastos generales", "FP"],
  cotizaciones: ["Resumen de cotizaciones", "P"],
  mano_obra: ["Costo de la hora-hombre", "P"],
  equipos_hm: ["Costo horario de equipos (HM)", "HP"],
  garantias: ["Estado de garantías y de la oferta", ""],
  expediente_adicional: ["Expediente de la modificación", "F"],
  ampliacion: ["Expediente de ampliación de plazo", "F"],
  mgg: ["Cálculo de mayores gastos generales", "F"],
  val_mayores: ["Valorización de mayores gastos generales y costos directos", "F"],
  val_intereses: ["Valorización de intereses legales", "FM"],
  seace: ["Expediente de la valorización (SEACE)", ""],
  caov: ["Calendario de avance de obra valorizado", "HF"],
  adquisicion: ["Calendario de adquisición de materiales y utilización de equipos", "HF"],
  balance_materiales: ["Balance de materiales", "HM"],
  kardex: ["Kárdex de almacén", "H"],
  adelantos: ["Adelantos y retención de garantía", "HFM"],
  penalidades: ["Cálculo de penalidades e intereses", "FM"],
  informe_supervisor: ["Informe del supervisor sobre la valorización", "FM"],
  calidad: ["Controles de calidad del período", "FM"],
  infobras: ["Ficha INFOBRAS del mes", "M"],
  f12b: ["Formato 12-B: avance mensual", "M"],
  f08a: ["Formato 08-A: modificaciones", ""],
  acta_recepcion: ["Acta de recepción de obra", "F"],
  metrado_final: ["Metrado final de obra", "F"],
  liquidacion_contrato: ["Liquidación del contrato de obra", "F"],
  registro: ["Registro de la obra", ""],
  expediente_costos: ["Expediente de costos y presupuestos", "FP"],
  revision: ["Hoja de verificación (Revisión)", "M"],
  acta_constatacion: ["Acta de constatación física e inventario", "F"],
  liquidacion_comparativo: ["Comparativo de la liquidación por concepto", "F"],
  resultado_interno: ["Resultado económico — uso interno", "F"],
  reajuste_deducciones: ["Deducciones de reajuste por adelantos", "FM"],
  reajuste_regularizaciones: ["Regularizaciones de reajuste", "FM"],
  reajuste_diferido: ["Reajuste diferido por valorización", "F"],
} as const;

export type TipoReporte = keyof typeof INFORMES;
/** Los dos últimos son solo partes de un expediente del SEACE: no se piden por su nombre. */
export type ClaveCuerpo = TipoReporte | "val_bloque" | "panel_fotos";

const entradas = Object.entries(INFORMES) as [TipoReporte, readonly [titulo: string, marcas: string]][];
const conMarca = (marca: string): string[] =>
  entradas.filter(([, [, marcas]]) => marcas.includes(marca)).map(([clave]) => clave);

export const TITULOS = Object.fromEntries(entradas.map(([clave, [titulo]]) => [clave, titulo])) as Readonly<
  Record<TipoReporte, string>
>;
export const HORIZONTAL: ReadonlySet<string> = new Set(conMarca("H"));
export const DOCUMENTOS_FORMALES: ReadonlySet<string> = new Set([...conMarca("F"), "val_bloque"]);
export const DEL_PRESUPUESTO: ReadonlySet<string> = new Set(conMarca("P"));
const DEL_MES: ReadonlySet<string> = new Set(conMarca("M"));

/**
 * Los que, con el mes cerrado, nombran a quienes estaban entonces. Las penalidades son de toda la obra, y los mayores
 * gastos y costos, de su documento.
 */
export const nombraALosDelMes = (clave: string, tipo?: unknown): boolean =>
  clave === "seace" ? tipo !== "MGG" && tipo !== "MCD" : clave !== "penalidades" && DEL_MES.has(clave);

/** Cómo termina el nombre de su archivo: el documento de que trata o el mes, para que otro no lo reemplace. */
export const deQueTrata = (clave: string, doc: unknown, corte: unknown): string =>
  (texto(doc) && ` ${texto(doc)}`) + (DEL_MES.has(clave) ? ` - valorización ${texto(corte) || 1}` : "");

export const esTipoReporte = (clave: string): clave is TipoReporte => Object.hasOwn(INFORMES, clave);

// ——— Libros ———

/** Con el título del informe que llevan a una hoja de cálculo, o con el suyo. */
export const TITULOS_XLSX = {
  presupuesto: TITULOS.presupuesto,
  apu: TITULOS.fichas,
  insumos: TITULOS.insumos,
  metrados: TITULOS.metrados,
  valorizacion: TITULOS.valorizacion,
  calendario: TITULOS.calendario,
  cierres: "Cierres",
  liquidacion: TITULOS.liquidacion,
  plantilla_metrados: "Plantilla de metrados para importar",
  gastos: "Gastos generales",
  polinomica: TITULOS.polinomica,
  oferta: "Anexo de la oferta económica",
  cotizaciones: TITULOS.cotizaciones,
  caov: TITULOS.caov,
  penalidades: "Cálculo de penalidades",
  registro: "Registro",
  revision: TITULOS.revision,
  garantias: "Estado de garantías",
  adquisicion: TITULOS.adquisicion,
  ampliaciones: TITULOS.ampliacion,
  metrado_final: TITULOS.metrado_final,
  kardex: TITULOS.kardex,
  mayores: "Mayores gastos generales y costos directos",
  liquidacion_contrato: TITULOS.liquidacion_contrato,
  expediente_adicional: "Expediente del adicional",
} as const;

export type TipoLibro = keyof typeof TITULOS_XLSX;

/** Los de un mes. */
export const DEL_MES_XLSX: ReadonlySet<TipoLibro> = new Set<TipoLibro>(["valorizacion", "calendario"]);

export const esTipoLibro = (vista: unknown): vista is TipoLibro =>
  typeof vista === "string" && Object.hasOwn(TITULOS_XLSX, vista);

export const XLSX_DEL_PRESUPUESTO: ReadonlySet<TipoLibro> = new Set<TipoLibro>([
  "presupuesto",
  "apu",
  "insumos",
  "polinomica",
  "gastos",
  "cotizaciones",
  "oferta",
]);

/** Lo que se presenta para perfeccionar el contrato, en su orden. */
export const PAQUETE_PERFECCIONAMIENTO: {
  readonly libros: readonly TipoLibro[];
  readonly informes: readonly TipoReporte[];
} = {
  libros: ["oferta", "presupuesto", "apu", "gastos", "polinomica", "caov", "adquisicion"],
  informes: ["garantias"],
};
