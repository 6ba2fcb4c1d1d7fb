/*
 * Lets the user resize a panel from its left edge, with the pointer or the arrow keys. Both ways
 * clamp the width and put it in the shared state, which returns as the ancho prop. A drag updates
 * the state on every move but saves the setting once, at the end; each arrow press saves straight
 * away.
 */
import type { KeyboardEvent, PointerEvent } from "react";
import { fijarEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";

const MINIMO = 280;
const MAXIMO = 520;
const PASO = 20;

const acotar = (ancho: number): number => Math.round(Math.min(MAXIMO, Math.max(MINIMO, ancho)));
const recordar = (iaAncho: number) => void invocar("app:settings:set", { iaAncho }).catch(() => {});

/** El borde izquierdo del panel, que se arrastra para cambiar su ancho. */
export function Tirador({ ancho }: { ancho: number }) {
  const alBajar = (evento: PointerEvent<HTMLDivElement>) => {
    const tirador = evento.currentTarget;
    const desde = evento.clientX;
    // Starts at the current width, so a press without movement saves the same value.
    let nuevo = ancho;
    tirador.setPointerCapture(evento.pointerId);
    tirador.onpointermove = ({ clientX }) => {
      // Moving left widens the panel. From 340, a drag from x 1000 to 950 gives 390, and one to
      // 700 would give 640 but is held at 520.
      nuevo = acotar(ancho + desde - clientX);
      fijarEstado({ iaAncho: nuevo });
    };
    // Capture ends on release and also when the pointer is cancelled, so both finish the drag and
    // save.
    tirador.onlostpointercapture = () => {
      tirador.onpointermove = null;
      recordar(nuevo);
    };
  };
  const alPulsar = ({ key }: KeyboardEvent) => {
    const paso = key === "ArrowLeft" ? PASO : key === "ArrowRight" ? -PASO : 0;
    if (paso === 0) return;
    const nuevo = acotar(ancho + paso);
    fijarEstado({ iaAncho: nuevo });
    recordar(nuevo);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: una línea no se puede mover con el teclado.
    <div
      className="ia-tirador"
      role="separator"
      tabIndex={0}
      aria-label="Ancho del asistente"
      aria-orientation="vertical"
      aria-valuemin={MINIMO}
      aria-valuemax={MAXIMO}
      aria-valuenow={ancho}
      onPointerDown={alBajar}
      onKeyDown={alPulsar}
    />
  );
}
