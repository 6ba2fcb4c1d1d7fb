// Antes de perder lo escrito en una ventana, se pregunta en el lugar de sus botones.

import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { Boton } from "./Boton";

interface PropsPregunta {
  seguir: () => void;
  cerrar: () => void;
}

function Pregunta({ seguir, cerrar }: PropsPregunta) {
  const texto = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const pie = texto.current?.parentElement;
    const activo = document.activeElement;
    // El botón con que se cerraba ya no está.
    const campo =
      activo === document.body
        ? pie?.closest("[role=dialog]")?.querySelector<HTMLElement>("input, select, textarea")
        : (activo as HTMLElement | null);
    pie?.querySelector("button")?.focus();
    return () => {
      if (pie?.contains(document.activeElement)) campo?.focus();
    };
  }, []);
  return (
    <>
      <span ref={texto} className="pregunta-descarte" role="alert">
        Hay datos sin guardar. ¿Quiere descartarlos?
      </span>
      <Boton onClick={seguir}>Seguir editando</Boton>
      <Boton variante="peligro" onClick={cerrar}>
        Descartar y cerrar
      </Boton>
    </>
  );
}

/** `escrito` es otro objeto con cada cambio: seguir escribiendo retira la pregunta. */
export function useDescarte(escrito: object, hayCambios: () => boolean, cerrar: () => void) {
  const [preguntado, preguntar] = useState<object | null>(null);
  const pedirCierre = () => {
    if (hayCambios()) preguntar(escrito);
    else cerrar();
  };
  const pregunta: ReactNode = preguntado === escrito && (
    <Pregunta seguir={() => preguntar(null)} cerrar={cerrar} />
  );
  return { pedirCierre, pregunta };
}
