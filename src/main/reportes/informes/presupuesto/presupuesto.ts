// El presupuesto: sus resúmenes, su detalle y la comparación con el contrato.
import type { Columna, ResultadoMotor } from "@marevia/engine/tipos";
import { ROTULO_SIN_CAPITULO } from "../../../../common/agrupar";
import { etiquetaImpuesto } from "../../../../common/internacional";
import { hojaResumen } from "../../../servicios/presupuesto/hoja-resumen";
import { enOrdenDePartidas } from "../../../servicios/presupuesto/orden-impreso";
import type { CtxReporte } from "../../contexto";
import { htmlFirmasPresupuesto } from "../../firmas";
import { esc } from "../../pagina";
import { cabecera, conSigno, junto, num, textos } from "../../piezas";
import { htmlHojaResumen, htmlPie } from "./hoja-resumen";
import { type GrupoSubpresupuesto, subpresupuestosReporte } from "./subpresupuestos";

export function leerPresupuesto({ sesion, resultado, moneda }: CtxReporte) {
  const r = resultado();
  const hoja = hojaResumen(sesion, r);
  const { grupos, html: resumenGeneral } = subpresupuestosReporte(sesion, r, moneda);
  const tipos = new Map(sesion.db.listado("partidas").map(({ id, tipo }) => [id, tipo]));
  const resumen = htmlHojaResumen(hoja, moneda);
  /** El detalle con sus resúmenes o, si ya se imprimieron antes, sin ellos. */
  const detalle = (conResumen: boolean): string =>
    presupuesto(
      { presupuesto: { ...r.presupuesto, detalle: enOrdenDePartidas(sesion, r.presupuesto.detalle) } },
      tipos,
      conResumen ? resumen : "",
      htmlPie(hoja, moneda),
      htmlFirmasPresupuesto(sesion),
      grupos,
      conResumen ? resumenGeneral : "",
    );
  return { r, hoja, resumen, resumenGeneral, detalle };
}

export const cuerpoPresupuesto = (c: CtxReporte): string => leerPresupuesto(c).detalle(true);

/** "Título" o "Partida" por el id de cada partida. */
type Tipos = ReadonlyMap<string, unknown>;
type Detalle = ResultadoMotor["presupuesto"]["detalle"];

const CABEZA_DETALLE =
  `<thead><tr>` +
  `<th style="width:52pt">Ítem</th><th>Descripción</th><th class="c" style="width:32pt">Und.</th>` +
  `<th class="n" style="width:62pt">Metrado</th><th class="n" style="width:66pt">Precio</th><th class="n" style="width:72pt">Parcial</th></tr></thead>`;

function tablaDetalle(detalle: Detalle, tipos: Tipos, total = ""): string {
  const filas = detalle.map(({ id, item, desc, und, met, pu, parc }) => {
    const nivel = item.split(".").filter(Boolean).length > 1 ? "niv2" : "niv1";
    const clase = tipos.get(id) === "Título" ? ` class="tit ${nivel}"` : "";
    return `<tr${clase}><td>${esc(item)}</td><td>${esc(desc)}</td><td class="c">${esc(und)}</td>${num(met)}${num(pu)}${num(parc)}</tr>`;
  });
  return `<table class="s10-ppto">${CABEZA_DETALLE}<tbody>${filas.join("")}${total}</tbody></table>`;
}

const filaTotal = (rotulo: string, valor: unknown): string =>
  `<tr class="tot"><td colspan="5">${esc(rotulo)}</td>${num(valor)}</tr>`;

