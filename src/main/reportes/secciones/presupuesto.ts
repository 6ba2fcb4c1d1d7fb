// Los documentos del presupuesto: su detalle, los análisis de precios unitarios y la relación de insumos.
import type { BloqueFicha, DatosFichaApu, LineaFicha } from "@marevia/engine/sheets/ficha-apu";
import type { Columna, ResultadoMotor } from "@marevia/engine/tipos";
import { porTipoRecurso, ROTULO_SIN_CAPITULO } from "../../../common/agrupar";
import { etiquetaImpuesto } from "../../../common/internacional";
import { cabecera, num } from "../celdas";
import { ajusteVisible, insumosVisibles, ROTULO_REDONDEO, sumaVisible } from "../importes";
import { cls, esc, n4, pct3 } from "../pagina";

/**
 * Amount cell for the contract comparison; the "neg" class is added when cls returns something for
 * the value.
 */
const importe = (valor: unknown): string => `<td class="n${cls(valor) ? " neg" : ""}">${n4(valor)}</td>`;

// ——— Presupuesto ———

export interface GrupoSubpresupuesto {
  cod: string;
  desc: string;
  /**
   * Direct cost printed in the group's total row, unless one of its rows has text in place of a
   * partial.
   */
  cd: number;
  /** Sus partidas y títulos. */
  ids: ReadonlySet<string>;
}

/** "Título" o "Partida" por el id de cada partida. */
type Tipos = ReadonlyMap<string, unknown>;
type Detalle = ResultadoMotor["presupuesto"]["detalle"];

const CABEZA_DETALLE =
  `<thead><tr>` +
  `<th style="width:52pt">Ítem</th><th>Descripción</th><th class="c" style="width:32pt">Und.</th>` +
  `<th class="n" style="width:62pt">Metrado</th><th class="n" style="width:66pt">Precio</th><th class="n" style="width:72pt">Parcial</th></tr></thead>`;

/**
 * Builds one detail table. The caller passes the total as a finished row, or omits it, as happens
 * with the items outside the groups.
 */
function tablaDetalle(detalle: Detalle, tipos: Tipos, total = ""): string {
  const filas = detalle.map(({ id, item, desc, und, met, pu, parc }) => {
    // The depth comes from the parts of the item number: "01" gives niv1, while "01.02" and
    // "01.02.03" both give niv2. Empty parts are dropped, so a trailing dot in "01." does not add
    // a level. The class is used only on title rows.
    const nivel = item.split(".").filter(Boolean).length > 1 ? "niv2" : "niv1";
    const clase = tipos.get(id) === "Título" ? ` class="tit ${nivel}"` : "";
    return `<tr${clase}><td>${esc(item)}</td><td>${esc(desc)}</td><td class="c">${esc(und)}</td>${num(met)}${num(pu)}${num(parc)}</tr>`;
  });
  return `<table class="s10-ppto">${CABEZA_DETALLE}<tbody>${filas.join("")}${total}</tbody></table>`;
}

/**
 * The label spans the first five columns, so the value falls under the partial; changing the
 * number of columns in the header means changing this span too.
 */
const filaTotal = (rotulo: string, valor: unknown): string =>
  `<tr class="tot"><td colspan="5">${esc(rotulo)}</td>${num(valor)}</tr>`;

