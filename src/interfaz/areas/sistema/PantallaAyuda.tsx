// Todas las guías del programa, sus teclas y lo que se envía cuando algo falla.

import { normaliza } from "@marevia/shared/base/leer";
import { type GuiaFlujo, guiaDe } from "@marevia/shared/programa/ayuda/index";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { CuerpoGuia, guardarGuia } from "../../kit/AyudaFlujo";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../kit/Insignia";
import { ATAJOS } from "../../marco/atajos";
import { seOfrece } from "../../marco/busqueda";
import { FICHAS_PANTALLA, type FichaPantalla, GRUPOS_CON_OBRA, GRUPOS_NAV } from "../../marco/fichas";
import { navegarA, useEstado } from "../../nucleo/estado";
import { guardarDiagnostico } from "./diagnostico";
import "./ayuda.css";

/**
 * Renders the help screen, where a typed search narrows the index of guides and the pane beside it
 * shows one guide or the keyboard shortcuts. Each screen record is paired with its guide by
 * `todas`; `buscar` keeps the pairs that match the text, and `seOfrece` then drops those not
 * offered in the current mode. What is left feeds both the index and the lookup of the chosen
 * guide, so a guide that the search hides also leaves the pane. The chosen id lives in its own
 * state, so that guide returns once the search matches it again.
 */
interface GuiaDePantalla {
  ficha: FichaPantalla;
  guia: GuiaFlujo;
}

/**
 * Returning an empty array lets `flatMap` drop the screens that have no guide, while the rest keep
 * the order of `FICHAS_PANTALLA`.
 */
const todas = (): readonly GuiaDePantalla[] =>
  FICHAS_PANTALLA.flatMap(ficha => {
    const guia = guiaDe(ficha.id);
    return guia ? { ficha, guia } : [];
  });

/**
 * The query in `buscar` goes through the same `normaliza`; both sides must keep using it, or a
 * word could stop matching its own text. The parts are joined with spaces so that the end of one
 * and the start of the next do not form a false word.
 */
const textoDe = ({ titulo, fin, pasos, campos, errores, ejemplo }: GuiaFlujo) =>
  normaliza([titulo, fin, ...pasos, ...campos.flat(), ...errores, ejemplo].join(" "));

const buscar = (texto: string): readonly GuiaDePantalla[] => {
  // Splitting a blank text yields one empty string, which `filter(Boolean)` removes. With no words
  // left, `every` below is true for each guide, so an empty search lists them all.
  const palabras = normaliza(texto).split(/\s+/).filter(Boolean);
  return todas().filter(({ guia }) => {
    const suyo = textoDe(guia);
    // Words match as substrings, in any order and in different parts of the guide: "hoja" also
    // finds "hojas", but a second word found nowhere discards the guide.
    return palabras.every(palabra => suyo.includes(palabra));
  });
};

/** Las de la hoja: no pasan por los atajos de la ventana. */
const TECLAS_HOJA: readonly (readonly [string, string])[] = [
  ["Intro", "Escribir en la celda, o aceptar y bajar"],
  ["F2", "Corregir lo escrito sin borrarlo"],
  ["Tab · Mayús+Tab", "Ir a la celda siguiente o a la anterior"],
  ["Mayús+flechas", "Elegir varias celdas"],
  ["Ctrl+flechas", "Ir al final de los datos"],
  ["Ctrl+C · Ctrl+V", "Copiar y pegar, también con Excel"],
  ["Supr", "Vaciar las celdas elegidas"],
  ["Esc", "Dejar la celda como estaba; otra vez, salir de la hoja"],
];

/**
 * Only `enter` has a name of its own; other keys are put in capitals. So `("s", true)` gives
 * "Ctrl+Mayús+S" and `("enter")` gives "Ctrl+Intro".
 */
const rotuloTecla = (tecla: string, mayus = false) =>
  `Ctrl+${mayus ? "Mayús+" : ""}${tecla === "enter" ? "Intro" : tecla.toUpperCase()}`;

const Tecla = ({ teclas, children }: { teclas: string; children: ReactNode }) => (
  <div>
    <dt>
      <kbd>{teclas}</kbd>
    </dt>
    <dd>{children}</dd>
  </div>
);

