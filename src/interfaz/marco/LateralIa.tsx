// El lugar del asistente en la ventana. Mientras no exista, lo dice en vez de callar las preguntas.

import { Boton } from "../kit/Boton";
import { abrirPanelIa } from "../kit/BotonIa";
import { Icono } from "../kit/Icono";
import { useEstado } from "../nucleo/estado";

const ANCHO = 320;

export const PestanaIa = () => (
  <button
    type="button"
    className="mv-icono"
    title="Asistente (Ctrl+Intro)"
    aria-label="Asistente"
    onClick={() => abrirPanelIa(true)}
  >
    <Icono n="ia" />
  </button>
);

export function LateralIa() {
  const ancho = useEstado(e => e.iaAncho) ?? ANCHO;
  return (
    <aside className="lateral-ia" style={{ width: ancho }} aria-label="Asistente">
      <header>
        <h2>Asistente</h2>
        <Boton
          variante="fantasma"
          icono="cerrar"
          title="Cerrar el asistente"
          onClick={() => abrirPanelIa(false)}
        />
      </header>
      <p>El asistente todavía no está disponible.</p>
    </aside>
  );
}
