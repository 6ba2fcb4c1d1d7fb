// Dos paneles, uno sobre otro, con una barra que reparte el alto.

import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";

/**
 * Stacks two panels and keeps the upper one's share of the height, as a percentage, in state. The
 * arrow keys shift that share by a fixed step, while a drag remembers where it began and
 * recomputes the share on each move. Both paths go through `acotar`, so the share stays between 25
 * and 80 and neither panel can be closed completely.
 */
const MIN = 25;
const MAX = 80;
/** En una ventana baja, la lista conserva sus diez filas. */
const inicial = () => (window.innerHeight < 720 ? 63 : 55);
const PASO = 5;
const ALTO_SUPUESTO = 600;

/**
 * From 27, ArrowUp asks for 22 and gets 25; from 78, ArrowDown asks for 83 and gets 80.
 */
const acotar = (parte: number) => Math.min(MAX, Math.max(MIN, parte));
const TECLAS: Readonly<Record<string, number>> = { ArrowDown: PASO, ArrowUp: -PASO };

export function DosPaneles({ arriba, abajo }: { arriba: ReactNode; abajo: ReactNode }) {
  const caja = useRef<HTMLDivElement>(null);
  const [parte, repartir] = useState(inicial);
  const arrastre = useRef<{ y: number; parte: number } | null>(null);

  const alTeclear = (evento: KeyboardEvent) => {
    const cambio = TECLAS[evento.key];
    // Keys outside the table yield undefined and keep their usual effect. Alt with an arrow is let
    // through because that combination moves to the neighbouring item.
    if (!cambio || evento.altKey) return;
    evento.preventDefault();
    repartir(actual => acotar(actual + cambio));
  };
  const alPulsar = (evento: PointerEvent<HTMLElement>) => {
    // Capture keeps the move and release events coming to the bar once the pointer leaves it;
    // without it, a quick drag would stall halfway.
    evento.currentTarget.setPointerCapture(evento.pointerId);
    arrastre.current = { y: evento.clientY, parte };
  };
  const alMover = ({ clientY }: PointerEvent) => {
    if (!arrastre.current) return;
    // `||` also replaces a measured height of 0, which would otherwise be the divisor on the next
    // line.
    const alto = caja.current?.clientHeight || ALTO_SUPUESTO;
    // Works from the start of the drag, not from the last move, so clamping builds up no error:
    // from 55, moving 60 px down in a 600 px box gives 65.
    repartir(acotar(arrastre.current.parte + ((clientY - arrastre.current.y) / alto) * 100));
  };
  // Bound to both release and lost capture, so the drag also ends when the browser takes the
  // pointer away.
  const alSoltar = () => {
    arrastre.current = null;
  };

  return (
    <div ref={caja} className="paneles">
      <div className="panel-partidas" style={{ flexBasis: `${parte}%` }}>
        {arriba}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: un <hr> no se arrastra ni recibe el foco. */}
      <div
        className="panel-separador"
        role="separator"
        tabIndex={0}
        aria-label="Repartir el alto entre partidas y análisis"
        aria-orientation="horizontal"
        aria-valuemin={MIN}
        aria-valuemax={MAX}
        aria-valuenow={Math.round(parte)}
        title="Arrastre para repartir el alto. F6 pasa de una grilla a la otra; Alt+↑ y Alt+↓, a la partida vecina."
        onKeyDown={alTeclear}
        onPointerDown={alPulsar}
        onPointerMove={alMover}
        onPointerUp={alSoltar}
        onLostPointerCapture={alSoltar}
      />
      <div className="panel-apu">{abajo}</div>
    </div>
  );
}
