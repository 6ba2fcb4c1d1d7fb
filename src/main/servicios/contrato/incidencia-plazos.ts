// El trámite de un adicional, etapa por etapa, y desde cuándo vale la autorización de la Contraloría.

import {
  calendarioHabil,
  diasEntre,
  fechaPe,
  type Habiles,
  venceCalendario,
} from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { type Leible, leer } from "../filas";
import { dia, enDias, observar } from "./observar";

type Registro = Leible<"modif_docs">;

/**
 * One stage ready to show: its two dates, what it took, its limit and the verdict.
 */
export interface EtapaPlazo {
  etapa: string;
  /** Fechas ISO; vacías cuando faltan. */
  desde: string;
  hasta: string;
  /**
   * Null while either date is missing; negative when the end precedes the start.
   */
  dias: number | null;
  plazo: string;
  vence: string;
  /** Vacío si no hay qué juzgar, "OK" o lo observado, que empieza por su gravedad. */
  est: string;
  cita: string;
}

export interface OpcionesPlazos {
  regimen: string;
  /** El calendario o los días no laborables de la obra. */
  habiles?: Habiles | string | null;
  /** Sin él no se mira lo que ya venció. */
  hoy?: string;
  /** El nivel de aprobación pide a la Contraloría. */
  requiereCgr?: boolean;
}

type CampoFecha =
  "f_necesidad" | "f_informe_sup" | "f_presenta" | "f_opinion_sup" | "res_fecha" | "cgr_sol" | "cgr_resp";

/**
 * Template of a stage, measured from the de field to the a field. Without habiles the period runs
 * in calendar days.
 */
interface Etapa {
  etapa: string;
  de: CampoFecha;
  a: CampoFecha;
  /** Sin él la norma no fija plazo. */
  plazo: number | null;
  habiles?: true;
  /** RLGCP y RLCE. */
  norma: readonly [string, string];
}

/**
 * Shared by the stage and by autorizacionCgr, so the deadline shown and the start of silence
 * cannot drift apart.
 */
const PLAZO_CONTRALORIA = 15;

/**
 * Counts from f_necesidad, as EXPEDIENTE does: both periods run in parallel and a late report does
 * not push back the file.
 */
const INFORME: Etapa = {
  etapa: "Informe del supervisor",
  ...{ de: "f_necesidad", a: "f_informe_sup", plazo: 5 },
  norma: ["RLGCP 194.2 b", "RLCE 205.2"],
};
/**
 * These 15 days are the base; plazosAdicional adds the extension.
 */
const EXPEDIENTE: Etapa = {
  etapa: "Expediente del adicional",
  ...{ de: "f_necesidad", a: "f_presenta", plazo: 15 },
  norma: ["RLGCP 194.2 d", "RLCE 205.4"],
};
const OPINION: Etapa = {
  etapa: "Opinión del supervisor",
  ...{ de: "f_presenta", a: "f_opinion_sup", plazo: 10 },
  norma: ["RLGCP 194.2 e", "RLCE 205.4"],
};
/** Según quién elabora el expediente; el supervisor no opina sobre el suyo. */
const OPINIONES: Readonly<Record<string, readonly Etapa[]>> = {
  Entidad: [{ ...OPINION, plazo: null, norma: ["RLGCP 194.2 d", "RLGCP 194.2 d"] }],
  Contratista: [{ ...OPINION, etapa: "Pronunciamiento de la supervisión" }],
  Supervisor: [],
};
/**
 * Starts from the supervisor's opinion, so plazosAdicional changes the starting field when there
 * is no such opinion.
 */
const RESOLUCION: Etapa = {
  etapa: "Resolución",
  ...{ de: "f_opinion_sup", a: "res_fecha", plazo: 12, habiles: true },
  norma: ["RLGCP 194.2 f", "RLCE 205.6"],
};
const SOLICITUD: Etapa = {
  etapa: "Solicitud a la Contraloría",
  ...{ de: "res_fecha", a: "cgr_sol", plazo: 5, habiles: true },
  norma: ["Directiva 003-2026-CG/SCP 7.1.3", ""],
};
const PRONUNCIAMIENTO: Etapa = {
  etapa: "Pronunciamiento de la Contraloría",
  ...{ de: "cgr_sol", a: "cgr_resp", plazo: PLAZO_CONTRALORIA, habiles: true },
  norma: ["Ley 32069, art. 64.4; Directiva 003-2026-CG/SCP 7.2 y 7.4 a", "RLCE 206.2 y 206.3"],
};

