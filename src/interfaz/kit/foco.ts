// El foco no sale de una ventana modal y, al cerrarla, vuelve a donde estaba.

import { type RefObject, useLayoutEffect } from "react";
import { movimientosHistorial } from "../nucleo/historial";
import { avisarSinLugar, escribe, SinLugar } from "../nucleo/sin-lugar";

const ENFOCABLES =
  'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex="-1"])';

/**
 * Enfoca el primer selector que exista dentro de la caja, por orden de preferencia. Con un botón principal que
 * aún no se puede pulsar, Intro no debe pulsar otro.
 */
function enfocarPrimero(caja: HTMLElement, preferencias: readonly string[]) {
  const espera = caja.querySelector(".btn.primario:disabled") !== null;
  for (const selector of espera ? preferencias : [...preferencias, ENFOCABLES]) {
    const elemento = caja.querySelector<HTMLElement>(selector);
    if (!elemento) continue;
    elemento.focus();
    // Lo que se teclee reemplaza al dato que ya traía; lo que termina en blanco es para completar.
    if (elemento instanceof HTMLInputElement && !elemento.value.endsWith(" ")) elemento.select();
    return;
  }
  caja.focus();
}

/** Una ventana o una pregunta tapa la pantalla. */
export const hayDialogo = (): boolean => document.querySelector(".velo, dialog[open]") !== null;

const PULSABLE = "button:enabled";
/** Tras perder dónde se escribía, no llegan al botón que quedó al lado hasta que se elija algo. */
const PULSAN = /^(Tab|Enter| |Arrow.*)$/;
/** Una ventana, en cambio, la cierra quien escribe en ella. */
const SE_ESCRIBE = ":is(input:not([type=checkbox]), textarea, select, .gr-marco):not([aria-modal=true] *)";

/**
 * El foco no se pierde cuando el botón que se pulsó se va o se apaga: lo toma la ventana abierta, otro botón de
 * su fila, la grilla de la pantalla o la pantalla misma, de donde lo toma la grilla que llegue después. Si se va
 * donde se escribía, porque otra persona lo borró, no lo toma nadie: lo que se siga tecleando caería en otra fila.
 */
export function cuidarFoco(): () => void {
  let fila: Element | null = null;
  let perdido = false;
  let perdioLugar = false;
  const sinLugar = new SinLugar();
  let historial = movimientosHistorial();

  function recoger(enSuFila = true) {
    const { activeElement } = document;
    if (activeElement && activeElement !== document.body && !activeElement.matches(":disabled")) return;
    const ventana = [...document.querySelectorAll<HTMLElement>("[aria-modal=true]")].at(-1);
    const vecino = enSuFila && fila?.isConnected ? fila.querySelector<HTMLElement>(PULSABLE) : null;
    // Fuera de la vista, se escribiría en ella sin saberlo.
    const grilla = [...document.querySelectorAll<HTMLElement>(".pantalla .gr-marco")].find(marco => {
      const { top, bottom } = marco.getBoundingClientRect();
      return top < window.innerHeight && bottom > 0;
    });
    const pantalla = document.querySelector<HTMLElement>(".pantalla");
    (ventana ?? vecino ?? grilla ?? pantalla)?.focus({ preventScroll: true });
  }
  const alEntrar = ({ target }: FocusEvent) => {
    fila = (target as Element).closest("tr");
    perdido = false;
    perdioLugar = false;
    historial = movimientosHistorial();
  };
  const alSalir = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof Element)) return;
    queueMicrotask(() => {
      if (target.isConnected) return;
      // Lo que se deshace no lo borró otro, tarde lo que tarde.
      perdioLugar = target.matches(SE_ESCRIBE) && historial === movimientosHistorial();
      if (!perdioLugar) recoger();
    });
  };
  const alTeclear = (evento: KeyboardEvent) => {
    sinLugar.anotar(evento);
    const pulsa = PULSAN.test(evento.key);
    if (!perdioLugar || document.activeElement !== document.body || !(pulsa || escribe(evento))) return;
    if (pulsa) evento.preventDefault();
    if (!sinLugar.vuelve(evento)) return avisarSinLugar();
    recoger(false);
    const hoja = document.activeElement;
    // La que todavía no tiene una celda elegida toma la primera.
    if (hoja?.matches(".gr-marco") && !hoja.querySelector(".gr-activa"))
      hoja.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true, cancelable: true }));
  };
  // Al apagarse un botón, el navegador le quita el foco sin decirlo.
  const apagados = new MutationObserver(() => {
    perdido ||= document.activeElement?.matches(`:disabled:not(${SE_ESCRIBE})`) ?? false;
    if (perdido) recoger();
  });
  document.addEventListener("focusin", alEntrar);
  document.addEventListener("focusout", alSalir);
  document.addEventListener("keydown", alTeclear, true);
  apagados.observe(document.body, { subtree: true, attributeFilter: ["disabled"] });
  return () => {
    document.removeEventListener("focusin", alEntrar);
    document.removeEventListener("focusout", alSalir);
    document.removeEventListener("keydown", alTeclear, true);
    apagados.disconnect();
  };
}

let ventanas = 0;

/** Con `:has(.velo)`, cada celda que se escribe haría al navegador revisar los estilos de toda la página. */
const contarVentana = (cambio: 1 | -1) =>
  document.body.classList.toggle("con-ventana", (ventanas += cambio) > 0);

export function useFocoModal(caja: RefObject<HTMLElement | null>, preferencias: readonly string[]): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: el foco se coloca una vez, al abrir.
  useLayoutEffect(() => {
    const elemento = caja.current;
    if (!elemento) return;
    const anterior = document.activeElement;
    contarVentana(1);
    enfocarPrimero(elemento, preferencias);

    const alTabular = (evento: KeyboardEvent) => {
      if (evento.key !== "Tab") return;
      const enfocables = [...elemento.querySelectorAll<HTMLElement>(ENFOCABLES)];
      const [primero, ultimo] = [enfocables[0], enfocables.at(-1)];
      const sale = document.activeElement === (evento.shiftKey ? primero : ultimo);
      if (!sale && elemento.contains(document.activeElement)) return;
      evento.preventDefault();
      (evento.shiftKey ? ultimo : primero)?.focus();
    };
    // Un clic en el velo o un botón que se quita dejarían la ventana sin teclado: ni Escape la cerraría.
    const alPerderFoco = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget) return;
      queueMicrotask(() => {
        if (elemento.isConnected && document.activeElement === document.body) elemento.focus();
      });
    };
    elemento.addEventListener("keydown", alTabular);
    elemento.addEventListener("focusout", alPerderFoco);
    return () => {
      contarVentana(-1);
      elemento.removeEventListener("keydown", alTabular);
      elemento.removeEventListener("focusout", alPerderFoco);
      const enfocado = document.activeElement;
      const libre = !enfocado || enfocado === document.body || elemento.contains(enfocado);
      if (libre && anterior instanceof HTMLElement && anterior.isConnected)
        anterior.focus({ preventScroll: true });
    };
  }, []);
}
