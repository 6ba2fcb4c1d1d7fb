// El plano abierto, sus asignaciones y su paso a las planillas.

import type { SugerenciaPlano, SugerenciasPlano } from "@marevia/shared/metrados/planos-ia";
import { useCallback, useRef, useState } from "react";
import { pedirConfirmacion } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { invocarConAviso, mostrarError } from "../../../nucleo/peticiones";
import { ErrorIpc, invocar } from "../../../nucleo/puente";
import {
  type Asignacion,
  aceptarSugerencia,
  estaAsignada,
  filasDelPlano,
  type Grupos,
  type Partidas,
  pedido,
  primerProblema,
  sinConfirmarUnidad,
  type VistaPlano,
} from "./asignaciones";
import {
  type Casillas,
  casillasIniciales,
  decisionesDe,
  faltaDecidir,
  type PreviaPlano,
  textoConfirmacionImportar,
} from "./confirmacion";
import {
  asignacionesDe,
  guardarAsignaciones,
  guardarIdentidad,
  guardarUnidad,
  RECUERDOS,
  unidadDe,
} from "./memoria";
import { opcionesIdentidad, type Revision, revisionInicial } from "./revision";

/**
 * Holds the open plan and carries it from reading to import: open, assign rows, preview, confirm,
 * send, refresh. The plan and its rows are replaced together by cargar, and a change to the rows
 * or to the revision drops the preview, so an import does not rest on a preview of older choices.
 * Assignments, units and identities are also stored through the memory module, which lets a later
 * opening start from them. Until a plan is opened the revision has this neutral value.
 */
const SIN_REVISION: Revision = { modo: "distinto", recordada: null, otraRuta: null, incluir: false };
const TEXTO_SUGERIR =
  "Se enviarán nombres de capas, bloques, categorías y tipos, muestras y totales por grupo, junto con las partidas y el resumen del presupuesto. El archivo y su geometría no se envían. Consume 1 consulta. Revise cada sugerencia: nada se escribe en Metrados hasta pulsar Importar.";
/**
 * Placeholder until a preview arrives; verPrevia then replaces it with the starting answers for
 * that preview.
 */
const SIN_RESPONDER: Casillas = { quitarAusentes: false, manuales: "", corregidas: "" };
/** La segunda lleva la confirmación del acero. */
const MAX_INTENTOS = 3;

/**
 * enfocarRevision is called when a preview is requested while the revision is still undecided, so
 * that the caller can bring the user to that choice.
 */
