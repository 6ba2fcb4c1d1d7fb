// El cálculo de las penalidades, lo que descontó cada valorización y el registro.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import {
  conPenalidad,
  type LineaPenalidades,
  resumenPenalidades,
} from "../../../servicios/contrato/penalidades";
import { montoPenalidad } from "../../../servicios/contrato/penalidades-montos";
import { proyectoDe } from "../../../servicios/filas";
import { TITULOS_XLSX } from "../../claves";
import { fx } from "../basico";
import type { CtxLibro } from "../contexto";
import { estilar } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Column order matters: importe is the third column, and both formulasDe and hojaResumen address
 * it by the letter C. A column inserted before it would send the formulas and number formats to
 * the wrong cells.
 */
const RESUMEN: readonly ColumnaHoja[] = [
  { clave: "concepto", titulo: "Concepto", ancho: 62 },
  { clave: "dato", titulo: "Dato", ancho: 34 },
  { clave: "importe", titulo: "Importe o valor", ancho: 16, tipo: "num" },
  { clave: "nota", titulo: "Nota", ancho: 60 },
];
const POR_PERIODO: readonly ColumnaHoja[] = [
  { clave: "per", titulo: "Período", ancho: 9, tipo: "int" },
  { clave: "mes", titulo: "Mes", ancho: 10 },
  { clave: "estado", titulo: "Estado", ancho: 12 },
  { clave: "diasPen", titulo: "Días de atraso", ancho: 10, tipo: "int" },
  { clave: "penm", titulo: "Mora", ancho: 14, tipo: "num" },
  { clave: "peno", titulo: "Otras", ancho: 14, tipo: "num" },
  { clave: "pen", titulo: "Descontado en la valorización", ancho: 16, tipo: "num" },
  { clave: "penPend", titulo: "No cupo en la valorización (a la liquidación)", ancho: 18, tipo: "num" },
  { clave: "diasNoDesc", titulo: "Días no descontados (cerrado)", ancho: 14, tipo: "int" },
  { clave: "otrasNoDesc", titulo: "Otras registradas después del cierre", ancho: 18, tipo: "num" },
];
const REGISTRO: readonly ColumnaHoja[] = [
  { clave: "tipo", titulo: "Tipo", ancho: 22 },
  { clave: "supuesto", titulo: "Supuesto", ancho: 34 },
  { clave: "fecha", titulo: "Fecha", ancho: 11, tipo: "fecha" },
  { clave: "per", titulo: "Período", ancho: 9, tipo: "int" },
  { clave: "formula", titulo: "Cálculo", ancho: 14 },
  { clave: "valor", titulo: "Valor (monto o UIT)", ancho: 12, tipo: "num4" },
  { clave: "cant", titulo: "Cantidad", ancho: 10, tipo: "num" },
  { clave: "aplicado", titulo: "Monto aplicado", ancho: 14, tipo: "num" },
  { clave: "momento", titulo: "Se aplica en", ancho: 13 },
  { clave: "doc", titulo: "Documento", ancho: 18 },
];
/**
 * A line whose clave is not listed keeps the format that hoja gives to the whole column.
 */
const FORMATOS: { readonly [C in LineaPenalidades["clave"]]?: string } = {
  plazo: "#,##0",
  dias: "#,##0",
  f: "0.00",
};

/** Una fórmula se escribe solo donde recalcular da la cifra que se muestra. */
function formulasDe(lineas: readonly LineaPenalidades[]): Readonly<Record<string, string>> {
  // Line i is expected in row PRIMERA + i, so these addresses hold only while hojaResumen writes
  // the same lines in the same order, with none filtered out.
  const celdas = new Map(lineas.map(({ clave, valor }, i) => [clave, { valor, celda: `C${PRIMERA + i}` }]));
  // A missing line or a text value becomes NaN, which carries through the arithmetic and fails the
  // comparison in poner, so no formula is stored that depends on it.
  const numero = (clave: LineaPenalidades["clave"]): number => {
    const valor = celdas.get(clave)?.valor;
    return typeof valor === "number" ? valor : Number.NaN;
  };
  const formulas: Record<string, string> = {};
  // The shown figure rules: a formula is kept only if its rounded result is less than half a cent
  // away. With 200 a day and 12 days the product is 2400; if the mora line shows 2000, its cell
  // stays a plain number.
  const poner = (clave: "diaria" | "mora", calculado: number, formula: string) => {
    if (Math.abs(r2(calculado) - numero(clave)) < 0.005) formulas[clave] = `ROUND(${formula},2)`;
  };
  const c = (clave: LineaPenalidades["clave"]) => celdas.get(clave)?.celda;
  // For example, monto 100000, f 0.25 and plazo 200 give 10000 / 50 = 200 a day.
  const porDia = (0.1 * numero("monto")) / (numero("f") * numero("plazo"));
  poner("diaria", porDia, `0.1*${c("monto")}/(${c("f")}*${c("plazo")})`);
  // Multiplies the daily figure as shown, not porDia, because the formula points at that cell and
  // has to agree with what it displays.
  poner("mora", numero("diaria") * numero("dias"), `${c("diaria")}*${c("dias")}`);
  return formulas;
}

export function hojasPenalidades({ libro, lectura, resultado, ident }: CtxLibro): void {
  const r = resultado();
  hojaResumen(libro, ident, resumenPenalidades(proyectoDe(lectura), r));
  hojaPeriodos(libro, ident, r);
  // The computed fields follow the spread, so they win over stored ones of the same name. A null
  // momento is shown as "Valorización".
  const filas = lectura.db.listado("penalidades").map(fila => ({
    ...fila,
    aplicado: montoPenalidad(lectura, fila),
    momento: fila.momento ?? "Valorización",
  }));
  if (filas.length > 0)
    hoja(libro, "Registro", "Otras penalidades registradas", ident, REGISTRO, filas, {
      totales: ["aplicado"],
    });
}

function hojaResumen(libro: CtxLibro["libro"], ident: string, lineas: readonly LineaPenalidades[]): void {
  const formulas = formulasDe(lineas);
  // Text goes to dato and numbers to importe, with null in the other column. The rest of the line,
  // clave included, stays in the row because formulaFila looks it up.
  const filas = lineas.map(({ valor, ...linea }) => ({
    ...linea,
    dato: typeof valor === "string" ? valor : null,
    importe: typeof valor === "number" ? valor : null,
  }));
  const h = hoja(libro, "Penalidades", TITULOS_XLSX.penalidades, ident, RESUMEN, filas, {
    // Returning an empty object leaves the plain importe in place; otherwise the formula travels
    // with the amount already computed.
    formulaFila: ({ clave, importe }) => {
      const formula = formulas[String(clave)];
      return formula ? { importe: fx(formula, importe) } : {};
    },
  });
  // Runs after hoja so that the rows are in place before single cells are restyled.
  lineas.forEach(({ clave, valor }, i) => {
    const numFmt = FORMATOS[clave];
    if (numFmt && typeof valor === "number") estilar(h.getCell(`C${PRIMERA + i}`), { numFmt });
  });
}

function hojaPeriodos(libro: CtxLibro["libro"], ident: string, { calendario }: ResultadoMotor): void {
  // Both conditions must hold: a period with a penalty is still left out when its cde is not a
  // number.
  const filas = calendario.filter(p => conPenalidad(p) && typeof p.cde === "number");
  if (filas.length > 0)
    hoja(libro, "Por período", "Penalidades por valorización", ident, POR_PERIODO, filas, {
      totales: ["penm", "peno", "pen", "penPend", "otrasNoDesc"],
    });
}
