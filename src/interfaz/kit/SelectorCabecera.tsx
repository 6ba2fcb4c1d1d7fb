// Las listas desplegables de la cabecera, como la que filtra la pantalla por subpresupuesto.
import { useId } from "react";
import type { CodigoYNombre } from "../nucleo/formato";
import { codigoYDescripcion } from "../nucleo/formato";

interface PropsSelector {
  id?: string;
  rotulo: string;
  /** Su globo, si dice más que el rótulo. */
  ayuda?: string;
  /** El rótulo solo lo dicen los lectores de pantalla. */
  sinRotulo?: boolean;
  valor: string;
  /** Valor y texto. */
  opciones: readonly (readonly [string, string])[];
  alCambiar: (valor: string) => void;
}

/** Una lista entre las acciones de la pantalla, que cambia lo que se muestra. */
export function SelectorCabecera(props: PropsSelector) {
  const { id, rotulo, ayuda = rotulo, sinRotulo, valor, opciones, alCambiar } = props;
  const propio = useId();
  return (
    <span className="cab-selector">
      {!sinRotulo && <label htmlFor={id ?? propio}>{rotulo}</label>}
      <select
        id={id ?? propio}
        // Donde no hay lugar, la página esconde el rótulo.
        aria-label={rotulo}
        title={ayuda}
        value={valor}
        onChange={evento => alCambiar(evento.target.value)}
      >
        {opciones.map(([clave, texto]) => (
          <option key={clave} value={clave}>
            {texto}
          </option>
        ))}
      </select>
    </span>
  );
}

interface PropsFiltro extends Pick<PropsSelector, "sinRotulo" | "valor" | "alCambiar"> {
  subpresupuestos: readonly CodigoYNombre[];
  /** Cómo se lee no elegir ninguno. */
  todos?: string;
}

/** No aparece en una obra sin subpresupuestos. */
export function FiltroSubpresupuesto({ subpresupuestos, todos = "Todos", valor, ...resto }: PropsFiltro) {
  if (subpresupuestos.length === 0 && !valor) return null;
  const opciones = subpresupuestos.map(s => [s.cod, codigoYDescripcion(s)] as const);
  // El elegido pudo borrarse en otra pantalla o en otra ventana: así se ve y se puede dejar.
  if (valor && !subpresupuestos.some(({ cod }) => cod === valor)) opciones.push([valor, valor]);
  return (
    <SelectorCabecera
      rotulo="Subpresupuesto"
      valor={valor}
      opciones={[["", todos], ...opciones]}
      {...resto}
    />
  );
}
