// Los análisis de precios unitarios, uno por ficha.
import type { BloqueFicha, DatosFichaApu, LineaFicha } from "@marevia/engine/sheets/ficha-apu";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, numero, texto } from "../../../servicios/filas";
import { partidasEnOrden } from "../../../servicios/presupuesto/orden-impreso";
import { fichaPropia } from "../../../servicios/presupuesto/presupuesto-adicional";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import type { CtxReporte } from "../../contexto";
import { ajusteVisible, ROTULO_REDONDEO } from "../../importes";
import { CENTRADO, CIFRA, columnas, type Franja, lista, pie, TEXTO } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, num } from "../../piezas";

const partidasConCodigo = ({ sesion }: CtxReporte) =>
  partidasEnOrden(sesion).filter(({ tipo, cod }) => tipo === "Partida" && texto(cod) !== "");

/** Con varios subpresupuestos, el ítem dice de cuál es: cada uno se numera desde 01. */
export function htmlFichas(c: CtxReporte, codigos: readonly string[]): string {
  const { sesion, motor } = c;
  const partidas = partidasConCodigo(c);
  // Position of each code in printing order. If a code is repeated, the last position is the one
  // that remains.
  const lugares = new Map(partidas.map(({ cod }, i) => [clave(cod), i]));
  // A code that is not among the partidas sorts after all the others instead of breaking the
  // comparison.
  const lugar = (cod: string) => lugares.get(clave(cod)) ?? partidas.length;
  const subpDe = new Map(partidas.map(({ cod, subp }) => [clave(cod), texto(subp)]));
  const conSubp = listaSubpresupuestos(sesion).length > 0;
  // toSorted works on a copy, which matters because codigos may be the partidas list of the engine
  // result itself. Codes with the same position keep their order.
  const pedidas = codigos
    .toSorted((a, b) => lugar(a) - lugar(b))
    .map(cod => {
      // The session's own sheet for the code takes precedence, and the engine's is used when there
      // is none.
      const ficha = fichaPropia(sesion, c.resultado(), cod) ?? motor.ficha(cod);
      const subp = conSubp && subpDe.get(clave(cod));
      // The prefix goes on a copy, so the sheet received is not altered: item 02.01 in 002 becomes
      // "002 · 02.01". A partida without a sub-budget keeps its item.
      return subp ? { ...ficha, item: `${subp} · ${ficha.item}` } : ficha;
    });
  // Keyed by the code as text and not by clave, since htmlFicha looks it up directly with f.cod. A
  // null yield is stored as such and falls back there to the labour one.
  const rendEq = new Map(partidas.map(({ cod, rend_eq }) => [String(cod), numero(rend_eq)]));
  // This only picks the wording printed at the foot of the sheet. The amounts arrive already
  // calculated.
  const tipoS10 = texto(c.proyecto.apu_redondeo) === "Tipo S10";
  const redondeo = tipoS10 ? "Tipo S10 (cantidad a 4 decimales, parciales a 2)" : "Exacto";
  return fichas(pedidas, c.moneda, { rendEq, redondeo });
}

export function cuerpoFichas(c: CtxReporte): string {
  const pedida = texto(c.opciones.cod);
  // A requested code replaces the whole list and is passed on without checking that it belongs to
  // it. The error below therefore concerns printing everything in a budget without coded partidas.
  const codigos = pedida ? [pedida] : c.resultado().listas.partidas;
  if (codigos.length === 0) throw new ErrorUsuario("No hay partidas con código para imprimir fichas.");
  return htmlFichas(c, codigos);
}

/**
 * What the sheet prints but DatosFichaApu is not asked for: these values are the same for the
 * whole batch and are gathered once by htmlFichas.
 */
interface ExtrasFichas {
  /** Rendimiento del equipo por código de partida; sin él, el de la mano de obra. */
  rendEq: ReadonlyMap<string, number | null>;
  redondeo: string;
}

/** Una ficha más larga puede partirse entre dos hojas. */
const LINEAS_JUNTAS = 24;

/**
 * Works on sheets already prepared and sorted, and prints them in the order given. An empty list
 * gives an empty string, which the cost file relies on to show its own message.
 */
export const fichas = (pedidas: readonly DatosFichaApu[], moneda: string, extras: ExtrasFichas): string =>
  pedidas.map(ficha => htmlFicha(ficha, moneda, extras)).join("");

/**
 * One width for each of the seven columns of columnasFicha, adding up to 100 %. A change in the
 * columns needs a change here.
 */
