// El calendario valorizado: un período por fila y un importe por columna.

import { modoDelPeriodo } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { decimalesK } from "@marevia/shared/indices/ka";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { muestraAbono } from "@marevia/shared/texto/moneda";
import { conMotivos, esErrorMotor, esNumeroFinito, TOTALES_SIN } from "@marevia/shared/texto/valor-motivo";
import {
  baseImponiblePeriodo,
  columnasPenalidadPeriodos,
} from "@marevia/shared/valorizacion/penalidad-periodo";
import { notaAlCierre } from "@marevia/shared/valorizacion/titulos-periodo";
import type { Lectura } from "../../../servicios/filas";
import { calendarioPorFormula } from "../../../servicios/presupuesto/subpresupuestos";
import type { CtxDelMes } from "../../contexto";
import { CELDA_DE_CIFRA, CIFRA, columnas, conAncho, estrecha, Franja, TEXTO } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, conSigno, nota, num, seccion } from "../../piezas";
import { listaAncha, listaPeriodos } from "../../tabla-ancha";
import { penAntesIgv } from "../ejecucion/resumen-periodo";
import { anexoCalendario } from "./caov";

/**
 * The result is obtained once, so the table, the breakdown by formula and the annex work on the
 * same figures.
 */
export function cuerpoCalendario({ sesion, resultado, np, opciones }: CtxDelMes): string {
  const r = resultado();
  return porPeriodos(sesion, r, np, opciones.paraLaEntidad === true) + anexoCalendario(sesion, r, np);
}

/**
 * The breakdown by formula is added after the main table and left out when there are no formulas.
 */
function porPeriodos(sesion: Lectura, r: ResultadoMotor, np: number, paraLaEntidad: boolean): string {
  const formulas = calendarioPorFormula(sesion, r, np);
  const periodos = calendario(r, np, paraLaEntidad);
  if (formulas.length === 0) return periodos;
  type Formula = (typeof formulas)[number];
  const porFormula = listaPeriodos<Formula>(np, ({ p }, i) => num(p[i]), {
    fijas: columnas<Formula>(["Fórmula", ({ formula }) => formula, TEXTO]),
    finales: columnas<Formula>(["Total", ({ total: suma }) => suma, CIFRA]),
    filas: formulas,
  });
  const titulo = "Calendario de avance valorizado por fórmula polinómica (costo directo programado)";
  // Looks just at the printed periods: a closed one beyond `np` does not bring the note.
  const conCerrados = r.calendario.slice(0, np).some(({ estado }) => estado === "Cerrado");
  const segun = conCerrados ? nota(DEL_VIGENTE) : "";
  return periodos + seccion(titulo, porFormula + segun, "salto");
}

const DEL_VIGENTE =
  "Según el programa vigente. En la tabla anterior, los períodos cerrados llevan lo que estaba programado al cerrarlos.";

/**
 * `bimp` is not a field of the row; it is worked out while printing, so code that reads a row by
 * key has to treat it apart.
 */
type Clave = keyof FilaCalendario | "bimp";
type Columna = readonly [clave: Clave, rotulo: string];

/**
 * Ratios, not amounts: adding them across periods means nothing, so they stay out of the sums and
 * their total cell is blank.
 */
const INDICES: ReadonlySet<Clave> = new Set<Clave>(["k", "spi", "cpi"]);
const DE_LA_PENALIDAD: ReadonlySet<Clave> = new Set<Clave>(["pen", "bimp"]);

/** El CPI dice lo que gastó el contratista: es su información de gestión. */
function columnasDe(
  r: ResultadoMotor,
  periodos: readonly FilaCalendario[],
  paraLaEntidad: boolean,
): Columna[] {
  // A column stays if some printed period has a value other than zero. Missing and empty values
  // count as 0, but an error text such as "#N/A" turns into NaN, which differs from 0, so the
  // column remains and the problem can be seen.
  const siHay = (...columnas: readonly (readonly [keyof FilaCalendario, string])[]) =>
    columnas.filter(([clave]) => periodos.some(fila => Number(fila[clave] ?? 0) !== 0));
  // What counts is that the field exists, not its amount: a penalty of 0 still counts as present
  // here.
  const penalidad = periodos.some(fila => "pen" in fila)
    ? columnasPenalidadPeriodos(periodos, penAntesIgv(r))
    : null;
  // The penalty columns go in one block, before the tax or before the net, according to
  // `delanteDe`. The function is called at both places and returns nothing at the one that does
  // not match.
  const penalidadAntesDe = (clave: Clave): Columna[] =>
    penalidad?.delanteDe === clave ? penalidad.columnas.map(c => [c.clave, c.rotulo]) : [];
  // Asks the whole calendar, not just the first `np` periods, and brings deduction and payment
  // together or not at all.
  const conAbono = r.calendario.some(muestraAbono);
  return [
    ["cdp", "CD prog."],
    ["cde", "CD valoriz."],
    ["v", "Valoriz."],
    ["k", "K"],
    ["reaj", "Reajuste"],
    ["ddir", "Ded. dir."],
    ["dmat", "Ded. mat."],
    ["adir", "Amort. dir."],
    ["amat", "Amort. mat."],
    ...siHay(["rreg", "Regulariz."], ["aav", "Amort. avance"], ["dav", "Ded. avance"], ["dr", "Ret. atraso"]),
    ["sub", "Subtotal"],
    ...penalidadAntesDe("igv"),
    ["igv", "IGV"],
    ["tot", "Total"],
    ["ret", "Retención"],
    ...penalidadAntesDe("neto"),
    ["neto", "Neto"],
    ...(conAbono ? ([["detr", "Detracción"] as const, ["abono", "Abono"] as const] satisfies Columna[]) : []),
    ["spi", "SPI"],
    ...(paraLaEntidad ? [] : ([["cpi", "CPI"]] satisfies Columna[])),
  ];
}

