// La guía de la pantalla: un panel al costado, hecho solo de textos del programa.

import { type GuiaFlujo, guiaDe } from "@marevia/shared/programa/ayuda/index";
import { type ReactNode, useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useEstado } from "../nucleo/estado";
import { avisarArchivo, invocarConAviso } from "../nucleo/peticiones";
import { Boton } from "./Boton";
import { Icono } from "./Icono";
import { TextoConLugares } from "./TextoConLugares";

const Seccion = ({ titulo, children }: { titulo: string; children: ReactNode }) => (
  <section>
    <h3>{titulo}</h3>
    {children}
  </section>
);

/**
 * Each text is also its React key, so the texts of one list must be distinct.
 */
const Lista = ({ textos }: { textos: readonly string[] }) => (
  <ul>
    {textos.map(texto => (
      <li key={texto}>
        <TextoConLugares texto={texto} />
      </li>
    ))}
  </ul>
);

/**
 * Steps are keyed by their text and fields by their name, so neither may repeat within one guide.
 * Steps and lists go through TextoConLugares, while the purpose, the example and the meanings are
 * printed as they are.
 */
export const CuerpoGuia = ({ guia }: { guia: GuiaFlujo }) => (
  <>
    <p>{guia.fin}</p>
    <Seccion titulo="Antes de empezar">
      <Lista textos={guia.antes} />
    </Seccion>
    <Seccion titulo="Pasos para trabajar">
      <ol>
        {guia.pasos.map(paso => (
          <li key={paso}>
            <TextoConLugares texto={paso} />
          </li>
        ))}
      </ol>
    </Seccion>
    <Seccion titulo="Ejemplo paso a paso">
      <p>{guia.ejemplo}</p>
    </Seccion>
    <Seccion titulo="Qué significa cada dato">
      <dl>
        {guia.campos.map(([dato, significado]) => (
          <div key={dato}>
            <dt>{dato}</dt>
            <dd>{significado}</dd>
          </div>
        ))}
      </dl>
    </Seccion>
    <Seccion titulo="Errores frecuentes">
      <Lista textos={guia.errores} />
    </Seccion>
    <Seccion titulo="Compruebe antes de continuar">
      <Lista textos={guia.revisar} />
    </Seccion>
    <p>
      Guardar conserva los datos; aprobar o cerrar son decisiones distintas. Revise el resultado y su
      sustento.
    </p>
  </>
);

export async function guardarGuia(pantalla: string): Promise<void> {
  // Only the screen's identifier is sent, not the guide's text; a falsy result skips the notice,
  // since there is no path to show.
  const hecho = await invocarConAviso<{ ruta: string }>("ayuda:pdf", { pantalla });
  if (hecho) avisarArchivo("Guía guardada", hecho.ruta);
}

interface PropsPanel {
  id: string;
  pantalla: string;
  guia: GuiaFlujo;
  /**
   * Called without an argument, it returns the focus to the button that opened the guide; with
   * false, the focus stays where it already is.
   */
  alCerrar: (devolverFoco?: boolean) => void;
}

function PanelGuia({ id, pantalla, guia, alCerrar }: PropsPanel) {
  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    // An aside can take the focus here because it carries tabIndex -1, and the Escape handler
    // below depends on the focus being inside the panel.
    panel.current?.focus();
    const raiz = document.documentElement.classList;
    raiz.add("mv-guia");
    // The class stays on the html element just as long as the panel is mounted, whichever way it
    // gets closed.
    return () => raiz.remove("mv-guia");
  }, []);

  // En captura: Escape dentro de la guía no llega a las acciones de la pantalla.
  useEffect(() => {
    const alPulsar = (evento: KeyboardEvent) => {
      if (evento.key !== "Escape" || !panel.current?.contains(evento.target as Node)) return;
      evento.preventDefault();
      // Also holds back window listeners registered after this one, which stopPropagation alone
      // would let run.
      evento.stopImmediatePropagation();
      alCerrar();
    };
    window.addEventListener("keydown", alPulsar, true);
    return () => window.removeEventListener("keydown", alPulsar, true);
  }, [alCerrar]);

  // En una ventana angosta la guía tapa parte de la pantalla, y ahí el foco no se vería. Deja de escuchar
  // al quitarse: al cambiar de pantalla, un cuadro que se cierra todavía devuelve el foco.
  useLayoutEffect(() => {
    const alEnfocar = ({ target }: FocusEvent) => {
      const guia = panel.current!;
      const enfocado = target as Element;
      if (guia.contains(enfocado)) return;
      // Compares the left edges: with the guide starting at 700, focusing a field at 720 closes it
      // and one at 300 leaves it open. The focus has already landed on that field, so false keeps
      // it from jumping to the guide's button.
      if (enfocado.getBoundingClientRect().left >= guia.offsetLeft) alCerrar(false);
    };
    document.addEventListener("focusin", alEnfocar);
    return () => document.removeEventListener("focusin", alEnfocar);
  }, [alCerrar]);

  return createPortal(
    <aside ref={panel} id={id} className="guia" aria-label={`Ayuda de ${guia.titulo}`} tabIndex={-1}>
      <header>
        <span className="guia-origen">GUÍA LOCAL · SIN INTERNET NI IA</span>
        <h2>{guia.titulo}</h2>
        <button type="button" className="guia-cerrar" aria-label="Cerrar guía" onClick={() => alCerrar()}>
          ×
        </button>
      </header>
      <div className="guia-cuerpo">
        <Boton chico icono="pdf" onClick={() => guardarGuia(pantalla)}>
          Guardar esta guía en PDF
        </Boton>
        <CuerpoGuia guia={guia} />
      </div>
    </aside>,
    document.body,
  );
}

function GuiaPantalla({ pantalla, guia, rotulo }: { pantalla: string; guia: GuiaFlujo; rotulo: string }) {
  const [abierta, fijarAbierta] = useState(false);
  const boton = useRef<HTMLButtonElement>(null);
  const id = useId();
  // The ref keeps the function from the first render, so alCerrar has a stable identity and the
  // listeners in PanelGuia are not removed and added again on each render. Keeping the first one
  // is fine because it uses just a state setter and a ref, never a value of that render.
  const cerrar = useRef((devolverFoco = true) => {
    fijarAbierta(false);
    if (devolverFoco) boton.current?.focus();
  }).current;
  return (
    <>
      <button
        ref={boton}
        type="button"
        className="btn guia-abrir"
        title={rotulo}
        aria-expanded={abierta}
        aria-controls={abierta ? id : undefined}
        onClick={() => (abierta ? cerrar() : fijarAbierta(true))}
      >
        <Icono n="info" />
        {rotulo}
      </button>
      {abierta && <PanelGuia id={id} pantalla={pantalla} guia={guia} alCerrar={cerrar} />}
    </>
  );
}

/** El rótulo solo hace falta donde no hay nada que llenar ni que interpretar. */
export function AyudaFlujo({ rotulo }: { rotulo?: string }) {
  const pantalla = useEstado(e => e.pantalla);
  const guia = guiaDe(pantalla);
  // A screen without a guide gets no button at all, whatever rotulo says.
  if (!guia) return null;
  const habitual = guia.consulta ? "Cómo interpretar" : "Cómo llenar";
  // The key mounts a new GuiaPantalla when the screen changes, so an open guide closes and the
  // next one starts closed instead of swapping its text in place.
  return <GuiaPantalla key={pantalla} pantalla={pantalla} guia={guia} rotulo={rotulo ?? habitual} />;
}
