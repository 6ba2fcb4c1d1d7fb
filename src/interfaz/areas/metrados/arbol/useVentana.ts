// Qué líneas del árbol de partidas se dibujan al desplazarlo, para que uno muy largo no se trabe.
import { type RefObject, useCallback, useEffect, useState } from "react";

const ADELANTO = 10;

interface Ventana {
  desde: number;
  hasta: number;
  /** Trae a la vista el menor trecho posible. */
  mostrar: (indice: number) => void;
}

/** Qué líneas de una lista larga están cerca de la vista; todas miden lo mismo. */
export function useVentana(caja: RefObject<HTMLElement | null>, alto: number): Ventana {
  const [{ desde, hasta }, fijar] = useState({ desde: 0, hasta: 60 });
  useEffect(() => {
    const lista = caja.current!;
    const medir = () => {
      const primera = Math.max(0, Math.floor(lista.scrollTop / alto) - ADELANTO);
      const ultima = Math.ceil((lista.scrollTop + lista.clientHeight) / alto) + ADELANTO;
      fijar(antes =>
        antes.desde === primera && antes.hasta === ultima ? antes : { desde: primera, hasta: ultima },
      );
    };
    medir();
    const tamano = new ResizeObserver(medir);
    tamano.observe(lista);
    lista.addEventListener("scroll", medir, { passive: true });
    return () => {
      tamano.disconnect();
      lista.removeEventListener("scroll", medir);
    };
  }, [caja, alto]);
  const mostrar = useCallback(
    (indice: number) => {
      const lista = caja.current;
      if (!lista || indice < 0) return;
      const arriba = indice * alto;
      if (arriba < lista.scrollTop) lista.scrollTop = arriba;
      else if (arriba + alto > lista.scrollTop + lista.clientHeight)
        lista.scrollTop = arriba + alto - lista.clientHeight;
    },
    [caja, alto],
  );
  return { desde, hasta, mostrar };
}
