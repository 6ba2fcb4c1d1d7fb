// Las planillas de toda la obra en una sola lista, una partida tras otra.
import type { NodoMetrados } from "./metrados-arbol";
import type { FilaVistaPlanilla, PlanillaPartida } from "./metrados-vista";

/**
 * Flattens the sheets of the whole project into one list: each title or item heading, then the
 * item's sheet rows, then one summary row per steel diameter. `planillaContinua` walks the nodes
 * in the order given and asks its caller for each item's sheet. Headings and steel rows are cached
 * weakly by their source object, so they stay the same only while the node or sheet does.
 */
interface FilaTitulo {
  readonly id: string;
  readonly _tipo: "titulo";
  readonly elem: string;
}
interface FilaDePartida {
  readonly id: string;
  readonly _tipo: "partida";
  readonly _par: string;
  readonly elem: string;
  readonly und: string | null;
  readonly _total: NodoMetrados["met"];
  readonly _metd: number | null;
  readonly _forma: NodoMetrados["forma"];
}
interface FilaAcero {
  readonly id: string;
  readonly _tipo: "acero";
  readonly _par: string;
  readonly elem: string;
  readonly _parcial: number | null;
}
export type FilaPlanillaContinua = FilaTitulo | FilaDePartida | FilaVistaPlanilla | FilaAcero;

/** Lo que no cambió conserva sus objetos: así no viaja otra vez a la página. */
const recordar = <D extends object, F>(hacer: (dato: D, cod: string) => F) => {
  const hechas = new WeakMap<D, F>();
  return (dato: D, cod = ""): F => {
    // The code is not part of the cache key, so a given object must come with the same code each
    // time; a different one would return rows made for the first.
    let hecha = hechas.get(dato);
    if (hecha === undefined) hechas.set(dato, (hecha = hacer(dato, cod)));
    return hecha;
  };
};

/**
 * Gives "A · 01.02 Muros" with subbudget A and "01.02 Muros" without one. Trimming removes the
 * leading space when the item is empty.
 */
const rotulo = ({ subp, item, desc }: NodoMetrados): string =>
  `${subp ? `${subp} · ` : ""}${item} ${desc}`.trim();

const filaDeNodo = recordar((nodo: NodoMetrados): FilaTitulo | FilaDePartida =>
  nodo.tipo === "Título"
    ? { id: `t:${nodo.id}`, _tipo: "titulo", elem: rotulo(nodo) }
    : {
        id: `p:${nodo.id}`,
        _tipo: "partida",
        _par: nodo.cod ?? "",
        elem: rotulo(nodo),
        und: nodo.und,
        _total: nodo.met,
        _metd: nodo.metd,
        _forma: nodo.forma,
      },
);

/**
 * Caches the whole array, so its rows keep their identity as long as the sheet object does. The id
 * joins code, diameter and label because unlisted diameters may share the first two.
 */
const filasDeAcero = recordar(({ diametros }: PlanillaPartida, cod: string): FilaAcero[] =>
  diametros.map(({ diam, lbl, longitud, kgm, peso }) =>
    Object.freeze({
      id: `d:${cod}:${diam}:${lbl}`,
      _tipo: "acero",
      _par: cod,
      elem: `Acero Ø ${lbl}: ${longitud.toFixed(2)} m × ${kgm} kg/m`,
      _parcial: peso,
    } as const),
  ),
);

export function planillaContinua(
  nodos: readonly NodoMetrados[],
  verPlanilla: (nodo: NodoMetrados) => PlanillaPartida,
): FilaPlanillaContinua[] {
  const lista: FilaPlanillaContinua[] = [];
  for (const nodo of nodos) {
    // An item without a code is left out entirely, heading included, which is also what makes
    // `nodo.cod!` valid further down.
    if (nodo.tipo === "Partida" && nodo.cod === null) continue;
    lista.push(filaDeNodo(nodo));
    if (nodo.tipo === "Título") continue;
    const planilla = verPlanilla(nodo);
    for (const fila of planilla.filas) lista.push(fila);
    for (const fila of filasDeAcero(planilla, nodo.cod!)) lista.push(fila);
  }
  return lista;
}
