// El estado del editor del cronograma y lo que se puede hacer en él.
import { mensajeDe } from "@marevia/shared/base/errores";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { mostrarAviso } from "../../../nucleo/avisos";
import { recuerdoDeObra } from "../../../nucleo/recuerdo";
import type { Gestion } from "../gestion";
import {
  actividadNueva,
  type CambioPlan,
  type Extremo,
  enlazar,
  previaDeHoy,
  reprogramar,
  type VistaPrevia,
  vistaPreviaPlan,
} from "./cambios";
import type { Manos } from "./FilaDiagrama";
import type { Escala } from "./geometria";

/**
 * Only the windows about one activity carry a row; checking `que` is what gives access to it.
 */
export type Ventana =
  | { readonly que: "actividad" | "seguimiento"; readonly fila: ActividadGestion }
  | { readonly que: "propuestas" | "msproject" | "imprimir" | "guia" };

/** Cómo se mira el cronograma: queda igual al volver a él. */
interface Mirada {
  readonly escala: Escala;
  /** La línea base comparada; sin definir, la primera que haya. */
  readonly base?: string;
  /**
   * Kept as an id and not as a row, so the activity is looked up in the current document on each
   * render.
   */
  readonly elegida: string | null;
  readonly plegadas: ReadonlySet<string>;
}
/**
 * Lives outside the component, so the view outlasts its unmounting. A new mount of useMirada
 * starts from what was last stored here.
 */
const ultima = recuerdoDeObra<{ mirada: Mirada }>(() => ({
  mirada: { escala: "Ajustar", elegida: null, plegadas: new Set() },
}));

function useMirada() {
  const [mirada, fijar] = useState(() => ultima().mirada);
  // Stores the merged view in the memory and in the React state in a single step, so the two do
  // not drift apart. Starting from `antes` lets two calls in a row add up.
  const mirar = (cambio: Partial<Mirada>) => fijar(antes => (ultima().mirada = { ...antes, ...cambio }));
  return { mirada, mirar };
}

const ELIJA_SUCESORA = "Elija el inicio o fin de la actividad sucesora. Esc cancela el enlace.";

function alternar(plegadas: ReadonlySet<string>, id: string): ReadonlySet<string> {
  // Works on a copy: the received set belongs to the stored view, and a new object is what makes
  // React see a change. `delete` answers false when the id was not there, and that is the case in
  // which it is added.
  const nuevas = new Set(plegadas);
  if (!nuevas.delete(id)) nuevas.add(id);
  return nuevas;
}

const actividadDe = (g: DocumentoGestion, id: string | null): ActividadGestion | undefined =>
  g.actividades.find(a => a.id === id);

export function useEditorPlan(gestion: Gestion) {
  const { g, vista, libre, operar, historialPlan } = gestion;
  const { hoy, inicioObra, historial } = vista;
  const { mirada, mirar } = useMirada();
  const [error, fijarError] = useState("");
  const [informe, informar] = useState("");
  const [ventana, abrirVentana] = useState<Ventana | null>(null);
  const [preparada, fijarPrevia] = useState<VistaPrevia | null>(null);
  // `preparada` is the proposal as it was calculated; this is the same proposal brought up to date
  // whenever the document or the day changes. Confirming sends this one, so edits saved by others
  // during the review are taken into account.
  const previa = useMemo(() => preparada && previaDeHoy(g, preparada, hoy), [g, preparada, hoy]);
  const [pendiente, fijarPendiente] = useState<Extremo | null>(null);
  const [ampliado, ampliar] = useState(false);

  /** Abre la revisión del cambio, o da por qué no se puede. */
  const probar = (hacer: () => CambioPlan | null): string => {
    fijarError("");
    informar("");
    try {
      const cambio = hacer();
      // A null change opens nothing and is not an error. A failure in building the change or in
      // calculating its preview comes back as text, which the caller can show where it suits;
      // `proponer` sends it to the editor's general error.
      if (cambio) fijarPrevia(vistaPreviaPlan(g, cambio, hoy));
      return "";
    } catch (fallo) {
      return mensajeDe(fallo);
    }
  };
  const proponer = (hacer: () => CambioPlan | null): void => fijarError(probar(hacer));

  const cerrarPrevia = () => fijarPrevia(null);
  const confirmar = async () => {
    // If the operation does not succeed, the preview, the window and the messages stay as they
    // are, so nothing written is lost.
    if (previa && (await operar("planificar", previa.datos, undefined, previa.motivo))) {
      cerrarPrevia();
      fijarError("");
      // La nueva queda elegida y a la vista.
      if (ventana?.que === "actividad") mirar({ elegida: ventana.fila.id });
      abrirVentana(null);
      informar("");
    }
  };

  const mover = async (que: "deshacer" | "rehacer") => {
    // An empty history is explained even when editing is not free; the operation itself does need
    // `libre`.
    if (historial[que] === 0) {
      mostrarAviso("info", `No hay cambios del cronograma para ${que} en esta sesión.`);
    } else if (libre && (await historialPlan(que))) informar("");
  };

  const actuales = {
    elegir(id: string) {
      informar("");
      mirar({ elegida: id });
    },
    abrir(id: string) {
      const fila = actividadDe(g, id);
      mirar({ elegida: id });
      if (fila) abrirVentana({ que: "actividad", fila });
    },
    plegar: (id: string) => mirar({ plegadas: alternar(mirada.plegadas, id) }),
    enlazar(extremo: Extremo) {
      if (!libre) return;
      // Linking takes two touches: the first stores an end, the second clears it and proposes the
      // link. `pendiente` keeps its value from this render after the setter, so the next line
      // still sees the first end. Touching the same activity twice just cancels.
      fijarPendiente(pendiente ? null : extremo);
      if (pendiente && pendiente.id !== extremo.id) proponer(() => enlazar(g, pendiente, extremo));
    },
    soltar: ((fila, modo, dias) => proponer(() => reprogramar(g, fila.plan, modo, dias))) as Manos["soltar"],
    libre: () => libre,
  };
  // Holds the handlers of the latest render. The object in `manos` is created once and its
  // identity does not change, while its functions go through this ref and so use the current
  // document, pending end and permission.
  const alDia = useRef(actuales);
  // Has no dependency list, so it runs after each commit and before the browser paints; the rows
  // cannot be touched with the previous handlers still in place.
  useLayoutEffect(() => {
    alDia.current = actuales;
  });
  const manos = useMemo(
    (): Manos => ({
      elegir: id => alDia.current.elegir(id),
      abrir: id => alDia.current.abrir(id),
      plegar: id => alDia.current.plegar(id),
      enlazar: extremo => alDia.current.enlazar(extremo),
      soltar: (...datos) => alDia.current.soltar(...datos),
      libre: () => alDia.current.libre(),
    }),
    [],
  );

  return {
    ...{ mirada, mirar, error, fijarError, informar, ventana, abrirVentana, previa, cerrarPrevia, confirmar },
    ...{ pendiente, ampliado, ampliar, manos, mover, probar, proponer },
    informe: pendiente ? ELIJA_SUCESORA : informe,
    elegida: actividadDe(g, mirada.elegida),
    // The new row exists only in the window until its change is confirmed; it is not in the
    // document yet.
    agregar: () => abrirVentana({ que: "actividad", fila: actividadNueva(g, inicioObra) }),
    alEscapar() {
      if (pendiente) fijarPendiente(null);
      else ampliar(false);
    },
  };
}

export type EditorPlan = ReturnType<typeof useEditorPlan>;
