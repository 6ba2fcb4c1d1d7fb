import { type RefObject, useEffect, useRef } from "react";

/** Quien llega con el teclado ya está en lo que más se hace ahí: el botón principal de la banda. */
export function useFocoInicial(): RefObject<HTMLDivElement | null> {
  const banda = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!document.activeElement?.matches("body, .pantalla")) return;
    banda.current?.querySelector<HTMLElement>(".primario:enabled")?.focus({ preventScroll: true });
  }, []);
  return banda;
}
