// El editor del cronograma de obra: todo cambio se revisa antes de confirmarlo.
import { mensajeDe } from "@marevia/shared/base/errores";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Icono } from "../../../kit/Icono";
import { EstadoVacio } from "../../../kit/Insignia";
import { fechaDmaOGuion, formatoNumero, textoConteo } from "../../../nucleo/formato";
import { CAMPOS_COLECCION } from "../campos";
import { GuardarLineaBase } from "../GuardarLineaBase";
import type { Gestion, PropsGestion } from "../gestion";
import { faltaAntes, IrALoPrimero } from "../lo-primero";
import { AccesosPlan } from "./AccesosPlan";
import { AvisosPlan } from "./AvisosPlan";
import { CorregirSeguimiento } from "./CorregirSeguimiento";
import { guardarActividad, quitarVinculo } from "./cambios";
import { Diagrama } from "./Diagrama";
import { FormularioActividad } from "./FormularioActividad";
import { cronogramaO, filasGantt, filasVisibles, finDelPlan, tramoReal, vinculosDe } from "./filas";
import { GuiaCronograma } from "./GuiaCronograma";
import { AVISO_PASOS, BarraPlan, Leyenda } from "./Herramientas";
import { ImprimirCronograma } from "./ImprimirCronograma";
import { IntercambioMsProject } from "./IntercambioMsProject";
import { PropuestasPlan } from "./PropuestasPlan";
import { RevisarCambio } from "./RevisarCambio";
import { type EditorPlan, useEditorPlan } from "./useEditorPlan";
import "./cronograma.css";

/** Lo que el diagrama dibuja, calculado una vez por documento. */
function usePlan({ gestion: { g, vista } }: PropsGestion, { mirada }: EditorPlan) {
  // Falls back with ||, so an empty fechaEstado also gives way to the demo date and then to today.
  const corte = g.config.fechaEstado || vista.demo?.fecha || vista.hoy;
  // An empty string means that no base line is wanted. Any other id that is not found falls back
  // to the first base line, and the result is undefined when there are none.
  const base =
    mirada.base === "" ? undefined : (g.lineasBase.find(({ id }) => id === mirada.base) ?? g.lineasBase[0]);
  // The memos form a chain: filas depends on the document, visibles on filas and the folded set,
  // vinculos on visibles. Folding a summary thus recalculates the last two and leaves the costly
  // first step alone.
  const filas = useMemo(() => filasGantt(g, corte, base), [g, corte, base]);
  const visibles = useMemo(() => filasVisibles(filas, mirada.plegadas), [filas, mirada.plegadas]);
  // Worked out on visibles because the links refer to rows by their position in that array.
  const vinculos = useMemo(() => vinculosDe(g, visibles), [g, visibles]);
  // Takes the plan, the base line and the actual spans of every activity, not just the visible
  // ones, so that folding rows does not change the range of the time axis.
  const tramos = useMemo(
    () => [
      ...cronogramaO(g),
      ...(base?.cronograma ?? []),
      ...g.actividades.flatMap(a => tramoReal(a, corte) ?? []),
    ],
    [g, base, corte],
  );
  return { corte, base, filas, visibles, vinculos, tramos, fin: finDelPlan(g) };
}

/**
 * Inferred from the hook, so a value added to its result reaches the components that take a Plan
 * without a second declaration.
 */
type Plan = ReturnType<typeof usePlan>;

function Cifras({ filas, fin }: Plan) {
  // Summaries are left out of both figures, since they would count the work of their children
  // again.
  const tareas = filas.filter(({ actividad }) => !actividad.resumen);
  const criticas = tareas.filter(({ plan }) => plan.critica).length;
  return (
    <div className="crono-linea">
      <dl className="ges-cifras">
        <dt>FIN PROGRAMADO</dt>
        <dd>{fechaDmaOGuion(fin)}</dd>
        <dt>RUTA CRÍTICA</dt>
        <dd title="Holgura total en días laborables">{textoConteo(criticas, "actividad", "actividades")}</dd>
        <dt>TAREAS E HITOS</dt>
        <dd>{formatoNumero(tareas.length, 0)}</dd>
      </dl>
      <AccesosPlan />
    </div>
  );
}

