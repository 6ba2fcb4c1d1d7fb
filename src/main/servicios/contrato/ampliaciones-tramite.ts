// El trámite de una ampliación de plazo: hasta cuándo actúa cada uno y qué días suma al plazo.

import type { Fila } from "@marevia/shared/catalogo";
import { diasEntre, type Habiles, venceCalendario } from "@marevia/shared/norma/plazos-habiles";
import { cita, conCliente, noPublicoMin, regimenDe } from "@marevia/shared/norma/regimen";
import { leer, type Proyecto } from "../filas";
import { dia } from "./observar";

/**
 * "Privado" is the fallback for whatever regimenDe does not report as one of the two laws. It has
 * no entry in PROCEDIMIENTOS, so those projects get no computed deadlines.
 */
export type ClaveDePlazos = "Ley 32069" | "Ley 30225" | "Privado";

/** Qué ley fija los plazos; sin régimen registrado no los fija ninguna, aunque las citas sean del RLGCP. */
export function claveDePlazos(proyecto: { readonly regimen?: unknown } | null): ClaveDePlazos {
  const regimen = regimenDe(proyecto);
  return regimen === "Ley 32069" || regimen === "Ley 30225" ? regimen : "Privado";
}

/** Los estados de una ampliación que suma días al plazo. */
export const APROBADAS: readonly string[] = ["Aprobada", "Aprobada (ficta)"];
/**
 * Serves both as the ceiling and as the default, since diasProrroga falls back to it when the
 * number is missing or out of range.
 */
const PRORROGA_MAXIMA = 10;

type Ampliacion = Readonly<Partial<Fila<"ampliaciones">>>;

/** Días hábiles que se añaden al plazo para presentar la solicitud. */
function diasProrroga(fila: Ampliacion): number {
  const { txt, num } = leer<"ampliaciones">(fila);
  if (txt("prorroga") !== "Sí") return 0;
  const dias = num("prorroga_dias");
  // With "Sí" marked, a value between 1 and 10 is kept without its fraction, so 4.7 gives 4. An
  // empty value, 0 or 12 all give 10.
  return dias !== null && dias >= 1 && dias <= PRORROGA_MAXIMA ? Math.trunc(dias) : PRORROGA_MAXIMA;
}

interface Procedimiento {
  norma: string;
  solicitud(base: string, prorroga: number, habiles: Habiles): string;
  /** Días hábiles de la entidad desde la opinión del supervisor. */
  entidad: number;
}
/**
 * Partial on purpose of the type: looking up "Privado" yields undefined, and tramiteDe then leaves
 * limSol, limSup and limEnt empty.
 */
const PROCEDIMIENTOS: { readonly [C in ClaveDePlazos]?: Procedimiento } = {
  "Ley 32069": {
    norma: "RLGCP 200.1",
    // The extension lengthens the same run of business days, so 4 granted days make it 14 from the
    // base date.
    solicitud: (base, prorroga, habiles) => habiles.sumar(base, 10 + prorroga),
    entidad: 10,
  },
  "Ley 30225": {
    norma: "RLCE 198",
    // This limit runs in calendar days and ignores the extension, which is why cronologia counts
    // what is left of it with calendarioHasta.
    solicitud: (base, _, habiles) => venceCalendario(base, 15, habiles),
    entidad: 15,
  },
};
const DIAS_SUPERVISOR = 5;

export interface EtapaAmpliacion {
  etapa: string;
  /** Fechas ISO; vacías si no las hay. */
  fecha: string;
  /**
   * Empty for plain events and when the deadline cannot be worked out; cumple is then "—".
   */
  limite: string;
  cumple: string;
}

export interface Tramite {
  norma: string;
  limSol: string;
  limSup: string;
  limEnt: string;
  /** La solicitud llegó fuera de plazo. */
  tarde: boolean;
  /** Días de la aprobación ficta, cuando la entidad dejó vencer su plazo. */
  ficta: number | null;
  /** Se registró como ficta antes de que venciera ese plazo. */
  prematura: boolean;
  /** Días que suma al plazo. */
  cuenta: number;
  etapas: readonly EtapaAmpliacion[];
}

