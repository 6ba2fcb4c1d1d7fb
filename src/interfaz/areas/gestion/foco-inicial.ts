// El botón que recibe el foco del teclado al entrar a una pantalla de gestión.
import { type RefObject, useEffect, useRef } from "react";
import { useEstado } from "../../nucleo/estado";

/** La última vez que se pidió ir a alguna parte: quien cambia de pestaña sigue en la pestaña. */
let atendida: object | undefined;

/**
 * Quien llega con el teclado ya está en lo que más se hace ahí: el botón principal de la banda. También si ya estaba
 * en la pantalla, con el foco en otro botón.
 */
export function useFocoInicial(): RefObject<HTMLDivElement | null> {
  const banda = useRef<HTMLDivElement>(null);
  const pedida = useEstado(e => e.params);
  useEffect(() => {
    const llega = pedida !== atendida;
    atendida = pedida;
    const { activeElement } = document;
    if (llega ? activeElement?.closest(".velo, .lateral-ia") : !activeElement?.matches("body, .pantalla"))
      return;
    banda.current?.querySelector<HTMLElement>(".primario:enabled")?.focus({ preventScroll: true });
  }, [pedida]);
  return banda;
}