/** El resumen, el pie y las firmas llegan en HTML; un resumen vacío no se imprime. */
export function presupuesto(
  { presupuesto: hoja }: Pick<ResultadoMotor, "presupuesto">,
  tipos: Tipos,
  resumen: string,
  pie: string,
  firmas: string,
  grupos: readonly GrupoSubpresupuesto[] = [],
  resumenGeneral = "",
): string {
  const detalle = hoja.detalle.filter(({ item }) => item !== "");
  const { cd } = hoja.estimado;
  const partes: string[] = [];
  if (resumenGeneral) partes.push(`<div class="bloque"><h2>Hoja resumen general</h2>${resumenGeneral}</div>`);
  if (resumen) {
    const salto = resumenGeneral ? " salto" : "";
    partes.push(`<div class="bloque${salto}"><h2>Hoja resumen</h2>${resumen}</div>`);
  }
  const titulo = (texto: string) => `<h2${partes.length > 0 ? ' class="salto"' : ""}>${esc(texto)}</h2>`;
  if (grupos.length === 0) {
    partes.push(titulo("Presupuesto"), tablaDetalle(detalle, tipos, filaTotal("Costo directo", cd)));
  } else {
    for (const grupo of grupos) {
      const suyas = detalle.filter(({ id }) => grupo.ids.has(id));
      const total = filaTotal(`Costo directo del subpresupuesto ${grupo.cod}`, grupo.cd);
      partes.push(
        titulo(`Presupuesto · Subpresupuesto ${grupo.cod} ${grupo.desc}`),
        tablaDetalle(suyas, tipos, total),
      );
    }
    const sueltas = detalle.filter(({ id }) => !grupos.some(({ ids }) => ids.has(id)));
    if (sueltas.length > 0)
      partes.push(titulo("Presupuesto · Sin subpresupuesto"), tablaDetalle(sueltas, tipos));
    partes.push(
      `<table class="s10-ppto"><tbody><tr class="tot"><td>Costo directo del presupuesto</td>${num(cd)}</tr></tbody></table>`,
    );
  }
  return partes.join("") + pie + firmas + comparacion(hoja);
}

const COLUMNAS = ["Estimado", "Contrato original", "Contrato vigente", "Vigente – estimado"];

/** Frente al contrato firmado, si lo hay. */
function comparacion(hoja: ResultadoMotor["presupuesto"]): string {
  const { estimado, original, vigente, diferencia, capitulos, sinCapitulo } = hoja;
  if (typeof original.cd !== "number" || original.cd === 0) return "";
  const conceptos: [clave: keyof Columna<unknown>, rotulo: string][] = [
    ["cd", "Costo directo"],
    ["gg", "Gastos generales"],
    ["ut", "Utilidad"],
    ["sub", "Subtotal"],
    ["igv", etiquetaImpuesto()],
    ["tot", "Total"],
  ];
  const filas = conceptos.map(
    ([clave, rotulo]) =>
      `<tr${clave === "tot" ? ' class="tot"' : ""}><td>${esc(rotulo)}</td>${[estimado, original, vigente, diferencia].map(c => conSigno(c[clave])).join("")}</tr>`,
  );
  const montos = ({ est, ori, vig, dif }: typeof sinCapitulo) =>
    [est, ori, vig, dif].map(monto => conSigno(monto)).join("");
  const fuera = [sinCapitulo.est, sinCapitulo.ori, sinCapitulo.vig].some(
    monto => typeof monto === "number" && Math.abs(monto) >= 0.005,
  );
  const porCapitulo = capitulos.map(
    c => `<tr>${junto(c.subp ? `${c.subp} · ${c.item}` : c.item)}${textos(c.desc)}${montos(c)}</tr>`,
  );
  if (fuera) porCapitulo.push(`<tr><td>—</td><td>${ROTULO_SIN_CAPITULO}</td>${montos(sinCapitulo)}</tr>`);
  const total = { est: estimado.cd, ori: original.cd, vig: vigente.cd, dif: diferencia.cd };
  return `<h2 class="salto">Presupuesto estimado frente al contrato</h2>
<table>${cabecera(["Concepto", ...COLUMNAS], 1)}<tbody>${filas.join("")}</tbody></table>
<h2>Capítulos</h2>
<table>${cabecera(["Ítem", "Capítulo", ...COLUMNAS], 2)}<tbody>${porCapitulo.join("")}<tr class="tot"><td colspan="2">Costo directo</td>${montos(total)}</tr></tbody></table>`;
}
