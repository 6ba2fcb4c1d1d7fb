// Lo que se retiene del pago de una valorización: la detracción y la retención del IGV.

import { texto } from "@marevia/shared/base/leer";
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Opcion } from "@marevia/shared/catalogo";
import { ACCION_PARAMETRO } from "@marevia/shared/cierres/anotaciones";
import type { Celda } from "../tipos";
import { esPositivo, isnum, numText } from "../util/xl";
import type { Ctx } from "./ctx";

/** Parámetros de la obra que deciden cómo se paga. */
export const CAMPOS_PAGO = ["comprobante", "moneda", "tipo_cambio", "detraccion", "ret_igv"] as const;

type CampoPago = (typeof CAMPOS_PAGO)[number];
type ValoresPago = { readonly [campo: string]: unknown };

export interface Pago {
  comprobante: string;
  moneda: string | null;
  tipoCambio: number;
  /** Tasa de la detracción, como fracción. */
  detr: number;
  retIgv: boolean;
}

const BOLETA = "Boleta de venta" satisfies Opcion<"proyecto", "comprobante">;
/** Montos en soles hasta los que no se detrae ni se retiene. */
const MINIMO_AFECTO = 700;
const TASA_RETENCION_IGV = 0.03;

const noNegativo = (v: unknown): number => Math.max(0, isnum(v) ? v : (numText(texto(v)) ?? 0));

export const pagoDe = (ctx: Ctx, v: ValoresPago): Pago => ({
  comprobante: texto(v.comprobante),
  moneda: texto(v.moneda) || null,
  tipoCambio: noNegativo(v.tipo_cambio),
  detr: noNegativo(v.detraccion),
  retIgv: ctx.v2 && texto(v.ret_igv) === "Sí",
});

export const pagoActual = (ctx: Ctx): Pago => pagoDe(ctx, ctx.input.proyecto);

const esCampoPago = (campo: unknown): campo is CampoPago => CAMPOS_PAGO.includes(campo as CampoPago);

function instante(fecha: unknown): number {
  const t = Date.parse(texto(fecha));
  return Number.isNaN(t) ? Number.POSITIVE_INFINITY : t;
}

/** Los parámetros de los cierres que no guardaron su pago: los de antes del primer cambio registrado. */
export function pagoAlCerrar(ctx: Ctx): Pago {
  const cambios = ctx.input.registro
    .filter(
      r => r.tabla === "proyecto" && texto(r.accion).startsWith(ACCION_PARAMETRO) && esCampoPago(r.campo),
    )
    .map(r => ({ campo: r.campo as CampoPago, antes: r.antes, t: instante(r.fecha), ord: r.ord }))
    .sort((a, b) => (a.t === b.t ? a.ord - b.ord : a.t < b.t ? -1 : 1));
  const valores: { [C in CampoPago]?: unknown } = {};
  for (const campo of CAMPOS_PAGO) valores[campo] = ctx.input.proyecto[campo];
  for (const { campo, antes } of cambios.reverse()) valores[campo] = antes === "(vacío)" ? null : antes;
  return pagoDe(ctx, valores);
}

const enSoles = (p: Pago): boolean => p.moneda === null || p.moneda === "PEN";

/** El depósito va en soles enteros, también cuando se factura en otra moneda. */
export function detraccion(ctx: Ctx, total: Celda, pago: Pago = pagoActual(ctx)): number {
  if (pago.comprobante === BOLETA || !isnum(total) || pago.detr <= 0) return 0;
  const cambio = enSoles(pago) ? 1 : pago.tipoCambio;
  if (total * cambio <= MINIMO_AFECTO) return 0;
  const deposito = roundHalfAwayFromZero(total * cambio * pago.detr, 0);
  return enSoles(pago) ? deposito : r2(deposito / cambio);
}

/** Solo se retiene lo que no se detrajo. */
export function retencionIgv(ctx: Ctx, total: Celda, detraido: Celda, pago: Pago = pagoActual(ctx)): number {
  if (!pago.retIgv || !isnum(total) || esPositivo(detraido)) return 0;
  const cambio = enSoles(pago) ? 1 : pago.tipoCambio;
  return total * cambio > MINIMO_AFECTO ? r2(total * TASA_RETENCION_IGV) : 0;
}
