// Qué muestra el árbol de títulos y partidas, y quién es vecino de quién.

import { normaliza } from "@marevia/shared/base/leer";
import type { NodoMetrados } from "../datos";

export interface FiltrosArbol {
  esp: string;
  subp: string;
  texto: string;
  plegados: ReadonlySet<string>;
}

export type LineaArbol = { readonly id: string; readonly rotulo: string } | NodoMetrados;

export const esPartida = ({ tipo }: NodoMetrados): boolean => tipo === "Partida";
const cuelgaDe = (nodo: NodoMetrados, titulo: NodoMetrados): boolean =>
  nodo.subp === titulo.subp && nodo.item.startsWith(`${titulo.item}.`);

export const textoNodo = ({ item, cod, desc }: NodoMetrados): string => `${item} ${cod ?? ""} ${desc}`;

/** Los que pasan los filtros, en su orden: un título buscado se ve si debajo hay una partida que coincide. */
export function nodosVisibles(nodos: readonly NodoMetrados[], filtros: FiltrosArbol): NodoMetrados[] {
  const buscado = normaliza(filtros.texto);
  const pasa = ({ esp, subp = "" }: NodoMetrados) =>
    (filtros.esp === "" || esp === filtros.esp) && (filtros.subp === "" || subp === filtros.subp);
  const visibles: NodoMetrados[] = [];
  /** Los títulos de los que cuelga el nodo; `puesto`, si ya se muestra. */
  const abiertos: { titulo: NodoMetrados; oculto: boolean; puesto: boolean }[] = [];
  for (const nodo of nodos) {
    while (abiertos.length > 0 && !cuelgaDe(nodo, abiertos.at(-1)!.titulo)) abiertos.pop();
    const padre = abiertos.at(-1);
    const oculto = padre !== undefined && (padre.oculto || filtros.plegados.has(padre.titulo.id));
    if (!esPartida(nodo)) {
      const puesto = buscado === "";
      if (puesto && !oculto && pasa(nodo)) visibles.push(nodo);
      abiertos.push({ titulo: nodo, oculto, puesto });
      continue;
    }
    if (!normaliza(textoNodo(nodo)).includes(buscado)) continue;
    for (const abierto of abiertos) {
      if (!abierto.puesto && !abierto.oculto && pasa(abierto.titulo)) visibles.push(abierto.titulo);
      abierto.puesto = true;
    }
    if (!oculto && pasa(nodo)) visibles.push(nodo);
  }
  return visibles;
}

/** Intercala dónde empieza cada subpresupuesto y cada especialidad. */
export function conSeparadores(visibles: readonly NodoMetrados[], porEspecialidad: boolean): LineaArbol[] {
  const lineas: LineaArbol[] = [];
  let subpActual = "";
  let espActual: string | null = null;
  for (const nodo of visibles) {
    const { id, subp, esp } = nodo;
    if (subp !== undefined && subp !== subpActual) {
      lineas.push({ id: `subp ${id}`, rotulo: `Subpresupuesto ${subp || "(sin asignar)"}` });
      subpActual = subp;
      espActual = null;
    }
    if (porEspecialidad && esp !== espActual) {
      lineas.push({ id: `esp ${id}`, rotulo: esp || "Sin especialidad" });
      espActual = esp;
    }
    lineas.push(nodo);
  }
  return lineas;
}

/** Las especialidades del árbol, en su orden. */
export const especialidadesDe = (nodos: readonly NodoMetrados[]): string[] => [
  ...new Set(nodos.map(({ esp }) => esp).filter(Boolean)),
];

export const debajoDe = (nodos: readonly NodoMetrados[], titulo: NodoMetrados): NodoMetrados[] =>
  nodos.filter(nodo => cuelgaDe(nodo, titulo));

/** Los títulos que contienen a un nodo. */
export const rutaDe = (nodos: readonly NodoMetrados[], nodo: NodoMetrados): string =>
  nodos
    .filter(otro => !esPartida(otro) && cuelgaDe(nodo, otro))
    .map(({ item, desc }) => `${item} ${desc}`)
    .join("  ›  ");

/** La partida siguiente o la anterior, estén o no a la vista. */
export function vecina(
  nodos: readonly NodoMetrados[],
  elegido: string | null,
  paso: 1 | -1,
): NodoMetrados | undefined {
  const desde = nodos.findIndex(({ id }) => id === elegido);
  if (desde < 0 && paso < 0) return undefined;
  for (let i = desde + paso; i >= 0 && i < nodos.length; i += paso) if (esPartida(nodos[i]!)) return nodos[i];
  return undefined;
}
