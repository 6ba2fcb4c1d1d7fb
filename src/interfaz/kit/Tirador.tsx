// El borde de un panel: se arrastra, o se mueve con las flechas, para cambiar su ancho.
import type { KeyboardEvent, PointerEvent } from "react";

const PASO = 20;
const TECLAS: Readonly<Record<string, number>> = { ArrowLeft: -PASO, ArrowRight: PASO };

interface PropsTirador {
  nombre: string;
  /** De qué lado del panel está. */
  lado: "izquierdo" | "derecho";
  ancho: number;
  minimo: number;
  maximo: number;
  alCambiar: (ancho: number) => void;
  /** El ancho con que se deja. */
  alSoltar?: (ancho: number) => void;
}

export function Tirador({ nombre, lado, ancho, minimo, maximo, alCambiar, alSoltar }: PropsTirador) {
  const mover = (px: number): number => {
    const pedido = lado === "derecho" ? ancho + px : ancho - px;
    const nuevo = Math.round(Math.min(maximo, Math.max(minimo, pedido)));
    alCambiar(nuevo);
    return nuevo;
  };
  const alBajar = ({ currentTarget: tirador, clientX: desde, pointerId }: PointerEvent<HTMLDivElement>) => {
    let nuevo = ancho;
    tirador.setPointerCapture(pointerId);
    tirador.onpointermove = ({ clientX }) => {
      nuevo = mover(clientX - desde);
    };
    tirador.onlostpointercapture = () => {
      tirador.onpointermove = null;
      alSoltar?.(nuevo);
    };
  };
  const alPulsar = (evento: KeyboardEvent) => {
    const px = TECLAS[evento.key];
    if (!px) return;
    evento.preventDefault();
    evento.stopPropagation();
    const nuevo = mover(px);
    alSoltar?.(nuevo);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: una línea no se puede mover con el teclado.
    <div
      className={`tirador tirador-${lado}`}
      role="separator"
      tabIndex={0}
      title="Arrastre para cambiar el ancho"
      aria-label={nombre}
      aria-orientation="vertical"
      aria-valuemin={minimo}
      aria-valuemax={maximo}
      aria-valuenow={ancho}
      onPointerDown={alBajar}
      onKeyDown={alPulsar}
    />
  );
}
