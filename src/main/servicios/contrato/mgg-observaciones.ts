// Lo que se observa de un documento de mayores gastos generales.

import type { Fila } from "@marevia/shared/catalogo";
import { cita, enNoPublico, rotuloLista } from "@marevia/shared/norma/regimen";
import { numero, type Proyecto, texto } from "../filas";
import type { EstadoAmpliacion } from "./ampliaciones-plazos";
import { APROBADAS, type ClaveDePlazos } from "./ampliaciones-tramite";
import { numeroAjeno } from "./mayores-cierre";
import { observar } from "./observar";
import type { EstadoSuspension } from "./suspensiones";

/**
 * Shared with leerComprobantes in mgg.ts, which writes it on a receipt. estadoDeMgg later
 * recognises it by its "Observado" prefix, so rewording the start would silence the notice about
 * receipts that don't add up.
 */
export const FUERA_DEL_PERIODO = "Observado: fuera del período de la causal (no suma)";

/** Los orígenes que la Ley 30225 paga solo con gastos acreditados, y por qué. */
const ACREDITADOS_30225: Readonly<Record<string, string>> = {
  "Suspensión por falta de pago (R 202.3)":
    "la suspensión por falta de pago da lugar al pago de mayores gastos generales variables directamente vinculados y debidamente acreditados (RLCE 178.5)",
  "Demora en la recepción (R 212.11)":
    "por la demora en la recepción se reconocen los gastos generales debidamente acreditados en que se incurrió durante la demora (RLCE 208.16)",
  "Paralización total":
    "en una paralización total se pagan los gastos generales variables acreditados (RLCE 199.4)",
  "Suspensión de mutuo acuerdo (R 202.1)":
    "en una suspensión de mutuo acuerdo solo se reconocen los gastos necesarios para viabilizarla (RLCE 142.7)",
};
/**
 * The origin must match a key letter for letter. The hasOwn test keeps inherited names such as
 * "constructor" from returning something that is not a reason.
 */
export const razonDeAcreditar = (origen: string): string | undefined =>
  Object.hasOwn(ACREDITADOS_30225, origen) ? ACREDITADOS_30225[origen] : undefined;

/**
 * Assembled by calcularDocumento from a Vinculo plus the figures it has just worked out. Nothing
 * is looked up here, so each value must already be settled when estadoDeMgg is called.
 */
interface DatosMgg {
  fila: Readonly<Fila<"mgg">>;
  /** Su N° es de otro documento, y con él los comprobantes. */
  ajeno: boolean;
  proyecto: Proyecto;
  regimen: ClaveDePlazos;
  origen: string;
  metodo: string;
  /**
   * Defined only under Ley 30225 and for an origin that is paid through credited expenses;
   * undefined means the daily rate is acceptable.
   */
  razon: string | undefined;
  /** Aprobado sin método ni comprobantes cuando el programa aún calculaba así estos orígenes. */
  legado: boolean;
  dias: number | null;
  /** Hay gastos generales de la oferta y plazo original. */
  conBase: boolean;
  /**
   * Null when the indices are missing or not positive, or when the base changed between the two
   * months and there is no splice value.
   */
  factor: number | null;
  comprobantes: readonly { est: string }[];
  deAmpliacion: boolean;
  ampliacion: EstadoAmpliacion | undefined;
  /**
   * True when the additional work behind the extension carries its own general expenses above
   * zero.
   */
  conGgPropios: boolean;
  suspension: EstadoSuspension | undefined;
  /** Los días de todos los documentos de la misma ampliación o suspensión. */
  acumulado: { n: number; dias: number } | undefined;
}

/**
 * Turns the data of a document into its status text. The wording has effects beyond display:
 * calcularDocumento sets the amount to 0 when the text begins with "Sin mayores", so that prefix
 * must be kept for cases that pay nothing and for no others.
 */
