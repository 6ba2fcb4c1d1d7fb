// Cómo se nombra la moneda de la obra. La detracción se deposita siempre en soles.
import {
  contextoInternacional,
  esModoInternacional,
  type MonedaInternacional,
  monedaInternacionalDe,
} from "./internacional";

export const SOLES = "S/";
const DOLARES = "US$";
const ROTULO_DETRACCION = "Detracción (depósito en el Banco de la Nación)";

type Obra = { readonly moneda?: unknown; readonly tipo_cambio?: unknown } | null | undefined;

const codigoMoneda = (obra: Obra): string => String(obra?.moneda ?? "").trim();
const esDolar = (obra: Obra) => codigoMoneda(obra) === "USD";

/** La moneda del modo internacional, salvo que la obra esté expresamente en soles. */
function monIntl(obra: Obra): MonedaInternacional | null {
  const { modoInternacional, monedaInternacional } = contextoInternacional();
  if (!modoInternacional || codigoMoneda(obra).toUpperCase() === "PEN") return null;
  return monedaInternacionalDe(monedaInternacional);
}

/** Los importes no están en soles. */
export const enDolares = (obra: Obra): boolean => esDolar(obra) || monIntl(obra) !== null;

export const simboloMoneda = (obra: Obra): string =>
  monIntl(obra)?.simbolo ?? (esDolar(obra) ? DOLARES : SOLES);
export const nombreMoneda = (obra: Obra): string =>
  monIntl(obra)?.nombreLargo.toLowerCase() ?? (esDolar(obra) ? "dólares" : "soles");
export const monedaConSimbolo = (obra: Obra): string =>
  monIntl(obra)?.ficha ?? (esDolar(obra) ? "Dólares (US$)" : "Soles (S/)");

export const enSoles = (importe: string): string => `${SOLES} ${importe}`;
export const conMoneda = (titulo: string, obra: Obra): string => `${titulo} (${simboloMoneda(obra)})`;

export function tipoCambioDe(obra: Obra): number {
  const tc = obra?.tipo_cambio;
  return typeof tc === "number" && Number.isFinite(tc) && tc > 0 ? tc : 0;
}

/** Cuántos soles vale una unidad de la moneda de la obra; 0 si falta su tipo de cambio. */
export const solesPorUnidad = (obra: Obra): number => (enDolares(obra) ? tipoCambioDe(obra) : 1);

/** Un importe de la obra frente a un límite que la norma da en soles; sin tipo de cambio, como está. */
export const aSoles = (importe: number, obra: Obra): number => importe * (solesPorUnidad(obra) || 1);

export const ROTULO_RETENCION_IGV = "Retención del IGV (3 %)";
export const ROTULO_ABONO = "Neto a abonar en la cuenta del contratista";

interface Descuentos {
  readonly detr?: unknown;
  readonly rigv?: unknown;
}

/** La detracción y la retención del IGV son del Perú: en otro país solo se muestran si algo descontaron. */
export const muestraAbono = (periodo: Descuentos | undefined): boolean =>
  periodo?.detr !== undefined &&
  (!esModoInternacional() ||
    [periodo.detr, periodo.rigv].some(monto => typeof monto === "number" && monto !== 0));

export function rotuloDetraccion(obra: Obra): string {
  if (!enDolares(obra)) return ROTULO_DETRACCION;
  const tc = tipoCambioDe(obra);
  return tc
    ? `Detracción (equivalente en US$ del depósito en soles en el Banco de la Nación; tipo de cambio ${tc.toFixed(3)})`
    : "Detracción (no calculada: falta el tipo de cambio en Proyecto; se deposita en soles en el Banco de la Nación)";
}

export function fichaMoneda(obra: Obra): string {
  const intl = monIntl(obra);
  if (intl) return intl.ficha;
  if (!esDolar(obra)) return "Soles";
  const tc = tipoCambioDe(obra);
  return `Dólares (US$) · ${
    tc
      ? `tipo de cambio de la detracción: ${tc.toFixed(3)} soles por dólar`
      : "sin tipo de cambio registrado: la detracción, que se deposita en soles, no se calcula"
  }`;
}

export const monedaDoc = (obra: Obra) => ({
  simbolo: simboloMoneda(obra),
  detraccion: rotuloDetraccion(obra),
  ficha: fichaMoneda(obra),
});

/** Un texto escrito para soles, en la moneda de la obra. */
export function textoEnMoneda(texto: string, obra: Obra): string {
  if (!enDolares(obra)) return texto;
  const ficha = monIntl(obra)?.ficha ?? "Dólares";
  // Con funciones: el "$" de un símbolo es especial en un texto de reemplazo.
  return texto
    .replaceAll("(S/)", () => `(${simboloMoneda(obra)})`)
    .replaceAll("S/ ", () => `${simboloMoneda(obra)} `)
    .replace(/\bsoles\b/g, () => nombreMoneda(obra))
    .replace(/\bSoles\b/g, () => ficha);
}
