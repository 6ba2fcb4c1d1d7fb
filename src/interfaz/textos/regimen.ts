// Lo que cambia en las pantallas con el régimen de contratación o con el país.

import { type ConRegimen, cita, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import {
  conImpuesto,
  etiquetaColegiatura,
  etiquetaIdFiscal,
  etiquetaImpuesto,
} from "@marevia/shared/texto/internacional";
import { textoCadena } from "../nucleo/formato";

/** Plazos para presentar y pagar una valorización. */
export const textoPlazosValorizacion = (obra: ConRegimen): string =>
  cita(
    obra,
    "Se presenta dentro de los tres primeros días del mes siguiente al valorizado; el supervisor informa en cinco días desde el día siguiente de presentada (RLGCP 210.2); la entidad paga hasta el último día del mes en que se presenta (RLGCP 210.3). Con observaciones, se paga el monto no cuestionado (RLGCP 210.3 y 210.4).",
    "Se presenta en los plazos que establezca el contrato (RLCE 194.6); el supervisor la aprueba y la remite a la entidad en cinco días contados desde el primer día hábil del mes siguiente al valorizado, y la entidad la paga a más tardar el último día de ese mes (RLCE 194.7). Con discrepancias, se paga la parte no controvertida (RLCE 196.1).",
    `${rotuloNoPublico(obra)}: la presentación, la revisión del supervisor y el pago de las valorizaciones siguen los plazos del contrato.`,
  ) + " Un período presentado ya no se reabre.";

export const textoMayoresCostosDirectos = (regimen: ConRegimen): string =>
  cita(
    regimen,
    "Costos directos vinculados al período que originó la ampliación, acreditados por el contratista (RLGCP 201.1).",
    "Costos directos debidamente acreditados que forman parte de la estructura de costos de la oferta y están directamente vinculados con la ampliación (RLCE 199.1 y 199.2).",
    `${rotuloNoPublico(regimen)}: los mayores costos directos se pagan según el contrato.`,
  );

export interface EntregablesLiquidacion {
  /** Entregables que condicionan el pago del saldo. */
  bloquean: readonly string[];
  /** Todo lo que falta, entregables incluidos. */
  faltan: readonly string[];
  pagoRegistrado: boolean;
}

interface FilaEntregables {
  clave: "entregables" | "otros";
  rotulo: string;
  valor: string;
  revisar: boolean;
}

export function filasEntregables(tramite: EntregablesLiquidacion, articulo: string): FilaEntregables[] {
  const { bloquean, faltan, pagoRegistrado } = tramite;
  const consecuencia = pagoRegistrado
    ? "Revisar: se registró el pago del saldo sin ellos, que son condición de ese pago"
    : "la presentación se registra; el pago del saldo a favor del contratista queda condicionado a su entrega";
  const filas: FilaEntregables[] = [
    {
      clave: "entregables",
      rotulo: `Entregables que faltan (condición del pago del saldo; ${articulo})`,
      valor: bloquean.length > 0 ? `${bloquean.join("; ")} · ${consecuencia}` : "Ninguno",
      revisar: bloquean.length > 0,
    },
  ];
  const otros = faltan.filter(requisito => !bloquean.includes(requisito));
  if (otros.length > 0) {
    filas.push({
      clave: "otros",
      rotulo: "Otros requisitos que faltan",
      valor: otros.join("; "),
      revisar: true,
    });
  }
  return filas;
}

const LARGO_NOTA = 60;

interface ResultadoEnsayo {
  resultado: string;
  criterio: string;
  /** El criterio se alinea como una cifra. */
  criterioNum: boolean;
  /** Un criterio que es una explicación va bajo la descripción, no en su columna. */
  nota: string | null;
}

/** Con sus miles y sus céntimos, como las cifras de al lado. */
const comoImporte = (texto: string): string =>
  texto
    .replace(/(?<![\d.,])\d{4,}(?![\d,])/g, entero => entero.replace(/\B(?=(?:\d{3})+$)/g, ","))
    .replace(/\.\d(?!\d)/g, "$&0");

export function resultadoEnsayo(
  fila: { readonly resultado?: unknown; readonly criterio?: unknown },
  formato: (valor: number, dec: number) => string,
): ResultadoEnsayo {
  const criterio = textoCadena(fila.criterio).trim();
  const esNota = criterio.length > LARGO_NOTA && criterio.includes(" ");
  const { resultado } = fila;
  // Frente a un texto, lo que parece una cifra es el año o el número de una opción.
  const esCifra = !esNota && typeof resultado === "number" && /^[\d\s.,%≥≤<>=±–-]+$/.test(criterio);
  const sinDecimales = (criterio === "0" || esNota) && Number.isInteger(resultado);
  return {
    resultado:
      typeof resultado === "number" ? formato(resultado, sinDecimales ? 0 : 2) : textoCadena(resultado),
    criterio: esNota ? "—" : esCifra ? comoImporte(criterio) : criterio,
    criterioNum: esCifra,
    nota: esNota ? criterio : null,
  };
}

/** El rótulo de un campo del proyecto con el impuesto y los documentos del país elegido. */
export function rotuloInternacional(clave: string, etiqueta: string, internacional: boolean): string {
  if (!internacional) return etiqueta;
  const impuesto = etiquetaImpuesto();
  switch (clave) {
    case "igv":
      return impuesto;
    case "igv_motivo":
      return `Motivo de exención (${impuesto} 0 %)`;
    case "ruc":
      return `${etiquetaIdFiscal()} del contratista`;
    case "resp_cip":
      return `${etiquetaColegiatura()} del residente / director`;
    case "sup_cip":
      return `${etiquetaColegiatura()} del supervisor / interventor`;
    case "prov":
      return "Estado / Región / Provincia";
    case "dist":
      return "Ciudad / Municipio";
    case "ad_con_igv":
      return `Adelantos con ${impuesto}`;
    case "pen_igv":
      return `Descuento de penalidades respecto al ${impuesto}`;
    default:
      return conImpuesto(etiqueta).replace(/\bRUC\b/g, () => etiquetaIdFiscal());
  }
}