export function usePlano(partidas: Partidas, enfocarRevision: () => void) {
  const [plano, fijarPlano] = useState<VistaPlano | null>(null);
  const [filas, fijarFilas] = useState<readonly Asignacion[]>([]);
  const [revision, fijarRevision] = useState(SIN_REVISION);
  const [previa, fijarPrevia] = useState<PreviaPlano | null>(null);
  const [casillas, marcar] = useState<Casillas>(SIN_RESPONDER);
  const [sugerencias, fijarSugerencias] = useState<SugerenciasPlano | null>(null);
  const [ocupado, ocupar] = useState<string | null>(null);
  // Rewritten on each render so that code holding an older closure can still read the current plan
  // and rows. cambiarFilas needs it because it is memoized without dependencies, and recalcular
  // and importar need it because rows may change while they wait.
  const vigentes = useRef({ plano, filas });
  vigentes.current = { plano, filas };

  // The finally clears the busy text even when the action throws; without it the screen would stay
  // busy after a failure.
  const ocupandose = async <T>(texto: string, hacer: () => Promise<T>): Promise<T> => {
    ocupar(texto);
    try {
      return await hacer();
    } finally {
      ocupar(null);
    }
  };

  // The preview and the suggestions describe the previous view, so both go. The revision is left
  // alone: abrir and importar work it out again afterwards, while recalcular keeps what the user
  // chose.
  const cargar = (vista: VistaPlano, antes: readonly Asignacion[]) => {
    fijarPlano(vista);
    fijarFilas(filasDelPlano(vista, antes));
    fijarPrevia(null);
    fijarSugerencias(null);
  };

  const convertir = (cambio: { unidad: number } | { explotarBloques: boolean }) =>
    ocupandose("unidad" in cambio ? "Convirtiendo unidades…" : "Midiendo el contenido de los bloques…", () =>
      invocarConAviso("planos:recalcular", cambio),
    );

  const abrir = async () => {
    const leido = await ocupandose("Elija el plano; leerlo puede tardar…", () =>
      invocarConAviso("planos:abrir", {}),
    );
    if (!leido) return;
    const unidad = leido.formato === "dxf" ? unidadDe(leido.huella) : null;
    // The remembered unit is applied only to a DXF and only if it differs from the one just read,
    // which saves a second measurement. If that conversion gives nothing, the plan opens as it was
    // read.
    const convertido = unidad !== null && unidad !== leido.unidad ? await convertir({ unidad }) : null;
    const vista = convertido ?? leido;
    cargar(vista, asignacionesDe(vista.huella));
    fijarRevision(revisionInicial(vista, RECUERDOS));
  };

  const recalcular = async (cambio: Parameters<typeof convertir>[0]) => {
    const vista = await convertir(cambio);
    if (!vista) return;
    // Stored after the conversion has succeeded, so a unit that failed is not proposed at the next
    // opening.
    if ("unidad" in cambio) guardarUnidad(vista.huella, cambio.unidad);
    cargar(vista, vigentes.current.filas);
  };

  /** Lo que cambia en la tabla se recuerda para la próxima versión del dibujo. */
  const cambiarFilas = useCallback((hacer: (filas: readonly Asignacion[]) => readonly Asignacion[]) => {
    // The change is a function over the latest rows, and the ref is updated at once, without
    // waiting for the render. Two calls in a row therefore add up: the second starts from the
    // result of the first.
    const nuevas = hacer(vigentes.current.filas);
    vigentes.current.filas = nuevas;
    fijarFilas(nuevas);
    // The preview was computed with the old rows; dropping it makes importar ask for a new one.
    fijarPrevia(null);
    if (vigentes.current.plano) guardarAsignaciones(vigentes.current.plano.huella, nuevas);
  }, []);

  const cambiarRevision = (cambio: Partial<Revision>) => {
    fijarRevision({ ...revision, ...cambio });
    // The identity fields are part of the preview request, so another answer here needs another
    // preview.
    fijarPrevia(null);
  };

  // Returning null lets verPrevia warn and leave in a single statement.
  const avisar = (texto: string): null => {
    mostrarAviso("aviso", texto);
    return null;
  };
  // The preview and the import both build their request here, which keeps them on the same
  // assignments and identity. It must be called with a plan open: verPrevia has already found an
  // assigned row by then, and importar checks plano.
  const opciones = () => ({
    asignaciones: filas.filter(estaAsignada).map(pedido),
    ...opcionesIdentidad(revision, plano!.anteriores),
  });

  const verPrevia = async (grupos: Grupos): Promise<PreviaPlano | null> => {
    // The checks that need no request come first, and the first one that fails is the only one
    // announced.
    if (!filas.some(estaAsignada)) return avisar("Asigne al menos un grupo a una partida.");
    const problema = primerProblema(filas, partidas, grupos);
    if (problema) return avisar(problema);
    if (revision.modo === "") {
      enfocarRevision();
      return avisar(
        "Indique primero qué es este archivo: un plano ya importado, su versión nueva u otro plano distinto.",
      );
    }
    const nueva = await ocupandose("Preparando la vista previa…", () =>
      invocarConAviso("planos:vistaPrevia", opciones()),
    );
    fijarPrevia(nueva);
    if (nueva) marcar(casillasIniciales(nueva));
    return nueva;
  };

  /** El acero se importa solo si el usuario dice que su longitud está completa. */
  const enviar = async (pedidas: object) => {
    let aceroConGanchos = false;
    for (let intento = 0; intento < MAX_INTENTOS; intento++) {
      try {
        // Spreading false adds nothing, so the field is absent until the user has confirmed.
        // Traced: the first attempt goes without it and fails with "acero", the user accepts, and
        // the second carries aceroConGanchos true.
        const datos = { ...pedidas, ...(aceroConGanchos && { aceroConGanchos }) };
        // The await is needed inside the try: returning the bare promise would let a rejection
        // skip the catch below. invocar is used directly because the error code decides what
        // happens next.
        return await ocupandose("Importando…", () => invocar("planos:importar", datos));
      } catch (error) {
        // Only the steel error leads to a question and another attempt; the others are shown and
        // end the import.
        if (!(error instanceof ErrorIpc) || error.codigo !== "acero") {
          mostrarError(error);
          return null;
        }
        aceroConGanchos = await pedirConfirmacion(
          "Acero desde el plano",
          error.message,
          "La longitud los incluye",
        );
        if (!aceroConGanchos) return null;
      }
    }
    return null;
  };

  const importar = async (grupos: Grupos): Promise<void> => {
    const distinta = sinConfirmarUnidad(filas, partidas);
    if (distinta) {
      const titulo = grupos.get(distinta.clave)?.titulo;
      avisar(
        `${titulo} → ${distinta.par}: la unidad de la partida no es la que da la medida. Corrija la medida o los factores, o marque «Importar con esta unidad» en su fila.`,
      );
      return;
    }
    // verPrevia stores its result in state, but this closure still sees the old previa and
    // casillas. Hence the returned value is used, and its starting answers are computed again
    // here.
    const vista = previa ?? (await verPrevia(grupos));
    if (!vista || !plano) return;
    const respondidas = previa ? casillas : casillasIniciales(vista);
    if (faltaDecidir(vista, respondidas)) {
      avisar("Elija en la vista previa qué se hace con lo que las partidas ya tienen.");
      return;
    }
    const decisiones = decisionesDe(vista, respondidas);
    const { nuevas, cambian, reemplazadas, renombradas } = vista.resumen;
    // With 2 new rows, 1 changed and 1 manual the sum is 4 and the import goes on. A sum of 0
    // stops it, unless the user asked to remove absent rows or to take the plan's values, which
    // are changes in themselves.
    const cambios = nuevas + cambian + reemplazadas + renombradas + vista.manuales.length;
    if (cambios === 0 && !decisiones.quitarAusentes && !decisiones.tomarPlano) {
      mostrarAviso("info", "La planilla ya coincide con el plano: no hay cambios.");
      return;
    }
    const texto = textoConfirmacionImportar(vista, decisiones);
    if (!(await pedirConfirmacion("Importar metrados", texto, "Importar"))) return;
    const hecho = await enviar({ ...opciones(), ...decisiones });
    if (!hecho) return;
    // Has to come before revisionInicial runs again below, which consults what is remembered about
    // this path.
    guardarIdentidad(plano.ruta, hecho.identidad, hecho.renombrado);
    mostrarAviso("ok", hecho.mensaje);
    // El plano sigue abierto para llevar otro grupo; sus filas ya son de este archivo.
    const importado = await ocupandose("Actualizando el plano…", () =>
      invocarConAviso("planos:recalcular", {}),
    );
    if (!importado) return;
    // The current rows are read from the ref, since several waits have passed since this function
    // started.
    cargar(importado, vigentes.current.filas);
    fijarRevision(revisionInicial(importado, RECUERDOS));
  };

  const sugerir = async () => {
    if (!(await pedirConfirmacion("Sugerir asignaciones con IA", TEXTO_SUGERIR, "Solicitar sugerencias")))
      return;
    // The old suggestions go before the request, so a failed one leaves none on screen.
    fijarSugerencias(null);
    fijarSugerencias(
      await ocupandose("Preparando sugerencias con IA…", () => invocarConAviso("planos:sugerirIa", {})),
    );
  };
  // The suggestion is matched by reference, so two with equal contents are still told apart. If
  // the list has already been cleared, it stays null.
  const descartar = (sugerencia: SugerenciaPlano) =>
    fijarSugerencias(
      antes => antes && { ...antes, sugerencias: antes.sugerencias.filter(otra => otra !== sugerencia) },
    );
  const aceptar = (sugerencia: SugerenciaPlano) => {
    // Passing through cambiarFilas means that an accepted suggestion is also remembered and drops
    // the preview, like an edit made by hand. The time and the item code form the identifier of
    // the new row.
    cambiarFilas(antes => aceptarSugerencia(antes, sugerencia, `ia:${Date.now()}:${sugerencia.par}`));
    descartar(sugerencia);
  };

  return {
    sugerencias,
    sugerir,
    aceptar,
    descartar,
    plano,
    filas,
    revision,
    previa,
    casillas,
    ocupado,
    abrir,
    recalcular,
    cambiarFilas,
    cambiarRevision,
    // Answers belong to the current preview, so changing one keeps it, unlike a change of rows or
    // revision.
    marcar: (cambio: Partial<Casillas>) => marcar({ ...casillas, ...cambio }),
    verPrevia,
    importar,
  };
}
