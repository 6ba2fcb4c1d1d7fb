// La liquidación del contrato: el F-01 con fórmulas, su conciliación, el comparativo y los formatos.

import { type ConRegimen, conCliente } from "@marevia/shared/norma/regimen";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import {
  comparativoLiquidacion,
  type FilaComparativo,
} from "../../../servicios/cierre/liquidacion-comparativo";
import type { FilaF01, LiquidacionF01 } from "../../../servicios/cierre/liquidacion-tipos";
import { proyectoDe } from "../../../servicios/filas";
import { TITULOS, TITULOS_XLSX } from "../../claves";
import { formatosLiquidacion } from "../../informes/cierre/formatos-liquidacion";
import type { FormatoLiquidacion } from "../../informes/formatos-tipos";
import { cabecera, enFormula, filaCab, fx, montoEn, nota, ref, rotular, sumaDe } from "../basico";
import type { CtxLibro } from "../contexto";
import type { Estilo, Hoja, Libro } from "../documento";
import { altoDe, estilar, FMT, FMT_PIE, LETRA, lineasDe, RELLENO } from "../estilos";
import { type ColumnaHoja, doceCifras, hoja, PRIMERA } from "../hoja";

/**
 * Writes the contract settlement into the workbook: the F-01 table with live formulas, its
 * reconciliation, the comparison and the extra formats. The F-01 sheet goes first because hojaF01
 * returns the address of the balance cell, which the reconciliation then points to; a null there
 * stops the rest. Within F-01 the row of each concept is fixed in a map before the concepts are
 * written, so a total can refer to rows above or below it. Formulas travel with a value calculated
 * beforehand, so a change to one of the two has to be matched in the other.
 */
export function hojasLiquidacionContrato({ libro, lectura, resultado, ident }: CtxLibro, hoy: string): void {
  const r = resultado();
  const { f01, filas } = comparativoLiquidacion(lectura, r, hoy);
  const saldo = hojaF01(libro, ident, f01);
  if (!saldo) return;
  hojaConciliacion(libro, ident, f01, saldo);
  if (filas.length > 0) hojaComparativo(libro, ident, filas, proyectoDe(lectura));
  for (const formato of formatosLiquidacion(lectura, r, hoy, f01)) hojaFormato(libro, ident, formato);
}

// ——— F-01 ———

const COLUMNAS_F01 = [
  ["Concepto", 46],
  ["Base", 60],
  ...["Calculado", "Valorizado", "Diferencia", "Pagado", "Por pagar", "IGV de la diferencia"].map(
    titulo => [titulo, 15] as const,
  ),
] as const;
/**
 * The first concept lands on the next row, 7; rows 4 and 5 stay free for the rate and the notice.
 */
const FILA_TITULOS = 6;
/**
 * Absolute, so it reads the same from any row. It must match the cell where hojaF01 writes the
 * rate.
 */
const TASA = "$B$4";

/** Devuelve la celda del saldo; null si el cuadro no aplica. */
function hojaF01(libro: Libro, ident: string, f01: LiquidacionF01): string | null {
  const h = cabecera(
    libro,
    "F-01",
    `${TITULOS_XLSX.liquidacion_contrato} · Resumen (F-01)`,
    ident,
    COLUMNAS_F01.map(([, ancho]) => ancho),
    { horizontal: true, fijas: FILA_TITULOS },
  );
  // The sheet already exists at this point, so it stays in the book with the reason on row 5, and
  // the null keeps the caller from adding the others.
  if (!f01.aplica) {
    nota(h, 5, f01.motivo);
    return null;
  }
  rotular(h, 4, conImpuesto("Tasa actual del IGV (cierres: su propia tasa)"), LETRA.dato);
  // No formula here: this is the input that column H reads. Changing it moves the IGV of the
  // differences, their subtotal and, through it, the calculated IGV, the total and the balance.
  montoEn(h, "B4", null, f01.tasaIgv, FMT.pct);
  estilar(h.getCell("B4"), { alignment: { horizontal: "left" } });
  if (f01.avisoAbiertos) {
    nota(h, 5, `Aviso: ${f01.avisoAbiertos}.`);
    estilar(h.getCell("A5"), { font: { ...LETRA.total, color: { argb: "FFB45309" } } });
  }
  filaCab(
    h,
    FILA_TITULOS,
    COLUMNAS_F01.map(([titulo]) => titulo),
    [0, 1],
  );
  // Keyed by the row object itself, in display order: with 10 concepts the map covers rows 7 to
  // 16. It has to be complete before the first concept is written, because the formulas look up
  // other rows in it.
  const lugares = new Map(f01.filas.map((fila, i) => [fila, FILA_TITULOS + 1 + i]));
  for (const [fila, n] of lugares) escribirConcepto(h, n, fila, lugares);
  return escribirSaldo(h, f01, lugares);
}

