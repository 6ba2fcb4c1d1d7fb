// La conversación con el asistente de IA: las preguntas sugeridas, lo dicho y dónde se escribe.
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Boton } from "../kit/Boton";
import { SUGERENCIAS } from "../textos/ia";
import { empezarDeNuevo, preguntar, useConversacion } from "./conversacion";
import { Propuesta } from "./Propuesta";
import { TextoIa } from "./TextoIa";

/**
 * A modulo without its own list falls back to the general one. The text of each suggestion is its
 * React key, so it has to be unique within its list. It is also sent unchanged as the question,
 * and preguntar looks up that exact text in TAREA_DE_SUGERENCIA to pick the task when none is
 * given.
 */
const Sugerencias = ({ modulo }: { modulo: string }) => (
  <div className="ia-vacia">
    <p>Pregunte por esta obra. La IA propone; usted decide qué se aplica.</p>
    {(SUGERENCIAS[modulo] ?? SUGERENCIAS.general)!.map(pregunta => (
      <Boton key={pregunta} chico onClick={() => void preguntar(pregunta, modulo)}>
        {pregunta}
      </Boton>
    ))}
  </div>
);

export function Conversacion({ modulo }: { modulo: string }) {
  const dichos = useConversacion(c => c.dichos);
  const haciendo = useConversacion(c => c.haciendo);
  const [texto, fijarTexto] = useState("");
  // Empty div after the last message, used only as the target to scroll to.
  const final = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: lo último que se dijo queda a la vista.
  useEffect(() => {
    // With "nearest" the list moves just enough to show the end, and stays still if the end is
    // already in view.
    final.current?.scrollIntoView({ block: "nearest" });
  }, [dichos, haciendo]);

  const enviar = () => {
    // Enter reaches this point even while the button is disabled, so the same conditions are
    // checked here. Without the haciendo check, preguntar would turn the question down with a
    // notice and the next lines would still empty the box.
    if (haciendo !== null || !texto.trim()) return;
    void preguntar(texto.trim(), modulo);
    // The box is emptied without waiting for the answer, because preguntar adds the question to
    // dichos before its first await.
    fijarTexto("");
  };
  const alPulsar = (evento: KeyboardEvent) => {
    // Con Ctrl abre y cierra el panel; con mayúsculas, pasa a otra línea.
    if (evento.key !== "Enter" || evento.shiftKey || evento.ctrlKey || evento.metaKey) return;
    // While an input method is composing, Enter confirms the characters being composed and must
    // not send the question.
    if (evento.nativeEvent.isComposing) return;
    // Keeps Enter from adding a line break, even when enviar then decides to send nothing.
    evento.preventDefault();
    enviar();
  };

  return (
    <>
      <div className="ia-dichos" aria-live="polite">
        {dichos.length === 0 && <Sugerencias modulo={modulo} />}
        {dichos.map(({ n, rol, texto: dicho, propuesta, decidido }) => (
          <div key={n} className="ia-dicho" data-rol={rol}>
            {rol === "asistente" ? <TextoIa texto={dicho} /> : <p className="ia-texto">{dicho}</p>}
            {propuesta && <Propuesta propuesta={propuesta} decidido={decidido} />}
          </div>
        ))}
        {haciendo && <p className="ia-haciendo">{haciendo}</p>}
        <div ref={final} />
      </div>
      <div className="ia-escribir">
        <textarea
          id="ia-pregunta"
          aria-label="Pregunta al asistente"
          placeholder="Escriba su pregunta"
          lang="es-PE"
          spellCheck
          rows={3}
          maxLength={8000}
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
          onKeyDown={alPulsar}
        />
        <div className="ia-acciones">
          {dichos.length > 0 && (
            <Boton chico variante="fantasma" disabled={haciendo !== null} onClick={empezarDeNuevo}>
              Empezar de nuevo
            </Boton>
          )}
          <Boton chico variante="primario" disabled={haciendo !== null || !texto.trim()} onClick={enviar}>
            Preguntar
          </Boton>
        </div>
      </div>
    </>
  );
}
