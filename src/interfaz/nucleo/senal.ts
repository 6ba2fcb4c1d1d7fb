// Un estado compartido entre componentes: quien lo lee se redibuja cuando cambia.
import { useSyncExternalStore } from "react";

export interface Senal<T> {
  leer(): T;
  /** Avisa siempre, en el orden en que se suscribieron. */
  fijar(valor: T): void;
  /** Redibuja el componente cuando cambia lo que da el selector, que debe ser un valor estable. */
  useValor<S>(selector: (valor: T) => S): S;
}

/** Un valor que vive fuera de los componentes y al que estos se suscriben. */
export function crearSenal<T>(inicial: T): Senal<T> {
  let valor = inicial;
  const oyentes = new Set<() => void>();
  const suscribir = (oyente: () => void) => {
    oyentes.add(oyente);
    return () => {
      oyentes.delete(oyente);
    };
  };
  return {
    leer: () => valor,
    fijar(nuevo) {
      valor = nuevo;
      for (const oyente of oyentes) oyente();
    },
    useValor(selector) {
      const leer = () => selector(valor);
      return useSyncExternalStore(suscribir, leer, leer);
    },
  };
}
