// El resumen por subpresupuesto.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { notaPiePropio } from "@marevia/shared/valorizacion/pie-subpresupuesto";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, texto } from "../../../servicios/filas";
import type { PieImportes } from "../../../servicios/presupuesto/subpresupuestos-pie";
import {
  type FilaResumenSubp,
  type Importe,
  resumenSubpresupuestos,
} from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { CENTRADO, CIFRA, columnas, lista, pie, TEXTO, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { celda, monto, num } from "../../piezas";

export interface GrupoSubpresupuesto {
  cod: string;
  desc: string;
  cd: Importe;
  /** Sus partidas y títulos. */
  ids: ReadonlySet<string>;
}

/**
 * Both parts come from one reading of the summary: the groups split the detail of the budget, and
 * the table is printed ahead of it.
 */
export interface ReporteSubpresupuestos {
  grupos: GrupoSubpresupuesto[];
  /** Su tabla resumen. */
  html: string;
}

const PIE_GENERAL =
  "Pie general: el GG, la utilidad y el IGV del presupuesto se reparten por el costo directo de cada subpresupuesto; la suma es el total del presupuesto al céntimo.";
const NO_CUADRA =
  " Revisar: la suma de los subpresupuestos no cuadra con el presupuesto o hay partidas sin subpresupuesto.";

/**
 * These columns appear only when the summary has a foot. Their order must match the amounts that
 * importes puts in the closing rows, or the totals would fall under the wrong heading.
 */
const DEL_PIE = [
  ["GG", (fila: FilaResumenSubp) => fila.gg, monto],
  ["Utilidad", (fila: FilaResumenSubp) => fila.ut, monto],
  ["IGV", (fila: FilaResumenSubp) => fila.igv, monto],
  ["Total", (fila: FilaResumenSubp) => fila.tot, monto],
] as const;

/**
 * Returns the whole cell because it carries markup of its own, so each text is escaped here.
 * Without a specialty the parenthesis is left out.
 */
function conEspecialidad({ desc, esp }: FilaResumenSubp): string {
  return `<td>${esc(desc)}${texto(esp) && ` <span class="nota">(${esc(texto(esp))})</span>`}</td>`;
}

export function subpresupuestosReporte(
  sesion: SesionLectura,
  r: ResultadoMotor,
  moneda: string,
): ReporteSubpresupuestos {
  const s = resumenSubpresupuestos(sesion, r);
  // An empty list of groups makes the budget print as a single table.
  if (!s.activo) return { grupos: [], html: "" };
  // Each row gets its set before the partidas are read, so a subpresupuesto with none still has an
  // empty one. Codes are normalised with clave on both sides; a partida whose code matches no row
  // is skipped here and is printed apart in the detail.
  const ids = new Map<string, Set<string>>(s.filas.map(({ cod }) => [clave(cod), new Set()]));
  for (const { id, subp } of sesion.db.listado("partidas")) ids.get(clave(subp))?.add(id);
  const grupos = s.filas.map(({ cod, desc, cd }) => ({ cod, desc, cd, ids: ids.get(clave(cod))! }));

  const conPie = s.pie !== undefined;
  const titulos = columnas<FilaResumenSubp>(
    ["Código", fila => fila.cod, TEXTO],
    ["Subpresupuesto", fila => fila, { celda: fila => conEspecialidad(fila as FilaResumenSubp) }],
    ["Fórmula", fila => fila.formula, { celda: CENTRADO.celda }],
    [`Costo directo (${moneda})`, fila => fila.cd, CIFRA],
    ["% CD", fila => porcentaje(fila.pct), String],
    ...(conPie ? DEL_PIE : []),
  );
  // Cells that follow the label: cost, a blank under "% CD" and, with a foot, its four amounts.
  // That makes six of nine columns; the label covers the first three.
  const importes = (cd: unknown, suyo: Partial<PieImportes> = {}) => [
    ...[num(cd), vacia()],
    ...(conPie ? [suyo.gg, suyo.ut, suyo.igv, suyo.tot].map(v => celda(monto(v))) : []),
  ];
  const { sinSubp } = s;
  // The total already counts the partidas without a subpresupuesto, so their row must be printed
  // for the column to add up: 600 + 400 + 500 = 1,500.
  const filas = [
    ...s.filas,
    ...(sinSubp.n > 0
      ? [pie(`Partidas sin subpresupuesto (${sinSubp.n})`, importes(sinSubp.cd, sinSubp))]
      : []),
    total("Total", ...importes(s.sumaCd, s.pie)),
  ];
  const nota = [
    conPie ? (s.pieMotor ? notaPiePropio(s.sumaPies) : PIE_GENERAL) : "",
    !s.cuadra || s.sinSubp.n > 0 ? NO_CUADRA : "",
  ];
  // Más ancha que la hoja, el navegador achicaría el informe entero.
  const html = `${lista(titulos, filas, { clase: conPie ? "compacta" : "resumen" })}<p class="nota">${conImpuesto(nota.join(""))}</p>`;
  return { grupos, html };
}
