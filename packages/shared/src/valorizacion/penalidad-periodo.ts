// Dónde va la penalidad del período en un resumen: antes del impuesto o antes del neto.
import { importeVisible } from "../base/centimos";
import type { LineaRotulo } from "../texto/valor-motivo";

export const ROT_PEN = "Penalidad del período";
export const ROT_PEN_ANTES = "Penalidad del período (antes del IGV)";
export const ROT_BASE_IGV = "Base imponible del IGV (subtotal − penalidad)";
const ROT_BASE_IGV_COL = "Base imponible (subtotal − penalidad)";
export const ROT_PEN_PEND = "Penalidad del período que no cupo en el pago (se descuenta en la liquidación)";

export type FilaPenalidad = { readonly [C in "sub" | "pen" | "penPend"]?: unknown } & {
  readonly modo?: { readonly penAntesIgv?: boolean } | null;
};
type Fila = FilaPenalidad | null | undefined;

/**
 * Null unless both amounts are numbers, so an error text never enters the subtraction. The result
 * is rounded for display: 100 − 10.005 gives 90.
 */
const baseImponiblePen = (subtotal: unknown, penalidad: unknown): number | null =>
  typeof subtotal === "number" && typeof penalidad === "number" ? importeVisible(subtotal - penalidad) : null;

/**
 * An explicit false in the row wins over porDefecto; the default only fills in for a missing row,
 * modo or flag.
 */
export const penalidadAntesDelPeriodo = (fila: Fila, porDefecto = false): boolean =>
  fila?.modo?.penAntesIgv ?? porDefecto;

/**
 * Falls back to the raw subtotal, whatever its type, both when the penalty is not taken before the
 * tax and when the base can't be computed.
 */
export const baseImponiblePeriodo = (fila: Fila, porDefecto = false): unknown =>
  (penalidadAntesDelPeriodo(fila, porDefecto) ? baseImponiblePen(fila?.sub, fila?.pen) : null) ?? fila?.sub;

interface ColumnasPenalidad {
  /** La columna que las sigue. */
  delanteDe: "igv" | "neto";
  columnas: { clave: "pen" | "bimp"; rotulo: string }[];
}

const columnasPenalidad = (antesDelIgv: boolean): ColumnasPenalidad =>
  antesDelIgv
    ? {
        delanteDe: "igv",
        columnas: [
          { clave: "pen", rotulo: ROT_PEN_ANTES },
          { clave: "bimp", rotulo: ROT_BASE_IGV_COL },
        ],
      }
    : { delanteDe: "neto", columnas: [{ clave: "pen", rotulo: ROT_PEN }] };

export function columnasPenalidadPeriodos(filas: readonly Fila[], porDefecto = false): ColumnasPenalidad {
  const modos = new Set(filas.map(f => penalidadAntesDelPeriodo(f, porDefecto)));
  // Rows that agree get the layout of their mode. An empty list has no mode at all, so it gets the
  // net layout even when porDefecto is true. Rows that disagree share the layout below, whose
  // headings fit both modes.
  if (modos.size < 2) return columnasPenalidad(modos.has(true));
  return {
    delanteDe: "igv",
    columnas: [
      { clave: "pen", rotulo: ROT_PEN },
      { clave: "bimp", rotulo: "Base imponible del IGV" },
    ],
  };
}

/** Las líneas que van antes y después de la fila `clave` de un resumen. */
export function lineasPenalidad(
  clave: string,
  fila: Fila,
  antesDelIgv: boolean,
  subtotal: unknown,
): { antes: LineaRotulo[]; despues: LineaRotulo[] } {
  const antes: LineaRotulo[] = [];
  const despues: LineaRotulo[] = [];
  const valor = fila?.pen;
  // A penalty that is not a number suppresses every line, including the penPend one that would
  // follow the net.
  if (typeof valor !== "number") return { antes, despues };
  if (clave === "igv" && antesDelIgv) {
    // The penalty keeps its unrounded value here, while the base beside it is rounded.
    antes.push(
      { clave: "pen", rotulo: ROT_PEN_ANTES, valor },
      { clave: "bimp", rotulo: ROT_BASE_IGV, valor: baseImponiblePen(subtotal, valor) },
    );
  }
  if (clave === "neto") {
    if (!antesDelIgv) antes.push({ clave: "pen", rotulo: ROT_PEN, valor });
    const resto = fila?.penPend;
    // The remainder follows the net in both modes; 0.004 or less is dropped because it would print
    // as 0.00.
    if (typeof resto === "number" && resto > 0.004) {
      despues.push({ clave: "penPend", rotulo: ROT_PEN_PEND, valor: resto });
    }
  }
  return { antes, despues };
}
