// Lo que los adelantos y el reajuste dejan para la liquidación del contrato.
import { r2 } from "@marevia/shared/base/round";
import type {
  Celda,
  ColumnaCal,
  Dato,
  FilaCal,
  FilaReajusteDiferido,
  ParteAmortizacionPendiente,
} from "../../tipos";
import { chk, eq, isnum, num2, siNumero } from "../../util/xl";
import { periodoDe } from "../avances";
import { cierreGuardado } from "../cerrados";
import { type Ctx, conReajuste } from "../ctx";
import { modoDelCierre } from "../modo-cierre";
import { totalCerrado } from "./comun";

interface Adelanto {
  nombre: ParteAmortizacionPendiente["adelanto"];
  monto: Celda;
  fecha: Celda;
  /** Columnas del calendario con su amortización, su deducción y el factor de ella. */
  amort: ColumnaCal;
  ded: ColumnaCal;
  factor: ColumnaCal;
}

const adelantosDe = ({ P, v2 }: Ctx): Adelanto[] => {
  const todos: Adelanto[] = [
    { nombre: "directo", monto: P.pAdDir, fecha: P.pFAdDir, amort: "adir", ded: "ddir", factor: "fdd" },
    {
      nombre: "para materiales",
      monto: P.pAdMat,
      fecha: P.pFAdMat,
      amort: "amat",
      ded: "dmat",
      factor: "fdm",
    },
    { nombre: "por avance", monto: P.pAdAv, fecha: P.pFAdAv, amort: "aav", ded: "dav", factor: "fda" },
  ];
  return todos.filter(a => v2 || a.nombre !== "por avance");
};

/** Lo que falta amortizar de un adelanto después de las valorizaciones cerradas. */
export const pendienteDeAmortizar = (
  ctx: Ctx,
  filas: readonly FilaCal[],
  monto: Celda,
  amortizacion: ColumnaCal,
): number => Math.max(0, r2(num2(monto) - totalCerrado(ctx, filas, amortizacion)));

type Criterio = Pick<ParteAmortizacionPendiente, "criterio" | "per" | "factor">;

/**
 * El factor con que se deduce el reajuste de lo pendiente: el de la última valorización que amortizó el
 * adelanto o, si ninguna lo hizo, el de la última desde su entrega.
 */
function buscarFactor(ctx: Ctx, a: Adelanto, cerradas: readonly FilaCal[]): Criterio {
  const delAnterior = [...cerradas].reverse();
  for (const f of delAnterior) {
    const amortizado = f[a.amort];
    const deducido = f[a.ded];
    if (!isnum(amortizado) || amortizado <= 0 || !isnum(deducido)) continue;
    const factor = f[a.factor];
    return { criterio: "amortizado", per: f.per, factor: isnum(factor) ? factor : deducido / amortizado };
  }
  const entrega = periodoDe(ctx, a.fecha as Dato);
  const desdeEntrega = delAnterior.filter(f => !isnum(entrega) || f.per >= entrega);
  const ultima = desdeEntrega.find(f => isnum(f[a.factor]));
  if (ultima) return { criterio: "ultima", per: ultima.per, factor: num2(ultima[a.factor]) };
  return { criterio: desdeEntrega.length > 0 ? "sin" : "nada", per: null, factor: 0 };
}

/** Deducción del reajuste que corresponde a lo que las valorizaciones cerradas no amortizaron. */
export function reajusteAmortizacionPendiente(
  ctx: Ctx,
  filas: readonly FilaCal[],
): { total: number; partes: ParteAmortizacionPendiente[] } {
  const seDeduce = conReajuste(ctx) && eq(ctx.P.pDedAd, "Sí");
  const cerradas = filas.filter(f => f.estado === "Cerrado");
  const partes = adelantosDe(ctx).map((a): ParteAmortizacionPendiente => {
    const pendiente = pendienteDeAmortizar(ctx, filas, a.monto, a.amort);
    const criterio: Criterio =
      seDeduce && pendiente > 0 ? buscarFactor(ctx, a, cerradas) : { criterio: "nada", per: null, factor: 0 };
    return { adelanto: a.nombre, pendiente, ...criterio, monto: r2(pendiente * criterio.factor) };
  });
  return { total: r2(partes.reduce((s, p) => s + p.monto, 0)), partes };
}

/** El reajuste de cada período cerrado que se paga en la liquidación y no en su valorización. */
export function reajusteDiferidoPorPeriodo(ctx: Ctx, filas: readonly FilaCal[]): FilaReajusteDiferido[] {
  const diferidos: FilaReajusteDiferido[] = [];
  for (const f of filas) {
    if (f.estado !== "Cerrado" || !isnum(chk(f.reaj))) continue;
    const cierre = cierreGuardado(ctx, f.per);
    const pagado = cierre?.reaj_dif !== "Sí";
    if (pagado && !ctx.reajDif) continue;

    const base = pagado
      ? 0
      : r2(siNumero(f.reaj) - siNumero(f.ddir) - siNumero(f.dmat) - siNumero(f.dav) - siNumero(f.dr));
    const cobrado = siNumero(f.rreg);
    const reg = ctx.reajDif ? siNumero(f.rsug) - (pagado ? cobrado : 0) : cobrado;
    const neto = r2(base + r2(reg));
    const tasaIgv = (cierre && modoDelCierre(cierre, ctx.input.proyecto).igv) ?? num2(ctx.P.pIGV);
    const igv = r2(neto * tasaIgv);
    diferidos.push({ per: f.per, pagado, base, reg: r2(reg), neto, tasaIgv, igv, total: r2(neto + igv) });
  }
  return diferidos;
}
