// La portada del libro del presupuesto: cada cifra remite a la hoja donde se calcula.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { conMoneda } from "@marevia/shared/texto/moneda";
import type { SesionLectura } from "../../../db/filas/lectura";
import { numero, type Proyecto, texto } from "../../../servicios/filas";
import {
  anioDe,
  type HojaResumen,
  type LineaHoja,
  repartoIgv,
} from "../../../servicios/presupuesto/hoja-resumen";
import type { ResumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { enFormula, filaCab, montoEn, ref, rotular, subtitulo } from "../basico";
import type { Estilo, Hoja } from "../documento";
import { estilarFila, LETRA } from "../estilos";
import type { CeldasGastos } from "./gastos";
import type { CeldasPie, ClavePie, GrupoLibro } from "./presupuesto-pie";

/**
 * Gathers the figures already calculated and the places in the workbook where each one lives, so
 * that the blocks can write a link together with its value.
 */
interface DatosResumen {
  lectura: SesionLectura;
  r: ResultadoMotor;
  proyecto: Proyecto;
  resumen: HojaResumen;
  subps: ResumenSubpresupuestos;
  grupos: readonly GrupoLibro[];
  /** El costo de las partidas sin subpresupuesto, en el detalle. */
  celdaSueltas?: string;
  /** El pie del detalle. */
  pie: CeldasPie;
  /** Una celda del detalle vista desde otra hoja. */
  enDetalle(celda: string): string;
  /**
   * When null, the fixed and variable general expenses are written as figures, with no link.
   */
  gastos: CeldasGastos | null;
}

/**
 * Runs parallel to COLUMNAS: position 0 is the direct cost in column B and position 5 the total in
 * column G. The arrays of sums and differences rely on the same order.
 */
const CLAVES: readonly ClavePie[] = ["cd", "gg", "ut", "sub", "igv", "tot"];
const COLUMNAS = ["B", "C", "D", "E", "F", "G"] as const;
const REDONDEO =
  "Redondeo: pie del presupuesto (Σ CD × tasa, un solo redondeo) menos la suma de los subpresupuestos";

/**
 * A null formula means that the figure is written as a constant; otherwise the figure accompanies
 * the formula as its value.
 */
type Importe = readonly [formula: string | null, cifra: unknown];

/** Un rótulo y sus importes desde la columna B. */
function linea(
  h: Hoja,
  fila: number,
  rotulo: string,
  importes: readonly Importe[],
  font: Estilo["font"] = LETRA.dato,
): void {
  rotular(h, fila, rotulo, font);
  importes.forEach(([formula, cifra], i) => {
    montoEn(h, `${COLUMNAS[i]}${fila}`, formula, cifra);
  });
  estilarFila(h, fila, { font });
}

/**
 * The blocks are chained by row. The concepts must be written before the per-area and outside-work
 * blocks, whose formulas need filaDe to find the direct cost and the total. The subpresupuesto
 * table is skipped when there are no groups.
 */
export function llenarResumen(h: Hoja, datos: DatosResumen): void {
  const inicio = datos.grupos.length > 0 ? porSubpresupuesto(h, 5, datos) + 2 : 5;
  const { filaDe, fin } = conceptos(h, inicio, datos);
  const trasArea = porMetroCuadrado(h, fin, datos, filaDe);
  const trasOtros = fueraDeObra(h, trasArea, datos, filaDe("tot"));
  frenteAlContrato(h, trasOtros, datos);
}

// Cada bloque devuelve su última fila; el siguiente deja una en blanco.

function porSubpresupuesto(h: Hoja, inicio: number, datos: DatosResumen): number {
  const { r, subps, grupos, celdaSueltas, pie, enDetalle } = datos;
  subtitulo(h, inicio, "Resumen general por subpresupuesto");
  const titulos = ["Subpresupuesto", "Costo directo", "Gastos generales", "Utilidad", "Subtotal"];
  filaCab(h, inicio + 1, [...titulos, etiquetaImpuesto(), "Total"]);

  const primera = inicio + 2;
  let fila = primera;
  // Accumulates the same amounts that are written, column by column, to give the SUM formulas of
  // the total row their values.
  const sumas = CLAVES.map(() => 0);
  const agregar = (rotulo: string, importes: readonly Importe[]) => {
    linea(h, fila++, rotulo, importes);
    importes.forEach(([, cifra], i) => {
      sumas[i]! += numero(cifra) ?? 0;
    });
  };
  // For rows without a sheet of their own: the direct cost links to the detail if its cell is
  // known, and the other amounts are plain figures.
  const sinHoja = (suyo: Readonly<Record<string, unknown>>, celda: string | undefined) =>
    CLAVES.map((k): Importe => [k === "cd" && celda ? enDetalle(celda) : null, suyo[k]]);
  for (const { fila: suyo, formula, hoja, celda } of grupos) {
    const nombre = `${suyo.cod} · ${suyo.desc}`;
    agregar(
      suyo._bloq ? nombre : `${nombre} (${formula})`,
      hoja ? CLAVES.map(k => [ref(hoja.nombre, hoja.pie[k]), suyo[k]]) : sinHoja(suyo, celda),
    );
  }
  const { sinSubp } = subps;
  if (sinSubp.n > 0)
    agregar(`Partidas sin subpresupuesto (${sinSubp.n})`, sinHoja({ ...sinSubp }, celdaSueltas));

  const total = fila;
  const deColumna = (c: string) => `SUM(${c}${primera}:${c}${total - 1})`;
  // Mientras falte una tasa solo hay costo directo.
  const sumadas = subps.pie ? sumas.map(suma => r2(suma)) : [subps.sumaCd];
  linea(
    h,
    total,
    "Total",
    sumadas.map((suma, i) => [deColumna(COLUMNAS[i]!), suma]),
    LETRA.total,
  );

  // Without a complete pie there are no totals to reconcile, so the block ends at the total row.
  if (!subps.pie) return total;
  const { estimado } = r.presupuesto;
  // Budget pie minus the sum of the rows. A concept with no estimated figure is compared with its
  // own sum and gives 0.
  const diferencias = CLAVES.map((k, i) => r2((numero(estimado[k]) ?? sumas[i]!) - sumas[i]!));
  // The direct cost is left out of the test. If the rest differ by less than half a cent there is
  // no rounding row; general expenses of 100.01 against rows adding up to 100.00 do produce one,
  // with 0.01.
  if (diferencias.slice(1).every(d => Math.abs(d) < 0.005)) return total;
  const resto = CLAVES.map(
    (k, i): Importe =>
      k === "cd" ? [null, null] : [`${enDetalle(pie[k])}-${COLUMNAS[i]}${total}`, diferencias[i]],
  );
  linea(h, total + 1, REDONDEO, resto, LETRA.nota);
  return total + 1;
}

type FilaDe = (clave: LineaHoja["clave"]) => number;

function conceptos(h: Hoja, inicio: number, datos: DatosResumen): { filaDe: FilaDe; fin: number } {
  const { r, proyecto, resumen, pie, enDetalle, gastos } = datos;
  const { lineas } = resumen;
  subtitulo(h, inicio, "Hoja resumen");
  filaCab(h, inicio + 1, ["Concepto", conMoneda("Monto", proyecto)]);
  const primera = inicio + 2;
  // Gives the row of a concept even before it is written, which lets one line refer to another.
  // The key must exist in lineas: findIndex would return -1 and the formula would point to the
  // header row.
  const filaDe: FilaDe = cual => primera + lineas.findIndex(l => l.clave === cual);

  const subtotal = numero(r.presupuesto.estimado.sub);
  const parteIgv = repartoIgv(anioDe(proyecto.fecha_ppto)).igv;
  const formulaDe = ({ clave, monto }: LineaHoja): string | null => {
    switch (clave) {
      // Los de los subpresupuestos no salen de la hoja del desagregado general.
      case "ggf":
        return gastos && monto === r.gastosGenerales?.fijos ? ref(gastos.nombre, gastos.fijos) : null;
      case "ggv":
        return gastos && monto === r.gastosGenerales?.variables ? ref(gastos.nombre, gastos.variables) : null;
      case "igv1":
        // The formula is written just when it reproduces the amount to the cent. Otherwise the
        // figure goes in alone, so that recalculating the sheet doesn't change it.
        return subtotal !== null && r2(subtotal * parteIgv) === monto
          ? `ROUND(B${filaDe("sub")}*${enFormula(parteIgv)},2)`
          : null;
      case "igv2":
        // The second part is obtained by subtraction so that both add up exactly to the tax of the
        // pie: 180.00 less a first part of 160.00 leaves 20.00.
        return `ROUND(${enDetalle(pie.igv)}-B${filaDe("igv1")},2)`;
      default:
        return enDetalle(pie[clave]);
    }
  };
  lineas.forEach((l, i) => {
    const sangria = l.clase === "nota" ? "   " : "";
    // Notes are indented and use the note font; any other class is set as a total, and a line
    // without one as ordinary data.
    const font = l.clase === "nota" ? LETRA.nota : l.clase ? LETRA.total : LETRA.dato;
    linea(h, primera + i, sangria + l.concepto.trim(), [[formulaDe(l), l.monto]], font);
  });
  return { filaDe, fin: primera + lineas.length - 1 };
}

function porMetroCuadrado(h: Hoja, previa: number, { resumen }: DatosResumen, filaDe: FilaDe): number {
  const { m2 } = resumen;
  // With no area data it returns the row it received, so the next block takes this place without
  // leaving a gap.
  if (!m2) return previa;
  const area = previa + 2;
  // Divides by the area cell, so correcting the area in the sheet updates both ratios. 250000 over
  // 200 m² gives 1250.00.
  const entreArea = (fila: number) => `ROUND(B${fila}/B${area},2)`;
  linea(h, area, "Área techada (m²)", [[null, m2.area]]);
  linea(h, area + 1, "Costo directo por m²", [[entreArea(filaDe("cd")), m2.cd]]);
  linea(h, area + 2, "Total por m²", [[entreArea(filaDe("tot")), m2.total]]);
  return area + 2;
}

function fueraDeObra(h: Hoja, previa: number, datos: DatosResumen, total: number): number {
  const { fuera, totalProyecto } = datos.resumen;
  if (fuera.length === 0) return previa;
  subtitulo(h, previa + 2, "Conceptos fuera del presupuesto de obra");
  // fuera is matched with these records by position, so this filter must leave the same concepts
  // in the same order; otherwise a rate would be applied to another concept's amount.
  const guardados = datos.lectura.db.listado("ppto_conceptos").filter(({ desc }) => texto(desc) !== "");
  const primera = previa + 3;
  fuera.forEach(({ concepto, monto }, i) => {
    const { base, valor } = guardados[i]!;
    // A percentage concept holds its rate as a fraction and is calculated on the total of the
    // work: 0.03 of 500000 is 15000.00. With any other base the amount is a fixed figure.
    const tasa = base === "% del presupuesto de obra" ? numero(valor) : null;
    const formula = tasa === null ? null : `ROUND(B${total}*${enFormula(tasa)},2)`;
    linea(h, primera + i, concepto, [[formula, monto]]);
  });
  const fin = primera + fuera.length;
  // Total of the work plus the rows just written. There is at least one, because an empty list has
  // already returned, so the range is valid.
  const formula = `ROUND(B${total}+SUM(B${primera}:B${fin - 1}),2)`;
  linea(h, fin, "Total del proyecto", [[formula, totalProyecto]], LETRA.total);
  return fin;
}

function frenteAlContrato(h: Hoja, previa: number, { r, pie, enDetalle }: DatosResumen): void {
  const { estimado, original, vigente, diferencia } = r.presupuesto;
  // With a contract direct cost that is missing or zero there is nothing to compare, and the block
  // is omitted.
  if (!numero(original.cd)) return;
  subtitulo(h, previa + 2, "Presupuesto estimado frente al contrato");
  const titulos = ["Estimado", "Contrato original", "Contrato vigente", "Vigente – estimado"];
  filaCab(h, previa + 3, ["Concepto", ...titulos]);
  const rotulos = ["Costo directo", "Gastos generales", "Utilidad", "Subtotal", etiquetaImpuesto(), "Total"];
  CLAVES.forEach((k, i) => {
    const fila = previa + 4 + i;
    // The estimate links to the detail, both contract amounts are figures, and the last column
    // subtracts B from D: a negative result means the contract in force is below the estimate.
    const importes: Importe[] = [
      [enDetalle(pie[k]), estimado[k]],
      [null, original[k]],
      [null, vigente[k]],
      [`D${fila}-B${fila}`, diferencia[k]],
    ];
    linea(h, fila, rotulos[i]!, importes, k === "tot" ? LETRA.total : LETRA.dato);
  });
}
