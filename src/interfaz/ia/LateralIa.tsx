// El panel del asistente, al lado de cualquier pantalla.

import { type FocusEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { Boton } from "../kit/Boton";
import { abrirPanelIa, abrirParaPreguntar } from "../kit/BotonIa";
import { Icono } from "../kit/Icono";
import { Pestanas } from "../kit/Pestanas";
import { Tirador } from "../kit/Tirador";
import { fijarEstado, useEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";
import { Conversacion } from "./Conversacion";
import { entrarEnObra, fijarCuota, preguntar, useConversacion } from "./conversacion";
import { Informes } from "./Informes";
import "./ia.css";

/**
 * Width used while the state has no iaAncho.
 */
const ANCHO = 340;
const ANCHO_MINIMO = 280;
const ANCHO_MAXIMO = 520;
/**
 * A failed save is ignored on purpose: the width is already in the state, so the panel keeps it
 * and only the stored setting is missing.
 */
const recordarAncho = (iaAncho: number) => void invocar("app:settings:set", { iaAncho }).catch(() => {});

/**
 * Declared as const so that Pestana is the union of these exact names. They serve as both the id
 * and the title of each tab, and the render below compares against "Informes".
 */
const PESTANAS = ["Conversación", "Informes"] as const;
type Pestana = (typeof PESTANAS)[number];

export const PestanaIa = () => (
  <button
    type="button"
    className="mv-icono"
    title="Asistente (Ctrl+Intro)"
    aria-label="Asistente"
    onClick={abrirParaPreguntar}
  >
    <Icono n="ia" />
  </button>
);

/**
 * Asks for the quota when the panel mounts and shows nothing until one arrives. Later values come
 * through the same signal, from preguntar and from redactar in Informes; with 40 left out of 50 it
 * reads "40 de 50".
 */
function Cuota() {
  const cuota = useConversacion(c => c.cuota);
  useEffect(() => {
    // Sin red, la cuota llegará con la primera respuesta.
    invocar("ia:uso").then(fijarCuota, () => {});
  }, []);
  return (
    cuota && (
      <small
        className="ia-cuota"
        title="Consultas que quedan este mes"
      >{`${cuota.restantes} de ${cuota.limite}`}</small>
    )
  );
}

/** Al cerrar el panel desde dentro, se sigue donde se estaba. */
function useVuelta() {
  // Last element outside the panel that gave up focus to something inside it.
  const antes = useRef<HTMLElement>(null);
  useLayoutEffect(
    () => () => {
      // This cleanup belongs to a layout effect, so it runs before the panel leaves the document
      // and activeElement can still be inside it. If focus is already elsewhere, it is left alone.
      if (document.activeElement?.closest(".lateral-ia")) antes.current?.focus({ preventScroll: true });
    },
    [],
  );
  return ({ currentTarget, relatedTarget }: FocusEvent) => {
    // React's onFocus bubbles, so moves between two controls of the panel also arrive here. Those
    // are skipped, as is a null relatedTarget; otherwise the place to return to would be lost.
    if (relatedTarget instanceof HTMLElement && !currentTarget.contains(relatedTarget))
      antes.current = relatedTarget;
  };
}

export function LateralIa({ modulo = "general" }: { modulo?: string }) {
  const ancho = useEstado(e => e.iaAncho) ?? ANCHO;
  const obraId = useEstado(e => e.obra.obraId);
  const pedido = useEstado(e => e.iaPedido);
  const alEntrar = useVuelta();
  const [pestana, elegir] = useState<Pestana>("Conversación");
  // Reopening the panel on the same obra keeps the conversation, because entrarEnObra resets it
  // only when the id differs.
  useEffect(() => entrarEnObra(obraId), [obraId]);
  // Los avisos salen a su lado, no sobre lo que se escribe.
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    style.setProperty("--ancho-ia", `${ancho}px`);
    return () => void style.removeProperty("--ancho-ia");
  }, [ancho]);
  useEffect(() => {
    if (!pedido) return;
    // The request is cleared before it is handled, so a later change of modulo or a new mount does
    // not send it twice. Clearing it runs the effect once more, which stops at the check above.
    fijarEstado({ iaPedido: null });
    // A request with empty text just opens Informes: preguntar is still called below, but returns
    // at once when there is no text.
    elegir(pedido.texto ? "Conversación" : "Informes");
    void preguntar(pedido.texto, modulo, pedido.tarea);
  }, [pedido, modulo]);

  return (
    <aside className="lateral-ia" style={{ width: ancho }} aria-label="Asistente" onFocus={alEntrar}>
      <Tirador
        nombre="Ancho del asistente"
        lado="izquierdo"
        ancho={ancho}
        minimo={ANCHO_MINIMO}
        maximo={ANCHO_MAXIMO}
        alCambiar={iaAncho => fijarEstado({ iaAncho })}
        alSoltar={recordarAncho}
      />
      <header>
        <h2>Asistente</h2>
        <Cuota />
        <Boton
          variante="fantasma"
          icono="cerrar"
          title="Cerrar el asistente"
          onClick={() => abrirPanelIa(false)}
        />
      </header>
      <Pestanas
        rotulo="Asistente"
        pestanas={PESTANAS.map(nombre => ({ id: nombre, titulo: nombre }))}
        actual={pestana}
        alElegir={elegir}
      />
      {pestana === "Informes" ? <Informes key={obraId} /> : <Conversacion modulo={modulo} />}
    </aside>
  );
}