/** El resumen, el pie y las firmas llegan en HTML; un resumen vacío no se imprime. */
export function presupuesto(
  { presupuesto: hoja }: ResultadoMotor,
  tipos: Tipos,
  resumen: string,
  pie: string,
  firmas: string,
  grupos: readonly GrupoSubpresupuesto[] = [],
  resumenGeneral = "",
): string {
  // Rows without an item number are dropped here, before grouping, so they appear neither in a
  // group nor among the loose items.
  const detalle = hoja.detalle.filter(({ item }) => item !== "");
  const { cd } = hoja.estimado;
  const partes: string[] = [];
  if (resumenGeneral) partes.push(`<div class="bloque"><h2>Hoja resumen general</h2>${resumenGeneral}</div>`);
  if (resumen) {
    const salto = resumenGeneral ? " salto" : "";
    partes.push(`<div class="bloque${salto}"><h2>Hoja resumen</h2>${resumen}</div>`);
  }
  // The page break depends on what partes holds at the moment of the call. Arguments are evaluated
  // before push adds them, so the first heading of a document without summaries starts on the
  // current page and later ones start a new page.
  const titulo = (texto: string) => `<h2${partes.length > 0 ? ' class="salto"' : ""}>${esc(texto)}</h2>`;
  if (grupos.length === 0) {
    partes.push(titulo("Presupuesto"), tablaDetalle(detalle, tipos, filaTotal("Costo directo", cd)));
  } else {
    for (const grupo of grupos) {
      // Filtering the full detail keeps the budget's order within each group. An id present in two
      // groups is printed in both.
      const suyas = detalle.filter(({ id }) => grupo.ids.has(id));
      // Sin el precio de una partida, la suma de las demás no es su costo.
      const sinValor = suyas.find(({ parc }) => typeof parc === "string" && parc !== "")?.parc;
      // The first text found in a partial replaces the group's cost. With partials 400 and
      // "Revisar", the row shows "Revisar" even if grupo.cd holds a number.
      const total = filaTotal(`Costo directo del subpresupuesto ${grupo.cod}`, sinValor ?? grupo.cd);
      partes.push(
        titulo(`Presupuesto · Subpresupuesto ${grupo.cod} ${grupo.desc}`),
        tablaDetalle(suyas, tipos, total),
      );
    }
    // Rows claimed by no group still have to be printed; otherwise the detail would not account
    // for the direct cost shown at the end.
    const sueltas = detalle.filter(({ id }) => !grupos.some(({ ids }) => ids.has(id)));
    if (sueltas.length > 0)
      partes.push(titulo("Presupuesto · Sin subpresupuesto"), tablaDetalle(sueltas, tipos));
    // The overall cost comes from the estimate and not from adding up the groups, so it also
    // covers the loose items.
    partes.push(
      `<table class="s10-ppto"><tbody><tr class="tot"><td>Costo directo del presupuesto</td>${num(cd)}</tr></tbody></table>`,
    );
  }
  // The comparison goes after the signatures and is an empty string when there is no contract.
  return partes.join("") + pie + firmas + comparacion(hoja);
}

const COLUMNAS = ["Estimado", "Contrato original", "Contrato vigente", "Vigente – estimado"];

/** Frente al contrato firmado, si lo hay. */
function comparacion(hoja: ResultadoMotor["presupuesto"]): string {
  const { estimado, original, vigente, diferencia, capitulos, sinCapitulo } = hoja;
  // A contract cost that is zero or not a number counts as no contract, and the whole comparison
  // is left out.
  if (typeof original.cd !== "number" || original.cd === 0) return "";
  // Keys of the engine's columns with their printed labels, in row order. The tax label is asked
  // for on each call because it comes from a function and is not fixed text.
  const conceptos: [clave: keyof Columna<unknown>, rotulo: string][] = [
    ["cd", "Costo directo"],
    ["gg", "Gastos generales"],
    ["ut", "Utilidad"],
    ["sub", "Subtotal"],
    ["igv", etiquetaImpuesto()],
    ["tot", "Total"],
  ];
  // Each concept reads the same key from four columns, in the order given by COLUMNAS; changing
  // one order without the other would put amounts under the wrong heading.
  const filas = conceptos.map(
    ([clave, rotulo]) =>
      `<tr${clave === "tot" ? ' class="tot"' : ""}><td>${esc(rotulo)}</td>${[estimado, original, vigente, diferencia].map(c => importe(c[clave])).join("")}</tr>`,
  );
  // Shared by the chapter rows, the row without chapter and the total, so the three keep the same
  // column order.
  const montos = ({ est, ori, vig, dif }: typeof sinCapitulo) => [est, ori, vig, dif].map(importe).join("");
  // Half a cent is the least that rounds to a visible 0.01. Amounts of 0.004 do not bring out the
  // row, while 0.01 in one of the three columns does.
  const fuera = [sinCapitulo.est, sinCapitulo.ori, sinCapitulo.vig].some(
    monto => typeof monto === "number" && Math.abs(monto) >= 0.005,
  );
  const porCapitulo = capitulos.map(
    c =>
      `<tr><td style="white-space:nowrap">${esc(c.subp ? `${c.subp} · ${c.item}` : c.item)}</td><td>${esc(c.desc)}</td>${montos(c)}</tr>`,
  );
  // Without this row, amounts that belong to no chapter would be in the total but not in the lines
  // above it.
  if (fuera) porCapitulo.push(`<tr><td>—</td><td>${ROTULO_SIN_CAPITULO}</td>${montos(sinCapitulo)}</tr>`);
  // The total is taken from the direct costs of the four columns and renamed to the keys montos
  // reads; the chapters are not added up here.
  const total = { est: estimado.cd, ori: original.cd, vig: vigente.cd, dif: diferencia.cd };
  return `<h2 class="salto">Presupuesto estimado frente al contrato</h2>
<table>${cabecera(["Concepto", ...COLUMNAS], 1)}<tbody>${filas.join("")}</tbody></table>
<h2>Capítulos</h2>
<table>${cabecera(["Ítem", "Capítulo", ...COLUMNAS], 2)}<tbody>${porCapitulo.join("")}<tr class="tot"><td colspan="2">Costo directo</td>${montos(total)}</tr></tbody></table>`;
}