export interface MarcoDePlazos {
  proyecto: Proyecto;
  clave: ClaveDePlazos;
  habiles: Habiles;
  hoy: string;
}

/** Como se lee una ampliación en todos los cálculos. */
export function leerAmpliacion(fila: Ampliacion) {
  const { txt, num } = leer<"ampliaciones">(fila);
  const causal = txt("causal");
  return {
    cod: txt("cod"),
    causal,
    estado: txt("estado") || ("En trámite" as const),
    vinculado: txt("vinculado"),
    resolucion: txt("resolucion"),
    solicitados: num("dias_sol"),
    delSupervisor: num("dias_sup"),
    aprobados: num("dias_apr"),
    inicio: dia(fila.f_ini),
    fin: dia(fila.f_fin),
    notificacion: dia(fila.f_notif),
    solicitud: dia(fila.f_solicitud),
    opinion: dia(fila.f_opinion),
    resuelta: dia(fila.res_fecha),
    /** Se suma al plazo por mandato, sin solicitud. */
    porRecepcion: causal.startsWith("Demora en la recepción"),
    porAdicional: causal.startsWith("b)"),
    porMetrados: causal.startsWith("c)"),
  };
}
export type AmpliacionLeida = ReturnType<typeof leerAmpliacion>;

/**
 * An ordinary approval counts its approved days, or 0 if they were not written. For "Aprobada
 * (ficta)" the computed ficta wins over the approved figure on the row; any other state counts 0.
 */
function diasQueCuentan(a: AmpliacionLeida, ficta: number | null, prematura: boolean): number {
  if (a.estado === "Aprobada") return a.aprobados ?? 0;
  if (a.estado !== "Aprobada (ficta)") return 0;
  if (ficta !== null) return ficta;
  // Reached when no ficta could be computed. One registered before the entity's deadline expired
  // adds nothing yet; otherwise the row's own figures are tried in order: approved, supervisor's,
  // requested.
  return prematura ? 0 : (a.aprobados ?? a.delSupervisor ?? a.solicitados ?? 0);
}

/**
 * The limits form a chain: the end of the causal gives limSol, the request date gives limSup, and
 * limSup or a timely opinion gives limEnt. Whether limEnt has expired then decides ficta, and with
 * it the days counted, so the order of these steps matters.
 */
export function tramiteDe(fila: Ampliacion, a: AmpliacionLeida, marco: MarcoDePlazos): Tramite {
  const { proyecto, clave, habiles, hoy } = marco;
  const procedimiento = a.porRecepcion ? undefined : PROCEDIMIENTOS[clave];
  // For a "b)" causal outside "Ley 30225", the request period starts at the notification date when
  // there is one, instead of at the end of the causal.
  const desdeNotificacion = clave !== "Ley 30225" && a.porAdicional && a.notificacion !== "";
  const base = desdeNotificacion ? a.notificacion : a.fin;

  const limSol = procedimiento && base ? procedimiento.solicitud(base, diasProrroga(fila), habiles) : "";
  const limSup = procedimiento && a.solicitud ? habiles.sumar(a.solicitud, DIAS_SUPERVISOR) : "";
  // Dates are ISO strings, so comparing them as text compares them in time. An opinion given on
  // the limit day is still on time.
  const opinionATiempo = a.opinion !== "" && a.opinion <= limSup;
  // A late or missing opinion does not postpone the entity's deadline: its days then run from
  // limSup.
  const limEnt =
    procedimiento && limSup ? habiles.sumar(opinionATiempo ? a.opinion : limSup, procedimiento.entidad) : "";

  // A row without a request date is not late, because an empty string sorts before any date.
  const tarde = limSol !== "" && a.solicitud > limSol;
  // With limEnt at 2024-06-10, a resolution dated that day is in time and one dated 2024-06-11 is
  // not. Without a resolution, hoy takes its place, so the result can change from one day to the
  // next.
  const vencio = limEnt !== "" && (a.resuelta || hoy) > limEnt;
  // The supervisor's figure needs a dated opinion, though not a timely one. With 20 days requested
  // and 15 in a dated opinion, ficta is 15; without the date it is 20.
  const informados = a.opinion && a.delSupervisor !== null ? a.delSupervisor : a.solicitados;
  const ficta = vencio && !tarde ? informados : null;
  const prematura = a.estado === "Aprobada (ficta)" && limEnt !== "" && !vencio && !tarde;
  const norma = a.porRecepcion
    ? cita(proyecto, "RLGCP 212.11", "RLCE 208.16", "según el contrato")
    : (procedimiento?.norma ?? `Según el contrato (${noPublicoMin(proyecto)})`);
  const limites = { norma, limSol, limSup, limEnt };
  return {
    ...limites,
    tarde,
    ficta,
    prematura,
    cuenta: diasQueCuentan(a, ficta, prematura),
    etapas: cronologia(fila, a, limites, desdeNotificacion, marco),
  };
}

