// La planilla de metrados y su resumen, por especialidad.
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import { esc } from "../../pagina";
import { textos } from "../../piezas";
import type { ModeloMetrados } from "./metrados-modelo";
import {
  type CuerpoPlanilla,
  cabezaFija,
  encabezar,
  filasPartida,
  filaTitulo,
  firmasMetrados,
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
function conSubpresupuestos(
  { subps }: ModeloMetrados,
  nodos: readonly NodoMetrados[],
  columnas: number,
  fila: (nodo: NodoMetrados) => string,
): string[] {
  const varios = new Set(nodos.map(({ subp }) => subp)).size > 1;
  return nodos.flatMap((nodo, i) => {
    const { subp } = nodo;
    if (!varios || !subp || subp === nodos[i - 1]?.subp) return [fila(nodo)];
    const desc = [`Subpresupuesto ${subp}`, subps.get(subp)].filter(Boolean).join(" · ");
    return [filaTitulo({ nivel: 1, item: subp, desc }, columnas), fila(nodo)];
  });
}

/** Caben también en la hoja vertical del expediente de costos. */
export const CABEZA_PLANILLA = cabezaFija([
  ["Ítem", 48],
  ["Descripción", 0],
  ["Und.", 24, "c"],
  ["N° veces", 40, "n"],
  ["Largo", 37, "n"],
  ["Ancho", 37, "n"],
  ["Alto", 37, "n"],
  ["Parcial", 48, "n"],
  ["Total", 50, "n"],
  ["Plano", "15%"],
]);

export const pdfPlanilla: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  const filas = (nodo: NodoMetrados): string => {
    if (nodo.tipo === "Título") return filaTitulo(nodo, 10);
    const vista = modelo.vistas.get(nodo);
    const partida = `<tr class="par">${textos(nodo.item, nodo.desc)}<td class="c">${esc(nodo.und)}</td>${"<td></td>".repeat(5)}${metrado(nodo.met)}<td class="plano">${esc(vista ? planoImpreso(vista.filas).comun : "")}</td></tr>`;
    return partida + (vista ? filasPartida(vista, nodo) : "");
  };
  const cuerpos = todas.map(({ esp, nodos }, i) => {
    const titulo = conTitulo(todas) ? `<h2 class="esp${i > 0 ? " salto" : ""}">${esc(esp)}</h2>` : "";
    const tabla = `<table class="s10-ppto pl">${CABEZA_PLANILLA}<tbody>${conSubpresupuestos(modelo, nodos, 10, filas).join("")}</tbody></table>`;
    return titulo + tabla + firmasMetrados(modelo, esp);
  });
  return encabezar(modelo, esp) + cuerpos.join("");
};

const CABEZA_RESUMEN = cabezaFija([
  ["Ítem", 60],
  ["Descripción", 0],
  ["Und.", 34, "c"],
  ["Metrado", 70, "n"],
]);

export const pdfResumen: CuerpoPlanilla = (modelo, esp) => {
  const todas = secciones(modelo, esp);
  const filas = todas.flatMap(({ esp, nodos }) => [
    conTitulo(todas) ? `<tr class="esp"><td colspan="4">${esc(esp.toUpperCase())}</td></tr>` : "",
    ...conSubpresupuestos(modelo, nodos, 4, nodo =>
      nodo.tipo === "Título"
        ? filaTitulo(nodo, 4)
        : `<tr>${textos(nodo.item, nodo.desc)}<td class="c">${esc(nodo.und)}</td>${metrado(nodo.met)}</tr>`,
    ),
  ]);
  return `${encabezar(modelo, esp)}<table class="s10-ppto pl">${CABEZA_RESUMEN}<tbody>${filas.join("")}</tbody></table>${resumenDeAcero(modelo, esp)}
<div class="nota">Cada partida va en su unidad. No hay un total general de metrados porque mezclaría m, m2, m3, kg y und.</div>${firmasMetrados(modelo, esp)}`;
};