function Errores({ gestion: { g }, editor }: PropsGestion & { editor: EditorPlan }) {
  // The schedule is calculated here for its exception alone and the result is dropped. A plan that
  // cannot be calculated thus shows its reason as text, and the check repeats only when the
  // document changes.
  const fallo = useMemo(() => {
    try {
      cronograma(g);
      return "";
    } catch (error) {
      return mensajeDe(error);
    }
  }, [g]);
  // The error of the last action hides the one in the plan. Closing it clears editor.error, and
  // the plan's own error then shows if there is one; that one has no close button, since it lasts
  // as long as the document causes it.
  const error = editor.error || fallo;
  return (
    error && (
      <div className="crono-error" role="alert">
        <Icono n="alerta" />
        <span>{error}</span>
        {editor.error && (
          <Boton
            variante="fantasma"
            icono="cerrar"
            title="Cerrar aviso"
            onClick={() => editor.fijarError("")}
          />
        )}
      </div>
    )
  );
}

function Pie({ gestion, editor }: PropsGestion & { editor: EditorPlan }) {
  const { permite, vista } = gestion;
  const { elegida, abrirVentana } = editor;
  // Both are counts of available steps. They are added to decide whether the note appears and
  // whether it says "paso" or "pasos": 1 and 0 give the singular, 1 and 1 the plural.
  const { deshacer, rehacer } = vista.historial;
  return (
    <>
      <div className="banda">
        <GuardarLineaBase gestion={gestion} />
        {elegida && !elegida.resumen && (
          <Boton
            {...permite("corregir_seguimiento")}
            onClick={() => abrirVentana({ que: "seguimiento", fila: elegida })}
          >
            Corregir seguimiento / reabrir
          </Boton>
        )}
        <span className="banda-nota">
          El cronograma financiero solo cambia al revisar y aplicar una propuesta.
        </span>
      </div>
      <p className="crono-nota">
        El seguimiento registra fechas y duración real; no reprograma automáticamente las tareas pendientes.
        Para cambiar el pronóstico, revise y confirme una nueva planificación.
      </p>
      {deshacer + rehacer > 0 && (
        <p className="crono-nota">
          Deshacer y Rehacer: {deshacer} y {rehacer} {deshacer + rehacer === 1 ? "paso" : "pasos"}{" "}
          disponibles. {AVISO_PASOS}
        </p>
      )}
    </>
  );
}

/**
 * Draws at most one window, chosen by ventana.que. That tag also narrows the type, which is why
 * the branches that need a row can read ventana.fila.
 */
function Ventanas({ gestion, editor, base }: PropsGestion & { editor: EditorPlan; base: string }) {
  const { g, libre, vista, operar } = gestion;
  const { hoy } = vista;
  const { ventana, abrirVentana, informar, probar } = editor;
  const cerrar = () => abrirVentana(null);
  // Spread into most windows, so a property added here reaches all of those at once.
  const comunes = { g, libre, hoy, cerrar, informar };
  switch (ventana?.que) {
    case "actividad":
      return (
        <FormularioActividad
          {...comunes}
          fila={ventana.fila}
          impedimento={gestion.permite("planificar").title ?? ""}
          revisar={cambios => probar(() => guardarActividad(g, ventana.fila, cambios))}
        />
      );
    case "seguimiento":
      return (
        <CorregirSeguimiento
          {...comunes}
          fila={ventana.fila}
          guardar={async correccion => {
            const etiqueta = `Corrección de seguimiento de ${ventana.fila.codigo}`;
            // A falsy result leaves the window open with what was typed still in it; closing and
            // the success message happen only after the operation went through.
            if (!(await operar("corregir_seguimiento", correccion, undefined, etiqueta))) return;
            cerrar();
            informar("Corrección registrada con motivo, autor y valores anteriores.");
          }}
        />
      );
    case "propuestas":
      return <PropuestasPlan {...comunes} />;
    case "msproject":
      return <IntercambioMsProject {...comunes} operar={operar} proponer={cambio => probar(() => cambio)} />;
    case "imprimir":
      return <ImprimirCronograma {...comunes} base={base} />;
    case "guia":
      return <GuiaCronograma cerrar={cerrar} />;
    default:
      return null;
  }
}