// ——— Cronología ———

const entreParentesis = (prefijo: string, valor: string): string => (valor ? ` (${prefijo}${valor})` : "");

function cronologia(
  fila: Ampliacion,
  a: AmpliacionLeida,
  { norma, limSol, limSup, limEnt }: Pick<Tramite, "norma" | "limSol" | "limSup" | "limEnt">,
  desdeNotificacion: boolean,
  { clave, habiles, hoy, proyecto }: MarcoDePlazos,
): EtapaAmpliacion[] {
  const { txt } = leer<"ampliaciones">(fila);
  const habilesHasta = (limite: string) => `${habiles.entre(hoy, limite)} días hábiles`;
  const calendarioHasta = (limite: string) => `${diasEntre(hoy, limite)} días`;
  const hecho = (etapa: string, fecha: string): EtapaAmpliacion => ({
    etapa,
    fecha,
    limite: "",
    cumple: "—",
  });
  const plazo = (etapa: string, fecha: string, limite: string, faltan = habilesHasta): EtapaAmpliacion => {
    // The order of the checks matters: without a limit there is nothing to judge even if the date
    // exists, and a recorded date is judged by itself, whatever hoy is.
    const cumple = () => {
      if (!limite) return "—";
      if (fecha) return fecha <= limite ? "En plazo" : "Fuera de plazo";
      return hoy > limite ? "Vencido" : `Pendiente (${faltan(limite)})`;
    };
    return { etapa, fecha, limite, cumple: cumple() };
  };

  const etapas: EtapaAmpliacion[] = [];
  if (a.inicio)
    etapas.push(hecho(`Inicio de la causal${entreParentesis("asiento ", txt("as_ini"))}`, a.inicio));
  if (a.fin) etapas.push(hecho(`Fin de la causal${entreParentesis("asiento ", txt("as_fin"))}`, a.fin));
  if (desdeNotificacion) etapas.push(hecho("Notificación de la aprobación del adicional", a.notificacion));
  if (a.porRecepcion) {
    etapas.push(hecho(`Demora en la recepción: se adiciona al plazo (${norma})`, ""));
  } else {
    // The extension is shown just under "Ley 32069", the one procedure whose request limit adds
    // it.
    const prorroga = clave === "Ley 32069" ? diasProrroga(fila) : 0;
    const conProrroga = prorroga > 0 ? ` (con prórroga de ${prorroga} días hábiles)` : "";
    const faltan = clave === "Ley 30225" ? calendarioHasta : habilesHasta;
    etapas.push(plazo(`Solicitud del contratista${conProrroga}`, a.solicitud, limSol, faltan));
    if (clave !== "Privado") etapas.push(plazo("Opinión del supervisor o inspector", a.opinion, limSup));
  }
  const resolucion = conCliente("Resolución de la entidad", proyecto) + entreParentesis("", a.resolucion);
  // Added in every case; when the delay is in the reception, limEnt is empty and the stage shows
  // its date without a verdict.
  etapas.push(plazo(resolucion, a.resuelta, limEnt));
  return etapas;
}