type Lugares = ReadonlyMap<FilaF01, number>;

const lugaresDe = (lugares: Lugares, cual: (fila: FilaF01) => boolean): number[] =>
  [...lugares].filter(([fila]) => cual(fila)).map(([, n]) => n);

/** Cómo se suma una columna en una fila de totales; null en las que llevan su propio importe. */
function formulaTotal(fila: FilaF01, lugares: Lugares, letra: "C" | "D" | "F"): string | null {
  // Takes the first row with that key. The rows named in the switch below must exist in the table,
  // or the address would come out as "Cundefined".
  const de = (clave: FilaF01["clave"]) => lugaresDe(lugares, otra => otra.clave === clave)[0]!;
  const conIgv = lugaresDe(lugares, ({ seccion }) => seccion === "igv");
  switch (fila.clave) {
    case "subtotal":
      // A range from the first to the last row of the section, such as SUM(C7:C12), so those rows
      // must stay contiguous: anything placed between them would be added too.
      return `SUM(${letra}${conIgv[0]}:${letra}${conIgv.at(-1)})`;
    case "igv":
      // The calculated IGV is the one already valued plus the IGV of the differences, which is in
      // column H of the subtotal. For the other two columns the amount is not derived, so it goes
      // in as a plain value.
      return letra === "C" ? `D${de("igv")}+H${de("subtotal")}` : null;
    case "total":
      return `${letra}${de("subtotal")}+${letra}${de("igv")}`;
    case "neto": {
      const tras = lugaresDe(lugares, ({ seccion }) => seccion === "post");
      // These rows are added by individual address, so they need not be next to each other.
      return sumaDe([de("total"), ...tras].map(n => `${letra}${n}`));
    }
    default:
      return null;
  }
}

function escribirConcepto(h: Hoja, n: number, fila: FilaF01, lugares: Lugares): void {
  const { concepto, base, tipo } = fila;
  rotular(h, n, conImpuesto(concepto), tipo === "info" ? LETRA.nota : tipo ? LETRA.total : LETRA.dato);
  rotular(h, n, conImpuesto(base), LETRA.dato, 2);
  // The row takes the height of the longer of its two texts, measured against the width of its own
  // column, since both columns wrap.
  h.getRow(n).height = altoDe(Math.max(lineasDe(concepto, h.anchoDe(1)), lineasDe(base, h.anchoDe(2))));
  // Informative rows carry text only; their amount cells stay empty.
  if (tipo !== "info") escribirImportes(h, n, fila, lugares);
  alinear(h, n, tipo && tipo !== "info" ? LETRA.total : undefined);
}

function escribirImportes(h: Hoja, n: number, fila: FilaF01, lugares: Lugares): void {
  const { calculado, valorizado, saldo, pagado, porPagar } = fila;
  montoEn(h, `C${n}`, formulaTotal(fila, lugares, "C"), calculado);
  montoEn(h, `D${n}`, formulaTotal(fila, lugares, "D"), valorizado);
  // Both differences start from column C and are formulas in any row with amounts, even where C, D
  // and F are plain values: calculated 500, valued 420 and paid 400 give 80 here and 100 to pay.
  montoEn(h, `E${n}`, `C${n}-D${n}`, saldo);
  montoEn(h, `F${n}`, formulaTotal(fila, lugares, "F"), pagado);
  montoEn(h, `G${n}`, `C${n}-F${n}`, porPagar);
  if (fila.seccion === "igv") montoEn(h, `H${n}`, formulaIgv(fila), fila.igv?.dif ?? 0);
  if (fila.clave === "subtotal") {
    // The same rows that formulaTotal sums for the other columns, so the stored result and the SUM
    // cover the same cells; a row without IGV counts as 0 in both.
    const conIgv = [...lugares.keys()].filter(({ seccion }) => seccion === "igv");
    const [primera, ultima] = [lugares.get(conIgv[0]!), lugares.get(conIgv.at(-1)!)];
    const total = conIgv.reduce((suma, { igv }) => suma + (igv?.dif ?? 0), 0);
    montoEn(h, `H${n}`, `SUM(H${primera}:H${ultima})`, doceCifras(total));
  }
}

