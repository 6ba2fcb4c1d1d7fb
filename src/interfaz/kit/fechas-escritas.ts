// El navegador muestra una fecha como 31/04/2026 y no la entrega: sin esto se guardaría en blanco, sin decirlo.
import type { MouseEvent } from "react";
import { mostrarAviso } from "../nucleo/avisos";

/** Al confirmar una ventana, en la captura del clic: Enter en un campo también es uno. */
export function exigirFechas(evento: MouseEvent<HTMLElement>): void {
  if (!(evento.target as Element).closest(".btn.primario")) return;
  const fechas = evento.currentTarget.querySelectorAll<HTMLInputElement>("input[type=date]");
  const ilegible = [...fechas].find(({ validity }) => validity.badInput);
  if (!ilegible) return;
  evento.preventDefault();
  evento.stopPropagation();
  ilegible.focus();
  const rotulo = ilegible.labels?.[0]?.firstChild?.textContent?.trim() || ilegible.ariaLabel;
  mostrarAviso(
    "aviso",
    `La fecha de «${rotulo}» no existe o está incompleta. Corríjala o bórrela para continuar.`,
  );
}

const ANCHO_ICONO = 32;

/** El icono del calendario no recibe el foco ni el clic; con el teclado se abre con Alt+↓. */
export function abrirCalendario({ target, offsetX }: globalThis.MouseEvent): void {
  if (!(target instanceof HTMLInputElement) || target.type !== "date") return;
  if (offsetX > target.clientWidth - ANCHO_ICONO) target.showPicker();
}

/** Quien escribe 29/05/26 dice 2026, y el navegador entrega el año 26. En la captura, antes de que otro lo lea. */
export function completarSiglo(evento: FocusEvent | KeyboardEvent): void {
  const campo = evento.target;
  if (!(campo instanceof HTMLInputElement) || campo.type !== "date" || !campo.value.startsWith("00")) return;
  if ("key" in evento && evento.key !== "Enter") return;
  // La página solo se entera de lo que se pone por la vía del propio campo.
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!;
  set!.call(campo, `20${campo.value.slice(2)}`);
  campo.dispatchEvent(new Event("input", { bubbles: true }));
}
