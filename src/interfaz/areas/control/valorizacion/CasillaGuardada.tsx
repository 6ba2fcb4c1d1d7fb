// Las casillas del expediente y de la verificación del supervisor: se marcan al instante y se guardan.
import { type ReactNode, useEffect, useState } from "react";

interface PropsCasilla {
  marcada: boolean;
  /** Da si se guardó. */
  guardar: (marcada: boolean) => Promise<boolean>;
  disabled?: boolean;
  children: ReactNode;
}

/** Muestra la marca al instante, sin esperar el recálculo; si no se guardó, la devuelve. */
export function CasillaGuardada({ marcada, guardar, disabled, children }: PropsCasilla) {
  const [pedida, pedir] = useState<boolean | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: lo que llega de la obra reemplaza a lo pedido.
  useEffect(() => pedir(null), [marcada]);
  const alCambiar = async (nueva: boolean) => {
    pedir(nueva);
    if (!(await guardar(nueva))) pedir(null);
  };
  return (
    <label className="marca-casilla">
      <input
        type="checkbox"
        checked={pedida ?? marcada}
        disabled={disabled}
        onChange={evento => alCambiar(evento.target.checked)}
      />
      <span>{children}</span>
    </label>
  );
}
