import type { KeyboardEvent } from "react";

/** Con las flechas, el foco va al elemento anterior o al siguiente y se detiene en los extremos. */
export function moverFocoConFlechas(evento: KeyboardEvent<HTMLElement>, selector: string): void {
  const paso = evento.key === "ArrowDown" ? 1 : evento.key === "ArrowUp" ? -1 : 0;
  if (paso === 0) return;
  const elementos = [...evento.currentTarget.querySelectorAll<HTMLElement>(selector)];
  const actual = elementos.indexOf(document.activeElement as HTMLElement);
  if (actual < 0) return;
  evento.preventDefault();
  elementos[actual + paso]?.focus();
}