export function calendario(r: ResultadoMotor, np: number, paraLaEntidad = false): string {
  const periodos = r.calendario.slice(0, np);
  // The order of this list ties everything together: cells, totals, headings and part labels are
  // matched by index, so they must all be built from it.
  const cuales = columnasDe(r, periodos, paraLaEntidad);
  const sumables = cuales.filter(([clave]) => !INDICES.has(clave));
  const sumas = new Map<Clave, number>();

  const filas = periodos.map(periodo => {
    // Rules are looked up for each period, so neighbouring rows may show K with different decimals
    // or a base with and without the penalty.
    const modo = modoDelPeriodo(r, periodo.per);
    const legible = conMotivos(periodo);
    const celdas = cuales.map(([clave]) => {
      const valor = clave === "bimp" ? baseImponiblePeriodo(legible, modo.penAntesIgv) : legible[clave];
      // The sums fill up as a side effect of building the rows, so the totals have to be made
      // afterwards. A value that is not a finite number adds nothing.
      if (esNumeroFinito(valor) && !INDICES.has(clave)) sumas.set(clave, (sumas.get(clave) ?? 0) + valor);
      return conSigno(valor, clave === "k" ? decimalesK(modo.inei) : 2);
    });
    return { legible, celdas };
  });

  // Reads the raw period, where errors can still be recognised, and not the readable copy, whose
  // error values were replaced by their reasons. `bimp` is skipped because the raw period lacks
  // it.
  const sinValor = periodos
    .filter(periodo => sumables.some(([clave]) => clave !== "bimp" && esErrorMotor(periodo[clave])))
    .map(({ per }) => per);
  const aviso = sinValor.length > 0 ? `<br><small>${esc(TOTALES_SIN(sinValor))}</small>` : "";
  // Rounds once, after adding: 0.1 + 0.2 gives 0.30000000000000004 and prints as 0.30. A column
  // with no number at all has no entry in the map and gets a blank cell instead of a zero.
  const suma = (clave: Clave) => {
    const monto = sumas.get(clave);
    return celda(monto === undefined ? "" : n4(importeVisible(monto)));
  };

  // Has the same shape as a period row, so one table prints both; the null `legible` leaves its
  // fixed columns without a value.
  const totales = { legible: null, celdas: cuales.map(([clave]) => suma(clave)) };
  type Impresa = (typeof filas)[number] | typeof totales;
  // `corte` counts periods from 1, the array from 0.
  const alCierre = notaAlCierre(r.calendario[Number(r.config.corte) - 1]);
  const tabla = listaAncha<Impresa>({
    fijas: columnas<Impresa>(
      ["Per.", ({ legible }) => legible?.per, TEXTO],
      ["Mes", ({ legible }) => legible?.mes, TEXTO],
      ["Estado", ({ legible }) => legible?.estado, TEXTO],
    ),
    cols: columnas<Impresa>(
      ...cuales.map(([clave, rotulo], i) => {
        const forma = DE_LA_PENALIDAD.has(clave)
          ? conAncho("width:56pt", estrecha(CELDA_DE_CIFRA))
          : CELDA_DE_CIFRA;
        return [rotulo, ({ celdas }: Impresa) => celdas[i], forma] as const;
      }),
    ),
    filas: [...filas, totales],
    // Recognises the totals by identity, so the very same object must be the one placed in
    // `filas`; a copy would print without its label and warning.
    franja: fila => (fila === totales ? new Franja({ rotulo: `Totales${aviso}`, clase: "tot" }) : undefined),
    rotulo: (primera, ultima, bloque, bloques) =>
      `Parte ${bloque + 1} de ${bloques}: ${[primera, ultima].map(i => esc(conImpuesto(cuales[i]![1]))).join(" a ")}`,
  });
  return tabla + (alCierre && `<div class="nota">${esc(alCierre)}</div>`);
}
