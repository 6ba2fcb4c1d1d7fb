// Lo que se lee del trámite de la recepción: hasta cuándo hay para cada paso y qué permite devolver.

import type { Vistas } from "../../../../respuestas";
import { fechaDmaOGuion, numeroOGuion } from "../../../nucleo/formato";
import type { Dato } from "../ListaDatos";

/**
 * Derived from the response type of the view, so a change there shows up here as a type error.
 */
export type DatosRecepcion = Vistas["recepcion"];
type Estado = DatosRecepcion["estado"];

/**
 * Exact comparison: every other regime, an empty one included, takes the other branch wherever
 * this is used.
 */
const deLey30225 = ({ regimen }: Estado): boolean => regimen === "Ley 30225";

/**
 * Explains a term that arrives already calculated; the minimum is not worked out here. With
 * plazoSub 10, plazoSubDecimal 9.5 and another regime than Ley 30225, it reads "10 días (el menor
 * entre 1/10 del plazo vigente, 9.5, y 40 días)".
 */
function plazoSubsanacion(estado: Estado): string {
  const { plazoSub, plazoSubDecimal, criterioSub } = estado;
  if (plazoSub === null) return "—";
  const tope = deLey30225(estado) ? 45 : 40;
  // An empty criterion stays empty, so the semicolon appears only when there is text after it.
  const criterio = criterioSub && `; ${criterioSub}`;
  return `${plazoSub} días (el menor entre 1/10 del plazo vigente, ${numeroOGuion(plazoSubDecimal, 1)}, y ${tope} días${criterio})`;
}

/** Lo retenido y la fianza solo bajan cuando no quedan penalidades por descontar. */
function garantias(estado: Estado): Dato[] {
  const { penPorDeducir, devolucionEnEspera, devolucionRetencion, fianzaMinima } = estado;
  const fianza = "Fianza de fiel cumplimiento mínima (5 %)";
  // Under Ley 30225 both rows are fixed text and the pending penalties are not looked at, hence
  // the early return.
  if (deLey30225(estado)) {
    return [
      {
        rotulo: "Devolución de la retención",
        valor: "Con el consentimiento de la liquidación (RLCE 149.1 y 149.5)",
      },
      { rotulo: fianza, valor: "No se reduce: hasta el consentimiento de la liquidación (RLCE 149.1)" },
    ];
  }
  const pendientes = `${numeroOGuion(penPorDeducir)} de penalidades sin deducir de las valorizaciones`;
  const debe = penPorDeducir > 0;
  // With 800 to deduct and 5000 on hold, the retention reads "5,000.00: no procede todavía, hay
  // 800.00 de…". If there is a debt but nothing on hold, the row falls back to
  // devolucionRetencion. The bond needs only the debt to be shown as not reduced.
  return [
    {
      rotulo: "Devolución de la retención (5 %)",
      valor:
        debe && devolucionEnEspera !== null
          ? `${numeroOGuion(devolucionEnEspera)}: no procede todavía, hay ${pendientes} (RLGCP 183.2 a y 183.3)`
          : numeroOGuion(devolucionRetencion),
    },
    {
      rotulo: fianza,
      valor: debe ? `No se reduce todavía: hay ${pendientes} (RLGCP 183.2 a)` : numeroOGuion(fianzaMinima),
    },
  ];
}

/**
 * The array order is the order on screen. The late-days label has three forms: final, provisional
 * with the reception known but the correction date lacking, and provisional at the cut-off date.
 * The value sets the counted days beside those registered in Proyecto, with null shown as 0.
 */
function plazosPublicos(estado: Estado, diasRegistrados: number | null): Dato[] {
  const hasta = (rotulo: string, fecha: string | null): Dato => ({ rotulo, valor: fechaDmaOGuion(fecha) });
  return [
    hasta("Certificado del supervisor hasta", estado.limCertificado),
    hasta("Designación del comité hasta", estado.limComite),
    hasta("Verificación hasta", estado.limVerificacion),
    { rotulo: "Plazo de subsanación", valor: plazoSubsanacion(estado) },
    hasta("Subsanar hasta", estado.limSubsanacion),
    {
      rotulo: estado.moraProvisional
        ? estado.recepcion
          ? "Días de mora hasta la recepción (falta la fecha de subsanación)"
          : `Días de mora provisional al ${fechaDmaOGuion(estado.corteMora)}`
        : "Días de mora en la subsanación",
      valor: `${estado.diasMoraSub} (en Proyecto: ${diasRegistrados ?? 0})`,
    },
    hasta("Opinión del supervisor hasta", estado.limOpinion2),
    hasta("Nueva verificación hasta", estado.limVerif2),
    ...garantias(estado),
    {
      rotulo: "INFOBRAS hasta / Formato 09 hasta",
      valor: `${fechaDmaOGuion(estado.limInfobras)} / ${fechaDmaOGuion(estado.limFormato09)}`,
    },
  ];
}

/**
 * publico and privado are tested separately, so a work that is neither keeps only the observations
 * row.
 */
export function datosDelEstado({ estado, diasMoraRegistrados }: DatosRecepcion): Dato[] {
  const { publico, privado, obs, finResponsabilidad } = estado;
  // The charge is mentioned only when its cost is not zero; the same figure is attributed to the
  // client in a private work and to the entity otherwise.
  const conCargo =
    obs.costoEntidad === 0
      ? ""
      : ` · subsanadas por ${privado ? "el cliente" : "la entidad"} con cargo: ${numeroOGuion(obs.costoEntidad)}`;
  return [
    ...(publico ? plazosPublicos(estado, diasMoraRegistrados) : []),
    ...(privado
      ? [{ rotulo: "Fin de la responsabilidad (5 años)", valor: fechaDmaOGuion(finResponsabilidad) }]
      : []),
    {
      rotulo: "Observaciones",
      valor: `${obs.total} (${obs.pendientes} pendientes o en discrepancia)${conCargo}`,
    },
  ];
}

/** La mora que el programa cuenta todavía no es la de las penalidades. */
export const moraSinLlevar = ({ estado, diasMoraRegistrados }: DatosRecepcion): boolean =>
  estado.publico && estado.diasMoraSub !== (diasMoraRegistrados ?? 0);
