// Lo que comparten las planillas impresas: su estilo, sus firmas y las filas de una partida.
import { numero, vacio } from "@marevia/shared/base/leer";
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import {
  esResta,
  type FilaVistaPlanilla,
  type PlanillaPartida,
} from "../../../servicios/metrados/metrados-vista";
import { firmasRoles } from "../../firmas";
import { CENTRADO, columnas, conAncho, ESCRITA, Franja, lista, vacia } from "../../lista";
import { esc, n4 } from "../../pagina";
import { textos } from "../../piezas";
import { esDeAcero, type ModeloMetrados, usaMetd } from "./metrados-modelo";
import { type PlanoImpreso, planoImpreso } from "./metrados-plano";

/** Las tablas de planilla siguen a las del presupuesto (`s10-ppto`) y añaden sus filas. */
export const CSS_PLANILLA = `<style>
table.pl { table-layout: fixed; font-size: 7.8pt; }
table.pl :is(th, td) { padding-inline: 3pt; }
table.pl td { overflow-wrap: anywhere; }
table.pl td.n, table.pl td:first-child { overflow-wrap: normal; }
table.pl tr.par > td { border-top: .65pt solid #1e293b; background: #f8fafc; font-weight: 600; }
/* Sus celdas siguientes están vacías: en la hoja vertical cabe en una línea. */
table.pl tr.directo > td { white-space: nowrap; }
table.pl tr.par:not(:last-child) { break-after: avoid; }
table.pl tr.esp { break-after: avoid; }
table.pl tr.esp > td { background: #1e293b; color: #fff; font-weight: 700; }
table.pl tr.grp > td { color: #334155; font-weight: 600; font-style: italic; }
table.pl tr.des > td { color: #b42318; }
table.pl tr.nota > td { color: #526075; font-size: 7.2pt; font-style: italic; }
table.pl tr > td.plano { font-size: 7pt; font-weight: 400; }
table.pl :is(td.s1, tr.s1 > td:nth-child(2)) { padding-left: 12pt; }
table.pl tr.s2 > td:nth-child(2) { padding-left: 22pt; }
table.pl small { color: #526075; font-size: inherit; }
h2.esp { color: #1e3a6e; text-transform: uppercase; }
.met-meta { margin-bottom: 5pt; font-size: 8pt; }
.met-firmas { margin-top: 14pt; }
</style>`;

/**
 * A null esp means the report covers all specialties.
 */
const meta = (esp: string | null, fecha: string): string =>
  `<div class="met-meta"><b>Especialidad:</b> ${esc(esp ?? "Todas")} &nbsp;·&nbsp; <b>Fecha:</b> ${esc(fecha)}</div>`;

/**
 * The first signature falls back in steps: the specialty's own signer, then «General» if that one
 * is absent or blank after trimming. With esp null it goes straight to «General». Object.hasOwn
 * matters because esp serves as a key: a specialty called «constructor» would otherwise find an
 * inherited member, and trim() would fail on it.
 */
export const firmasMetrados = ({ firmas }: ModeloMetrados, esp: string | null): string => {
  const de = (quien: string) => (Object.hasOwn(firmas, quien) ? firmas[quien]!.trim() : "");
  const conNombre = esp !== null && esp !== SIN_ESPECIALIDAD ? ` · ${esp}` : "";
  return firmasRoles(
    [
      { nombre: (esp === null ? "" : de(esp)) || de("General"), rol: `Elaborado por${conNombre}` },
      { nombre: de("Revisado"), rol: "Revisado por" },
    ],
    { clase: "met-firmas" },
  );
};

const POR_REVISAR = `<span class="rev">Revisar</span>`;
/** Un metrado; lo que el motor no pudo calcular se dice. */
export const metrado = (valor: unknown): string => (numero(valor) === null ? POR_REVISAR : n4(valor));

