// Caché de cálculos: no se repite el que ya se hizo con los mismos datos.
import type { FilaObra } from "./tipos";

interface Nodo<R> {
  siguiente: WeakMap<object, Nodo<R>>;
  valor?: { r: R };
}

/**
 * Recuerda un resultado mientras sus datos sean los mismos objetos: el lector conserva sus listas hasta que
 * cambian.
 */
export function memorizar<L extends (readonly FilaObra[])[], R>(
  calcular: (...listas: L) => R,
): (...listas: L) => R;
export function memorizar<L extends object[], R>(calcular: (...datos: L) => R): (...datos: L) => R;
export function memorizar<R>(calcular: (...datos: object[]) => R): (...datos: object[]) => R {
  const raiz: Nodo<R> = { siguiente: new WeakMap() };
  return (...datos) => {
    let nodo = raiz;
    for (const dato of datos) {
      let hijo = nodo.siguiente.get(dato);
      if (!hijo) nodo.siguiente.set(dato, (hijo = { siguiente: new WeakMap() }));
      nodo = hijo;
    }
    nodo.valor ??= { r: calcular(...datos) };
    return nodo.valor.r;
  };
}
