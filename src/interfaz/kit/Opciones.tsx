// Elegir una entre pocas opciones, todas a la vista (botones de radio).
import { useId } from "react";

export interface PropsOpciones<T extends string> {
  etiqueta: string;
  valor: T;
  opciones: readonly (readonly [T, string])[];
  alElegir: (valor: T) => void;
}

/** Pocas opciones, todas a la vista. */
export function Opciones<T extends string>({ etiqueta, valor, opciones, alElegir }: PropsOpciones<T>) {
  const nombre = useId();
  return (
    <fieldset className="opciones">
      <legend>{etiqueta}</legend>
      <div>
        {opciones.map(([opcion, rotulo]) => (
          <label key={opcion}>
            <input type="radio" name={nombre} checked={opcion === valor} onChange={() => alElegir(opcion)} />
            {rotulo}
          </label>
        ))}
      </div>
    </fieldset>
  );
}