/**
 * Assembles the stages that apply to the regime and to whoever prepares the file, then judges each
 * one on its own against the dates in the register.
 */
export function plazosAdicional(registro: Registro, opciones: OpcionesPlazos): EtapaPlazo[] {
  const { regimen, hoy = "", requiereCgr = false } = opciones;
  const habiles = calendarioHabil(opciones.habiles);
  const { txt, monto } = leer<"modif_docs">(registro);
  const es30225 = regimen === "Ley 30225";
  const privada = claveRegimen(regimen) === "Privado";
  // Under Ley 30225 the file is treated as the contractor's, whatever the register says.
  const elabora = es30225 ? "Contratista" : txt("elabora");
  // A negative extension counts as none. The registered value is kept apart from the applied one
  // because Ley 30225 ignores it but still has to report it.
  const registrada = Math.max(0, monto("prorroga_dias"));
  const prorroga = es30225 ? 0 : registrada;
  // The Contraloría's stages appear when the approval level demands them or a request is already
  // dated; never in private works.
  const conContraloria = !privada && (requiereCgr || dia(txt("cgr_sol")) !== "");

  // The order is the one shown. A blank or unknown author falls back to the supervisor's ordinary
  // opinion, and when the supervisor prepares the file the resolution counts from its
  // presentation.
  const etapas: readonly Etapa[] = [
    INFORME,
    { ...EXPEDIENTE, plazo: EXPEDIENTE.plazo! + prorroga },
    ...(OPINIONES[elabora] ?? [OPINION]),
    elabora === "Supervisor" ? { ...RESOLUCION, de: "f_presenta" } : RESOLUCION,
    ...(conContraloria && !es30225 ? [SOLICITUD] : []),
    ...(conContraloria ? [PRONUNCIAMIENTO] : []),
  ];
  return etapas.map(({ etapa, de, a, plazo, habiles: enHabiles = false, norma }) => {
    const [desde, hasta] = [dia(txt(de)), dia(txt(a))];
    // No deadline without a start, without a fixed period or in private works, and the later
    // checks rely on that empty value. Working days are counted by the calendar; a calendar period
    // that ends on a non-working day moves to the next working one.
    const vence =
      !desde || plazo === null || privada
        ? ""
        : enHabiles
          ? habiles.sumar(desde, plazo)
          : venceCalendario(desde, plazo, habiles);
    // In working days a reversed interval is set to -1 by hand, so both ways of counting give a
    // negative number for the check on the previous stage's date.
    const contados = () =>
      enHabiles ? (hasta < desde ? -1 : habiles.entre(desde, hasta)) : diasEntre(desde, hasta);
    const dias = desde && hasta ? contados() : null;
    const silencio = etapa === PRONUNCIAMIENTO.etapa;
    // Only for stages still open, and from the day after the deadline. An empty hoy never exceeds
    // vence, so nothing is overdue without it.
    const vencida = dias === null && vence !== "" && hoy > vence;
    const esExpediente = etapa === EXPEDIENTE.etapa;
    const fecha = fechaPe(vence);
    // The extension checks do not need any date, so they warn from the moment the extension is
    // registered. An end on the deadline day is on time, and a stage still open gets an empty
    // verdict instead of OK.
    const est = observar([
      [
        esExpediente && es30225 && registrada > 0,
        `Revisar: el RLCE 205.4 no prevé prórroga del expediente (registrada: ${registrada} días); el plazo es de 15 días`,
      ],
      [
        esExpediente && !privada && prorroga > 0 && prorroga < 15,
        `Revisar: prórroga de ${prorroga} días: la que otorga la entidad es de quince días como mínimo (RLGCP 194.2 d)`,
      ],
      [
        silencio && txt("cgr_res") === "Silencio positivo" && !hasta && vence && hoy && hoy <= vence,
        `Revisar: «Silencio positivo» registrado antes de que venza el plazo de la Contraloría (${fecha})`,
      ],
      [dias !== null && dias < 0, "Revisar: la fecha es anterior a la de la etapa previa"],
      [
        dias !== null && vence && hasta > vence,
        `Aviso: ${dias} días${enHabiles ? " hábiles" : ""}, más que el plazo (vencía el ${fecha})${silencio ? ": el silencio positivo operó al vencer" : ""}`,
      ],
      [
        vencida && silencio && !txt("cgr_res"),
        `Aviso: silencio positivo: el plazo de la Contraloría venció el ${fecha} sin pronunciamiento; regístrelo en «Resultado de la Contraloría»`,
      ],
      [
        vencida && etapa === SOLICITUD.etapa,
        `Aviso: la solicitud a la Contraloría vencía el ${fecha}: la entidad la presenta en 5 días hábiles desde la aprobación del adicional`,
      ],
      [dias === null, ""],
    ]);
    // The file has its own wording because its period already includes the extension: a bare 25
    // days would hide that it is 15 + 10.
    const escrito = esExpediente
      ? textoExpediente(es30225, prorroga)
      : plazo === null
        ? "sin plazo fijado (expediente de la entidad)"
        : `${enDias(plazo)}${enHabiles ? " hábiles" : ""}`;
    return {
      ...{ etapa, desde, hasta, dias, vence, est },
      plazo: privada ? "según contrato" : escrito,
      cita: cita(regimen, ...norma),
    };
  });
}

