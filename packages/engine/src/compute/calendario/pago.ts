// De la valorización a lo que se paga: subtotal, IGV, retención de garantía y abono.
import { garantiaTodosLosPagos } from "../../entrada";
import type { FilaCal } from "../../tipos";
import { add, blank, eq, num2, ROUND, sub } from "../../util/xl";
import { detraccion, type Pago, pagoActual, pagoAlCerrar, retencionIgv } from "../pagos";
import { type Cal, cerrados, type Regla } from "./cal";
import { antesDelIgv, despuesDelIgv } from "./penalidades";

/** Sin redondear en la versión 1: montos que se anulan deben dar 0, no un resto negativo. */
export const subtotal: Regla = (c, f) => {
  // Sums column by column through sub, so each deduction is taken from the running amount and the
  // result still goes through c.cent in both exits.
  const quitar = (
    monto: number,
    columnas: readonly ("ddir" | "dmat" | "adir" | "amat" | "aav" | "dav" | "dr")[],
  ) => columnas.reduce((s, col) => sub(s, num2(f[col])), monto);
  // With reajDif the adjustment stays out of this subtotal: neither f.reaj nor its deductions ddir
  // and dmat enter, and rreg, dav and dr are left out too.
  if (c.ctx.reajDif) return c.cent(quitar(num2(f.v), ["adir", "amat", "aav"]));
  const bruto = quitar(add(num2(f.v), num2(f.reaj)), ["ddir", "dmat", "adir", "amat"]);
  // Version 2 also takes off aav, dav and dr here; rreg is added last in both versions, after the
  // deductions.
  return c.cent(add(c.v2 ? quitar(bruto, ["aav", "dav", "dr"]) : bruto, num2(f.rreg)));
};

/**
 * igv and total both start from this base, so a penalty charged before the tax lowers the IGV and
 * the total together.
 */
const baseImponible = (c: Cal, f: FilaCal): number =>
  antesDelIgv(c) ? num2(f.sub) - num2(f.pen) : num2(f.sub);

export const igv: Regla = (c, f) => ROUND(baseImponible(c, f) * num2(c.ctx.P.pIGV), 2);

export const total: Regla = (c, f) => c.cent(baseImponible(c, f) + num2(f.igv));

interface Pagos {
  actual: Pago;
  /** Rige en los cierres que no guardaron su pago. */
  alCerrar: Pago | null;
  conRetencionIgv: boolean;
}

function prepararPagos(c: Cal): Pagos {
  // The closing-time payment rules are worked out just when some closed period lacks a stored
  // abono; otherwise alCerrar stays null and pagoDelPeriodo falls back to the current ones.
  const sinPago = cerrados(c).some(n => c.pago(n, "abono") === null);
  const actual = pagoActual(c.ctx);
  const alCerrar = sinPago ? pagoAlCerrar(c.ctx) : null;
  // A closure that really withheld IGV keeps the withholding on even if today's settings no longer
  // ask for it.
  const retuvo = cerrados(c).some(n => (c.pago(n, "rigv") ?? 0) !== 0);
  return {
    actual,
    alCerrar,
    conRetencionIgv: c.v2 && (actual.retIgv || alCerrar?.retIgv === true || retuvo),
  };
}

export const conRetencionIgv = (c: Cal): boolean => c.preparar(prepararPagos).conRetencionIgv;

function pagoDelPeriodo(c: Cal, n: number): Pago {
  const { actual, alCerrar } = c.preparar(prepararPagos);
  return alCerrar && c.cerrado(n) && c.pago(n, "abono") === null ? alCerrar : actual;
}

/** La garantía de fiel cumplimiento se retiene en partes iguales de los pagos que faltan. */
function cuotaDeGarantia(c: Cal, f: FilaCal, tasa: number): number {
  const { xTotOri, xTotVig = xTotOri } = c.d;
  const { pNP } = c.ctx;
  const garantia = ROUND(tasa * Math.max(num2(xTotOri), num2(xTotVig)), 2);
  const plazo = num2(pNP);
  // Depending on the project, the guarantee is spread over all payments or the first half of them,
  // with at least one. With a plazo of 7, half gives 3 payments.
  const pagos = garantiaTodosLosPagos(c.ctx.input.proyecto) ? plazo : Math.max(1, Math.floor(plazo / 2));
  const saldo = ROUND(garantia - c.sumPrev("ret", f.per), 2);
  // The balance is divided again in each period, so a shortfall rolls forward. A guarantee of
  // 9,000 in 3 payments asks 3,000 in period 1; if just 1,000 fitted, period 2 asks 8,000 / 2 =
  // 4,000. Past the last planned payment, the whole balance is due, which also avoids dividing by
  // zero.
  const cuota = f.per > pagos ? saldo : ROUND(saldo / (pagos - f.per + 1), 2);
  const cabe = num2(f.tot) - detraccion(c.ctx, f.tot!);
  return Math.max(0, Math.min(cuota, cabe));
}

export const retencion: Regla = (c, f) => {
  const { pRet, pRetBase, pRetTope } = c.ctx.P;
  const tasa = num2(pRet);
  if (tasa === 0) return 0;
  if (c.ctx.garantiaV2()) return cuotaDeGarantia(c, f, tasa);
  const monto = ROUND(num2(eq(pRetBase, "Subtotal sin IGV") ? f.sub : f.tot) * tasa, 2);
  const maximo = num2(pRetTope);
  // A maximum of zero or less means no cap. With a cap of 5,000 and 4,800 already retained, a
  // computed 500 is cut to 200.
  return Math.max(0, maximo > 0 ? Math.min(monto, ROUND(maximo - c.sumPrev("ret", f.per), 2)) : monto);
};

export const detraido: Regla = (c, f) =>
  blank(f.tot) ? "" : detraccion(c.ctx, f.tot!, pagoDelPeriodo(c, f.per));

export const igvRetenido: Regla = (c, f) =>
  blank(f.tot) ? "" : retencionIgv(c.ctx, f.tot!, f.detr!, pagoDelPeriodo(c, f.per));

/**
 * Penalties are subtracted here just when they go after the IGV; those taken before it already
 * lowered f.tot through baseImponible, and subtracting them again would charge them twice.
 */
export const neto: Regla = (c, f) =>
  despuesDelIgv(c) ? ROUND(num2(f.tot) - num2(f.ret) - num2(f.pen), 2) : c.cent(num2(f.tot) - num2(f.ret));

export const abono: Regla = (_, f) =>
  blank(f.neto) ? "" : ROUND(num2(f.neto) - num2(f.detr) - num2(f.rigv), 2);
