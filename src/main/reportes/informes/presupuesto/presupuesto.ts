// El presupuesto: sus resúmenes, su detalle y la comparación con el contrato.

import type { Columna, ResultadoMotor } from "@marevia/engine/tipos";
import { ROTULO_SIN_CAPITULO } from "@marevia/shared/metrados/agrupar";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { hojaResumen } from "../../../servicios/presupuesto/hoja-resumen";
import { enOrdenDePartidas } from "../../../servicios/presupuesto/orden-impreso";
import type { CtxReporte } from "../../contexto";
import { htmlFirmasPresupuesto } from "../../firmas";
import {
  CENTRADO,
  CIFRA,
  CON_SIGNO,
  columnas,
  conAncho,
  Franja,
  JUNTO,
  lista,
  TEXTO,
  total,
} from "../../lista";
import { esc } from "../../pagina";
import { conSigno, num, textos } from "../../piezas";
import { htmlHojaResumen, htmlPie } from "./hoja-resumen";
import { type GrupoSubpresupuesto, subpresupuestosReporte } from "./subpresupuestos";

/**
 * Reads the result once and derives every piece from it, so the summaries, the groups and the
 * detail share the same figures. The detail is handed back as a function because the caller
 * decides whether the summaries go with it or were printed earlier.
 */
export function leerPresupuesto({ sesion, resultado, moneda }: CtxReporte) {
  const r = resultado();
  const hoja = hojaResumen(sesion, r);
  const { grupos, html: resumenGeneral } = subpresupuestosReporte(sesion, r, moneda);
  // The detail is styled by type, which is looked up here by id in the partidas table.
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

/**
 * The five widths set here add up to 284 pt; the description is given none.
 */
const DETALLE = columnas<Detalle[number]>(
  ["Ítem", p => p.item, conAncho("width:52pt")],
  ["Descripción", p => p.desc, TEXTO],
  ["Und.", p => p.und, conAncho("width:32pt", CENTRADO)],
  ["Metrado", p => p.met, conAncho("width:62pt", CIFRA)],
  ["Precio", p => p.pu, conAncho("width:66pt", CIFRA)],
  ["Parcial", p => p.parc, conAncho("width:72pt", CIFRA)],
);

/**
 * The closing rows travel in the same list as the partidas, after them. They are optional: the
 * table of partidas without a subpresupuesto passes none.
 */
const tablaDetalle = (detalle: Detalle, tipos: Tipos, ...pie: readonly Franja[]): string =>
  lista(DETALLE, [...detalle, ...pie], {
    clase: "s10-ppto",
    deFila: ({ id, item }) => {
      // Empty pieces are dropped, so "01" and "01." are both first level, while "01.02" and
      // "01.02.03" share the second. The level only reaches the page on rows whose type is
      // "Título".
      const nivel = item.split(".").filter(Boolean).length > 1 ? "niv2" : "niv1";
      return tipos.get(id) === "Título" ? `tit ${nivel}` : "";
    },
  });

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
  // Printed as the engine gives it: no table here adds up its own rows, so filtering the detail
  // doesn't change the total.
  const { cd } = hoja.estimado;
  const partes: string[] = [];
  if (resumenGeneral) partes.push(`<div class="bloque"><h2>Hoja resumen general</h2>${resumenGeneral}</div>`);
  if (resumen) {
    // The class is needed only when the general summary comes before this block; otherwise this
    // one opens the report.
    const salto = resumenGeneral ? " salto" : "";
    partes.push(`<div class="bloque${salto}"><h2>Hoja resumen</h2>${resumen}</div>`);
  }
  // Looks at what has been pushed so far, so it must be called at the moment its section is added.
  // With both summaries absent, the first heading gets no class and the following ones do.
  const titulo = (texto: string) => `<h2${partes.length > 0 ? ' class="salto"' : ""}>${esc(texto)}</h2>`;
  if (grupos.length === 0) {
    partes.push(titulo("Presupuesto"), tablaDetalle(detalle, tipos, total("Costo directo", num(cd))));
  } else {
    // The ids of a group include its titles, so each table keeps its own headings. Rows stay in
    // the order of the detail, not in that of the set.
    for (const grupo of grupos) {
      const suyas = detalle.filter(({ id }) => grupo.ids.has(id));
      // This cost comes from the summary by subpresupuesto, so both places show the same amount,
      // or the same "Revisar" when a price is missing.
      const costo = total(`Costo directo del subpresupuesto ${grupo.cod}`, num(grupo.cd));
      partes.push(
        titulo(`Presupuesto · Subpresupuesto ${grupo.cod} ${grupo.desc}`),
        tablaDetalle(suyas, tipos, costo),
      );
    }
    // Whatever no group claims is still printed, which keeps the detail complete. If nothing is
    // left over, the heading is skipped too.
    const sueltas = detalle.filter(({ id }) => !grupos.some(({ ids }) => ids.has(id)));
    if (sueltas.length > 0)
      partes.push(titulo("Presupuesto · Sin subpresupuesto"), tablaDetalle(sueltas, tipos));
    // With groups, each table closes with its own cost, so the cost of the whole budget needs a
    // separate table after them.
    partes.push(
      `<table class="s10-ppto"><tbody><tr class="tot"><td>Costo directo del presupuesto</td>${num(cd)}</tr></tbody></table>`,
    );
  }
  return partes.join("") + pie + firmas + comparacion(hoja);
}