function textoExpediente(es30225: boolean, prorroga: number): string {
  if (es30225) return "15 días (sin prórroga)";
  return prorroga > 0
    ? `15 días + ${prorroga} de prórroga`
    : "15 días (prorrogable: 15 días como mínimo si es complejo)";
}

// ——— La Contraloría ———

interface Autorizacion {
  ok: boolean;
  /** Por qué no, entre paréntesis. */
  motivo: string;
}
const VALE: Autorizacion = { ok: true, motivo: "" };
/**
 * Adds the parentheses in one place, so callers pass the bare reason.
 */
const noVale = (motivo: string): Autorizacion => ({ ok: false, motivo: `(${motivo})` });

/** Si en esa fecha el adicional ya se puede ejecutar y valorizar. */
export function autorizacionCgr(registro: Registro | null, fecha: string, habiles: Habiles): Autorizacion {
  // The answer depends on the date asked about, not on today: the same register may be valid for
  // one day and not for the previous one.
  const { txt } = leer<"modif_docs">(registro);
  const [solicitada, respondida, autorizada] = [txt("cgr_sol"), txt("cgr_resp"), txt("cgr_fecha")].map(
    dia,
  ) as [string, string, string];
  // Valid from the given date, inclusive. An empty date sorts before any other, so an
  // authorisation registered without a date holds for every day.
  const desde = (dada: string) => (fecha >= dada ? VALE : noVale(`autorizado desde el ${fechaPe(dada)}`));
  // Silence runs only while there is a request with no dated answer.
  const enSilencio = solicitada !== "" && respondida === "";
  // A request of 27 March expires on 21 April, and silence is valid from the 22nd.
  const vence = enSilencio ? habiles.sumar(solicitada, PLAZO_CONTRALORIA) : "";
  const resultado = txt("cgr_res");
  // Goes before the rest so that neither a document nor an expired period can override a refusal.
  if (resultado === "No autoriza") return noVale("la Contraloría no lo autorizó");
  if (resultado === "Autoriza") return desde(respondida || autorizada);
  if (resultado === "Silencio positivo") {
    // With an answer dated, or with no request to count from, the period cannot be worked out and
    // the answer date rules.
    if (!enSilencio) return desde(respondida);
    return fecha > vence ? VALE : noVale(`silencio positivo desde el día siguiente al ${fechaPe(vence)}`);
  }
  // A document without a result is taken as an authorisation from its own date.
  if (txt("cgr_doc")) return desde(autorizada);
  if (!enSilencio) return noVale("no hay autorización registrada");
  // Nobody has to register the silence: past the deadline it is valid by itself. Until then the
  // reason gives the request and the expiry date.
  return fecha > vence
    ? VALE
    : noVale(`solicitada el ${fechaPe(solicitada)}; el plazo de 15 días hábiles vence el ${fechaPe(vence)}`);
}
