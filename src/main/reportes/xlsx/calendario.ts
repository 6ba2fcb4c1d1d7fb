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
import type { CeldaFormula, ColumnaHoja, CtxLibro } from "./contexto";
import { estilar, FMT, LETRA } from "./estilos";
import { hoja, PRIMERA } from "./hoja";

type Periodos = ResultadoMotor["calendario"];
type Columna = readonly [clave: string, titulo: string, ancho: number, tipo?: ColumnaHoja["tipo"]];

const AVANCE: readonly Columna[] = [
  ["per", "Período", 8, "int"],
  ["ini", "Desde", 11, "fecha"],
  ["fin", "Hasta", 11, "fecha"],
  ["mes", "Mes", 8],
  ["estado", "Estado", 11],
  ["cdp", "CD programado", 13, "num"],
  ["cdpa", "Programado acumulado", 13, "num"],
  ["cde", "CD valorizado", 13, "num"],
  ["cdea", "Valorizado acumulado", 13, "num"],
  ["pprog", "% programado acumulado", 10, "pct"],
  ["pval", "% valorizado acumulado", 10, "pct"],
];
const ADELANTO_POR_AVANCE: readonly Columna[] = [
  ["aav", "Amort. adel. por avance", 11, "num"],
  ["dav", "Deduc. reaj. adel. por avance", 11, "num"],
  ["dr", "Retención reaj. por atraso", 11, "num"],
  ["rad", "Reajuste de adicionales (incluido)", 12, "num"],
];
const ABONO: readonly Columna[] = [
  ["detr", "Detracción", 11, "num"],
  ["abono", "Abono en cuenta", 13, "num"],
];

function columnasDe(r: ResultadoMotor, periodos: Periodos): Columna[] {
  const alguna = (clave: "aav" | "detr") => r.calendario.some(fila => clave in fila);
  const penalidad = periodos.some(fila => "pen" in fila)
    ? columnasPenalidadPeriodos(periodos, modoValorizacion(r).penAntesIgv)
    : null;
  const penalidadAntesDe = (clave: string): Columna[] =>
    penalidad?.delanteDe === clave
      ? penalidad.columnas.map(c => [c.clave, c.rotulo, c.clave === "pen" ? 11 : 13, "num"])
      : [];
  return [
    ...AVANCE,
    ["gg", "Gastos generales", 12, "num"],
    ["ut", "Utilidad", 12, "num"],
    ["v", "Valorización (sin IGV)", 13, "num"],
    ["k", "K", 7, "num3"],
    ["reaj", "Reajuste", 11, "num"],
    ["ddir", "Deduc. reaj. adel. directo", 11, "num"],
    ["dmat", "Deduc. reaj. adel. materiales", 11, "num"],
    ["adir", "Amort. adel. directo", 11, "num"],
    ["amat", "Amort. adel. materiales", 11, "num"],
    ["rreg", "Regularización de reajuste", 11, "num"],
    ...(alguna("aav") ? ADELANTO_POR_AVANCE : []),
    ["sub", "Subtotal", 13, "num"],
    ...penalidadAntesDe("igv"),
    ["igv", "IGV", 11, "num"],
    ["tot", "Total", 13, "num"],
    ["ret", "Retención", 11, "num"],
    ...penalidadAntesDe("neto"),
    ["neto", "Neto a pagar", 13, "num"],
    ...(alguna("detr") ? ABONO : []),
    ["cr", "Costo real", 12, "num"],
    ["spi", "SPI", 7, "num"],
    ["cpi", "CPI", 7, "num"],
    ["val", "Validación", 24],
  ];
}

/** Los importes que se suman; lo acumulado, los porcentajes y los índices, no. */
const SUMABLES = new Set(
  "cdp cde gg ut v reaj ddir dmat adir amat rreg aav dav dr rad sub pen bimp igv tot ret neto detr abono cr".split(
    " ",
  ),
);

export function hojaCalendario({ libro, lectura, resultado, ident, np }: CtxLibro): void {
  const r = resultado();
  const periodos = r.calendario.slice(0, Math.max(1, np));
  const columnas = columnasDe(r, periodos);
  const claves = columnas.map(([clave]) => clave);
  const base = numero(r.presupuesto.vigente.cd);
  const sobreBase = (acumulado: unknown) => (base && typeof acumulado === "number" ? acumulado / base : null);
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

  const filaBase = PRIMERA + filas.length + 2;
  const h = hoja(
    libro,
    "Calendario",
    "Calendario valorizado",
    ident,
    columnas.map(([clave, titulo, ancho, tipo]) => ({ clave, titulo, ancho, tipo })),
    filas,
    {
      totales: claves.filter(clave => SUMABLES.has(clave)),
      formulaFila: ({ pprog, pval, bimp }, n, letra): Record<string, CeldaFormula> => {
        const antes = penalidadAntesDelPeriodo({ modo: modos[n - PRIMERA]! });
        const base = `${letra("sub")}${n}${antes ? `-${letra("pen")}${n}` : ""}`;
        const parte = (columna: string) => `IF($G$${filaBase}=0,"",${columna}${n}/$G$${filaBase})`;
        return {
          ...(esNumeroFinito(pprog) && { pprog: fx(parte("G"), pprog) }),
          ...(esNumeroFinito(pval) && { pval: fx(parte("I"), pval) }),
          ...(esNumeroFinito(bimp) && { bimp: fx(`ROUND(${base},2)`, bimp) }),
        };
      },
    },
  );
  const k = claves.indexOf("k") + 1;
  modos.forEach(({ inei }, i) => {
    if (inei) estilar(h.getRow(PRIMERA + i).getCell(k), { numFmt: FMT.num4 });
  });

  rotular(h, filaBase, "Costo directo del contrato vigente (base de los %)", LETRA.total);
  montoEn(h, `G${filaBase}`, null, r.presupuesto.vigente.cd);
  estilar(h.getCell(`G${filaBase}`), { font: LETRA.total });
  const sinDato = periodos.filter(fila =>
    Object.entries(fila).some(
      ([clave, dato]) => (SUMABLES.has(clave) || clave === "k") && esErrorMotor(dato),
    ),
  );
  if (sinDato.length > 0) nota(h, filaBase + 1, NOTA_TOTALES_SIN_DATO(sinDato.map(({ per }) => per)));
  const { resp, sup } = proyectoDe(lectura) ?? {};
  firmasHoja(h, filaBase + 5, resp, sup);
}
