// Una fila de pestañas, que también se recorre con las flechas del teclado.
import { HORIZONTAL, moverFocoConFlechas } from "../marco/foco-lista";

interface PropsPestanas<T extends string> {
  /** Lo que reúnen, para los lectores de pantalla. */
  rotulo: string;
  pestanas: readonly { id: T; titulo: string }[];
  /** Puede no ser ninguna. */
  actual: T | null;
  alElegir: (id: T) => void;
  className?: string;
}

/** Una sola parada del tabulador: las flechas van de una a otra, e Intro la abre. */
export function Pestanas<T extends string>(props: PropsPestanas<T>) {
  const { rotulo, pestanas, actual, alElegir, className = "pestanas" } = props;
  const parada = actual ?? pestanas[0]?.id;
  return (
    <div
      className={className}
      role="tablist"
      aria-label={rotulo}
      onKeyDown={evento => moverFocoConFlechas(evento, "[role=tab]", HORIZONTAL)}
    >
      {pestanas.map(({ id, titulo }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === actual}
          className={id === actual ? "activa" : undefined}
          tabIndex={id === parada ? 0 : -1}
          onClick={() => {
            if (id !== actual) alElegir(id);
          }}
        >
          {titulo}
        </button>
      ))}
    </div>
  );
}
