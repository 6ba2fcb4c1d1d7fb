// Lo que conviene revisar del plan, sobre el diagrama.
import { type PredecesoraAmbigua, predecesorasAmbiguas } from "@marevia/shared/gestion/cronograma-enlaces";
import { avisosSeguimiento } from "@marevia/shared/gestion/cronograma-seguimiento";
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { textoConteo } from "../../../nucleo/formato";
import type { PropsGestion } from "../gestion";
import { aclarar, textoDesfase } from "./cambios";
import type { EditorPlan } from "./useEditorPlan";

/**
 * With 11 forecasts, eight are listed and the last line says «Y 3 más.»; the summary still counts
 * all 11.
 */
const MAX_PRONOSTICOS = 8;

/**
 * A calculation that throws counts as having no notices, so its section disappears instead of
 * breaking the render of the whole screen. The comma in <T,> keeps the type parameter from being
 * read as a JSX tag.
 */
const oNada = <T,>(calcular: () => readonly T[]): readonly T[] => {
  try {
    return calcular();
  } catch {
    return [];
  }
};

function Ambiguas({ gestion: { g, libre }, editor }: PropsGestion & { editor: EditorPlan }) {
  // The search is repeated only when the document changes. The hook has to stay above the early
  // return, because React needs the same hooks in the same order on each render.
  const casos = useMemo(() => oNada(() => predecesorasAmbiguas(g)), [g]);
  if (casos.length === 0) return null;
  // The change is handed to the editor as a function, not applied here. The option says which
  // reading to keep: the text as an activity code, or as another activity plus an offset.
  const elegir = (caso: PredecesoraAmbigua, opcion: "codigo" | "desfase") =>
    editor.proponer(() => aclarar(g, caso, opcion));
  return (
    <section className="crono-revisar">
      <p>
        <strong>Predecesoras heredadas ambiguas.</strong> Estas referencias se leen como una actividad, pero
        también podrían ser otra con desfase (versiones anteriores las leían así). Elija la relación; nada
        cambia hasta que revise y confirme.
      </p>
      <ul>
        {casos.map(caso => (
          <li key={`${caso.actividad} ${caso.indice}`}>
            {caso.codigo} · «{caso.texto}»:{" "}
            <Boton chico disabled={!libre} onClick={() => elegir(caso, "codigo")}>
              Es la actividad {caso.comoCodigo.codigo}
            </Boton>{" "}
            <Boton chico disabled={!libre} onClick={() => elegir(caso, "desfase")}>
              Es {caso.comoDesfase.codigo} con {textoDesfase(caso.comoDesfase)}
            </Boton>
          </li>
        ))}
      </ul>
    </section>
  );
}

export function AvisosPlan(props: PropsGestion & { editor: EditorPlan }) {
  const { g, vista } = props.gestion;
  // Today's date is a dependency as well as the document, since the same plan can give other
  // warnings on another day.
  const pronosticos = useMemo(() => oNada(() => avisosSeguimiento(g, vista.hoy)), [g, vista.hoy]);
  // Zero or negative when everything fits, which hides the closing line.
  const sobran = pronosticos.length - MAX_PRONOSTICOS;
  return (
    <>
      <Ambiguas {...props} />
      {pronosticos.length > 0 && (
        <details className="crono-revisar">
          <summary>
            <strong>Pronósticos a revisar</strong> (advertencia, no bloqueo):{" "}
            {textoConteo(pronosticos.length, "actividad", "actividades")}
          </summary>
          <ul>
            {pronosticos.slice(0, MAX_PRONOSTICOS).map(aviso => (
              <li key={aviso}>{aviso}</li>
            ))}
            {sobran > 0 && <li>Y {sobran} más.</li>}
          </ul>
        </details>
      )}
    </>
  );
}
