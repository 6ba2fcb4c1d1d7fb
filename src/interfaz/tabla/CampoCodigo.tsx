// Un campo que guarda un código y se llena escribiendo el código o el nombre.

import {
  type InputHTMLAttributes,
  type KeyboardEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { abrirSugerencias, type Sugerencias } from "../grilla/sugerencias";
import "../grilla/grilla.css";

interface PropsCampoCodigo extends Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange"> {
  id: string;
  valor: string;
  codigos: readonly string[];
  /** Qué es cada uno, en el mismo orden. */
  nombres: readonly string[];
  /** Recibe un código, o lo escrito si no es ninguno. */
  alCambiar: (codigo: string) => void;
}

export function CampoCodigo(props: PropsCampoCodigo) {
  const { id, valor, codigos, nombres, alCambiar, ...resto } = props;
  /** Lo que aún no es el valor: lo que llegue de otra persona no lo borra. */
  const [escrito, escribir] = useState<string | null>(null);
  const texto = escrito ?? valor;
  const entrada = useRef<HTMLInputElement>(null);
  const lista = useRef<Sugerencias>(null);
  /** La señaló el programa: solo otro Enter la toma. */
  const propuesta = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: se deja de escribir cuando llega el valor.
  useLayoutEffect(() => {
    if (!lista.current) escribir(null);
  }, [valor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: lo que se teclee reemplaza a lo recién elegido.
  useLayoutEffect(() => {
    if (!lista.current && document.activeElement === entrada.current) entrada.current?.select();
  }, [texto]);

  const tomar = (codigo: string) => {
    cerrar();
    escribir(codigo === valor ? null : codigo);
    if (codigo !== valor) alCambiar(codigo);
  };
  const cerrar = () => {
    lista.current?.retirar();
    lista.current = null;
  };
  useEffect(() => () => lista.current?.retirar(), []);

  const desplegar = (buscado: string) => {
    const opciones = { valores: codigos, nombres, cerrada: true };
    lista.current ??= abrirSugerencias(entrada.current!, `${id}-lista`, opciones, tomar);
    lista.current.filtrar(buscado);
    lista.current.colocar(entrada.current!.getBoundingClientRect());
  };

  const alTeclear = (evento: KeyboardEvent) => {
    const { key } = evento;
    const aMedias = texto !== "" && !codigos.includes(texto);
    if (key === "ArrowDown" || key === "ArrowUp") {
      const abierta = lista.current !== null;
      if (!abierta) desplegar(aMedias ? texto : "");
      // La que abre señala la primera; lo ya elegido no cambia por mirar la lista.
      if (abierta || (!codigos.includes(texto) && lista.current?.elegida() === null))
        lista.current?.mover(key === "ArrowDown" ? 1 : -1);
      propuesta.current = false;
    } else if (lista.current && key === "Enter") {
      // Entre varias, la primera se señala antes de tomarla.
      propuesta.current = aMedias && lista.current.elegida() === null && lista.current.mover(1);
      if (!propuesta.current) tomar(lista.current.elegida() ?? texto);
    } else if (lista.current && key === "Escape") {
      cerrar();
      escribir(null);
    } else return;
    evento.preventDefault();
    evento.stopPropagation();
  };

  const nombre = nombres[codigos.indexOf(valor)];
  return (
    <>
      <input
        placeholder="Escriba el código o el nombre"
        {...resto}
        ref={entrada}
        id={id}
        type="text"
        autoComplete="off"
        value={texto}
        onChange={({ target }) => {
          propuesta.current = false;
          escribir(target.value);
          desplegar(target.value);
        }}
        onClick={({ currentTarget }) => {
          if (!lista.current) currentTarget.select();
          desplegar("");
        }}
        onKeyDown={alTeclear}
        onBlur={() => tomar((!propuesta.current && lista.current?.elegida()) || texto)}
      />
      {nombre && <p className="campo-ayuda">{nombre}</p>}
    </>
  );
}