/** Los importes, a la altura de la primera línea de sus textos; un total se ve de lado a lado. */
function alinear(h: Hoja, n: number, total?: Estilo["font"]): void {
  for (let c = 1; c <= h.columnCount; c++)
    estilar(h.getRow(n).getCell(c), {
      alignment: { vertical: "top", wrapText: c <= 2 },
      ...(total && { font: total, fill: RELLENO.titulo }),
    });
}

/** El IGV de cada parte con su tasa: cambiar la actual cambia el de todas las que la usan. */
function formulaIgv({ clave, igv }: FilaF01): string | null {
  const partes = igv?.partes ?? [];
  // Without parts there is nothing to multiply, and these two keys keep their IGV as a fixed
  // amount that does not follow the rate cell.
  if (partes.length === 0 || clave === "mgg" || clave === "mcd") return null;
  return sumaDe(
    partes.map((parte, i) => {
      // A part with its own rate carries that number inside the formula; one without it points to
      // the rate cell. Rounding is done part by part: at 0.18, 100.03 and 50.03 give 18.01 + 9.01
      // = 27.02, while rounding their sum once would give 27.01.
      const tasa = igv?.tasas?.[i];
      return `ROUND(${enFormula(parte)}*${tasa === undefined ? TASA : enFormula(tasa)},2)`;
    }),
  );
}

function escribirSaldo(h: Hoja, f01: LiquidacionF01, lugares: Lugares): string {
  // First row after the concepts: with 10 of them this is row 17, the balance is on 18 and the
  // note on 20.
  const cobrado = FILA_TITULOS + 1 + lugares.size;
  // Rows that belong to a section, plus the IGV. Other rows without a section are left out,
  // because adding a total to its own components would count the same payments twice.
  const pagadas = lugaresDe(lugares, ({ seccion, clave }) => seccion !== undefined || clave === "igv");
  rotular(h, cobrado, "Cobrado (Σ pagado)", LETRA.dato);
  rotular(
    h,
    cobrado,
    conImpuesto(
      "Cobros confirmados: valorizaciones, detracciones, regularizaciones, MGG, MCD, intereses, devoluciones y pagos de la liquidación",
    ),
    LETRA.dato,
    2,
  );
  h.getRow(cobrado).height = altoDe(3);
  montoEn(h, `C${cobrado}`, sumaDe(pagadas.map(n => `F${n}`)), f01.cobrado);
  alinear(h, cobrado);

  const saldo = cobrado + 1;
  const favor = f01.aFavor === "saldado" ? "saldado" : `a favor ${f01.aFavor}`;
  const [neto] = lugaresDe(lugares, ({ clave }) => clave === "neto");
  rotular(h, saldo, `Saldo de la liquidación (${favor}; positivo: a favor del contratista)`, LETRA.bloque);
  h.getRow(saldo).height = altoDe(2);
  // Net minus collected: 1,000 against 940 leaves 60 in favour of the contractor, and a negative
  // result favours the other side.
  montoEn(h, `C${saldo}`, `ROUND(C${neto}-C${cobrado},2)`, f01.saldo);
  alinear(h, saldo, LETRA.bloque);
  nota(
    h,
    saldo + 2,
    "Calculado: lo que corresponde según la liquidación; Valorizado: lo reconocido en las valorizaciones cerradas; Pagado: lo cobrado por concepto. Modelo F-01 de la Directiva 003-2005-MTC/14 (referencia).",
  );
  // The address has no sheet name; hojaConciliacion adds it with ref.
  return `C${saldo}`;
}

// ——— Conciliación y comparativo ———

const CONCILIACION: readonly ColumnaHoja[] = [
  { clave: "concepto", titulo: "Concepto", ancho: 80 },
  { clave: "importe", titulo: "Importe", ancho: 16, tipo: "num" },
];

