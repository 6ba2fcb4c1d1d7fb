// La planilla de metrados y su resumen, por especialidad.
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import { CENTRADO, columnas, conAncho, ESCRITA, Franja, lista, TEXTO } from "../../lista";
import { esc } from "../../pagina";
import type { ModeloMetrados } from "./metrados-modelo";
import {
  type CuerpoPlanilla,
  encabezar,
  type FilaImpresa,
  filasPartida,
  filaTitulo,
  firmasMetrados,
  metrado,
  tablaPlanilla,
} from "./metrados-piezas";
import { planoImpreso } from "./metrados-plano";
import { resumenDeAcero } from "./metrados-resumen-acero";

interface Seccion {
  readonly esp: string;
  readonly nodos: readonly NodoMetrados[];
}

/**
 * Keeps the order of esps and drops specialties without nodes. If the one asked for has none, the
 * list is empty, and pdfPlanilla then prints its heading with no table and no signatures.
 */
function secciones({ nodos, esps }: ModeloMetrados, esp: string | null): Seccion[] {
  const pedidas = esp === null ? esps : [esp];
  return pedidas
    .map(esp => ({ esp, nodos: nodos.filter(nodo => nodo.esp === esp) }))
    .filter(({ nodos }) => nodos.length > 0);
}
/** Una obra sin especialidades no necesita decirlo. */
const conTitulo = (todas: readonly Seccion[]): boolean =>
  todas.length > 1 || todas[0]?.esp !== SIN_ESPECIALIDAD;

/** Los ítems vuelven a empezar en cada subpresupuesto y en cada adicional: se dice de cuál son. */
function conSubpresupuestos({ subps }: ModeloMetrados, nodos: readonly NodoMetrados[]): NodoMetrados[] {
  const varios = new Set(nodos.map(({ subp }) => subp)).size > 1;
  // A strip goes in wherever the code differs from that of the node before: 1, 1, 2 gets one
  // before the first and one before the third. Nodes without a code get none. The strip is a copy
  // turned into a title, but the node itself must pass through uncopied, because modelo.vistas
  // finds its planilla by object identity.
  return nodos.flatMap((nodo, i) => {
    const { subp } = nodo;
    if (!varios || !subp || subp === nodos[i - 1]?.subp) return nodo;
    const desc = [`Subpresupuesto ${subp}`, subps.get(subp)].filter(Boolean).join(" · ");
    return [{ ...nodo, tipo: "Título", nivel: 1, item: subp, desc }, nodo];
  });
}

export const pdfPlanilla: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  const filas = (nodo: NodoMetrados): FilaImpresa[] => {
    if (nodo.tipo === "Título") return [filaTitulo(nodo)];
    const vista = modelo.vistas.get(nodo);
    const { item, und } = nodo;
    // The plan shared by the rows is named once here; filasPartida works it out again from the
    // same rows, so their cells can leave it out.
    const plano = `<td class="plano">${esc(vista ? planoImpreso(vista.filas).comun : "")}</td>`;
    const partida = { clase: "par", item, desc: esc(nodo.desc), und, total: metrado(nodo.met), plano };
    return [partida, ...(vista ? filasPartida(vista, nodo) : [])];
  };
  // The inner esp hides the outer one on purpose: each section is signed by its own specialty's
  // signer, while the heading below still describes what was asked for.
  const cuerpos = todas.map(({ esp, nodos }, i) => {
    const titulo = conTitulo(todas) ? `<h2 class="esp${i > 0 ? " salto" : ""}">${esc(esp)}</h2>` : "";
    const tabla = tablaPlanilla(conSubpresupuestos(modelo, nodos).flatMap(filas));
    return titulo + tabla + firmasMetrados(modelo, esp);
  });
  return encabezar(modelo, esp) + cuerpos.join("");
};

const RESUMEN = columnas<NodoMetrados>(
  ["Ítem", ({ item }) => item, conAncho("width:60pt")],
  ["Descripción", ({ desc }) => desc, TEXTO],
  ["Und.", ({ und }) => und, conAncho("width:34pt", CENTRADO)],
  ["Metrado", ({ met }) => metrado(met), conAncho("width:70pt", ESCRITA)],
);

export const pdfResumen: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  // All the specialties share one table, so their names become strips inside it. Subbudgets are
  // compared within each section, and the first strip appears again when a new specialty starts.
  const filas = todas.flatMap(({ esp, nodos }) => [
    ...(conTitulo(todas) ? [new Franja({ rotulo: esc(esp.toUpperCase()), clase: "esp" })] : []),
    ...conSubpresupuestos(modelo, nodos).map(nodo => (nodo.tipo === "Título" ? filaTitulo(nodo) : nodo)),
  ]);
  // Unlike pdfPlanilla, this signs once for the whole report, so with esp null the signer is
  // «General». The steel summary is an empty string when there is no steel.
  return `${encabezar(modelo, esp)}${lista(RESUMEN, filas, { clase: "s10-ppto pl" })}${resumenDeAcero(modelo, esp)}
<div class="nota">Cada partida va en su unidad. No hay un total general de metrados porque mezclaría m, m2, m3, kg y und.</div>${firmasMetrados(modelo, esp)}`;
};
