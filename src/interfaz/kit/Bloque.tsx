import { type ReactNode, useId } from "react";
import { TextoConLugares } from "./TextoConLugares";

export interface PropsBloque {
  titulo: string;
  /** Símbolo de la moneda de sus importes. */
  simbolo?: string;
  /** A la derecha del título: el estado del bloque o sus botones. */
  extra?: ReactNode;
  children: ReactNode;
}

/** Una parte de la pantalla con su título. */
export function Bloque({ titulo, simbolo, extra, children }: PropsBloque) {
  const idTitulo = useId();
  return (
    <section className="bloque" aria-labelledby={idTitulo}>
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
