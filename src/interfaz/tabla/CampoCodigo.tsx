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
  /** Dónde se agrega lo que no está en la lista. */
  siFalta?: string | undefined;
  /** Admite varios, separados por comas: la lista busca el último. */
  varios?: boolean;
  /** Recibe un código, o lo escrito si no es ninguno. */
  alCambiar: (codigo: string) => void;
}

/** Lo que va antes del último código de una lista, y él. */
const partir = (texto: string): readonly [string, string] => {
  const desde = texto.lastIndexOf(",") + 1;
  const ultimo = texto.slice(desde).trimStart();
  return [texto.slice(0, texto.length - ultimo.length), ultimo];
};

export function CampoCodigo(props: PropsCampoCodigo) {
  const { id, valor, codigos, nombres, siFalta = "", varios = false, alCambiar, ...resto } = props;
  /** Lo que aún no es el valor: lo que llegue de otra persona no lo borra. */
  const [escrito, escribir] = useState<string | null>(null);
  const texto = escrito ?? valor;
  const partes = (dicho: string) => (varios ? partir(dicho) : (["", dicho] as const));
  const [, buscado] = partes(texto);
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
    if (!varios && !lista.current && document.activeElement === entrada.current) entrada.current?.select();
  }, [texto]);

  const tomar = (codigo: string) => {
    cerrar();
    escribir(codigo === valor ? null : codigo);
    if (codigo !== valor) alCambiar(codigo);
  };
  const elegir = (opcion: string) => tomar(partes(entrada.current!.value)[0] + opcion);
  const cerrar = () => {
    lista.current?.retirar();
    lista.current = null;
  };
  useEffect(() => () => lista.current?.retirar(), []);

  const desplegar = (dicho: string) => {
    // De «A01:FC+2d» la lista no sabe nada.
    const opciones = { valores: codigos, nombres, cerrada: true, siFalta: varios ? undefined : siFalta };
    lista.current ??= abrirSugerencias(entrada.current!, `${id}-lista`, opciones, elegir);
    lista.current.filtrar(dicho);
    lista.current.colocar(entrada.current!.getBoundingClientRect());
  };

  const confirmar = () => {
    const elegida = lista.current?.elegida();
    if (elegida && !propuesta.current) elegir(elegida);
    else tomar(texto);
  };

  const alTeclear = (evento: KeyboardEvent) => {
    const { key } = evento;
    const aMedias = buscado !== "" && !codigos.includes(buscado);
    if (key === "ArrowDown" || key === "ArrowUp") {
      const abierta = lista.current !== null;
      if (!abierta) desplegar(aMedias ? buscado : "");
      // La que abre señala la primera; lo ya elegido no cambia por mirar la lista.
      if (abierta || (!codigos.includes(buscado) && lista.current?.elegida() === null))
        lista.current?.mover(key === "ArrowDown" ? 1 : -1);
      propuesta.current = false;
    } else if (lista.current && key === "Enter") {
      // Entre varias, la primera se señala antes de tomarla.
      propuesta.current = aMedias && lista.current.elegida() === null && lista.current.mover(1);
      if (!propuesta.current) confirmar();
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
          desplegar(partes(target.value)[1]);
        }}
        onClick={({ currentTarget }) => {
          if (varios && texto) return;
          if (!lista.current) currentTarget.select();
          desplegar("");
        }}
        onKeyDown={alTeclear}
        onBlur={confirmar}
      />
      {nombre && <p className="campo-ayuda">{nombre}</p>}
    </>
  );
}
