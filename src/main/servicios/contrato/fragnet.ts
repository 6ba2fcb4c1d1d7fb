// Qué hace al fin de la obra una causal de ampliación: el cronograma sin ella y con ella.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { calendarioPlan, indiceDesde } from "@marevia/shared/gestion/cronograma-calendario";
import { esResumen } from "@marevia/shared/gestion/cronograma-enlaces";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import { ACTIVIDAD_VACIA, type ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { diasEntre, fechaPe, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { type Lectura, numero, proyectoDe, texto } from "../filas";
import { segun } from "../item-control";
import { type EstadoAmpliacion, plazoCalculado } from "./ampliaciones-plazos";
import { APROBADAS } from "./ampliaciones-tramite";
import {
  type ActividadAtrasada,
  finDe,
  finLaborable,
  resumenContractual,
  tareasDe,
} from "./cronograma-contrato";
import { dia } from "./observar";
import { terminoDe } from "./suspensiones";

// ——— Insertar actividades ———

export interface ActividadFragnet {
  /**
   * Must not match any code in the schedule or any inserted earlier in the same list, compared in
   * normalised form.
   */
  codigo: string;
  nombre?: string;
  /** Días laborables. */
  duracion: number;
  /** La actividad del cronograma que espera a esta. */
  sucesora?: string;
  /** Si faltan, las que tenía la sucesora. */
  predecesoras?: string;
  /** No empieza antes de esta fecha. */
  desde?: string;
}

/** Al final de la primera jerarquía. */
const ORDEN_FINAL = 1_000_000;

const conCodigo = (
  actividades: readonly ActividadGestion[],
  codigo: string,
): ActividadGestion | undefined => {
  // Both sides are normalised, so a code typed in another case finds its activity. Insertion uses
  // this same search to detect duplicates, which keeps the two rules in step.
  const buscado = normalizarCodigo(codigo);
  return actividades.find(a => normalizarCodigo(a.codigo) === buscado);
};

/**
 * An empty code is valid and means that nothing waits for the new activity. A code that was given
 * but cannot be used raises an error, so that the link is not silently lost.
 */
function sucesoraDe(actividades: readonly ActividadGestion[], codigo: string): ActividadGestion | undefined {
  if (!codigo) return undefined;
  const sucesora = conCodigo(actividades, codigo);
  if (!sucesora) throw new ErrorUsuario(`La actividad ${codigo} no está en el cronograma.`);
  // Only tasks can receive the link, so a summary is refused even though its code exists.
  if (esResumen(sucesora)) throw new ErrorUsuario(`La actividad ${codigo} es un resumen: indique una tarea.`);
  return sucesora;
}

/** Otro documento con las actividades nuevas entre las predecesoras de su sucesora y ella. */
export function insertarFragnet(
  documento: DocumentoGestion,
  fragnet: readonly ActividadFragnet[],
): DocumentoGestion {
  // A local variable that is replaced on every turn; the array in the document is never modified.
  let { actividades } = documento;
  // Each turn works on the result of the previous one. An activity can therefore name as its
  // successor one inserted earlier in the list, but not one that comes later.
  for (const { nombre = "", duracion, predecesoras, desde, ...datos } of fragnet) {
    const codigo = texto(datos.codigo);
    if (!codigo) throw new ErrorUsuario("Indique el código de la actividad del fragnet.");
    // Written as a negated condition so that NaN is refused too: a plain "duracion < 0" would let
    // it through. Zero is accepted.
    if (!(Number.isFinite(duracion) && duracion >= 0))
      throw new ErrorUsuario(`Revise la duración del fragnet ${codigo}.`);
    if (conCodigo(actividades, codigo))
      throw new ErrorUsuario(`El código ${codigo} del fragnet ya existe en el cronograma.`);
    // Looked up before the list is rebuilt, because the new activity copies the predecessors its
    // successor has now, without the link about to be added.
    const sucesora = sucesoraDe(actividades, texto(datos.sucesora));
    // With ?? an empty string of predecessors is respected and only a missing one inherits. The
    // order grows with the list: after three activities the first insertion gets 1,000,003 and the
    // next 1,000,004.
    const nueva: ActividadGestion = {
      ...ACTIVIDAD_VACIA,
      id: `fragnet-${codigo}`,
      codigo,
      nombre,
      duracion,
      predecesoras: predecesoras ?? sucesora?.predecesoras ?? "",
      orden: ORDEN_FINAL + actividades.length,
      desde: dia(desde),
    };
    // Compares by identity, so the successor has to come from this same array. Dropping blanks
    // before joining avoids a leading comma: with no predecessors the result is "F", not ", F".
    const conNueva = (a: ActividadGestion): ActividadGestion =>
      a === sucesora ? { ...a, predecesoras: [texto(a.predecesoras), codigo].filter(Boolean).join(", ") } : a;
    actividades = [...actividades.map(conNueva), nueva];
  }
  return { ...documento, actividades };
}

// ——— La ruta crítica, antes y después ———

interface Actividad {
  codigo: string;
  nombre: string;
}

interface RutaCritica {
  /** Fecha ISO; vacía sin actividades. */
  fin: string;
  /**
   * The same end measured in working days, so that two schedules can be subtracted without
   * counting Sundays or other days off.
   */
  finLaborable: number;
  criticas: readonly Actividad[];
}

function rutaCritica(documento: DocumentoGestion): RutaCritica {
  const tareas = tareasDe(documento);
  // Ordered by early start, with the code breaking ties so that the text comes out the same each
  // time. filter returns a new array, so sorting leaves tareas in its own order.
  const criticas = tareas
    .filter(({ critica }) => critica)
    .sort((a, b) => a.temprano - b.temprano || (a.codigo < b.codigo ? -1 : 1))
    .map(({ codigo, nombre }) => ({ codigo, nombre }));
  return { fin: finDe(tareas), finLaborable: finLaborable(tareas), criticas };
}

export interface ImpactoFragnet {
  antes: RutaCritica;
  despues: RutaCritica;
  /** Días calendario que se mueve el fin. */
  dias: number;
  diasLaborables: number;
  fragnet: readonly ActividadFragnet[];
  texto: string;
}

/**
 * The arrows follow the order of start, not the links: two critical activities that run in
 * parallel also appear one after the other.
 */
const cadena = ({ criticas }: RutaCritica): string => criticas.map(({ codigo }) => codigo).join(" → ") || "—";

/**
 * Schedules the document twice, as it stands and with the insertion, and subtracts the ends.
 * Errors from insertarFragnet or from the scheduling are passed on to the caller.
 */
export function impactoFragnet(
  documento: DocumentoGestion,
  fragnet: readonly ActividadFragnet[],
): ImpactoFragnet {
  const antes = rutaCritica(documento);
  const despues = rutaCritica(insertarFragnet(documento, fragnet));
  // With no end date on one side there is nothing to subtract, and the shift counts as zero.
  const dias = antes.fin && despues.fin ? diasEntre(antes.fin, despues.fin) : 0;
  // The rounding to six decimals removes the residue left by subtracting fractions, which would
  // otherwise show up in the text.
  const diasLaborables = roundHalfAwayFromZero(despues.finLaborable - antes.finLaborable, 6);
  const insertadas = fragnet.map(
    ({ codigo, duracion, sucesora }) =>
      `${codigo} (${duracion} días laborables${sucesora ? `, antes de ${sucesora}` : ""})`,
  );
  const efecto =
    dias > 0
      ? `el fin se mueve ${dias} ${segun(dias, "día", "días")} calendario (${diasLaborables} laborables)`
      : "el fin no cambia: la holgura absorbe la causal";
  return {
    antes,
    despues,
    dias,
    diasLaborables,
    fragnet: fragnet.map(actividad => ({ ...actividad })),
    texto: `Ruta crítica antes: ${cadena(antes)} (fin del cronograma ${fechaPe(antes.fin)}). Con el fragnet ${insertadas.join(", ")}: ${cadena(despues)} (fin ${fechaPe(despues.fin)}); ${efecto}.`,
  };
}

// ——— La causal de una ampliación ———

export type RutaCriticaAmpliacion =
  { sinCronograma: true; texto: "sin cronograma" } | { error: string } | ImpactoFragnet;

/** La causal como una actividad antes de la primera que afecta. Lo que falte se dice: nunca falla. */
export function rutaCriticaAmpliacion(
  documento: DocumentoGestion | null,
  fila: Readonly<Fila<"ampliaciones">>,
): RutaCriticaAmpliacion {
  if (!documento) return { sinCronograma: true, texto: "sin cronograma" };
  const codigo = texto(fila.cod);
  // The first figure present wins, in the order approved, supervisor, requested. An approved zero
  // counts as present and ends in the error below, without falling back to what was requested.
  const dias = numero(fila.dias_apr) ?? numero(fila.dias_sup) ?? numero(fila.dias_sol) ?? 0;
  if (dias <= 0)
    return {
      error: `La ampliación ${codigo} no tiene días (aprobados, del supervisor o solicitados).`,
    };
  // Keeps the order in which the codes were written and takes the first that is a task of this
  // schedule; unknown codes and summaries are passed over without an error.
  const sucesora = texto(fila.criticas)
    .split(/[,;\r\n]/)
    .map(escrito => escrito.trim())
    .filter(Boolean)
    .map(escrito => conCodigo(documento.actividades, escrito))
    .find(actividad => actividad && !esResumen(actividad));
  if (!sucesora)
    return {
      error: `Registre en «Actividades críticas afectadas» de ${codigo} el código de la actividad del cronograma que la causal retrasa.`,
    };
  // Scheduling and insertion can both throw, for instance when the extension's code already names
  // an activity; here that turns into an error value.
  try {
    const causal = dia(fila.f_ini);
    const programada = tareasDe(documento).find(({ id }) => id === sucesora.id)?.inicio;
    // Without a date for the cause, the days are counted from the planned start of the successor,
    // and failing that from the start of the plan.
    const desde = causal || programada || documento.config.inicio;
    const fechas = calendarioPlan(documento);
    // Turns calendar days into working days by subtracting positions in the calendar; the final
    // day is excluded. From the 9th, 10 days reach the 19th, and the 9th, the 11th to the 16th and
    // the 18th make 8.
    const duracion = indiceDesde(fechas, sumarDias(desde, dias)) - indiceDesde(fechas, desde);
    const nombre = `${codigo} · ${texto(fila.causal) || "Ampliación de plazo"}`.slice(0, 120);
    const actividad = { codigo, nombre, duracion, sucesora: sucesora.codigo };
    // The start restriction is set only when the cause has its own date. A start borrowed from the
    // schedule serves to measure the duration, and the predecessors then place the activity.
    return impactoFragnet(documento, [causal ? { ...actividad, desde: causal } : actividad]);
  } catch (error) {
    return { error: mensajeDe(error) };
  }
}

// ——— El plazo sin la ampliación y con ella ———

export interface CorteRutaCritica {
  plazo: number | null;
  termino: string | null;
  finCpm: string | null;
  diferencia: number | null;
  atrasadas: readonly ActividadAtrasada[];
}

export interface ComparacionRutaCritica {
  cod: string;
  dias: number;
  origen: "aprobados" | "según el supervisor" | "solicitados" | "sin días";
  /** Hay un cronograma que comparar. */
  cronograma: boolean;
  criticas: readonly Actividad[];
  antes: CorteRutaCritica;
  despues: CorteRutaCritica;
}

/**
 * For calculations whose failure means "no data": the reason is discarded, so it does not suit
 * errors the user has to see.
 */
function intentar<T>(calcular: () => T): T | null {
  try {
    return calcular();
  } catch {
    return null;
  }
}

/**
 * No activity is inserted here: the same schedule is measured against two terms, one without the
 * extension's days and one with them.
 */
export function rutaCriticaPlazo(
  sesion: Lectura,
  hoy: string,
  ampliacion: EstadoAmpliacion,
  documento: DocumentoGestion | null,
): ComparacionRutaCritica {
  const { cuenta, dias_sup, dias_sol } = ampliacion;
  const aprobada = APROBADAS.includes(ampliacion.estado);
  // The comparison with null lets a zero from the supervisor prevail over the days requested.
  const [dias, origen] = aprobada
    ? ([cuenta, "aprobados"] as const)
    : dias_sup !== null
      ? ([dias_sup, "según el supervisor"] as const)
      : dias_sol !== null
        ? ([dias_sol, "solicitados"] as const)
        : ([0, "sin días"] as const);

  const { calculado, proyecto } = plazoCalculado(sesion, hoy);
  const vigente = calculado ?? proyecto;
  // An approved extension is already inside the current term and has to be taken out: 20 - 10 =
  // 10. One that is not approved was never added, so the term stays as it is.
  const sin = vigente === null ? null : vigente - (aprobada ? cuenta : 0);
  const inicio = dia(proyectoDe(sesion)?.inicio);
  // Null both without a document and when it cannot be scheduled; the cronograma field of the
  // result tells the two apart.
  const tareas = documento && intentar(() => tareasDe(documento));
  const corte = (plazo: number | null): CorteRutaCritica => {
    const termino = terminoDe(inicio, plazo, sesion.db.listado("suspensiones")) || null;
    // The assertion on documento holds because tareas is only truthy when there is a document. If
    // the summary fails, the term is still returned, with its schedule fields empty.
    const resumen = tareas && intentar(() => resumenContractual(documento!, inicio || null, termino));
    const { finCpm = null, diferencia = null, atrasadas = [] } = resumen ?? {};
    return { plazo, termino, finCpm, diferencia, atrasadas };
  };
  // The "after" side adds back the same days, so for an approved extension it returns to the
  // current term. Without a known term both sides stay null instead of starting from zero.
  return {
    cod: ampliacion.cod,
    dias,
    origen,
    cronograma: documento !== null,
    criticas: (tareas ?? [])
      .filter(({ critica }) => critica)
      .map(({ codigo, nombre }) => ({ codigo, nombre })),
    antes: corte(sin),
    despues: corte(sin === null ? null : sin + dias),
  };
}
