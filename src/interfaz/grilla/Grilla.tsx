// La grilla editable de todas las pantallas de tabla.

import { memo, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { useRegimen } from "../nucleo/permisos";
import { ControlGrilla } from "./control";
import "./grilla.css";
import { atenderPortapapeles } from "./portapapeles";
import { atenderRaton } from "./raton";
import { atenderTeclado } from "./teclado";
import type { PropsGrilla } from "./tipos";

/** Elegir una fila redibuja la pantalla, y no por eso la hoja. */
export const Grilla = memo((props: PropsGrilla) => {
  const { id, apiRef, altura, sinCabecera } = props;
  const regimen = useRegimen();
  const raiz = useRef<HTMLDivElement>(null);
  const control = useRef<ControlGrilla>(null);

  // Runs once per mount. It must stay declared before the next two hooks: React runs layout
  // effects in order, and both read control.current.
  useLayoutEffect(() => {
    const nuevo = new ControlGrilla(raiz.current!);
    control.current = nuevo;
    atenderRaton(nuevo);
    atenderTeclado(nuevo);
    const retirarPortapapeles = atenderPortapapeles(nuevo);
    return () => {
      retirarPortapapeles();
      nuevo.destruir();
    };
  }, []);

  // Without a dependency list it runs after every render, handing over fresh props and
  // permissions, a change in useRegimen included.
  useLayoutEffect(() => control.current?.actualizar(props, regimen));

  useImperativeHandle(apiRef, () => control.current!, []);

  // React gives this div no children; the control receives the element through raiz and works on
  // it directly.
  return (
    <div
      ref={raiz}
      className={sinCabecera ? "grilla sin-cabecera" : "grilla"}
      data-grid={id}
      style={{ height: altura ?? "100%" }}
    />
  );
});
