// Cómo se comporta el menú «Más» con las demás acciones: el foco entra en él y las flechas lo recorren.
import type { KeyboardEvent, ToggleEvent } from "react";
import { moverFocoConFlechas } from "../marco/foco-lista";

const ACCION = "button:enabled";

/** El menú de «Más»: al abrirlo, el foco entra en él y las flechas lo recorren. */
export const MENU_ACCIONES = {
  popover: "auto",
  className: "menu-acciones",
  onToggle: ({ currentTarget, newState }: ToggleEvent<HTMLElement>) => {
    if (newState === "open") currentTarget.querySelector<HTMLElement>(ACCION)?.focus();
  },
  onKeyDown: (evento: KeyboardEvent<HTMLElement>) => moverFocoConFlechas(evento, ACCION),
} as const;
