// El botón de todo el programa: sus variantes, su icono y la espera mientras termina lo que hace.
import { type MouseEvent, type ReactNode, useState } from "react";
import { clicFirme } from "./clic-firme";
import { Icono } from "./Icono";

export interface PropsBoton {
  id?: string;
  tipo?: "button" | "submit";
  variante?: "primario" | "peligro" | "fantasma";
  chico?: boolean;
  /** Muestra solo su icono; el rótulo lo dicen el globo y los lectores de pantalla. */
  breve?: boolean;
  icono?: string;
  children?: ReactNode;
  /** Si da una promesa, el botón espera a que termine: no se puede pulsar dos veces. */
  onClick?: (evento: MouseEvent<HTMLButtonElement>) => unknown;
  /** Lo que dice mientras espera, si puede tardar: «Descargando…». */
  mientras?: string;
  disabled?: boolean;
  title?: string;
  ariaLabel?: string;
  tabIndex?: number;
  /** Solo en los botones que quedan pulsados. */
  presionado?: boolean;
}

export function Boton({
  id,
  tipo = "button",
  variante,
  chico,
  breve,
  icono,
  children,
  onClick,
  mientras,
  disabled,
  title,
  ariaLabel,
  tabIndex,
  presionado,
}: PropsBoton) {
  const [ocupado, ocupar] = useState(false);
  const alPulsar = (evento: MouseEvent<HTMLButtonElement>) => {
    const haciendo = ocupado ? null : onClick?.(evento);
    if (!(haciendo instanceof Promise)) return;
    const terminar = () => ocupar(false);
    ocupar(true);
    haciendo.then(terminar, terminar);
  };
  const soloIcono = Boolean(icono) && (children === undefined || children === null || children === false);
  const clases = ["btn", variante, chico && "chico", breve && "breve", soloIcono && "solo-icono"]
    .filter(Boolean)
    .join(" ");
  return (
    <button
      id={id}
      type={tipo}
      className={clases}
      onPointerDown={clicFirme}
      onClick={alPulsar}
      aria-busy={ocupado || undefined}
      disabled={disabled}
      title={title}
      aria-label={ariaLabel ?? (soloIcono ? title : undefined)}
      aria-pressed={presionado}
      tabIndex={tabIndex}
    >
      {icono && <Icono n={icono} />}
      {(ocupado && mientras) || children}
    </button>
  );
}
