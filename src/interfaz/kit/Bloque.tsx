// Una sección de la pantalla con su título, a la que también se llega desde un enlace.
import { type ReactNode, useEffect, useId, useRef } from "react";
import { alAcomodarse } from "../nucleo/acomodarse";
import { useEstado } from "../nucleo/estado";
import { TextoConLugares } from "./TextoConLugares";

export interface PropsBloque {
  titulo: string;
  /** Símbolo de la moneda de sus importes. */
  simbolo?: string;
  /** A la derecha del título: el estado del bloque o sus botones. */
  extra?: ReactNode;
  children: ReactNode;
}

/** Queda a la vista aunque lo de encima crezca, hasta que el usuario haga algo. */
function mostrar(bloque: HTMLElement): () => void {
  const terminar = alAcomodarse(bloque.parentElement!, () => bloque.scrollIntoView());
  const gestos = ["wheel", "pointerdown", "keydown"];
  for (const gesto of gestos) addEventListener(gesto, terminar, true);
  return () => {
    terminar();
    for (const gesto of gestos) removeEventListener(gesto, terminar, true);
  };
}

/** Una parte de la pantalla con su título. Quien navega con `bloque` y el comienzo del título llega a ella. */
export function Bloque({ titulo, simbolo, extra, children }: PropsBloque) {
  const idTitulo = useId();
  const caja = useRef<HTMLElement>(null);
  const pedido = useEstado(({ params }) =>
    typeof params.bloque === "string" && titulo.startsWith(params.bloque) ? params : null,
  );
  useEffect(() => (pedido ? mostrar(caja.current!) : undefined), [pedido]);
  return (
    <section ref={caja} className="bloque" aria-labelledby={idTitulo}>
      <header className="bloque-cab">
        <h2 id={idTitulo}>
          <TextoConLugares texto={titulo} />
          {simbolo && <span className="unidad"> ({simbolo})</span>}
        </h2>
        {extra}
      </header>
      {children}
    </section>
  );
}
