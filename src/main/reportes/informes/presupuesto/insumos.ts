// La relación de insumos.

import type { InsumoCalculado, ResultadoMotor } from "@marevia/engine/tipos";
import { sumaVisible } from "@marevia/shared/base/centimos";
import { porTipoRecurso } from "@marevia/shared/metrados/agrupar";
import { texto } from "../../../servicios/filas";
import { insumosPorSubp, redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import type { CtxReporte } from "../../contexto";
import { insumosVisibles } from "../../importes";
import { CENTRADO, CIFRA, cifraCon, columnas, conAncho, lista, pie, TEXTO, total, vacia } from "../../lista";
import { esc, pct3 } from "../../pagina";
import { celda, num } from "../../piezas";

/** Todos y, con subpresupuestos, también los de cada uno. */
export function listasInsumos({ sesion, resultado }: CtxReporte, nivel: "h2" | "h3"): string {
  const r = resultado();
  const subps = listaSubpresupuestos(sesion);
  // Without a code the rounding rows are those of the whole budget; below, each subpresupuesto
  // asks for its own with its code.
  const todos = insumos(r, redondeoInsumos(sesion, r));
  // With no subpresupuestos the list goes alone, without the "Consolidado" heading.
  if (subps.length === 0) return todos;
  const porSubp = subps.map(
    ({ cod, desc }) =>
      `<${nivel} class="salto">Subpresupuesto ${esc(cod)} ${esc(desc)}</${nivel}>${insumos({ insumos: insumosPorSubp(sesion, r, texto(cod)) }, redondeoInsumos(sesion, r, texto(cod)))}`,
  );
  return `<${nivel}>Consolidado</${nivel}>${todos}${porSubp.join("")}`;
}

export const cuerpoInsumos = (c: CtxReporte): string => listasInsumos(c, "h2");

/**
 * All the columns but "Recurso" have a fixed width, so the description takes the space left over.
 */
const INSUMOS = columnas<Omit<InsumoCalculado, "id">>(
  ["Código", f => f.cod, conAncho("width:58pt")],
  ["Recurso", f => f.desc, TEXTO],
  ["Und.", f => f.und, conAncho("width:30pt", CENTRADO)],
  ["IU", f => f.iu, conAncho("width:24pt", CENTRADO)],
  ["Cantidad total", f => f.cant, conAncho("width:68pt", CIFRA)],
  ["Precio", f => f.precio, conAncho("width:54pt", CIFRA)],
  ["Costo total", f => f.costo, conAncho("width:68pt", CIFRA)],
  ["Incidencia", f => f.inc, conAncho("width:52pt", cifraCon(pct3))],
);

/** Lo que dice el primero que no se pudo calcular; sin él, la suma es de todos. */
const sinCifra = (valores: readonly unknown[]) => valores.find(v => typeof v === "string");

/**
 * Text in one incidence, such as "Revisar", becomes the result of the group. Otherwise the numbers
 * are added, and values that are neither text nor number count as 0.
 */
const sumarInc = (filas: readonly { readonly inc: unknown }[]): unknown =>
  sinCifra(filas.map(({ inc }) => inc)) ??
  filas.reduce((suma, { inc }) => suma + (typeof inc === "number" ? inc : 0), 0);

/**
 * Prints the inputs grouped by type, then the rounding rows, then the total. Omitting `redondeo`
 * gives a list without adjustment.
 */
export function insumos(
  r: Pick<ResultadoMotor, "insumos">,
  redondeo: ReturnType<typeof redondeoInsumos> = [],
): string {
  const visibles = insumosVisibles(r);
  // The rounding rows enter the total because they are printed above it as costs.
  const costos = [...visibles, ...redondeo].map(({ costo }) => costo);
  // The text has to be looked for first, since the filter would discard it: 5 and "Revisar" must
  // give "Revisar", not 5.
  const suma = sinCifra(costos) ?? sumaVisible(costos.filter(c => typeof c === "number"));
  const filas = porTipoRecurso(visibles, { sumas: ["costo"], extra: suyas => ({ inc: sumarInc(suyas) }) });
  // Groups and inputs arrive in one list, and `_tipo` is what tells a group apart. A group becomes
  // a heading with its cost and incidence; rounding rows leave the incidence blank.
  return lista(INSUMOS, [
    ...filas.map(f => ("_tipo" in f ? pie(texto(f.desc), [num(f.costo), celda(pct3(f.inc))], "tit") : f)),
    ...redondeo.map(f => pie(f.desc, [num(f.costo), vacia()])),
    total("Total", num(suma), vacia()),
  ]);
}