/** Un conteo: sin decimales cuando es entero. */
export const veces = (valor: unknown): string => {
  // A value that is not a number gives an empty cell here, while metrado prints «Revisar» for it.
  // So 3 comes out as «3», and 1.05 goes through n4.
  const n = numero(valor);
  return n === null ? "" : Number.isInteger(n) ? String(n) : n4(n);
};
/**
 * Escapes its own text, so callers pass it raw; escaping it beforehand would print the entities.
 */
export const aclarar = (texto: string): string => ` <small>(${esc(texto)})</small>`;
/**
 * Returns HTML with the name already escaped. The prefix is only a label: the minus sign comes
 * with the row's own partial, as in «Descuento: Eje» with -0.48.
 */
export const nombrada = (fila: FilaVistaPlanilla): string =>
  (esResta(fila) ? "Descuento: " : "") + esc(fila.elem);
export const METRADO_DIRECTO = "Metrado directo (registrado en Partidas y APU)";

/** La clase de una fila según su lugar en la partida. */
export const sangria = (fila: FilaVistaPlanilla): string =>
  `${esResta(fila) ? "des " : ""}${fila._nivel === 2 ? "s2" : "s1"}`;

/** Lo escrito en ella es HTML, salvo el ítem y la unidad. */
interface FilaPlanilla {
  readonly clase: string;
  readonly item?: unknown;
  readonly desc: string;
  readonly und?: unknown;
  /**
   * Read by position: times, length, width, height. The order must match the columns of PLANILLA;
   * a group fills just the first.
   */
  readonly medidas?: readonly string[];
  readonly parcial?: string;
  readonly total?: string;
  /** La celda entera. */
  readonly plano?: string;
}
export type FilaImpresa = FilaPlanilla | Franja;

const cifra = (pt: number) => conAncho(`width:${pt}pt`, ESCRITA);
/** Caben también en la hoja vertical del expediente de costos. */
const PLANILLA = columnas<FilaPlanilla>(
  ["Ítem", ({ item }) => item, conAncho("width:48pt")],
  ["Descripción", ({ desc }) => `<td>${desc}</td>`, { celda: String }],
  ["Und.", ({ und }) => und, conAncho("width:24pt", CENTRADO)],
  ["N° veces", ({ medidas }) => medidas?.[0], cifra(40)],
  ["Largo", ({ medidas }) => medidas?.[1], cifra(37)],
  ["Ancho", ({ medidas }) => medidas?.[2], cifra(37)],
  ["Alto", ({ medidas }) => medidas?.[3], cifra(37)],
  ["Parcial", ({ parcial }) => parcial, cifra(48)],
  ["Total", ({ total }) => total, cifra(50)],
  ["Plano", ({ plano = vacia() }) => plano, conAncho("width:15%", { celda: String })],
);
export const tablaPlanilla = (filas: readonly FilaImpresa[]): string =>
  lista(PLANILLA, filas, { clase: "s10-ppto pl", deFila: ({ clase }) => clase });

/**
 * Returns a list so that callers can spread it: null or empty content adds no row.
 */
export const filaNota = (contenido?: string | null): Franja[] =>
  contenido ? [new Franja({ antes: [vacia()], rotulo: esc(contenido), clase: "nota" })] : [];

/**
 * The rows of a group already carry its multiplier in their partials. With × 3, a discount of 1.00
 * × 0.40 × 0.40 = 0.16 prints as -0.48, and the subtotal is 3.91 - 0.48 = 3.43; multiplying it
 * again here would be wrong.
 */
function filaDeGrupo(fila: FilaVistaPlanilla, plano: PlanoImpreso): FilaPlanilla {
  const { elem, sector, _mult, _subtotal } = fila;
  const desc = esc(elem) + (vacio(sector) ? "" : ` · ${esc(sector)}`);
  const grupo = _mult === null || _mult === 1 ? "" : `× ${veces(_mult)}`;
  return { clase: "grp s1", desc, medidas: [grupo], parcial: n4(_subtotal), plano: plano.celda(fila) };
}

