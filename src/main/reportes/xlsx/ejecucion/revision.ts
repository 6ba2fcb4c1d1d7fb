// La hoja de verificación del cierre.
import { TITULOS_XLSX } from "../../claves";
import { filasVerificacion, resumenRevision, revisionCompleta } from "../../informes/ejecucion/revision";
import { rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { estilar, LETRA } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Writes the closing checks as a table, then formats its numeric cells one by one and adds a
 * summary below. Valor and Criterio have no column type because either can hold text or a number,
 * so their format is chosen per cell after the sheet exists.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "n", titulo: "N°", ancho: 5, tipo: "int" },
  { clave: "comprobacion", titulo: "Comprobación", ancho: 70 },
  { clave: "estado", titulo: "Estado", ancho: 12 },
  { clave: "valorNum", titulo: "Valor", ancho: 14 },
  { clave: "criterioNum", titulo: "Criterio", ancho: 30 },
  { clave: "bloquea", titulo: "Bloquea el cierre", ancho: 10 },
  { clave: "pantalla", titulo: "Pantalla", ancho: 18 },
];

/** La sesión hace falta: las comprobaciones leen toda la obra. */
export function hojasRevision({ libro, sesion, resultado, ident, hoy }: CtxLibro): void {
  // The context may come without a session; the caller must supply one for this sheet.
  const revision = revisionCompleta(sesion!, resultado(), hoy);
  const filas = filasVerificacion(revision);
  const h = hoja(libro, "Revisión", TITULOS_XLSX.revision, ident, COLUMNAS, filas);
  filas.forEach(({ valorNum, criterioNum }, i) => {
    [valorNum, criterioNum].forEach((dato, c) => {
      if (typeof dato !== "number") return;
      // 1200 shows as 1,200, 12.5 as 12.50 and 0.1234 with its four decimals.
      const numFmt = Number.isInteger(dato) ? "#,##0" : "#,##0.00##";
      // Columns 4 and 5 are Valor and Criterio; this offset has to follow any change of order in
      // COLUMNAS.
      estilar(h.getRow(PRIMERA + i).getCell(4 + c), {
        numFmt,
        alignment: { horizontal: "right", indent: 1 },
      });
    });
  });
  rotular(h, h.rowCount + 2, resumenRevision(revision), LETRA.total);
}
