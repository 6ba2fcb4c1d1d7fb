// Deshacer y rehacer con el teclado (Ctrl+Z, Ctrl+Y) en la gestión de obra.
import { useEffect, useLayoutEffect, useRef } from "react";
import { hayDialogo } from "../../kit/foco";

const CAMPO_DE_TEXTO = 'input, textarea, [contenteditable="true"]';

/** Aquí deshacer es de la gestión: la última edición de una grilla que no se ve no se toca. */
export function useTeclasHistorial(mover: (que: "deshacer" | "rehacer") => unknown): void {
  const alDia = useRef(mover);
  useLayoutEffect(() => {
    alDia.current = mover;
  });
  useEffect(() => {
    const alPulsar = (evento: KeyboardEvent) => {
      const { key, shiftKey, ctrlKey, metaKey, altKey, target } = evento;
      const tecla = key.toLowerCase();
      if (!(ctrlKey || metaKey) || altKey || (tecla !== "z" && tecla !== "y")) return;
      if ((target instanceof Element && target.matches(CAMPO_DE_TEXTO)) || hayDialogo()) return;
      evento.preventDefault();
      evento.stopImmediatePropagation();
      void alDia.current(tecla === "y" || shiftKey ? "rehacer" : "deshacer");
    };
    window.addEventListener("keydown", alPulsar, true);
    return () => window.removeEventListener("keydown", alPulsar, true);
  }, []);
}