function filaMedida(fila: FilaVistaPlanilla, plano: PlanoImpreso): FilaPlanilla {
  const { tipo, vinc, factor, _directa, _parcial, _error, largo, ancho, alto } = fila;
  const vinculo = tipo === "Vínculo";
  const conFactor = numero(factor) !== null;
  const nota = vinculo
    ? aclarar(`= ${vinc ?? ""}${conFactor ? ` × ${factor}` : ""}`)
    : _directa
      ? aclarar("cantidad directa")
      : "";
  // A link already shows its factor in the note, «(= CUR × 1.333)», so it is not repeated here.
  // Other rows append it to the count: 2 times with a factor of 1.05 gives «2 × 1.05».
  const suyas = veces(fila.veces) + (conFactor && !vinculo ? ` × ${n4(factor)}` : "");
  const medidas = vinculo || _directa ? ["", "", ""] : [largo, ancho, alto].map(medida => n4(medida));
  // «Revisar» needs an error as well as a null partial; a row that merely has no partial goes to
  // n4 as it is.
  const parcial = _parcial === null && _error !== null ? POR_REVISAR : n4(_parcial);
  const desc = nombrada(fila) + nota;
  return { clase: sangria(fila), desc, medidas: [suyas, ...medidas], parcial, plano: plano.celda(fila) };
}

/**
 * From top to bottom the result holds the note on sections, the direct quantity, the printable
 * rows and one line per diameter. The first two are optional and go in with unshift, so the note,
 * added last, ends up above the direct quantity.
 */
export function filasPartida(vista: PlanillaPartida, nodo: { readonly metd: number | null }): FilaImpresa[] {
  const acero = vista.forma === "acero";
  // Built from all the rows, before the bars are dropped, so that its common plan agrees with the
  // one pdfPlanilla prints beside the partida.
  const plano = planoImpreso(vista.filas);
  const filas = vista.filas.flatMap((fila): FilaImpresa | [] => {
    if (fila.tipo === "Grupo") return acero ? [] : filaDeGrupo(fila, plano);
    // Steel rows are left out one by one, not the whole planilla: a row that is not weighed by its
    // length still prints.
    return acero && esDeAcero(fila) ? [] : filaMedida(fila, plano);
  });
  if (usaMetd(vista, nodo))
    filas.unshift({ clase: "directo s1", desc: METRADO_DIRECTO, parcial: n4(nodo.metd) });
  if (vista.forma === "secc")
    filas.unshift(
      ...filaNota("Por secciones: Largo = distancia; Ancho y Alto = áreas inicial y final (m2)."),
    );
  // The bars left out above come back here as one weight per diameter, so the partials still
  // account for them.
  const porDiametro = vista.diametros.map(({ lbl, longitud, kgm, peso, legado }) => {
    const origen = `${legado ? "incluye filas anteriores: peso fila por fila; " : ""}ver planilla de acero`;
    const desc = `Acero Ø ${esc(lbl)}: ${n4(longitud)} m × ${n4(kgm, 3)} kg/m${aclarar(origen)}`;
    return { clase: "s1", desc, parcial: n4(peso) };
  });
  return [...filas, ...porDiametro];
}

/**
 * There are just two title styles: level 1 has its own, and level 2 and deeper share the other.
 */
export const filaTitulo = ({ nivel, item, desc }: Pick<NodoMetrados, "nivel" | "item" | "desc">): Franja =>
  new Franja({ antes: [textos(item)], rotulo: esc(desc), clase: `tit niv${nivel > 1 ? 2 : 1}` });

export type CuerpoPlanilla = (modelo: ModeloMetrados, esp: string | null) => string;

export const encabezar = ({ fecha }: ModeloMetrados, esp: string | null): string =>
  CSS_PLANILLA + meta(esp, fecha);
