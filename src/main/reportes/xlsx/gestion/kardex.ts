// El kárdex del almacén, con saldos y costos que se recalculan.

import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { nombreMoneda, simboloMoneda } from "@marevia/shared/texto/moneda";
import type { Proyecto } from "../../../servicios/filas";
import { kardex } from "../../informes/gestion/almacen";
import type { Hoja, Libro } from "../documento";
import { LETRA } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";
import { escribirParrafo } from "../identidad";

/**
 * The formulas below name columns by letter: B material, C almacén, F entrada, G salida, H saldo,
 * J valor and K movimiento. Moving or inserting a column here requires changing them too.
 */
const columnasKardex = (simbolo: string): readonly ColumnaHoja[] => [
  { clave: "fecha", titulo: "Fecha", ancho: 12, tipo: "fecha" },
  { clave: "material", titulo: "Material", ancho: 34 },
  { clave: "almacen", titulo: "Almacén", ancho: 24 },
  { clave: "tipo", titulo: "Tipo", ancho: 12 },
  { clave: "documento", titulo: "Documento", ancho: 18 },
  { clave: "entrada", titulo: "Entrada", ancho: 12, tipo: "num" },
  { clave: "salida", titulo: "Salida", ancho: 12, tipo: "num" },
  { clave: "saldo", titulo: "Saldo", ancho: 12, tipo: "num" },
  { clave: "promedio", titulo: `Costo promedio (${simbolo})`, ancho: 14, tipo: "num" },
  { clave: "valor", titulo: `Valor (${simbolo})`, ancho: 14, tipo: "num" },
  { clave: "movimiento", titulo: `Valor del movimiento (${simbolo})`, ancho: 14, tipo: "num" },
  { clave: "adelanto", titulo: "Financiado con el adelanto N°", ancho: 14 },
];
const CANTIDADES: ReadonlySet<string> = new Set(["entrada", "salida", "saldo"]);
const FMT_CANTIDAD = "#,##0.00##";

/** El saldo de una fila suma lo movido hasta ella del mismo material en el mismo almacén. */
function formulas(n: number): Readonly<Record<string, string>> {
  // Gives 1 for the rows with the same material and warehouse and 0 for the others. The start is
  // anchored and the end grows: in row 8 it compares B6:B8 with B8 and C6:C8 with C8.
  const iguales = `($B$${PRIMERA}:B${n}=B${n})*($C$${PRIMERA}:C${n}=C${n})`;
  // An entry of 2 worth 7 in row 6 gives a balance of 2, a value of 7 and an average of 3.5. A
  // balance of zero gives an average of 0 instead of a division error.
  return {
    saldo: `ROUND(SUMPRODUCT(${iguales}*($F$${PRIMERA}:F${n}-$G$${PRIMERA}:G${n})),4)`,
    promedio: `IF(H${n}=0,0,ROUND(J${n}/H${n},4))`,
    valor: `ROUND(SUMPRODUCT(${iguales}*$K$${PRIMERA}:K${n}),2)`,
  };
}

export function hojaKardex(
  libro: Libro,
  g: DocumentoGestion,
  ident: string,
  proyecto: Proyecto | null,
): Hoja {
  const simbolo = simboloMoneda(proyecto);
  const columnas = columnasKardex(simbolo);
  // A zero becomes an empty cell, which reads better and still counts as 0 in the subtraction of
  // the balance.
  const lineas = kardex(g).map(linea => ({
    ...linea,
    entrada: linea.entrada || null,
    salida: linea.salida || null,
  }));
  const h = hoja(libro, "Kárdex", `Kárdex de almacén valorizado (${simbolo})`, ident, columnas, lineas, {
    // The formulas go without a result; `hoja` adds the figure already calculated in the row, and
    // writes no formula if that figure is not a finite number.
    formulaFila: (_, n) =>
      Object.fromEntries(Object.entries(formulas(n)).map(([clave, formula]) => [clave, { formula }])),
  });
  escribirParrafo(
    h,
    PRIMERA - 2,
    1,
    columnas.length,
    `Costo promedio ponderado por material y almacén. Cantidades en la unidad de cada material; valores en ${nombreMoneda(proyecto)} sin ${etiquetaImpuesto()}. Saldo, valor y costo promedio con fórmulas.`,
  );
  h.getRow(PRIMERA - 2).getCell(1).style = { font: LETRA.nota };
  // With no movements there are no row styles to adjust, so the notice takes the place of the
  // first record and the work ends here.
  if (lineas.length === 0) {
    h.getRow(PRIMERA).getCell(1).value = "Sin movimientos de almacén.";
    return h;
  }
  // The styles of the first row serve as a template. They are copied before changing the format
  // because `hoja` shares them among rows.
  const estilos = h
    .getRow(PRIMERA)
    .estilos.map((estilo, c) =>
      CANTIDADES.has(columnas[c]!.clave) ? { ...estilo, numFmt: FMT_CANTIDAD } : estilo,
    );
  for (let n = PRIMERA; n < PRIMERA + lineas.length; n++) h.getRow(n).estilos = estilos;
  return h;
}
