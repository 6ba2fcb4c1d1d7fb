// Ventana modal de una pantalla. Los avisos y las preguntas del servicio de diálogos quedan por
// encima de ella, así que un <dialog> del navegador, que los taparía, no sirve aquí.

import { type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { Boton } from "./Boton";
import { exigirFechas } from "./fechas-escritas";
import { useFocoModal } from "./foco";

interface PropsModal {
  titulo: ReactNode;
  /** Con qué nombre se anuncia; sin él, con el título. */
  nombre?: string;
  /** También la pide Escape: quien tenga cambios sin guardar puede preguntar antes. */
  alCerrar: () => void;
  className?: string;
  cerrarRotulo?: string;
  /** Los botones de la ventana: quedan a la vista aunque el contenido se desplace. */
  pie?: ReactNode;
  children?: ReactNode;
}

export function Modal({
  titulo,
  nombre,
  alCerrar,
  className = "",
  cerrarRotulo = "Cerrar",
  pie,
  children,
}: PropsModal) {
  const idTitulo = useId();
  const caja = useRef<HTMLDivElement>(null);
  useFocoModal(caja, [
    "[data-autofoco]",
    ".modal-cuerpo :is(input, select, textarea):enabled",
    ".modal-pie .btn.primario:enabled",
  ]);
  return createPortal(
    <div className="velo velo-modal">
      <div
        ref={caja}
        className={`modal ${className}`}
        role="dialog"
        aria-modal="true"
        aria-label={nombre}
        aria-labelledby={nombre ? undefined : idTitulo}
        tabIndex={-1}
        onClickCapture={exigirFechas}
        onKeyDown={evento => {
          if (evento.key !== "Escape" || evento.nativeEvent.isComposing) return;
          evento.preventDefault();
          evento.stopPropagation();
          alCerrar();
        }}
      >
        <header className="modal-cab">
          <h2 id={idTitulo}>{titulo}</h2>
          <Boton variante="fantasma" icono="cerrar" title={cerrarRotulo} onClick={alCerrar} />
        </header>
        <div className="modal-cuerpo">{children}</div>
        {pie && <footer className="modal-pie">{pie}</footer>}
      </div>
    </div>,
    document.body,
  );
}
