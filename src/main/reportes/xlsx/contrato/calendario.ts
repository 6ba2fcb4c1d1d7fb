// El calendario valorizado: un período por fila.
import { modoDelPeriodo, modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ordenAcelerado } from "@marevia/shared/norma/regimen";
import { muestraAbono } from "@marevia/shared/texto/moneda";
import {
  conMotivos,
  esErrorMotor,
  esNumeroFinito,
  NOTA_TOTALES_SIN_DATO,
} from "@marevia/shared/texto/valor-motivo";
import {
  baseImponiblePeriodo,
  columnasPenalidadPeriodos,
  penalidadAntesDelPeriodo,
} from "@marevia/shared/valorizacion/penalidad-periodo";
import {
  notaAlCierre,
  TITULOS_CALENDARIO,
  TITULOS_CIERRES,
} from "@marevia/shared/valorizacion/titulos-periodo";
import {
  BASE80_CD,
  BASE80_VALORIZACION,
  type Indicador80,
  indicadores80,
  rotuloBase80,
} from "../../../servicios/contrato/indicadores-80";
import { nombreDelPrograma } from "../../../servicios/contrato/programa-en-uso";
import { notaAcumulado } from "../../../servicios/contrato/programa-versiones";
import { type Lectura, numero, proyectoDe } from "../../../servicios/filas";
import { TITULOS_XLSX } from "../../claves";
import { enFormula, firmasHoja, fx, montoEn, nota, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { estilar, FMT, LETRA } from "../estilos";
import { type ColumnaHoja, columnaTitulada, hoja, PRIMERA } from "../hoja";

/**
 * The engine's calendar rows; a slice of them keeps this type, so the columns and the sheet share
 * one row shape.
 */
type Periodos = ResultadoMotor["calendario"];

/**
 * Builds a column from its key and takes the title from TITULOS_CALENDARIO; columns written as
 * literals below bring their own title.
 */
const columna = columnaTitulada(TITULOS_CALENDARIO);

/**
 * The order of these twelve columns is part of the formulas: cdpa has to stay seventh (G) and cdea
 * ninth (I), because the row formulas and the base cell name those letters directly. A column
 * inserted before them would shift every percentage to the wrong data. Columns after this block
 * are found by key instead.
 */
const AVANCE: readonly ColumnaHoja[] = [
  columna("per", 8, "int"),
  columna("ini", 11, "fecha"),
  columna("fin", 11, "fecha"),
  columna("mes", 8),
  columna("estado", 11),
  columna("cdp", 13, "num"),
  columna("cdpa", 13, "num"),
  columna("cde", 13, "num"),
  columna("cdea", 13, "num"),
  { clave: "pprog", titulo: "% programado acumulado", ancho: 10, tipo: "pct" },
  { clave: "pval", titulo: "% valorizado acumulado", ancho: 10, tipo: "pct" },
  { clave: "ia", titulo: "IA (valorizado ÷ programado)", ancho: 10, tipo: "pct" },
];
/**
 * Goes in as a block once some row of the calendar carries an "aav" key, even if the other rows
 * lack it.
 */
const ADELANTO_POR_AVANCE: readonly ColumnaHoja[] = [
  columna("aav", 11, "num"),
  columna("dav", 11, "num"),
  { clave: "dr", titulo: "Retención reaj. por atraso", ancho: 11, tipo: "num" },
  { clave: "rad", titulo: TITULOS_CIERRES.rad, ancho: 12, tipo: "num" },
];
const ABONO: readonly ColumnaHoja[] = [
  { clave: "detr", titulo: "Detracción", ancho: 11, tipo: "num" },
  { clave: "abono", titulo: "Abono en cuenta", ancho: 13, tipo: "num" },
];

/**
 * Chooses the columns from the data. The penalty is looked for in the periods that will be
 * printed, while the advance and deposit blocks are decided on the whole calendar, so one of these
 * can appear because of a period beyond the printed ones.
 */
function columnasDe(r: ResultadoMotor, periodos: Periodos): ColumnaHoja[] {
  const penalidad = periodos.some(fila => "pen" in fila)
    ? columnasPenalidadPeriodos(periodos, modoValorizacion(r).penAntesIgv)
    : null;
  // Called at two points of the list, before "igv" and before "neto". It returns the penalty
  // columns where the key matches delanteDe and an empty list otherwise, so they go in at one of
  // the two places and not at both.
  const penalidadAntesDe = (clave: string): ColumnaHoja[] =>
    penalidad?.delanteDe === clave
      ? penalidad.columnas.map(({ clave, rotulo }) => ({
          ...{ clave, titulo: rotulo, tipo: "num" },
          ancho: clave === "pen" ? 11 : 13,
        }))
      : [];
  return [
    ...AVANCE,
    columna("gg", 12, "num"),
    columna("ut", 12, "num"),
    columna("v", 13, "num"),
    columna("k", 7, "num3"),
    columna("reaj", 11, "num"),
    columna("ddir", 11, "num"),
    columna("dmat", 11, "num"),
    columna("adir", 11, "num"),
    columna("amat", 11, "num"),
    columna("rreg", 11, "num"),
    ...(r.calendario.some(fila => "aav" in fila) ? ADELANTO_POR_AVANCE : []),
    columna("sub", 13, "num"),
    ...penalidadAntesDe("igv"),
    columna("igv", 11, "num"),
    columna("tot", 13, "num"),
    columna("ret", 11, "num"),
    ...penalidadAntesDe("neto"),
    columna("neto", 13, "num"),
    ...(r.calendario.some(muestraAbono) ? ABONO : []),
    columna("cr", 12, "num"),
    columna("spi", 7, "num"),
    columna("cpi", 7, "num"),
    columna("val", 24),
  ];
}

/** Los importes que se suman; lo acumulado, los porcentajes y los índices, no. */
const SUMABLES = new Set(
  "cdp cde gg ut v reaj ddir dmat adir amat rreg aav dav dr rad sub pen bimp igv tot ret neto detr abono cr".split(
    " ",
  ),
);

/**
 * Builds the rows with computed values, then lets formulaFila replace some of them with formulas
 * that carry the same value as their result. Periods, modes and indicators are parallel lists:
 * index i is sheet row PRIMERA + i.
 */
export function hojaCalendario({ libro, lectura, resultado, ident, np }: CtxLibro): void {
  const r = resultado();
  // At least one period is kept, so np = 0 still prints the first row when the calendar has one.
  const periodos = r.calendario.slice(0, Math.max(1, np));
  const columnas = columnasDe(r, periodos);
  const claves = columnas.map(({ clave }) => clave);
  const base = numero(r.presupuesto.vigente.cd);
  // With a base of 200,000 and 50,000 accumulated it gives 0.25. A null or zero base, or an
  // accumulated value that is not a number, gives null and the cell gets no formula.
  const sobreBase = (acumulado: unknown) => (base && typeof acumulado === "number" ? acumulado / base : null);
  const modos = periodos.map(({ per }) => modoDelPeriodo(r, per));
  const indicadores = indicadores80(lectura, r);
  // The first indicator decides the base for the whole sheet; without indicators the formula for
  // the plain accumulated cost is used.
  const conTotal = indicadores[0]?.base === BASE80_VALORIZACION;
  const filas = periodos.map((fila, i) => {
    const modo = modos[i]!;
    const legible = conMotivos(fila);
    return {
      ...legible,
      pprog: sobreBase(fila.cdpa),
      pval: sobreBase(fila.cdea),
      ia: indicadores[i]?.ia ?? null,
      ...(claves.includes("bimp") && { bimp: baseImponiblePeriodo({ ...legible, modo }) }),
    };
  });

  // Must be known before the sheet is made, because the percentage formulas point to this row,
  // although its cell is filled in afterwards. With 12 periods the data end at PRIMERA + 11 and
  // the base sits at PRIMERA + 14.
  const filaBase = PRIMERA + filas.length + 2;
  const h = hoja(libro, "Calendario", TITULOS_XLSX.calendario, ident, columnas, filas, {
    totales: claves.filter(clave => SUMABLES.has(clave)),
    // Here n is the sheet row, so n - PRIMERA recovers the index into modos and indicadores.
    formulaFila: ({ pprog, pval, ia, bimp }, n, letra) => {
      const antes = penalidadAntesDelPeriodo({ modo: modos[n - PRIMERA]! });
      // The taxable base is the subtotal, less the penalty where the mode of that period deducts
      // it before the tax.
      const base = `${letra("sub")}${n}${antes ? `-${letra("pen")}${n}` : ""}`;
      // The $G$ address stays fixed if the formula is copied, and a base of zero yields an empty
      // text instead of a division error.
      const parte = (columna: string) => `IF($G$${filaBase}=0,"",${columna}${n}/$G$${filaBase})`;
      const v = letra("v");
      // The start of the range is anchored and its end moves with the row: the third period sums
      // rows PRIMERA to PRIMERA + 2. That running total is divided by the programmed cost times
      // the factor.
      const indicador = conTotal
        ? `SUM(${v}$${PRIMERA}:${v}${n})/(G${n}*${enFormula(indicadores[n - PRIMERA]!.factor)})`
        : `I${n}/G${n}`;
      // A formula replaces a value when that value is a finite number; otherwise the cell keeps
      // what the row holds. N() turns text into 0, so a G cell with text gives an empty result
      // too.
      return {
        ...(esNumeroFinito(ia) && { ia: fx(`IF(N(G${n})=0,"",${indicador})`, ia) }),
        ...(esNumeroFinito(pprog) && { pprog: fx(parte("G"), pprog) }),
        ...(esNumeroFinito(pval) && { pval: fx(parte("I"), pval) }),
        ...(esNumeroFinito(bimp) && { bimp: fx(`ROUND(${base},2)`, bimp) }),
      };
    },
  });
  // The position of "k" depends on the optional columns, so it is searched for; the + 1 is there
  // because sheet columns count from 1.
  const k = claves.indexOf("k") + 1;
  modos.forEach(({ inei }, i) => {
    // The column is declared with three decimals; periods whose mode has inei set change to the
    // four-decimal format.
    if (inei) estilar(h.getRow(PRIMERA + i).getCell(k), { numFmt: FMT.num4 });
  });

  rotular(h, filaBase, "Costo directo del contrato vigente (base de los %)", LETRA.total);
  // A plain amount without formula: editing this cell moves both percentage columns, which divide
  // by it.
  montoEn(h, `G${filaBase}`, null, r.presupuesto.vigente.cd);
  estilar(h.getCell(`G${filaBase}`), { font: LETRA.total });
  // The cut-off counts from 1 and the list from 0: cut-off 3 reads index 2.
  const alCorte = Number(r.config.corte) - 1;
  // Looks at the engine's original rows, not at the readable copies, since the error values are
  // recognised there. "k" is included although it has no total.
  const sinDato = periodos.filter(fila =>
    Object.entries(fila).some(
      ([clave, dato]) => (SUMABLES.has(clave) || clave === "k") && esErrorMotor(dato),
    ),
  );
  // Outside the list the indicator falls back to the first one, and the trim removes the space
  // left when either text is empty.
  nota(
    h,
    filaBase + 1,
    [notaAlCierre(r.calendario[alCorte]), notaIndicador(lectura, indicadores[alCorte] ?? indicadores[0])]
      .join(" ")
      .trim(),
  );
  if (sinDato.length > 0) nota(h, filaBase + 2, NOTA_TOTALES_SIN_DATO(sinDato.map(({ per }) => per)));
  // Five rows below the base leaves room for the two notes.
  firmasHoja(h, filaBase + 5, proyectoDe(lectura));
}

function notaIndicador(lectura: Lectura, indicador: Indicador80 | undefined): string {
  // Without an indicator the note speaks of the plain direct cost with factor 1, which adds no
  // explanation of the factor.
  const { base = BASE80_CD, factor = 1 } = indicador ?? {};
  const conPie =
    base === BASE80_VALORIZACION
      ? `; lo programado es el CD programado × ${factor.toFixed(6)}, el pie del contrato vigente`
      : "";
  return `Versión del programa: ${nombreDelPrograma(lectura)}. IA: valorizado acumulado ÷ programado acumulado (${rotuloBase80(base)}${conPie}); si es menor que 80 %, el supervisor ordena ${ordenAcelerado(proyectoDe(lectura))}. ${notaAcumulado(lectura)}`.trim();
}