/** Sus cuatro importes, en el orden de las columnas. */
type Comparado = readonly [concepto: string, importes: readonly unknown[], item?: string];
/**
 * The position of a title picks the amount at the same position. Adding or moving one means
 * changing the lists built by de and montos in comparacion in the same way.
 */
const FRENTE_AL_CONTRATO = ["Estimado", "Contrato original", "Contrato vigente", "Vigente – estimado"].map(
  (titulo, i) => [titulo, ([, importes]: Comparado) => importes[i], CON_SIGNO] as const,
);
const CONCEPTOS = columnas<Comparado>(["Concepto", ([rotulo]) => rotulo, TEXTO], ...FRENTE_AL_CONTRATO);
/**
 * The item is the third element of the tuple because concept rows don't have one, yet here it is
 * the first column.
 */
const CAPITULOS = columnas<Comparado>(
  ["Ítem", ([, , item]) => item, JUNTO],
  ["Capítulo", ([desc]) => desc, TEXTO],
  ...FRENTE_AL_CONTRATO,
);

/** Frente al contrato firmado, si lo hay. */
function comparacion(hoja: ResultadoMotor["presupuesto"]): string {
  const { estimado, original, vigente, diferencia, capitulos, sinCapitulo } = hoja;
  // With no numeric contract cost, or with zero, there is nothing to compare and the section
  // disappears, heading included.
  if (typeof original.cd !== "number" || original.cd === 0) return "";
  // Takes one key from the four columns in title order: de("cd") gives the estimated, original,
  // current and difference costs.
  const de = (clave: keyof Columna<unknown>) => [estimado, original, vigente, diferencia].map(c => c[clave]);
  const conceptos: Comparado[] = [
    ["Costo directo", de("cd")],
    ["Gastos generales", de("gg")],
    ["Utilidad", de("ut")],
    ["Subtotal", de("sub")],
    [etiquetaImpuesto(), de("igv")],
    ["Total", de("tot")],
  ];
  const montos = ({ est, ori, vig, dif }: typeof sinCapitulo) => [est, ori, vig, dif];
  const enCeldas = (importes: readonly unknown[]) => importes.map(importe => conSigno(importe));
  // Half a cent is the smallest amount that shows at two decimals: 0.004 would print as 0.00 and
  // doesn't bring the row, 0.005 does. The sign doesn't matter, and a value that isn't a number
  // doesn't count.
  const fuera = [sinCapitulo.est, sinCapitulo.ori, sinCapitulo.vig].some(
    monto => typeof monto === "number" && Math.abs(monto) >= 0.005,
  );
  // Chapters of different subpresupuestos can share an item, so the code goes in front when there
  // is one: "001 · 01". The last row takes the direct cost of the budget instead of adding up the
  // chapters.
  const porCapitulo = [
    ...capitulos.map((c): Comparado => [c.desc, montos(c), c.subp ? `${c.subp} · ${c.item}` : c.item]),
    ...(fuera
      ? [
          new Franja({
            antes: [textos("—")],
            rotulo: ROTULO_SIN_CAPITULO,
            despues: enCeldas(montos(sinCapitulo)),
          }),
        ]
      : []),
    total("Costo directo", ...enCeldas(de("cd"))),
  ];
  return `<h2 class="salto">Presupuesto estimado frente al contrato</h2>
${lista(CONCEPTOS, conceptos, { deFila: ([rotulo]) => (rotulo === "Total" ? "tot" : "") })}
<h2>Capítulos</h2>
${lista(CAPITULOS, porCapitulo)}`;
}