// ——— Análisis de precios unitarios ———

interface ExtrasFichas {
  /** Rendimiento del equipo por código de partida; sin él, el de la mano de obra. */
  rendEq: ReadonlyMap<string, number | null>;
  /**
   * Text shown in the sheet's control line; when empty, that piece is omitted.
   */
  redondeo: string;
}

/** Una ficha más larga puede partirse entre dos hojas. */
const LINEAS_JUNTAS = 24;

/**
 * The currency is escaped once here, so htmlFicha can insert it in the headings as it comes.
 */
export const fichas = (lista: readonly DatosFichaApu[], moneda: string, extras: ExtrasFichas): string =>
  lista.map(ficha => htmlFicha(ficha, esc(moneda), extras)).join("");

function htmlFicha(f: DatosFichaApu, moneda: string, { rendEq, redondeo }: ExtrasFichas): string {
  // Counts two extra rows for each block with lines, its heading and its subtotal. Blocks of 10
  // and 5 lines give 12 + 7 = 19, which is within LINEAS_JUNTAS and keeps the sheet in one piece;
  // blocks without lines add nothing.
  const lineas = f.bloques.reduce((n, b) => n + (b.lineas.length > 0 ? b.lineas.length + 2 : 0), 0);
  const item = f.item ? `${f.item} (${f.cod})` : f.cod;
  // A missing or null equipment rate falls back to the sheet's rate. A rate of 0 is kept, since ??
  // does not treat it as absent.
  const equipo = rendEq.get(f.cod) ?? f.rend;
  const jornada = typeof f.jore === "number" ? `&ensp;(${n4(f.jore, 1)} h)` : "";
  // The sheet's total has priority, and cu is used when it is null or undefined. The header, the
  // adjustment and the last row all use this same value so that they agree.
  const costo = f.total ?? f.cu;
  // Pieces may be empty; they are filtered out when joined, so no separator is left hanging.
  const control = [
    f.met === null ? "" : `Metrado: ${n4(f.met)} ${esc(f.und)}`,
    esc(f.control),
    redondeo && `Redondeo: ${esc(redondeo)}`,
  ];
  // Compares the subtotals with the unit cost. With a subtotal of 30.01 and a cost of 30.02, the
  // row shows 0.01.
  const entreSubtotales = ajusteVisible(
    f.bloques.map(b => b.subtotal),
    costo,
  );
  // An empty notice becomes an empty list, which flatMap removes, so the note appears only when
  // there is something to say.
  const avisos = f.bloques.flatMap(b => b.aviso || []);
  return `<div class="apu-s10${lineas <= LINEAS_JUNTAS ? " bloque" : ""}">
<table class="s10-apu-cab"><colgroup><col style="width:13%"><col style="width:39%"><col style="width:31%"><col style="width:17%"></colgroup><tbody>
<tr class="b1"><td>Partida</td><td colspan="3">${esc(item)}&ensp;${esc(f.desc)}</td></tr>
<tr class="b2"><td>Rendimiento</td><td>${esc(f.und)}/DIA&ensp;MO. ${n4(f.rend)}&ensp;EQ. ${n4(equipo)}${jornada}</td><td style="text-align:right;font-weight:600">Costo unitario directo por : ${esc(f.undPor)}</td><td class="n" style="font-weight:700">${moneda} ${n4(costo)}</td></tr>
</tbody></table>
<table class="s10-apu-det"><colgroup><col style="width:12%"><col style="width:39%"><col style="width:7%"><col style="width:10%"><col style="width:10%"><col style="width:11%"><col style="width:11%"></colgroup>
<thead><tr><th>Código</th><th>Descripción Recurso</th><th class="c">Unidad</th><th class="n">Cuadrilla</th><th class="n">Cantidad</th><th class="n">Precio ${moneda}</th><th class="n">Parcial ${moneda}</th></tr></thead>
<tbody>${f.bloques.map(filasBloque).join("")}${filaAjuste(`${ROTULO_REDONDEO} entre subtotales y costo unitario`, entreSubtotales)}
<tr class="s10-tot"><td class="ctrl" colspan="5">${control.filter(Boolean).join(" · ")}</td><td class="n">Costo unitario</td>${num(costo)}</tr></tbody></table>
${avisos.length > 0 ? `<div class="nota rev">${esc(avisos.join(" · "))}</div>` : ""}</div>`;
}

