// La partida de un grupo: se busca por su código o por su nombre, como en las celdas de código de las grillas.

import {
  type ChangeEvent,
  type FocusEvent,
  type KeyboardEvent,
  useCallback,
  useEffect,
  useId,
  useRef,
} from "react";
import { abrirSugerencias, type Sugerencias } from "../../../grilla/sugerencias";
import "../../../grilla/grilla.css";

/**
 * Parallel lists: the name at each index belongs to the code at the same index.
 */
export interface CodigosPartida {
  readonly valores: readonly string[];
  readonly nombres: readonly string[];
}

interface PropsCampo {
  codigos: CodigosPartida;
  /** Lo que se lee mientras no se busca. */
  rotulo: string;
  /**
   * Receives an empty string when the user clears the field, which means no partida.
   */
  alElegir: (cod: string) => void;
  ariaLabel: string;
  title?: string;
  invalida: boolean;
}

export function CampoPartida({ codigos, rotulo, alElegir, ariaLabel, title, invalida }: PropsCampo) {
  const id = useId();
  const campo = useRef<HTMLInputElement>(null);
  // Kept in a ref because opening and filtering act directly on the list and need no new render.
  // Null means closed, and the handlers rely on that.
  const abierta = useRef<{ lista: Sugerencias; escribio: boolean; colocar: () => void } | null>(null);

  const cerrar = useCallback(() => {
    if (!abierta.current) return;
    // Removal works only with the same function and the same capture flag used when adding it.
    window.removeEventListener("scroll", abierta.current.colocar, true);
    abierta.current.lista.retirar();
    abierta.current = null;
  }, []);
  useEffect(() => cerrar, [cerrar]);
  useEffect(() => {
    // While searching, a new label must not overwrite what the user is typing.
    if (!abierta.current) campo.current!.value = rotulo;
  }, [rotulo]);

  const elegir = (cod: string | null) => {
    // Closing goes first: the blur below fires tomar, which finds nothing open and returns.
    // Otherwise the choice would be made twice.
    cerrar();
    campo.current!.value = rotulo;
    if (cod !== null) alElegir(cod);
    campo.current!.blur();
  };
  const abrir = ({ currentTarget: entrada }: FocusEvent<HTMLInputElement>) => {
    if (abierta.current) return;
    const lista = abrirSugerencias(entrada, id, { ...codigos, cerrada: true }, elegir);
    const colocar = () => lista.colocar(entrada.getBoundingClientRect());
    abierta.current = { lista, escribio: false, colocar };
    // Scroll events do not bubble, so capture is needed to hear inner containers and keep the list
    // beside the field.
    window.addEventListener("scroll", colocar, true);
    entrada.select();
    lista.filtrar("");
    colocar();
  };
  const filtrar = ({ currentTarget: entrada }: ChangeEvent<HTMLInputElement>) => {
    if (!abierta.current) return;
    abierta.current.escribio = true;
    abierta.current.lista.filtrar(entrada.value);
    abierta.current.colocar();
  };
  /** Lo resaltado, o ninguna si se borró el texto; lo que no es una partida no cambia nada. */
  const tomar = () => {
    const actual = abierta.current;
    if (!actual) return;
    // Only text the user erased counts as empty; focusing a blank field and leaving does not clear
    // anything.
    const vacio = actual.escribio && campo.current!.value.trim() === "";
    elegir(vacio ? "" : actual.lista.elegida());
  };
  const alTeclear = (evento: KeyboardEvent) => {
    const { key } = evento;
    if (key === "ArrowDown" || key === "ArrowUp") abierta.current?.lista.mover(key === "ArrowDown" ? 1 : -1);
    else if (key === "Enter") tomar();
    else if (key === "Escape") elegir(null);
    else return;
    // Reached only by the handled keys; Tab keeps its normal effect and ends in tomar through the
    // blur.
    evento.preventDefault();
  };

  return (
    <input
      ref={campo}
      aria-label={ariaLabel}
      aria-invalid={invalida || undefined}
      title={title}
      placeholder="Buscar partida…"
      autoComplete="off"
      defaultValue={rotulo}
      onFocus={abrir}
      onChange={filtrar}
      onKeyDown={alTeclear}
      onBlur={tomar}
    />
  );
}
