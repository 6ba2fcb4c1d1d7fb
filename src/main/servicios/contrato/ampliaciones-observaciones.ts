// Lo que se observa de una ampliación. La primera palabra del texto dice su gravedad a los controles.

import type { Fila } from "@marevia/shared/catalogo";
import { diasEntre, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { texto } from "../filas";
import type { AmpliacionLeida, MarcoDePlazos, Tramite } from "./ampliaciones-tramite";
import { dia, observar } from "./observar";

/** El sustento de la ampliación que solo anota una diferencia de plazo. */
export const SIN_DETALLE = "Ampliación sin detalle";

/**
 * Everything about one extension that its own row cannot tell. The caller resolves it beforehand,
 * so the function below looks nothing up and its answer depends just on its arguments.
 */
export interface EntornoAmpliacion {
  marco: MarcoDePlazos;
  /** El documento de modificación que la origina. */
  vinculado: Readonly<Fila<"modif_docs">> | undefined;
  /** La primera de las demás cuya causal se superpone; sin código, vacío. */
  superpuesta: string | null;
  /**
   * Read solely to decide whether a claim for delayed reception still lacks its reception dates.
   */
  conRecepcion: boolean;
}

/**
 * Turns one extension into the single sentence shown as its status. It builds a list of condition
 * and message pairs and hands it to observar, which yields the first message whose condition
 * holds, or "OK" when none does. The position of a pair is therefore its priority, and inserting
 * one in the wrong place hides those beneath it.
 */
export function estadoDeAmpliacion(
  fila: Readonly<Fila<"ampliaciones">>,
  a: AmpliacionLeida,
  tramite: Tramite,
  { marco, vinculado, superpuesta, conRecepcion }: EntornoAmpliacion,
): string {
  const { proyecto, clave, hoy } = marco;
  // The limits are empty strings when they do not run: without a request neither the supervisor
  // nor the entity has one. ficta is null when there is no tacit approval, while 0 means there is
  // one for zero days, so the two must never be tested by mere falsiness.
  const { norma, limSol, limSup, limEnt, tarde, ficta, prematura, cuenta } = tramite;
  // Picks the article that fits the regime of the project, so that one message serves them all;
  // the optional third text covers private contracts.
  const segun = (rlgcp: string, rlce: string, privado?: string) => cita(proyecto, rlgcp, rlce, privado);
  const citaFicta = segun("RLGCP 200.1 d", "RLCE 198.2 y 198.4");
  // Zero days from the supervisor is still an opinion, hence the comparison with null; a
  // truthiness test would credit a rejected request to what the contractor asked for.
  const fuente = a.opinion && a.delSupervisor !== null ? "lo informado por el supervisor" : "lo solicitado";

  // Once cause, start, resolution and its date are all present, the «sin detalle» mark in the row
  // stops asking for documents.
  const documentada = a.causal && a.inicio && a.resolucion && a.resuelta;
  const porDocumento = a.porAdicional || a.porMetrados;
  // Either date is enough: that of the resolution or that of the authorisation.
  const conDocumentoAprobado = dia(vinculado?.res_fecha) || dia(vinculado?.as_aut_fecha);
  const enTramite = a.estado === "En trámite";
  // Exact match, so the tacit approval does not enter here; it has its own flag and its own
  // messages.
  const aprobada = a.estado === "Aprobada";
  // Denegarla es lo que corresponde a una solicitud tardía.
  const porResolver = tarde && a.estado !== "Denegada";
  const esFicta = a.estado === "Aprobada (ficta)";
  // Both ends count: from 6 to 17 July diasEntre gives 11 and the delay is 12 days. It stays null
  // while either date is missing, which disables the check that uses it.
  const lapso = a.inicio && a.fin ? diasEntre(a.inicio, a.fin) + 1 : null;

  // Later pairs lean on earlier ones having failed. The linked document must exist before its date
  // is demanded, a zero tacit approval is caught before the general one, and the plain «En
  // trámite» comes last as the fallback. Dates are compared as year-month-day text with a strict
  // sign, so the due day itself is still on time. Limits that may be empty are tested first,
  // because any date is greater than an empty string.
  return observar([
    [!a.cod, "Falta: N° de la ampliación"],
    [
      (texto(fila.sust) === SIN_DETALLE && !documentada) || !a.causal,
      "Revisar: documente la causal, las fechas y la resolución",
    ],
    [porDocumento && !a.vinculado, "Revisar: indique el adicional o el mayor metrado de la causal"],
    [
      porDocumento && !vinculado,
      `Revisar: ${a.vinculado} no tiene su fila en «Documentos de modificación» (Modificaciones), con ese N° y la fecha de su resolución o de su autorización: regístrela para vincular la ampliación`,
    ],
    [
      porDocumento && !conDocumentoAprobado,
      `Revisar: ${a.vinculado} está en «Documentos de modificación» sin la fecha de su resolución o de su autorización: regístrela en Modificaciones`,
    ],
    [!a.inicio, "Falta: inicio de la causal"],
    [a.fin && a.fin < a.inicio, "Revisar: el fin de la causal es anterior a su inicio"],
    [
      !a.fin && fila.parcial !== "Sí",
      `Falta: fin de la causal (o marque «ampliación parcial» si no tiene fecha prevista de fin, ${segun("RLGCP 200.2", "RLCE 198.6", "según el contrato")})`,
    ],
    [
      porResolver && clave === "Ley 32069",
      `Revisar: solicitud extemporánea (vencía el ${fechaPe(limSol)}): se tiene por no presentada (RLGCP 200.1 a)`,
    ],
    [
      porResolver,
      `Revisar: solicitud fuera de los 15 días desde el fin de la causal (vencía el ${fechaPe(limSol)}; RLCE 198.1)`,
    ],
    [
      prematura && a.resuelta,
      `Revisar: la entidad resolvió el ${fechaPe(a.resuelta)}, dentro de su plazo (hasta el ${fechaPe(limEnt)}): no hay aprobación ficta (${citaFicta}); registre lo que resolvió («Aprobada» o «Denegada»)`,
    ],
    [
      prematura,
      `Revisar: «Aprobada (ficta)» antes de que venza el plazo de la entidad (${fechaPe(limEnt)}): la aprobación ficta opera solo si la entidad no se pronuncia dentro de su plazo (${citaFicta}); mientras tanto la ampliación está en trámite y no suma al plazo`,
    ],
    [
      esFicta && ficta !== null && a.aprobados !== null && a.aprobados !== ficta,
      `Revisar: la aprobación ficta es de ${ficta} días (${fuente}; ${citaFicta}) y se registraron ${a.aprobados}: al plazo suman ${ficta}`,
    ],
    [
      esFicta && ficta === 0,
      `Aviso: por el silencio de la entidad rige lo informado por el supervisor: improcedente (0 días; ${citaFicta}); no suma al plazo`,
    ],
    [(aprobada || esFicta) && cuenta <= 0, "Falta: días aprobados"],
    [aprobada && !a.porRecepcion && !(a.resolucion && a.resuelta), "Falta: N° y fecha de la resolución"],
    [
      a.aprobados !== null && a.solicitados !== null && a.aprobados > a.solicitados,
      "Revisar: los días aprobados superan los solicitados",
    ],
    [
      a.porRecepcion && !conRecepcion,
      `Revisar: registre en Recepción las fechas de la recepción que sustentan la demora (${norma})`,
    ],
    [
      a.porRecepcion && lapso !== null && (a.aprobados ?? 0) > lapso,
      `Revisar: los días aprobados (${a.aprobados}) superan el lapso de la demora (del ${fechaPe(a.inicio)} al ${fechaPe(a.fin)}: ${lapso} días; ${norma})`,
    ],
    [
      a.porRecepcion && enTramite,
      `Aviso: el lapso de la demora en la recepción se adiciona al plazo de ejecución por mandato del ${norma}: regístrela como «Aprobada» con los días de la demora`,
    ],
    [
      enTramite && ficta === 0,
      `Revisar: venció el plazo de la entidad (${fechaPe(limEnt)}) sin pronunciamiento: rige lo informado por el supervisor, que la declaró improcedente (0 días; ${citaFicta}). No amplía el plazo: regístrela como «Denegada»`,
    ],
    [
      enTramite && ficta !== null,
      `Revisar: venció el plazo de la entidad (${fechaPe(limEnt)}) sin pronunciamiento: queda aprobada en forma ficta con ${ficta} días (${fuente}). Regístrela como «Aprobada (ficta)»`,
    ],
    [
      aprobada && limEnt && a.resuelta > limEnt,
      `Revisar: la resolución (${fechaPe(a.resuelta)}) es posterior al plazo de la entidad (${fechaPe(limEnt)}): ya había operado la aprobación ficta con ${ficta ?? "—"} días`,
    ],
    [
      superpuesta !== null,
      `Revisar: el período de la causal se superpone con ${superpuesta || "otra ampliación"}: cada causal se tramita por separado y los días no se suman dos veces (${segun("RLGCP 200.5", "RLCE 198.5", "según el contrato")})`,
    ],
    [
      clave === "Ley 30225" && fila.prorroga === "Sí",
      "Aviso: el RLCE (198.1) no prevé la prórroga para presentar la solicitud: el plazo es de 15 días desde el fin de la causal",
    ],
    [
      enTramite && limSup && !a.opinion && hoy > limSup,
      `Aviso: venció el plazo del supervisor (${fechaPe(limSup)}); la entidad resuelve sin su opinión (${segun("RLGCP 200.1 c", "RLCE 198.3")})`,
    ],
    [
      enTramite && !a.solicitud && limSol && hoy > limSol,
      `Vencido el ${fechaPe(limSol)}: no se presentó la solicitud dentro de su plazo`,
    ],
    [
      enTramite && !a.solicitud,
      limSol ? `Pendiente: la solicitud vence el ${fechaPe(limSol)}` : "Pendiente: solicitud",
    ],
    [enTramite, limEnt ? `En trámite: la entidad resuelve hasta el ${fechaPe(limEnt)}` : "En trámite"],
  ]);
}
