// Una lista desplegable con cientos de opciones, para elegir partidas en Metrados sin que la pantalla se trabe.
import { useState } from "react";

interface PropsListaLarga {
  valor: string;
  /** Lo que se lee mientras no se abre. */
  rotulo: string;
  /** Se piden al ir a elegir: cientos de listas llenas congelarían la página. */
  opciones: () => readonly (readonly [valor: string, rotulo: string])[];
  alElegir: (valor: string) => void;
  ariaLabel: string;
  title?: string;
  disabled?: boolean;
  invalida?: boolean;
}

export function ListaLarga(props: PropsListaLarga) {
  const { valor, rotulo, opciones, alElegir, ariaLabel, title, disabled, invalida } = props;
  const [abierta, abrir] = useState(false);
  const llenar = () => abrir(true);
  return (
    <select
      aria-label={ariaLabel}
      aria-invalid={invalida || undefined}
      title={title}
      disabled={disabled}
      value={valor}
      onPointerDown={llenar}
      onFocus={llenar}
      onBlur={() => abrir(false)}
      onChange={evento => alElegir(evento.target.value)}
    >
      {abierta ? (
        opciones().map(([opcion, texto]) => (
          <option key={opcion} value={opcion}>
            {texto}
          </option>
        ))
      ) : (
        <option value={valor}>{rotulo}</option>
      )}
    </select>
  );
}
