// El calendario valorizado: un período por fila.
import { modoDelPeriodo, modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import {
  baseImponiblePeriodo,
  columnasPenalidadPeriodos,
  penalidadAntesDelPeriodo,
} from "../../../common/penalidad-periodo";
import {
  conMotivos,
  esErrorMotor,
  esNumeroFinito,
  NOTA_TOTALES_SIN_DATO,
} from "../../../common/valor-motivo";
import { numero, proyectoDe } from "../../servicios/filas";
import { firmasHoja, fx, montoEn, nota, rotular } from "./basico";
import type { CtxLibro } from "./contexto";
import { estilar, FMT, LETRA } from "./estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "./hoja";

type Periodos = ResultadoMotor["calendario"];

const AVANCE: readonly ColumnaHoja[] = [
  { clave: "per", titulo: "Período", ancho: 8, tipo: "int" },
  { clave: "ini", titulo: "Desde", ancho: 11, tipo: "fecha" },
  { clave: "fin", titulo: "Hasta", ancho: 11, tipo: "fecha" },
  { clave: "mes", titulo: "Mes", ancho: 8 },
  { clave: "estado", titulo: "Estado", ancho: 11 },
  { clave: "cdp", titulo: "CD programado", ancho: 13, tipo: "num" },
  { clave: "cdpa", titulo: "Programado acumulado", ancho: 13, tipo: "num" },
  { clave: "cde", titulo: "CD valorizado", ancho: 13, tipo: "num" },
  { clave: "cdea", titulo: "Valorizado acumulado", ancho: 13, tipo: "num" },
  { clave: "pprog", titulo: "% programado acumulado", ancho: 10, tipo: "pct" },
  { clave: "pval", titulo: "% valorizado acumulado", ancho: 10, tipo: "pct" },
];
/**
 * The four go in together, just before the subtotal, when some row of the calendar carries aav.
 */
const ADELANTO_POR_AVANCE: readonly ColumnaHoja[] = [
  { clave: "aav", titulo: "Amort. adel. por avance", ancho: 11, tipo: "num" },
  { clave: "dav", titulo: "Deduc. reaj. adel. por avance", ancho: 11, tipo: "num" },
  { clave: "dr", titulo: "Retención reaj. por atraso", ancho: 11, tipo: "num" },
  { clave: "rad", titulo: "Reajuste de adicionales (incluido)", ancho: 12, tipo: "num" },
];
const ABONO: readonly ColumnaHoja[] = [
  { clave: "detr", titulo: "Detracción", ancho: 11, tipo: "num" },
  { clave: "abono", titulo: "Abono en cuenta", ancho: 13, tipo: "num" },
];

function columnasDe(r: ResultadoMotor, periodos: Periodos): ColumnaHoja[] {
  // Looks at the whole calendar, while the penalty check below looks only at the printed periods:
  // aav or detr in a later period still brings its columns. It asks for the key, so a value of
  // zero counts too.
  const alguna = (clave: "aav" | "detr") => r.calendario.some(fila => clave in fila);
  const penalidad = periodos.some(fila => "pen" in fila)
    ? columnasPenalidadPeriodos(periodos, modoValorizacion(r).penAntesIgv)
    : null;
  // The penalty columns go before igv or before neto, as delanteDe says. Both places ask, and the
  // one that does not match gets an empty list; without pen in the printed periods, both do.
  const penalidadAntesDe = (clave: string): ColumnaHoja[] =>
    penalidad?.delanteDe === clave
      ? penalidad.columnas.map(({ clave, rotulo }) => ({
          ...{ clave, titulo: rotulo, tipo: "num" },
          ancho: clave === "pen" ? 11 : 13,
        }))
      : [];
  return [
    ...AVANCE,
    { clave: "gg", titulo: "Gastos generales", ancho: 12, tipo: "num" },
    { clave: "ut", titulo: "Utilidad", ancho: 12, tipo: "num" },
    { clave: "v", titulo: "Valorización (sin IGV)", ancho: 13, tipo: "num" },
    { clave: "k", titulo: "K", ancho: 7, tipo: "num3" },
    { clave: "reaj", titulo: "Reajuste", ancho: 11, tipo: "num" },
    { clave: "ddir", titulo: "Deduc. reaj. adel. directo", ancho: 11, tipo: "num" },
    { clave: "dmat", titulo: "Deduc. reaj. adel. materiales", ancho: 11, tipo: "num" },
    { clave: "adir", titulo: "Amort. adel. directo", ancho: 11, tipo: "num" },
    { clave: "amat", titulo: "Amort. adel. materiales", ancho: 11, tipo: "num" },
    { clave: "rreg", titulo: "Regularización de reajuste", ancho: 11, tipo: "num" },
    ...(alguna("aav") ? ADELANTO_POR_AVANCE : []),
    { clave: "sub", titulo: "Subtotal", ancho: 13, tipo: "num" },
    ...penalidadAntesDe("igv"),
    { clave: "igv", titulo: "IGV", ancho: 11, tipo: "num" },
    { clave: "tot", titulo: "Total", ancho: 13, tipo: "num" },
    { clave: "ret", titulo: "Retención", ancho: 11, tipo: "num" },
    ...penalidadAntesDe("neto"),
    { clave: "neto", titulo: "Neto a pagar", ancho: 13, tipo: "num" },
    ...(alguna("detr") ? ABONO : []),
    { clave: "cr", titulo: "Costo real", ancho: 12, tipo: "num" },
    { clave: "spi", titulo: "SPI", ancho: 7, tipo: "num" },
    { clave: "cpi", titulo: "CPI", ancho: 7, tipo: "num" },
    { clave: "val", titulo: "Validación", ancho: 24 },
  ];
}

/** Los importes que se suman; lo acumulado, los porcentajes y los índices, no. */
const SUMABLES = new Set(
  "cdp cde gg ut v reaj ddir dmat adir amat rreg aav dav dr rad sub pen bimp igv tot ret neto detr abono cr".split(
    " ",
  ),
);

/**
 * The rows are prepared first from the engine's figures, then hoja writes them with their
 * formulas, and last the base cell that the percentages divide by is filled in under the table.
 */
export function hojaCalendario({ libro, lectura, resultado, ident, np }: CtxLibro): void {
  const r = resultado();
  // With np at zero the first period is still printed.
  const periodos = r.calendario.slice(0, Math.max(1, np));
  const columnas = columnasDe(r, periodos);
  const claves = columnas.map(({ clave }) => clave);
  const base = numero(r.presupuesto.vigente.cd);
  // Gives null when there is no base or the accumulated figure is not a number, so an engine error
  // never enters the division. For example, 50,000 over 200,000 gives 0.25.
  const sobreBase = (acumulado: unknown) => (base && typeof acumulado === "number" ? acumulado / base : null);
  // Runs parallel to periodos: index i belongs to sheet row PRIMERA + i, which is how the formulas
  // and the K format find the mode of each period.
  const modos = periodos.map(({ per }) => modoDelPeriodo(r, per));
  const filas = periodos.map((fila, i) => {
    const modo = modos[i]!;
    const legible = conMotivos(fila);
    return {
      ...legible,
      pprog: sobreBase(fila.cdpa),
      pval: sobreBase(fila.cdea),
      ...(claves.includes("bimp") && { bimp: baseImponiblePeriodo({ ...legible, modo }) }),
    };
  });

  // Known before the sheet is written because the formulas need the address. With 3 periods, the
  // last is in row PRIMERA + 2 and the base in PRIMERA + 5.
  const filaBase = PRIMERA + filas.length + 2;
  const h = hoja(libro, "Calendario", "Calendario valorizado", ident, columnas, filas, {
    totales: claves.filter(clave => SUMABLES.has(clave)),
    formulaFila: ({ pprog, pval, bimp }, n, letra) => {
      // Decided period by period: with sub at 1,000 and pen at 50, the formula gives 950 if the
      // penalty goes before the tax, and 1,000 otherwise.
      const antes = penalidadAntesDelPeriodo({ modo: modos[n - PRIMERA]! });
      const base = `${letra("sub")}${n}${antes ? `-${letra("pen")}${n}` : ""}`;
      // A base of zero leaves the cell with empty text instead of a division error.
      const parte = (columna: string) => `IF($G$${filaBase}=0,"",${columna}${n}/$G$${filaBase})`;
      return {
        ...(esNumeroFinito(pprog) && { pprog: fx(parte("G"), pprog) }),
        ...(esNumeroFinito(pval) && { pval: fx(parte("I"), pval) }),
        ...(esNumeroFinito(bimp) && { bimp: fx(`ROUND(${base},2)`, bimp) }),
      };
    },
  });
  const k = claves.indexOf("k") + 1;
  // Has to follow hoja, since it restyles cells already written: periods whose mode has inei take
  // another format than the num3 of their column.
  modos.forEach(({ inei }, i) => {
    if (inei) estilar(h.getRow(PRIMERA + i).getCell(k), { numFmt: FMT.num4 });
  });

  rotular(h, filaBase, "Costo directo del contrato vigente (base de los %)", LETRA.total);
  // Goes in as a plain value, without a formula; changing it in the sheet moves the percentages
  // that divide by it.
  montoEn(h, `G${filaBase}`, null, r.presupuesto.vigente.cd);
  estilar(h.getCell(`G${filaBase}`), { font: LETRA.total });
  // Searches the engine's own rows, not those passed through conMotivos, because it looks for the
  // error values themselves. K is not summed, but a period lacking it is listed too.
  const sinDato = periodos.filter(fila =>
    Object.entries(fila).some(
      ([clave, dato]) => (SUMABLES.has(clave) || clave === "k") && esErrorMotor(dato),
    ),
  );
  if (sinDato.length > 0) nota(h, filaBase + 1, NOTA_TOTALES_SIN_DATO(sinDato.map(({ per }) => per)));
  const { resp, sup } = proyectoDe(lectura) ?? {};
  firmasHoja(h, filaBase + 5, resp, sup);
}