/** Quien no puede planificar lee el cronograma. */
function useParaPlanificar(gestion: Gestion): Gestion {
  // permisoGestion answers null when the role may plan. Otherwise the children get a copy with
  // editable and libre turned off, so none of them has to ask about the role for that. The memo
  // keeps the copy's identity stable between renders, which matters to hooks that depend on it.
  return useMemo(() => {
    const puede = !gestion.impedimento && permisoGestion(gestion.rol, "planificar") === null;
    return puede ? gestion : { ...gestion, editable: false, libre: false };
  }, [gestion]);
}

export function CronogramaAvanzado(props: PropsGestion) {
  // From here on everything uses this gestion and not props.gestion, which could still say that
  // the plan is editable.
  const gestion = useParaPlanificar(props.gestion);
  const { g, libre, editable } = gestion;
  // Has to come before usePlan, which reads the chosen base line and the folded rows from
  // editor.mirada.
  const editor = useEditorPlan(gestion);
  const plan = usePlan({ gestion }, editor);
  const { filas, visibles, vinculos, tramos, corte } = plan;
  // While previa exists, RevisarCambio is shown over the editor. Removing a link goes through
  // proponer and is not written to the document from here.
  const { mirada, previa, proponer } = editor;
  // The id of the base line really in use, which can differ from mirada.base when that one was not
  // found; empty when there is none.
  const base = plan.base?.id ?? "";
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape cancela lo empezado en cualquier parte del editor.
    <div
      className={editor.ampliado ? "crono crono-ampliado" : "crono"}
      onKeyDown={({ key }) => {
        // Key presses bubble up from any control inside, so this works wherever the focus is
        // within the editor.
        if (key === "Escape") editor.alEscapar();
      }}
    >
      {!editor.ampliado && <Cifras {...plan} />}
      <BarraPlan gestion={gestion} editor={editor} base={base} corte={corte} />
      <Errores gestion={gestion} editor={editor} />
      <AvisosPlan gestion={gestion} editor={editor} />
      {filas.length > 0 ? (
        <>
          <Diagrama
            filas={visibles}
            vinculos={vinculos}
            tramos={tramos}
            inicioCalendario={g.config.inicio}
            escala={mirada.escala}
            corte={corte}
            elegida={mirada.elegida}
            plegadas={mirada.plegadas}
            pendiente={editor.pendiente}
            editable={editable}
            manos={editor.manos}
            quitarVinculo={({ sucesora, lugar }) => {
              // sucesora is a position in visibles, the array the diagram received, and not in
              // filas. Reading it from the full list would pick another activity as soon as a
              // summary is folded.
              if (libre) proponer(() => quitarVinculo(g, visibles[sucesora]!.actividad, lugar));
            }}
          />
          {/* En el mismo lugar: el diagrama no se mueve bajo el puntero. */}
          {editor.informe ? (
            <p className="crono-informe" role="status">
              {editor.informe}
            </p>
          ) : (
            <Leyenda />
          )}
        </>
      ) : (
        <EstadoVacio titulo="Construya la secuencia de la obra">
          <p>
            {faltaAntes(g, CAMPOS_COLECCION.actividades)} Agregue las actividades, vincúlelas y conserve la
            primera línea base.
          </p>
          <IrALoPrimero g={g} campos={CAMPOS_COLECCION.actividades} />
        </EstadoVacio>
      )}
      <Pie gestion={gestion} editor={editor} />
      <Ventanas gestion={gestion} editor={editor} base={base} />
      {previa && (
        <RevisarCambio
          previa={previa}
          actuales={cronogramaO(g)}
          libre={libre}
          volver={editor.cerrarPrevia}
          confirmar={editor.confirmar}
        />
      )}
    </div>
  );
}