const ANCHOS = ["12%", "39%", "7%", "10%", "10%", "11%", "11%"];
const aDiezmilesimos = (dato: unknown): string => n4(dato, 4);
const columnasFicha = (moneda: string) =>
  columnas<LineaFicha>(
    ["Código", l => l.rec, TEXTO],
    ["Descripción Recurso", l => l.desc, TEXTO],
    ["Unidad", l => l.und, CENTRADO],
    ["Cuadrilla", l => l.cuad, aDiezmilesimos],
    ["Cantidad", l => l.aporte, aDiezmilesimos],
    [`Precio ${moneda}`, l => l.precio, CIFRA],
    [`Parcial ${moneda}`, l => l.parcial, CIFRA],
  );

/**
 * Zero, and whatever n4 renders as empty, prints as a dash, so a missing yield doesn't read as a
 * real figure.
 */
const rendimiento = (valor: unknown): string => (valor === 0 ? "" : n4(valor)) || "—";

function htmlFicha(f: DatosFichaApu, moneda: string, { rendEq, redondeo }: ExtrasFichas): string {
  // Each block with lines counts two more, for its heading and its subtotal. Blocks of 10 and 8
  // lines make 12 + 10 = 22, within the limit. Adjustment rows and blocks without lines are not
  // counted.
  const lineas = f.bloques.reduce((n, b) => n + (b.lineas.length > 0 ? b.lineas.length + 2 : 0), 0);
  const item = f.item ? `${f.item} (${f.cod})` : f.cod;
  const equipo = rendEq.get(f.cod) ?? f.rend;
  const jornada = typeof f.jore === "number" ? `&ensp;(${n4(f.jore, 1)} h)` : "";
  // The sheet's total is preferred, and cu is used when it is null. The same figure goes in the
  // header, in the last row and in the adjustment check.
  const costo = f.total ?? f.cu;
  // Parts that don't apply are left empty and filtered out when joined, so no stray separators
  // appear in the last row.
  const control = [
    f.met === null ? "" : `Metrado: ${n4(f.met)} ${f.und}`,
    f.control,
    redondeo && `Redondeo: ${redondeo}`,
  ];
  const subtotales = f.bloques.map(b => b.subtotal);
  // The order is what makes the sheet add up on paper: blocks with their subtotals, then any cent
  // between those and the cost, then the cost itself.
  const filas = [
    ...f.bloques.flatMap(filasBloque),
    ...filaAjuste(subtotales, costo, " entre subtotales y costo unitario"),
    pie(control.filter(Boolean).join(" · "), [celda("Costo unitario"), num(costo)], "s10-tot"),
  ];
  return `<div class="apu-s10${lineas <= LINEAS_JUNTAS ? " bloque" : ""}">
<table class="s10-apu-cab"><colgroup><col style="width:13%"><col style="width:39%"><col style="width:31%"><col style="width:17%"></colgroup><tbody>
<tr class="b1"><td>Partida</td><td colspan="3">${esc(item)}&ensp;${esc(f.desc)}</td></tr>
<tr class="b2"><td>Rendimiento</td><td>${esc(f.und)}/DIA&ensp;MO. ${rendimiento(f.rend)}&ensp;EQ. ${rendimiento(equipo)}${jornada}</td><td style="text-align:right;font-weight:600">Costo unitario directo por : ${esc(f.undPor)}</td><td class="n" style="font-weight:700">${typeof costo === "number" ? `${esc(moneda)} ` : ""}${n4(costo)}</td></tr>
</tbody></table>
${lista(columnasFicha(moneda), filas, { clase: "s10-apu-det", anchos: ANCHOS })}</div>`;
}

/**
 * Returns an array so that callers can spread it: no row when the printed amounts already add up,
 * one otherwise. It serves at two levels, partials against their subtotal and subtotals against
 * the unit cost.
 */
function filaAjuste(montos: readonly unknown[], total: unknown, donde = ""): Franja[] {
  const ajuste = ajusteVisible(montos, total);
  return ajuste === 0 ? [] : [pie(ROTULO_REDONDEO + donde, [num(ajuste)])];
}

function filasBloque({ titulo, lineas, subtotal }: BloqueFicha): (LineaFicha | Franja)[] {
  // An empty block is dropped when its subtotal is null or zero. If it has an amount but no lines
  // it still prints, so the subtotals shown explain the cost.
  if (lineas.length === 0 && (subtotal === null || subtotal === 0)) return [];
  const parciales = lineas.map(l => l.parcial);
  return [
    pie(titulo, [], "s10-cat"),
    ...lineas,
    ...filaAjuste(parciales, subtotal),
    pie(`Subtotal ${titulo}`, [num(subtotal)], "s10-sub"),
  ];
}
