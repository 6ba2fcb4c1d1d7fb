// Una lista larga de fichas se arma conforme se llega a ella.
import { type RefObject, useEffect, useRef, useState } from "react";

const POR_TRAMO = 40;
const ADELANTO = "900px";

/** Lo que ya se dibuja, y el final que al acercarse trae más. */
export function useTramos<F>(lista: readonly F[]): {
  visibles: readonly F[];
  final: RefObject<HTMLLIElement | null>;
} {
  const [cuantas, mostrar] = useState(POR_TRAMO);
  const final = useRef<HTMLLIElement>(null);
  const faltan = cuantas < lista.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: tras cada tramo se observa de nuevo el final.
  useEffect(() => {
    if (!faltan || !final.current) return;
    const observador = new IntersectionObserver(
      ([entrada]) => {
        if (entrada?.isIntersecting) mostrar(n => n + POR_TRAMO);
      },
      { rootMargin: ADELANTO },
    );
    observador.observe(final.current);
    return () => observador.disconnect();
  }, [faltan, cuantas]);
  return { visibles: lista.slice(0, cuantas), final };
}
