// La relación de insumos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porTipoRecurso } from "../../../../common/agrupar";
import { sumaVisible } from "../../../../common/centimos";
import { texto } from "../../../servicios/filas";
import { insumosPorSubp, redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import type { CtxReporte } from "../../contexto";
import { insumosVisibles } from "../../importes";
import { esc, pct3 } from "../../pagina";
import { num } from "../../piezas";

/** Todos y, con subpresupuestos, también los de cada uno. */
export function listasInsumos({ sesion, resultado }: CtxReporte, nivel: "h2" | "h3"): string {
  const r = resultado();
  const subps = listaSubpresupuestos(sesion);
  const todos = insumos(r, redondeoInsumos(sesion, r));
  if (subps.length === 0) return todos;
  const porSubp = subps.map(
    ({ cod, desc }) =>
      `<${nivel} class="salto">Subpresupuesto ${esc(cod)} ${esc(desc)}</${nivel}>${insumos({ insumos: insumosPorSubp(sesion, r, texto(cod)) }, redondeoInsumos(sesion, r, texto(cod)))}`,
  );
  return `<${nivel}>Consolidado</${nivel}>${todos}${porSubp.join("")}`;
}

export const cuerpoInsumos = (c: CtxReporte): string => listasInsumos(c, "h2");

const CABEZA_INSUMOS =
  `<thead><tr><th style="width:58pt">Código</th><th>Recurso</th><th class="c" style="width:30pt">Und.</th><th class="c" style="width:24pt">IU</th>` +
  `<th class="n" style="width:68pt">Cantidad total</th><th class="n" style="width:54pt">Precio</th><th class="n" style="width:68pt">Costo total</th><th class="n" style="width:52pt">Incidencia</th></tr></thead>`;

/** Lo que dice el primero que no se pudo calcular; sin él, la suma es de todos. */
const sinCifra = (valores: readonly unknown[]) => valores.find(v => typeof v === "string");

const sumarInc = (filas: readonly { readonly inc: unknown }[]): unknown =>
  sinCifra(filas.map(({ inc }) => inc)) ??
  filas.reduce((suma, { inc }) => suma + (typeof inc === "number" ? inc : 0), 0);

export function insumos(
  r: Pick<ResultadoMotor, "insumos">,
  redondeo: ReturnType<typeof redondeoInsumos> = [],
): string {
  const visibles = insumosVisibles(r);
  const costos = [...visibles, ...redondeo].map(({ costo }) => costo);
  const total = sinCifra(costos) ?? sumaVisible(costos.filter(c => typeof c === "number"));
  const filas = porTipoRecurso(visibles, { sumas: ["costo"], extra: suyas => ({ inc: sumarInc(suyas) }) });
  const cuerpo = filas.map(f =>
    "_tipo" in f
      ? `<tr class="tit"><td colspan="6">${esc(f.desc)}</td>${num(f.costo)}<td class="n">${pct3(f.inc)}</td></tr>`
      : `<tr><td>${esc(f.cod)}</td><td>${esc(f.desc)}</td><td class="c">${esc(f.und)}</td><td class="c">${esc(f.iu)}</td>${num(f.cant)}${num(f.precio)}${num(f.costo)}<td class="n">${pct3(f.inc)}</td></tr>`,
  );
  const ajuste = redondeo.map(f => `<tr><td colspan="6">${f.desc}</td>${num(f.costo)}<td></td></tr>`);
  return `<table>${CABEZA_INSUMOS}
<tbody>${cuerpo.join("")}${ajuste.join("")}<tr class="tot"><td colspan="6">Total</td>${num(total)}<td></td></tr></tbody></table>`;
}
