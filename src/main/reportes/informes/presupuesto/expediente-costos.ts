// El expediente de costos: todos los documentos del presupuesto en uno.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { type Lectura, numero } from "../../../servicios/filas";
import { redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { TITULOS } from "../../claves";
import type { CtxReporte } from "../../contexto";
import { insumosVisibles } from "../../importes";
import { columnas, lista, pie, TEXTO, total } from "../../lista";
import { esc } from "../../pagina";
import { celda } from "../../piezas";
import { planillaYResumen } from "../metrados/metrados";
import { pdfCotizaciones } from "./cotizaciones";
import { htmlFichas } from "./fichas";
import { pdfGastosGenerales } from "./gastos";
import { comparativoViable } from "./hoja-resumen";
import { listasInsumos } from "./insumos";
import { pdfPolinomica } from "./polinomica";
import { leerPresupuesto } from "./presupuesto";

/** Suma los costos como se imprimen: estos totales se comparan con los de la relación de insumos. */
function costoPorTipo(sesion: Lectura, r: ResultadoMotor): string {
  // A Map keeps insertion order, so the types print in the order in which they first appear among
  // the inputs.
  const costos = new Map<string, number>();
  for (const { tipo, costo } of insumosVisibles(r)) {
    // Inputs with an empty type are gathered under one label, so their cost still counts in the
    // table and in its total.
    const grupo = tipo || "Otros";
    costos.set(grupo, (costos.get(grupo) ?? 0) + (numero(costo) ?? 0));
  }
  const redondeo = redondeoInsumos(sesion, r);
  // Base of the percentages, without the rounding lines. These are added next to obtain the
  // printed total. Costs of 600 and 400 give 60 % and 40 %; a rounding line of 0.02 then makes the
  // total 1,000.02, still shown as 100 %.
  const insumos = [...costos.values()].reduce((a, b) => a + b, 0);
  const todo = redondeo.reduce((suma, { costo }) => suma + costo, insumos);
  // Sums of decimals carry binary residue, so the amount is brought to two decimals before it is
  // formatted.
  const importes = (costo: number, pct: string) => [celda(f2(r2(costo))), celda(pct)];
  // If the inputs add up to zero the percentage is a dash, which avoids dividing by zero.
  const titulos = columnas<readonly [tipo: string, costo: number]>(
    ["Tipo de insumo", ([tipo]) => tipo, TEXTO],
    ["Costo directo", ([, costo]) => r2(costo), f2],
    ["%", ([, costo]) => (insumos === 0 ? "— %" : porcentaje(costo / insumos)), String],
  );
  // Spreading the Map gives [type, cost] pairs, the row shape the columns read. Rounding lines and
  // the total are footer rows with their cells already formatted.
  const filas = [
    ...costos,
    ...redondeo.map(({ desc, costo }) => pie(desc, importes(costo, ""))),
    total("Total", ...importes(todo, porcentaje(1))),
  ];
  return lista(titulos, filas, { clase: "resumen" });
}

export function cuerpoExpedienteCostos(c: CtxReporte): string {
  const { sesion, moneda, proyecto } = c;
  const { r, hoja, resumen, resumenGeneral, detalle } = leerPresupuesto(c);
  const conSubps = listaSubpresupuestos(sesion).length > 0;
  // The two subheadings appear only when there is a general summary to separate from the detailed
  // one. Otherwise the section starts directly with the summary.
  const general = resumenGeneral
    ? `<h3>Por subpresupuesto</h3>${resumenGeneral}<h3>Presupuesto general</h3>`
    : "";
  // htmlFichas is called directly because cuerpoFichas throws when there are no partidas. Here an
  // empty result becomes a sentence and the rest of the file still prints.
  const fichas = htmlFichas(c, r.listas.partidas);
  // The order of this array is the order and numbering of the document. Index and headings are
  // both derived from it, so a section is added or moved here and nowhere else.
  const secciones: [titulo: string, html: string][] = [
    ["Hoja resumen general", general + resumen],
    ["Costo directo por tipo de insumo", costoPorTipo(sesion, r)],
    [conSubps ? "Presupuesto por subpresupuesto" : "Presupuesto", detalle(false)],
    [TITULOS.gastos, pdfGastosGenerales(sesion, r)],
    [TITULOS.fichas, fichas || "<p>Sin partidas.</p>"],
    [
      conSubps ? "Relación de insumos, general y por subpresupuesto" : TITULOS.insumos,
      listasInsumos(c, "h3"),
    ],
    ["Fórmula polinómica: agrupamiento y fórmula", pdfPolinomica(sesion, r)],
    ["Planilla y resumen de metrados", planillaYResumen(c)],
    [TITULOS.cotizaciones, pdfCotizaciones(sesion, r)],
    [
      "Comparativo con el monto de inversión viable y costo por m²",
      comparativoViable(proyecto, hoja, moneda),
    ],
  ];
  const indice = secciones.map(([titulo]) => `<li>${esc(titulo)}</li>`).join("");
  const cuerpos = secciones.map(([titulo, html], i) => {
    // A section containing a table or a drawing gets the class salto on its heading. One that is
    // just a sentence goes without it.
    const salto = /<(table|svg)\b/.test(html) ? ' class="salto"' : "";
    return `<h2${salto}>${i + 1}. ${esc(titulo)}</h2>${html}`;
  });
  return `<h2>Índice</h2><ol>${indice}</ol>${cuerpos.join("")}`;
}