export function estadoDeMgg(d: DatosMgg): string {
  const { fila, proyecto, regimen, origen, razon, dias, ampliacion, suspension, comprobantes } = d;
  // Methods are told apart by how their text begins, so the regime in brackets at the end does not
  // matter.
  const acredita = d.metodo.startsWith("Acreditación");
  const diario = d.metodo.startsWith("GG variable diario");
  const referencia = d.metodo.startsWith("Referencia");
  const ap = ampliacion?.cod;
  const su = suspension?.cod;
  // Without an extension this is 0, which is harmless because the checks that use it first require
  // ampliacion. For suspensions null plays that part: with no known number of days, the limits are
  // not checked.
  const concedidos = ampliacion?.cuenta ?? 0;
  const suspendidos = suspension?.dias ?? null;
  // The count n covers only documents with days above zero, so this needs two that really claim
  // days. Two of 20 days each pass alone against 30 approved days, but their sum of 40 does not.
  const varios = (d.acumulado?.n ?? 0) > 1;
  const suma = d.acumulado?.dias ?? 0;
  // Tells the two messages about a null factor apart: with Ip and Io both filled in, the one about
  // the splice applies; if either is empty, only the general one does.
  const conIndices = numero(fila.ip) !== null && numero(fila.io) !== null;
  // Origin and cause come from different lists with different wording, so they are compared only
  // on whether each concerns lack of payment. A mutual-agreement origin on a suspension with cause
  // (R 202.3) gives false against true and is reported.
  const origenPorPago = origen.includes("falta de pago");
  const causalPorPago = suspension?.causal.includes("(R 202.3)") ?? false;
  // Converts a stored list value into the label for the regime of the project, so a citation such
  // as (R 202.1) is shown as (RLCE 142.7) under Ley 30225.
  const rotulo = (valor: string | undefined) => rotuloLista(valor, proyecto);
  // A legacy document meets both the legado and the razon conditions, and its own text comes
  // earlier in the list; keep that order. The limits on days compare a null dias as 0, leaving the
  // missing value to "Falta: días".
  return observar([
    [!texto(fila.cod), "Falta: N° del documento"],
    [d.ajeno, numeroAjeno(texto(fila.cod))],
    [
      d.deAmpliacion && !ampliacion,
      "Revisar: indique la ampliación (AP) que origina los mayores gastos generales",
    ],
    [
      ampliacion && !APROBADAS.includes(ampliacion.estado),
      "Revisar: sin ampliación aprobada no hay mayores gastos generales",
    ],
    [
      ampliacion && (dias ?? 0) > concedidos,
      `Revisar: los días (${dias}) superan los aprobados en ${ap} (${concedidos})`,
    ],
    [
      ampliacion && varios && suma > concedidos,
      `Revisar: la suma acumulada de días (${suma}) de los documentos vinculados a ${ap} supera los días aprobados (${concedidos})`,
    ],
    [
      regimen === "Ley 30225" && ampliacion?.causal.startsWith("b)") && d.conGgPropios && !acredita,
      "Sin mayores gastos generales: la ampliación es para un adicional con gastos generales propios (RLCE 199.3)",
    ],
    [
      d.legado && !acredita,
      `Revisar: ${razon}; este MGG aprobado sin método ni comprobantes se calcula como se hacía antes (GG variable diario × días): registre los comprobantes y elija «Acreditación» en Método`,
    ],
    [
      razon && !acredita,
      `Revisar: ${razon}; el GG variable diario × días (RLCE 199.3 y 200) es el de la ampliación de plazo: elija «Acreditación» y registre los comprobantes`,
    ],
    [
      regimen === "Ley 32069" && diario,
      "Revisar: en la Ley 32069 se pagan los conceptos acreditados y vinculados al período (RLGCP 201.1); el GG variable diario es solo una referencia",
    ],
    [!acredita && !d.conBase, "Falta: gastos generales variables de la oferta y plazo original (Proyecto)"],
    [
      !acredita && d.factor === null && conIndices,
      "Falta: IU 39 de diciembre de 2025 (base 1992) para el empalme de base",
    ],
    [!acredita && d.factor === null, "Falta: Ip e Io (IU 39); use «Completar IU 39»"],
    [acredita && comprobantes.length === 0, "Falta: comprobantes de los gastos acreditados"],
    [comprobantes.some(({ est }) => est.startsWith("Falta")), "Revisar: comprobantes incompletos"],
    [
      origen.startsWith("Suspensión") && !suspension,
      `Revisar: indique en «Ampliación o suspensión» la suspensión del plazo (SU-01) que origina los mayores gastos generales y regístrela en Suspensiones del plazo (${cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato")})`,
    ],
    [
      suspension && origenPorPago !== causalPorPago,
      `Revisar: el origen (${rotulo(origen)}) no es la causal de la suspensión ${su} (${rotulo(suspension?.causal)})`,
    ],
    [
      suspendidos !== null && (dias ?? 0) > suspendidos,
      `Revisar: los días (${dias}) superan los de la suspensión ${su} (${suspendidos})`,
    ],
    [
      suspendidos !== null && varios && suma > suspendidos,
      `Revisar: la suma acumulada de días (${suma}) de los documentos vinculados a la suspensión ${su} supera sus días (${suspendidos})`,
    ],
    [dias === null, "Falta: días"],
    [
      origen === "Suspensión de mutuo acuerdo (R 202.1)",
      `Aviso: en una suspensión de mutuo acuerdo solo se reconocen los gastos necesarios para viabilizarla (${cita(proyecto, "RLGCP 202.1", "RLCE 142.7")})`,
    ],
    [
      referencia,
      `Aviso: estimado (GG variable diario × días); ${cita(
        proyecto,
        "no es el monto a pagar en la Ley 32069 (RLGCP 201.1)",
        "en la Ley 30225 use «GG variable diario (Ley 30225)» (RLCE 200)",
        `${enNoPublico(proyecto)} se paga lo que fije el contrato`,
      )}`,
    ],
    [
      comprobantes.some(({ est }) => est.startsWith("Observado")),
      "Aviso: hay comprobantes fuera del período que no suman",
    ],
  ]);
}
