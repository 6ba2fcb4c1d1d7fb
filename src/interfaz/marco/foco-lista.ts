// Recorrer una lista, un menú o unas pestañas con las flechas del teclado.
import type { KeyboardEvent } from "react";

type Teclas = readonly [anterior: string, siguiente: string];
const VERTICAL: Teclas = ["ArrowUp", "ArrowDown"];
export const HORIZONTAL: Teclas = ["ArrowLeft", "ArrowRight"];

/** Con las flechas, el foco va al elemento anterior o al siguiente y se detiene en los extremos. */
export function moverFocoConFlechas(
  evento: KeyboardEvent<HTMLElement>,
  selector: string,
  teclas: Teclas = VERTICAL,
): void {
  const paso = [-1, 1][teclas.indexOf(evento.key)];
  if (!paso) return;
  const elementos = [...evento.currentTarget.querySelectorAll<HTMLElement>(selector)];
  const actual = elementos.indexOf(document.activeElement as HTMLElement);
  if (actual < 0) return;
  evento.preventDefault();
  elementos[actual + paso]?.focus();
}
