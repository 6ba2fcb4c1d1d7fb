// El metrado final de cada partida frente a lo valorizado, con su diferencia en fórmulas.
import { type LineaMetradoFinal, metradoFinal } from "../../../servicios/cierre/metrado-final";
import { TITULOS_XLSX } from "../../claves";
import { NOTA_METRADO_FINAL } from "../../informes/cierre/recepcion";
import { fx, nota } from "../basico";
import type { CtxLibro } from "../contexto";
import { estilar, LETRA } from "../estilos";
import { type ColumnaHoja, hoja } from "../hoja";

/**
 * Writes one sheet that compares the final quantity of each item with the quantity valued so far.
 * The lines come from metradoFinal, and two of their columns are replaced by formulas that depend
 * on each other: the amount multiplies the difference already rounded in its own cell. Only that
 * amount is totalled, and the note goes under the finished table.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "Partida", ancho: 10 },
  { clave: "desc", titulo: "Descripción", ancho: 40 },
  { clave: "und", titulo: "Und.", ancho: 6 },
  { clave: "pu", titulo: "PU", ancho: 11, tipo: "num" },
  { clave: "vigente", titulo: "Metrado vigente", ancho: 12, tipo: "num4" },
  { clave: "valorizado", titulo: "Valorizado acumulado", ancho: 12, tipo: "num4" },
  { clave: "final", titulo: "Metrado final", ancho: 12, tipo: "num4" },
  { clave: "dif", titulo: "Diferencia", ancho: 12, tipo: "num4" },
  { clave: "monto", titulo: "Monto de la diferencia", ancho: 14, tipo: "num" },
  { clave: "sust", titulo: "Sustento", ancho: 30 },
];

export function hojasMetradoFinal({ libro, lectura, resultado, ident }: CtxLibro): void {
  const filas = metradoFinal(lectura, resultado());
  const h = hoja(libro, "Metrado final", TITULOS_XLSX.metrado_final, ident, COLUMNAS, filas, {
    totales: ["monto"],
    formulaFila: (fila, n, letra) => {
      const { dif, monto } = fila as unknown as LineaMetradoFinal;
      const en = (clave: keyof LineaMetradoFinal) => `${letra(clave)}${n}`;
      // Four decimals for the quantity and two for the money: 120.5 final against 118.25 valued
      // gives 2.25, which at a PU of 10.33 is 23.24. A null value gets no formula.
      return {
        ...(dif !== null && { dif: fx(`ROUND(${en("final")}-${en("valorizado")},4)`, dif) }),
        ...(monto !== null && { monto: fx(`ROUND(${en("dif")}*${en("pu")},2)`, monto) }),
      };
    },
  });
  // Taken after the table is written, so the note falls below it with one blank row between.
  const pie = h.rowCount + 2;
  nota(h, pie, NOTA_METRADO_FINAL);
  estilar(h.getCell(`A${pie}`), { font: { ...LETRA.nota, size: 8 } });
}
