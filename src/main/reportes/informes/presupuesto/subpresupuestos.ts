// El resumen por subpresupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porcentaje } from "../../../../common/formato-num";
import { conImpuesto } from "../../../../common/internacional";
import { notaPiePropio } from "../../../../common/pie-subpresupuesto";
import type { SesionLectura } from "../../../db/lectura";
import { clave, texto } from "../../../servicios/filas";
import type { PieImportes } from "../../../servicios/presupuesto/subpresupuestos-pie";
import { type Importe, resumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { esc } from "../../pagina";
import { cabecera, celda, monto, num } from "../../piezas";

export interface GrupoSubpresupuesto {
  cod: string;
  desc: string;
  cd: Importe;
  /** Sus partidas y títulos. */
  ids: ReadonlySet<string>;
}

export interface ReporteSubpresupuestos {
  grupos: GrupoSubpresupuesto[];
  /** Su tabla resumen. */
  html: string;
}

const PIE_GENERAL =
  "Pie general: el GG, la utilidad y el IGV del presupuesto se reparten por el costo directo de cada subpresupuesto; la suma es el total del presupuesto al céntimo.";
const NO_CUADRA =
  " Revisar: la suma de los subpresupuestos no cuadra con el presupuesto o hay partidas sin subpresupuesto.";

export function subpresupuestosReporte(
  sesion: SesionLectura,
  r: ResultadoMotor,
  moneda: string,
): ReporteSubpresupuestos {
  const s = resumenSubpresupuestos(sesion, r);
  if (!s.activo) return { grupos: [], html: "" };
  const ids = new Map<string, Set<string>>(s.filas.map(({ cod }) => [clave(cod), new Set()]));
  for (const { id, subp } of sesion.db.listado("partidas")) ids.get(clave(subp))?.add(id);
  const grupos = s.filas.map(({ cod, desc, cd }) => ({ cod, desc, cd, ids: ids.get(clave(cod))! }));

  const conPie = s.pie !== undefined;
  const celdasPie = (pie: Partial<PieImportes> | undefined) =>
    conPie ? [pie?.gg, pie?.ut, pie?.igv, pie?.tot].map(v => celda(monto(v))).join("") : "";
  const filas = s.filas.map(fila => {
    const esp = texto(fila.esp);
    const nota = esp && ` <span class="nota">(${esc(esp)})</span>`;
    return `<tr><td>${esc(fila.cod)}</td><td>${esc(fila.desc)}${nota}</td><td class="c">${esc(fila.formula)}</td>${num(fila.cd)}${celda(porcentaje(fila.pct))}${celdasPie(fila)}</tr>`;
  });
  if (s.sinSubp.n > 0)
    filas.push(
      `<tr><td colspan="3">Partidas sin subpresupuesto (${s.sinSubp.n})</td>${num(s.sinSubp.cd)}<td></td>${celdasPie(s.sinSubp)}</tr>`,
    );
  const titulos = ["Código", "Subpresupuesto", "Fórmula", `Costo directo (${moneda})`, "% CD"];
  const nota = [
    conPie ? (s.pieMotor ? notaPiePropio(s.sumaPies) : PIE_GENERAL) : "",
    !s.cuadra || s.sinSubp.n > 0 ? NO_CUADRA : "",
  ];
  // Más ancha que la hoja, el navegador achicaría el informe entero.
  const html = `<table class="${conPie ? "compacta" : "resumen"}">${cabecera(conPie ? [...titulos, "GG", "Utilidad", "IGV", "Total"] : titulos, 3)}<tbody>${filas.join("")}
<tr class="tot"><td colspan="3">Total</td>${num(s.sumaCd)}<td></td>${celdasPie(s.pie)}</tr></tbody></table><p class="nota">${conImpuesto(nota.join(""))}</p>`;
  return { grupos, html };
}
