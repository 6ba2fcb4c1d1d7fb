// La planilla de metrados y su resumen, por especialidad.
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import { CELDA_DE_CIFRA, CENTRADO, columnas, conAncho, Franja, lista, TEXTO, titular } from "../../lista";
import { esc } from "../../pagina";
import { textos } from "../../piezas";
import type { ModeloMetrados } from "./metrados-modelo";
import {
  type CuerpoPlanilla,
  encabezar,
  filasPartida,
  filaTitulo,
  firmasMetrados,
  franjaTitulo,
  metrado,
} from "./metrados-piezas";
import { planoImpreso } from "./metrados-plano";
import { resumenDeAcero } from "./metrados-resumen-acero";

interface Seccion {
  readonly esp: string;
  readonly nodos: readonly NodoMetrados[];
}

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
  return nodos.flatMap((nodo, i) => {
    const { subp } = nodo;
    if (!varios || !subp || subp === nodos[i - 1]?.subp) return nodo;
    const desc = [`Subpresupuesto ${subp}`, subps.get(subp)].filter(Boolean).join(" · ");
    return [{ ...nodo, tipo: "Título", nivel: 1, item: subp, desc }, nodo];
  });
}

/** Caben también en la hoja vertical del expediente de costos. */
const TITULOS_PLANILLA = [
  ["Ítem", "48pt"],
  ["Descripción"],
  ["Und.", "24pt", "c"],
  ["N° veces", "40pt", "n"],
  ["Largo", "37pt", "n"],
  ["Ancho", "37pt", "n"],
  ["Alto", "37pt", "n"],
  ["Parcial", "48pt", "n"],
  ["Total", "50pt", "n"],
  ["Plano", "15%"],
] as const;
export const CABEZA_PLANILLA = `<thead><tr>${TITULOS_PLANILLA.map(([titulo, ancho, clase]) =>
  titular({ titulo, forma: { clase, estilo: ancho && `width:${ancho}`, celda: String } }),
).join("")}</tr></thead>`;

export const pdfPlanilla: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  const filas = (nodo: NodoMetrados): string => {
    if (nodo.tipo === "Título") return filaTitulo(nodo);
    const vista = modelo.vistas.get(nodo);
    const partida = `<tr class="par">${textos(nodo.item, nodo.desc)}<td class="c">${esc(nodo.und)}</td>${"<td></td>".repeat(5)}${metrado(nodo.met)}<td class="plano">${esc(vista ? planoImpreso(vista.filas).comun : "")}</td></tr>`;
    return partida + (vista ? filasPartida(vista, nodo) : "");
  };
  const cuerpos = todas.map(({ esp, nodos }, i) => {
    const titulo = conTitulo(todas) ? `<h2 class="esp${i > 0 ? " salto" : ""}">${esc(esp)}</h2>` : "";
    const tabla = `<table class="s10-ppto pl">${CABEZA_PLANILLA}<tbody>${conSubpresupuestos(modelo, nodos).map(filas).join("")}</tbody></table>`;
    return titulo + tabla + firmasMetrados(modelo, esp);
  });
  return encabezar(modelo, esp) + cuerpos.join("");
};

const RESUMEN = columnas<NodoMetrados>(
  ["Ítem", ({ item }) => item, conAncho("width:60pt")],
  ["Descripción", ({ desc }) => desc, TEXTO],
  ["Und.", ({ und }) => und, conAncho("width:34pt", CENTRADO)],
  ["Metrado", ({ met }) => metrado(met), conAncho("width:70pt", CELDA_DE_CIFRA)],
);

export const pdfResumen: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  const filas = todas.flatMap(({ esp, nodos }) => [
    ...(conTitulo(todas) ? [new Franja({ rotulo: esc(esp.toUpperCase()), clase: "esp" })] : []),
    ...conSubpresupuestos(modelo, nodos).map(nodo => (nodo.tipo === "Título" ? franjaTitulo(nodo) : nodo)),
  ]);
  return `${encabezar(modelo, esp)}${lista(RESUMEN, filas, { clase: "s10-ppto pl" })}${resumenDeAcero(modelo, esp)}
<div class="nota">Cada partida va en su unidad. No hay un total general de metrados porque mezclaría m, m2, m3, kg y und.</div>${firmasMetrados(modelo, esp)}`;
};
