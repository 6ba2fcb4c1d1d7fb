// Al pulsar un botón se sale de donde se escribía, y lo que eso muestra o guarda puede moverlo bajo el clic.
import type { PointerEvent } from "react";

/** Quien se arrepiente suelta lejos de donde pulsó. */
const LEJOS = 20;

/** El clic es del botón que se pulsó, aunque ya no esté debajo. */
export function clicFirme({ target, pointerId, clientX, clientY }: PointerEvent): void {
  const boton = (target as Element).closest("button");
  if (!boton) return;
  boton.setPointerCapture(pointerId);
  const alMover = (ahora: globalThis.PointerEvent) => {
    if (Math.hypot(ahora.clientX - clientX, ahora.clientY - clientY) > LEJOS)
      boton.releasePointerCapture(pointerId);
  };
  boton.addEventListener("pointermove", alMover);
  boton.addEventListener("lostpointercapture", () => boton.removeEventListener("pointermove", alMover), {
    once: true,
  });
}

const comoSeLlama = (boton: Element): string | null => boton.ariaLabel ?? boton.textContent;

/** En un doble clic, el segundo no pulsa el botón que apareció donde estaba el primero. */
export function cuidarDobleClic(): () => void {
  let pulsado: Element | null = null;
  let nombre: string | null = null;
  const alPulsar = (evento: MouseEvent) => {
    const boton = (evento.target as Element).closest("button, a");
    if (evento.detail < 2) {
      pulsado = boton;
      nombre = boton && comoSeLlama(boton);
      return;
    }
    // El mismo pudo dibujarse de nuevo.
    if (!pulsado || !boton || boton === pulsado || comoSeLlama(boton) === nombre) return;
    evento.preventDefault();
    evento.stopPropagation();
  };
  window.addEventListener("click", alPulsar, true);
  return () => window.removeEventListener("click", alPulsar, true);
}