function Teclas() {
  const conIa = useEstado(e => e.sync.ia === true);
  const dichos = new Set<string>();
  // Shortcuts that share a description appear once, under the first one's keys, which also keeps
  // `dice` unique as the React key below. Those marked `ia` are left out unless the assistant is
  // available.
  const propios = ATAJOS.filter(({ dice, ia }) => {
    const sobra = dichos.has(dice) || (ia && !conIa);
    dichos.add(dice);
    return !sobra;
  });
  return (
    <section className="ayu-teclas">
      <h2>Atajos de teclado</h2>
      <dl>
        <Tecla teclas="Ctrl+K">Ir a cualquier pantalla</Tecla>
        {propios.map(({ tecla, mayus, dice }) => (
          <Tecla key={dice} teclas={rotuloTecla(tecla, mayus)}>
            {dice}
          </Tecla>
        ))}
      </dl>
      <h2>En las hojas de datos</h2>
      <dl>
        {TECLAS_HOJA.map(([teclas, dice]) => (
          <Tecla key={teclas} teclas={teclas}>
            {dice}
          </Tecla>
        ))}
      </dl>
    </section>
  );
}

function Guia({ ficha: { id, grupo }, guia }: GuiaDePantalla) {
  const abierta = useEstado(e => e.obra.abierta);
  // "inicio" can be opened without a work even if its group is one of those that need it. For the
  // other screens of such groups the button stays disabled, with the reason in its title, until a
  // work is open.
  const necesitaObra = [...GRUPOS_CON_OBRA].some(conObra => conObra === grupo) && id !== "inicio";
  return (
    <article className="ayu-guia">
      <h2>{guia.titulo}</h2>
      <div className="ayu-acciones">
        <Boton
          chico
          disabled={necesitaObra && !abierta}
          title={necesitaObra && !abierta ? "Abra una obra para ir a esta pantalla." : undefined}
          onClick={() => navegarA(id)}
        >
          Ir a la pantalla
        </Boton>
        <Boton chico icono="pdf" onClick={() => guardarGuia(id)}>
          Guardar en PDF
        </Boton>
      </div>
      <CuerpoGuia guia={guia} />
    </article>
  );
}

export function PantallaAyuda() {
  const [texto, fijarTexto] = useState("");
  // Quien pide ayuda desde una pantalla llega a su guía.
  const pedida = useEstado(e => e.params.guia);
  // The parameter only sets the initial choice; if it changes while the screen is mounted, the
  // choice stays. Anything but a string becomes null, which shows the shortcuts.
  const [elegida, elegir] = useState(typeof pedida === "string" ? pedida : null);
  const indice = useRef<HTMLElement>(null);
  // Runs once, after the first render has marked the current entry with `aria-current`. Later
  // choices are clicks on entries already in view, so they need no scrolling.
  useEffect(() => {
    indice.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, []);
  const modoInternacional = useEstado(e => e.modoInternacional);
  const internacionalObraCompleta = useEstado(e => e.internacionalObraCompleta);
  const halladas = buscar(texto).filter(({ ficha }) =>
    seOfrece(ficha, { modoInternacional, internacionalObraCompleta }),
  );
  // Undefined when nothing is chosen or the search hides the choice; the pane then falls back to
  // the shortcuts.
  const guia = halladas.find(({ ficha }) => ficha.id === elegida);
  return (
    <>
      <CabeceraPantalla titulo="Ayuda" sub="Guías, teclas y diagnóstico. No necesita internet.">
        <input
          type="search"
          className="ayu-buscar"
          placeholder="Buscar en las guías"
          aria-label="Buscar en las guías"
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
        />
        <Boton onClick={guardarDiagnostico}>Enviar diagnóstico…</Boton>
      </CabeceraPantalla>
      <div className="ayu-cuerpo">
        <nav ref={indice} className="ayu-indice" aria-label="Guías">
          {!texto && (
            <button type="button" aria-current={!guia || undefined} onClick={() => elegir(null)}>
              Atajos de teclado
            </button>
          )}
          {GRUPOS_NAV.map(({ id, titulo }) => {
            // A group without matches yields no section, so its heading never stands alone.
            const suyas = halladas.filter(({ ficha }) => ficha.grupo === id);
            return (
              suyas.length > 0 && (
                <section key={id}>
                  <h2>{titulo}</h2>
                  {suyas.map(({ ficha: { id: pantalla }, guia: { titulo: nombre } }) => (
                    <button
                      key={pantalla}
                      type="button"
                      aria-current={pantalla === guia?.ficha.id || undefined}
                      onClick={() => elegir(pantalla)}
                    >
                      {nombre}
                    </button>
                  ))}
                </section>
              )
            );
          })}
          {halladas.length === 0 && <EstadoVacio titulo={`Nada coincide con «${texto.trim()}».`} />}
        </nav>
        <div className="ayu-texto">{guia ? <Guia key={guia.ficha.id} {...guia} /> : <Teclas />}</div>
      </div>
    </>
  );
}
