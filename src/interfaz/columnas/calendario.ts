// Columnas del calendario valorizado, de la fórmula polinómica y de las fichas de análisis. No son
// de una tabla, y sus anchos van en píxeles.

import { fieldOf } from "@marevia/shared/catalogo";
import { TITULOS_CALENDARIO } from "@marevia/shared/valorizacion/titulos-periodo";
import type { ColumnaGrilla, TipoColumna } from "../grilla/tipos";
import { conSangria } from "../textos/filas";
import { COLUMNAS_PRESUPUESTO } from "./presupuesto";

/**
 * Extra is spread last in columna, so a key given here wins over the positional value, the title
 * or type included. Pass just the keys meant to differ: a key present with the value undefined
 * also replaces what was set before it.
 */
type Extra = Partial<ColumnaGrilla>;

/**
 * Base builder for the column helpers below. It writes no flags of its own: total, entrada, dec or
 * aLaVista exist on the result only if extra brings them. Calling it without extra is fine, since
 * spreading undefined adds nothing.
 */
const columna = (
  campo: string,
  titulo: string,
  tipo: TipoColumna,
  ancho: number,
  extra?: Extra,
): ColumnaGrilla => ({ campo, titulo, tipo, ancho, ...extra });

/**
 * Fixes the type to "num" but takes the title as free text, for figures such as "cra" or "rsug"
 * whose heading is written at the call. The width of 100 px applies just when the argument is left
 * out or undefined, so passing extra requires giving a width first.
 */
export const columnaNumero = (campo: string, titulo: string, ancho = 100, extra?: Extra): ColumnaGrilla =>
  columna(campo, titulo, "num", ancho, extra);

/**
 * The field name doubles as the key into TITULOS_CALENDARIO, so a field missing from that table
 * fails to compile instead of showing a blank heading. To rename a heading, change the shared
 * table; to add a column through here, add its title there first.
 */
const titulada = (
  campo: keyof typeof TITULOS_CALENDARIO,
  tipo: TipoColumna,
  ancho: number,
  extra?: Extra,
): ColumnaGrilla => columna(campo, TITULOS_CALENDARIO[campo], tipo, ancho, extra);

/**
 * Numeric shortcut over titulada. It does not turn on a total: accumulated figures such as cdpa
 * and cdea leave it out, while the period amounts cdp and cde ask for it with total: true.
 */
const importe = (campo: keyof typeof TITULOS_CALENDARIO, ancho: number, extra?: Extra): ColumnaGrilla =>
  titulada(campo, "num", ancho, extra);

/** Lo que se ingresa a mano en el calendario. */
const manual = (campo: string, ancho: number, tipo: TipoColumna = "num"): ColumnaGrilla =>
  columna(campo, fieldOf("calendario_manual", campo)!.label, tipo, ancho, { entrada: true });

/** Una fila por período de valorización. */
export const COLUMNAS_CALENDARIO: readonly ColumnaGrilla[] = [
  titulada("per", "int", 62),
  titulada("ini", "fecha", 82),
  titulada("fin", "fecha", 82),
  titulada("mes", "texto", 60),
  titulada("estado", "estado", 86),
  importe("cdp", 105, { total: true }),
  importe("cdpa", 110),
  importe("cde", 105, { total: true }),
  importe("cdea", 110),
  importe("gg", 100),
  importe("ut", 100),
  importe("v", 110, { total: true }),
  titulada("k", "mix", 62, { dec: 3 }),
  importe("reaj", 95, { total: true }),
  importe("ddir", 100),
  importe("dmat", 100),
  importe("adir", 100, { total: true }),
  importe("amat", 100, { total: true }),
  importe("rreg", 100),
  importe("sub", 105, { total: true }),
  importe("igv", 95, { total: true }),
  importe("tot", 105, { total: true }),
  importe("ret", 95, { total: true }),
  importe("neto", 110, { total: true, aLaVista: true }),
  importe("cr", 100, { total: true }),
  columnaNumero("cra", "Costo real acumulado", 105),
  titulada("spi", "mix", 58),
  titulada("cpi", "mix", 58),
  manual("adirm", 110),
  manual("amatm", 110),
  manual("rregm", 105),
  titulada("val", "estado", 190, { aLaVista: true }),
  columnaNumero("rsug", "Regularización sugerida (índices vigentes)", 120),
  columna("kvig", "K vigente (Reajuste)", "mix", 80, { dec: 3 }),
];

/** Ajustes de la versión de cálculo 2; van antes del subtotal. */
export const COLUMNAS_AJUSTES_V2: readonly ColumnaGrilla[] = [
  importe("aav", 105, { total: true }),
  importe("dav", 110, { total: true }),
  columnaNumero("dr", "Retención reaj. por atraso (DS 011-79-VC 7.B)", 130, { total: true }),
];

/** Sus ingresos manuales; van tras la regularización ingresada. */
export const COLUMNAS_AJUSTES_V2_MANUALES: readonly ColumnaGrilla[] = [
  manual("aavm", 120),
  manual("davm", 125),
  manual("drajm", 130),
  manual("drdoc", 170, "texto"),
];

/** Van tras el neto a pagar. */
export const COLUMNAS_DETRACCION: readonly ColumnaGrilla[] = [
  columnaNumero("detr", "Detracción (Banco de la Nación)", 105, { total: true }),
  columnaNumero("abono", "Neto a abonar en cuenta", 110, { total: true, aLaVista: true }),
];

/**
 * Only mono accepts input; the cost and the incidence are shown, and just the cost asks for a
 * total. The fixed widths add up to 644 px (56 + 84 + 300 + 120 + 84), and desc is the one column
 * marked to grow.
 */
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