/**
 * A zero adjustment prints no row. Both the blocks and the sheet use this, with a label spanning
 * six of the seven columns.
 */
const filaAjuste = (rotulo: string, ajuste: number): string =>
  ajuste === 0 ? "" : `<tr><td colspan="6">${rotulo}</td>${num(ajuste)}</tr>`;

function filasBloque({ titulo, lineas, subtotal }: BloqueFicha): string {
  // A block without lines is still printed when its subtotal is other than null or zero, so that
  // the amount does not vanish from the sheet.
  if (lineas.length === 0 && (subtotal === null || subtotal === 0)) return "";
  // This adjustment is the one inside the block, between its lines and its subtotal; the
  // difference between subtotals and unit cost is handled apart in htmlFicha. Three lines of
  // 10.004 print as 30.00, so a subtotal of 30.01 needs 0.01.
  const ajuste = ajusteVisible(
    lineas.map(l => l.parcial),
    subtotal,
  );
  return `<tr class="s10-cat"><td colspan="7">${titulo}</td></tr>${lineas.map(filaLinea).join("")}${filaAjuste(ROTULO_REDONDEO, ajuste)}<tr class="s10-sub"><td class="n" colspan="6">Subtotal ${titulo}</td>${num(subtotal)}</tr>`;
}

/**
 * Crew and quantity are printed with a precision of 4, while price and partial use the default of
 * num.
 */
const filaLinea = (l: LineaFicha): string =>
  `<tr><td>${esc(l.rec)}</td><td>${esc(l.desc)}</td><td class="c">${esc(l.und)}</td>${num(l.cuad, 4)}${num(l.aporte, 4)}${num(l.precio)}${num(l.parcial)}</tr>`;

// ——— Insumos ———

const CABEZA_INSUMOS =
  `<thead><tr><th style="width:58pt">Código</th><th>Recurso</th><th class="c" style="width:30pt">Und.</th><th class="c" style="width:24pt">IU</th>` +
  `<th class="n" style="width:68pt">Cantidad total</th><th class="n" style="width:54pt">Precio</th><th class="n" style="width:68pt">Costo total</th><th class="n" style="width:52pt">Incidencia</th></tr></thead>`;

/**
 * Adds the shares of a type for its heading row. A share that is not a number counts as zero, so
 * it does not spoil the sum.
 */
const sumarInc = (filas: readonly { readonly inc: unknown }[]): number =>
  filas.reduce((suma, { inc }) => suma + (typeof inc === "number" ? inc : 0), 0);

export function insumos(r: Pick<ResultadoMotor, "insumos">): string {
  const visibles = insumosVisibles(r);
  // Costs that are not numbers are left out before adding. The sum is of the amounts as printed:
  // 1.005 shows as 1.01, and with 2.00 the total is 3.01.
  const total = sumaVisible(visibles.map(i => i.costo).filter(c => typeof c === "number"));
  // Returns a single list in which each type's heading comes before its resources. The heading
  // carries the summed cost and, through extra, the summed share.
  const filas = porTipoRecurso(visibles, { sumas: ["costo"], extra: suyas => ({ inc: sumarInc(suyas) }) });
  // The "_tipo" key tells a heading row from a resource. A heading spans the six columns before
  // the cost, so its two amounts line up with those of its resources.
  const cuerpo = filas.map(f =>
    "_tipo" in f
      ? `<tr class="tit"><td colspan="6">${esc(f.desc)}</td>${num(f.costo)}<td class="n">${pct3(f.inc)}</td></tr>`
      : `<tr><td>${esc(f.cod)}</td><td>${esc(f.desc)}</td><td class="c">${esc(f.und)}</td><td class="c">${esc(f.iu)}</td>${num(f.cant)}${num(f.precio)}${num(f.costo)}<td class="n">${pct3(f.inc)}</td></tr>`,
  );
  return `<table>${CABEZA_INSUMOS}
<tbody>${cuerpo.join("")}<tr class="tot"><td colspan="6">Total</td>${num(total)}<td></td></tr></tbody></table>`;
}