function hojaConciliacion(libro: Libro, ident: string, f01: LiquidacionF01, saldo: string): void {
  const lineas = f01.conciliacion.map(({ concepto, importe }) => ({
    concepto: conImpuesto(concepto),
    importe,
  }));
  const titulo = "Conciliación del saldo del F-01 con el saldo del cálculo";
  const h = hoja(libro, "Conciliación", titulo, ident, CONCILIACION, lineas);
  const ultima = PRIMERA - 1 + lineas.length;
  // An amount may arrive as text instead of a number. The first such text takes the place of the
  // sum, which could otherwise turn into NaN.
  const sinSaldo = lineas.map(({ importe }) => importe).find(importe => typeof importe === "string");
  const suma = sinSaldo ?? doceCifras(lineas.reduce((total, { importe }) => total + Number(importe), 0));
  // The order matters because the third formula subtracts the two rows above it: with the last
  // line on row 10, the sum is on 11, the F-01 balance on 12 and the difference on 13 is B12-B11.
  const pie: [string, string, number | string][] = [
    ["Saldo del F-01 (suma)", `SUM(B${PRIMERA}:B${ultima})`, suma],
    ["Saldo del F-01", ref("F-01", saldo), f01.saldo],
    ["Diferencia (debe ser 0.00)", `B${ultima + 2}-B${ultima + 1}`, f01.diferenciaMotor],
  ];
  pie.forEach(([rotulo, formula, importe], i) => {
    const n = ultima + 1 + i;
    rotular(h, n, rotulo, i === 0 ? LETRA.total : LETRA.dato);
    montoEn(h, `B${n}`, formula, importe, i === 2 ? FMT_PIE : undefined);
  });
}

const COMPARATIVO: readonly ColumnaHoja[] = [
  { clave: "concepto", titulo: "Concepto", ancho: 40 },
  { clave: "programa", titulo: "Programa (F-01)", ancho: 14, tipo: "num" },
  { clave: "contratista", titulo: "Contratista", ancho: 14, tipo: "num" },
  { clave: "supervisor", titulo: "Supervisor", ancho: 14, tipo: "num" },
  { clave: "entidad", titulo: "Entidad", ancho: 14, tipo: "num" },
  { clave: "difSupervisor", titulo: "Dif. supervisor", ancho: 13, tipo: "num" },
  { clave: "difEntidad", titulo: "Dif. entidad", ancho: 13, tipo: "num" },
  { clave: "obs", titulo: "Observaciones", ancho: 30 },
];

function hojaComparativo(
  libro: Libro,
  ident: string,
  filas: readonly FilaComparativo[],
  proyecto: ConRegimen,
): void {
  const columnas = COMPARATIVO.map(c => ({ ...c, titulo: conCliente(c.titulo, proyecto) }));
  hoja(libro, "Comparativo", TITULOS.liquidacion_comparativo, ident, columnas, filas, {
    formulaFila: (fila, n, letra) => {
      const { difSupervisor, difEntidad } = fila as unknown as FilaComparativo;
      // Both differences are measured against the contractor, not against the program's figure.
      // Columns are found by key, so in row 8 the supervisor's formula is D8-C8. A null difference
      // gets no formula.
      const menosContratista = (clave: string) => `${letra(clave)}${n}-${letra("contratista")}${n}`;
      return {
        ...(difSupervisor !== null && { difSupervisor: fx(menosContratista("supervisor"), difSupervisor) }),
        ...(difEntidad !== null && { difEntidad: fx(menosContratista("entidad"), difEntidad) }),
      };
    },
  });
}

// ——— Formatos ———

const ANCHO = 14;

function hojaFormato(libro: Libro, ident: string, formato: FormatoLiquidacion): void {
  const { id, titulo, cols, total } = formato;
  const columnas = cols.map(({ clave, titulo: rotulo, ancho = ANCHO, tipo }) => ({
    ...{ clave, titulo: rotulo, ancho, tipo },
  }));
  // The total travels as one more row with a mark that the titulos option recognises; the format's
  // own list is copied, not changed.
  const filas = total ? [...formato.filas, { ...total, _tot: true }] : formato.filas;
  const h = hoja(libro, id, titulo, ident, columnas, filas, { titulos: fila => fila._tot === true });
  // rowCount is read once the rows are in place, which leaves a blank row before the note.
  nota(h, h.rowCount + 2, formato.nota);
}
