// Las valorizaciones independientes del período, en una hoja del libro de su valorización.

import { valorizacionesIndependientes } from "../../../servicios/ejecucion/valorizaciones-independientes";
import {
  CIFRAS_BLOQUE,
  rotuloBloque,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { montoEn, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { estilarFila, LETRA } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Adds one sheet comparing the independent blocks of the period, a row per block, to the workbook
 * held by the context. Under that table, a single row cursor carries everything else: the
 * consolidated amount, rounding, notices, penalties and informative concepts, then the detail of
 * each block whose type is not OP. Rows land in the order of the calls, so moving a call moves its
 * row. Figure columns come from CIFRAS_BLOQUE, placed after the label in A.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "nom", titulo: "Valorización", ancho: 34 },
  ...CIFRAS_BLOQUE.map(([clave, titulo]) => ({ clave, titulo, ancho: 12, tipo: "num" as const })),
];

/** Solo cuando el período se presenta en varias valorizaciones. */
export function hojaIndependientes({ libro, lectura, resultado, ident }: CtxLibro): void {
  const v = valorizacionesIndependientes(lectura, resultado());
  if (!v.activo || v.bloques.length < 2) return;
  const titulo = `Valorizaciones independientes del período (${v.cita})`;
  const filas = v.bloques.map(bloque => ({ nom: rotuloBloque(bloque), ...bloque }));
  const h = hoja(libro, "Independientes", titulo, ident, COLUMNAS, filas);

  // Blocks fill PRIMERA onwards, so with 3 blocks the first free row is PRIMERA + 3.
  let fila = PRIMERA + v.bloques.length;
  /** Un rótulo y sus montos, cada uno en su columna. */
  const linea = (rotulo: string, montos: Readonly<Record<string, number>> = {}, font = LETRA.dato) => {
    rotular(h, fila, rotulo, font);
    for (const [letra, monto] of Object.entries(montos)) montoEn(h, `${letra}${fila}`, null, monto);
    // Gives back the row just written, then advances; the caller needs that number to style the
    // total.
    return fila++;
  };
  const { sub, igv, tot } = v.consolidado;
  // The letters are fixed: with the label in A, I, J and K are the 8th to 10th entries of
  // CIFRAS_BLOQUE. Reordering that list would put these amounts under the wrong titles.
  const total = linea("Consolidado (lo que se paga)", { I: sub, J: igv, K: tot });
  estilarFila(h, total, { font: LETRA.total });
  if (v.redondeo !== 0)
    linea(v.rotuloRedondeo, v.cuadra ? { J: v.redondeo, K: v.redondeo } : { K: v.redondeo });
  if (v.aviso) linea(v.aviso);
  for (const bloque of v.bloques) {
    const { pen, info } = bloque;
    if (pen) linea(`${rotuloBloque(bloque)} · Penalidad antes del IGV (incluida en Otros)`, { B: pen });
    if (!info) continue;
    // A block with info yields three rows in this order, even for amounts of zero.
    const conceptos = { Reajuste: info.reaj, Deducciones: info.deducciones, Regularización: info.otros };
    for (const [concepto, monto] of Object.entries(conceptos))
      linea(`${rotuloBloque(bloque)} · ${concepto} (informativo; se paga en la liquidación)`, { B: monto });
  }
  for (const bloque of v.bloques.filter(({ tipo }) => tipo !== "OP")) {
    fila++;
    linea(rotuloBloque(bloque), {}, LETRA.bloque);
    for (const { cod, desc, cant, monto } of bloque.lineas) linea(`${cod} · ${desc}`, { B: cant, C: monto });
  }
  fila++;
  linea(
    `Las amortizaciones, las deducciones de reajuste, la retención por atraso y la regularización van en la valorización de obra principal. ${v.notaMm}`,
    {},
    LETRA.nota,
  );
}
