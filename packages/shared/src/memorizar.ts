import type { FilaObra } from "./tipos";

type Lista = readonly FilaObra[];
interface Nodo<R> {
  siguiente: WeakMap<Lista, Nodo<R>>;
  valor?: { r: R };
}

/** Recuerda un resultado mientras las listas sean las mismas: el lector las conserva hasta que cambian. */
export function memorizar<L extends Lista[], R>(calcular: (...listas: L) => R): (...listas: L) => R {
  const raiz: Nodo<R> = { siguiente: new WeakMap() };
  return (...listas) => {
    let nodo = raiz;
    for (const lista of listas) {
      let hijo = nodo.siguiente.get(lista);
      if (!hijo) nodo.siguiente.set(lista, (hijo = { siguiente: new WeakMap() }));
      nodo = hijo;
    }
    nodo.valor ??= { r: calcular(...listas) };
    return nodo.valor.r;
  };
}
