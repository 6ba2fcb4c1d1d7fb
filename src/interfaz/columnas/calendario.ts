// Columnas del calendario valorizado, de la fórmula polinómica y de las fichas de análisis. No son
// de una tabla, y sus anchos van en píxeles.

import type { ColumnaGrilla, TipoColumna } from "../grilla/tipos";
import { conSangria } from "../textos/filas";
import { COLUMNAS_PRESUPUESTO } from "./presupuesto";

type Extra = Partial<ColumnaGrilla>;

const columna = (
  campo: string,
  titulo: string,
  tipo: TipoColumna,
  ancho: number,
  extra?: Extra,
): ColumnaGrilla => ({ campo, titulo, tipo, ancho, ...extra });

export const columnaNumero = (campo: string, titulo: string, ancho = 100, extra?: Extra): ColumnaGrilla =>
  columna(campo, titulo, "num", ancho, extra);

/** Una fila por período de valorización. */
export const COLUMNAS_CALENDARIO: readonly ColumnaGrilla[] = [
  columna("per", "Período", "int", 62),
  columna("ini", "Desde", "fecha", 82),
  columna("fin", "Hasta", "fecha", 82),
  columna("mes", "Mes", "texto", 60),
  columna("estado", "Estado", "estado", 86),
  columnaNumero("cdp", "CD programado", 105, { total: true }),
  columnaNumero("cdpa", "Programado acumulado", 110),
  columnaNumero("cde", "CD valorizado", 105, { total: true }),
  columnaNumero("cdea", "Valorizado acumulado", 110),
  columnaNumero("gg", "Gastos generales", 100),
  columnaNumero("ut", "Utilidad", 100),
  columnaNumero("v", "Valorización (sin IGV)", 110, { total: true }),
  columna("k", "K", "mix", 62, { dec: 3 }),
  columnaNumero("reaj", "Reajuste", 95, { total: true }),
  columnaNumero("ddir", "Deduc. reaj. adel. directo", 100),
  columnaNumero("dmat", "Deduc. reaj. adel. materiales", 100),
  columnaNumero("adir", "Amort. adel. directo", 100, { total: true }),
  columnaNumero("amat", "Amort. adel. materiales", 100, { total: true }),
  columnaNumero("rreg", "Regularización de reajuste", 100),
  columnaNumero("sub", "Subtotal", 105, { total: true }),
  columnaNumero("igv", "IGV", 95, { total: true }),
  columnaNumero("tot", "Total", 105, { total: true }),
  columnaNumero("ret", "Retención", 95, { total: true }),
  columnaNumero("neto", "Neto a pagar", 110, { total: true }),
  columnaNumero("cr", "Costo real", 100, { total: true }),
  columnaNumero("cra", "Costo real acumulado", 105),
  columna("spi", "SPI", "mix", 58),
  columna("cpi", "CPI", "mix", 58),
  columnaNumero("adirm", "Amort. directo (manual o ajuste)", 110, { entrada: true }),
  columnaNumero("amatm", "Amort. materiales (manual o ajuste)", 110, { entrada: true }),
  columnaNumero("rregm", "Regularización (ingreso)", 105, { entrada: true }),
  columna("val", "Validación", "estado", 190),
  columnaNumero("rsug", "Regularización sugerida (índices vigentes)", 120),
  columna("kvig", "K vigente (Reajuste)", "mix", 80, { dec: 3 }),
];

/** Ajustes de la versión de cálculo 2; van antes del subtotal. */
export const COLUMNAS_AJUSTES_V2: readonly ColumnaGrilla[] = [
  columnaNumero("aav", "Amort. adel. por avance", 105, { total: true }),
  columnaNumero("dav", "Deduc. reaj. adel. por avance", 110, { total: true }),
  columnaNumero("dr", "Retención reaj. por atraso (DS 011-79-VC 7.B)", 130, { total: true }),
];

/** Sus ingresos manuales; van tras la regularización ingresada. */
export const COLUMNAS_AJUSTES_V2_MANUALES: readonly ColumnaGrilla[] = [
  columnaNumero("aavm", "Amort. adel. por avance (ingreso)", 120, { entrada: true }),
  columnaNumero("davm", "Deduc. reaj. adel. por avance (ingreso)", 125, { entrada: true }),
  columnaNumero("drajm", "Ajuste de retención por atraso (ingreso)", 130, { entrada: true }),
  columna("drdoc", "Documento del ajuste de retención", "texto", 170, { entrada: true }),
];

/** Van tras el neto a pagar. */
export const COLUMNAS_DETRACCION: readonly ColumnaGrilla[] = [
  columnaNumero("detr", "Detracción (Banco de la Nación)", 105, { total: true }),
  columnaNumero("abono", "Neto a abonar en cuenta", 110, { total: true }),
];

export const COLUMNAS_POLINOMICA: readonly ColumnaGrilla[] = [
  columna("iu", "IU", "codigo", 56),
  columna("mono", "Monomio", "int", 84, { entrada: true }),
  columna("desc", "Descripción", "texto", 300, { crecer: true }),
  columnaNumero("costo", "Costo en presupuesto", 120, { total: true }),
  columna("inc", "Incidencia", "pct", 84, { dec: 2 }),
];

/** Las líneas de análisis dentro de la ficha de su partida. */
export const COLUMNAS_APU_FICHA: readonly ColumnaGrilla[] = COLUMNAS_PRESUPUESTO.apu
  .filter(({ campo }) => campo !== "par")
  .map(c => (c.campo === "desc" ? conSangria(c) : c));
