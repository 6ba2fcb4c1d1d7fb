// Un campo que guarda un código y se llena escribiendo el código o el nombre.

import { type InputHTMLAttributes, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { abrirSugerencias, type Sugerencias } from "../grilla/sugerencias";
import "../grilla/grilla.css";

interface PropsCampoCodigo extends Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange"> {
  id: string;
  valor: string;
  codigos: readonly string[];
  /** Qué es cada uno, en el mismo orden. */
  nombres: readonly string[];
  /** Lo escrito que no es ninguno no se queda: parecería elegido. */
  cerrada?: boolean;
  /** Recibe un código, o lo escrito si no es ninguno. */
  alCambiar: (codigo: string) => void;
}

export function CampoCodigo(props: PropsCampoCodigo) {
  const { id, valor, codigos, nombres, cerrada, alCambiar, ...resto } = props;
  const [texto, escribir] = useState(valor);
  const entrada = useRef<HTMLInputElement>(null);
  const lista = useRef<Sugerencias>(null);
  useEffect(() => escribir(valor), [valor]);

  const tomar = (elegido: string) => {
    const codigo = cerrada && !codigos.includes(elegido) ? "" : elegido;
    cerrar();
    escribir(codigo);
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
    if (key === "ArrowDown" || key === "ArrowUp") {
      if (lista.current) lista.current.mover(key === "ArrowDown" ? 1 : -1);
      else desplegar("");
    } else if (lista.current && key === "Enter") {
      tomar(lista.current.elegida() ?? texto);
    } else if (lista.current && key === "Escape") {
      cerrar();
      escribir(valor);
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
          escribir(target.value);
          desplegar(target.value);
        }}
        onClick={() => desplegar("")}
        onKeyDown={alTeclear}
        onBlur={() => tomar(lista.current?.elegida() ?? texto)}
      />
      {nombre && <p className="campo-ayuda">{nombre}</p>}
    </>
  );
}
