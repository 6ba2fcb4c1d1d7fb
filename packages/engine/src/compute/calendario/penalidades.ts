// La mora y las otras penalidades que se descuentan en cada período.
import { texto } from "@marevia/shared/base/leer";
import type { Celda, FilaCal } from "../../tipos";
import { EOMONTH, isnum, NAE, num2, ROUND } from "../../util/xl";
import { Ctx } from "../ctx";
import { proyectoDelCierre } from "../modo-cierre";
import { penalidadAntesIgv, type ReglaPenalidad, reglaPenalidad } from "../penalidades";
import { MEDIO_CENTIMO } from "../regularizaciones";
import { type Cal, cerrados, type Regla } from "./cal";

interface Penalidades {
  regla: ReglaPenalidad;
  /** Contrato vigente con IGV. */
  monto: Celda;
  /** Otras penalidades que se descuentan en cada período. */
  otras: ReadonlyMap<number, number>;
}

function prepararPenalidades(c: Cal): Penalidades {
  const otras = new Map<number, number>();
  for (const p of c.ctx.input.penalidades) {
    // Entries without a numeric period or amount are skipped, and so are those marked for the
    // liquidation, which must not lower a monthly payment.
    if (!isnum(p.per) || !isnum(p.monto) || texto(p.momento) === "Liquidación") continue;
    // Several penalties in one period add up: 300 and 200 in period 2 are stored as 500.
    otras.set(p.per, (otras.get(p.per) ?? 0) + p.monto);
  }
  return { regla: reglaPenalidad(c.ctx), monto: c.d.xTotVig ?? NAE, otras };
}

/**
 * The cap is a fraction of the current contract with IGV: with topePct 0.1 and 135,700 it is
 * 13,570.
 */
const tope = (c: Cal): number => {
  const { regla, monto } = c.preparar(prepararPenalidades);
  return ROUND(regla.topePct * num2(monto), 2);
};

const otrasDelPeriodo = (c: Cal, n: number): number =>
  ROUND(c.preparar(prepararPenalidades).otras.get(n) ?? 0, 2);

/** Penalidades ya aplicadas que ocupan el mismo tope que las de una clase. */
function aplicadas(c: Cal, n: number, clase: "penm" | "peno", hastaEl = false): number {
  // With porTipo each class has its own cap, so just its own column counts; otherwise penm and
  // peno share one cap and both are added. hastaEl decides whether period n itself is included.
  const suyas = c.sumPrev(clase, n, hastaEl);
  if (c.preparar(prepararPenalidades).regla.porTipo) return suyas;
  return suyas + c.sumPrev(clase === "penm" ? "peno" : "penm", n, hastaEl);
}

function diasDeMora(ctx: Ctx, f: FilaCal): number {
  const { atraso, pFin, P } = ctx;
  if (!atraso || !isnum(pFin) || !isnum(f.ini) || !isnum(P.pInicio)) return 0;
  // The day before the period starts is the origin, so the subtraction counts the first day too.
  // If the term ends on day 100 and a period runs from 91 to 120, it has 20 days of delay; the
  // next one, 121 to 150, starts from 120 and has 30.
  const desde = Math.max(f.ini - 1, pFin);
  const finDeMes = EOMONTH(P.pInicio, f.per - 1);
  // Counting stops at the end of the delay when there is one, and at month end otherwise.
  // Suspended days inside the same span are then taken off, and the result never drops below zero.
  const hasta = Math.min(finDeMes, ctx.finDelAtraso() ?? finDeMes);
  return Math.max(0, Math.round(hasta - desde) - ctx.diasSuspendidosEn(desde, hasta));
}

export const diasPen: Regla = (c, f) => diasDeMora(c.ctx, f);

/** La mora que descontó un cierre se lee con sus días, aunque después cambiara el plazo. */
export function diasDelCierre(c: Cal, f: FilaCal): void {
  const { input, ultimoAvanceCompleta } = c.ctx;
  // Reads f.penm, so it must run after that column holds its final value; closures that charged no
  // delay keep the days they had.
  const cierre = isnum(f.penm) && f.penm > 0 && c.cierre(f.per);
  const proyecto = cierre && proyectoDelCierre(input.proyecto, cierre);
  if (!proyecto || f.diasPen === undefined) return;
  // El plazo no sale de las partidas ni de sus avances.
  const ctx = new Ctx({ ...input, proyecto, partidas: [], contrato: [], avances: [] });
  // The new context is built without progress records, so this value has to be carried over from
  // the real one.
  ctx.ultimoAvanceCompleta = ultimoAvanceCompleta;
  f.diasPen = diasDeMora(ctx, f);
}

export const penm: Regla = (c, f) => {
  const dias = num2(f.diasPen);
  if (dias === 0) return 0;
  const { regla, monto } = c.preparar(prepararPenalidades);
  const mora = ROUND(regla.diaria(num2(monto)) * dias, 2);
  // What is left of the cap limits the charge. With a cap of 10,000, 9,200 already applied and
  // 1,500 of delay, 800 is charged; once the cap is used up the result is 0.
  return Math.max(0, Math.min(mora, ROUND(tope(c) - aplicadas(c, f.per, "penm"), 2)));
};

export const peno: Regla = (c, f) => {
  const otras = otrasDelPeriodo(c, f.per);
  if (otras === 0) return 0;
  // aplicadas leaves out the current period, so under a shared cap the delay penalty of this same
  // month is subtracted separately. penm must therefore be computed before peno and has priority
  // over it.
  const delPeriodo = c.preparar(prepararPenalidades).regla.porTipo ? 0 : num2(f.penm);
  return Math.max(0, Math.min(otras, ROUND(tope(c) - aplicadas(c, f.per, "peno") - delPeriodo, 2)));
};

/**
 * What is discounted is limited to the money available in the period; the part that does not fit
 * is reported by penPend.
 */
const penalidad = (f: FilaCal, cabe: number): number =>
  Math.max(0, Math.min(ROUND(num2(f.penm) + num2(f.peno), 2), ROUND(cabe, 2)));

export const penAntesDelIgv: Regla = (_, f) => penalidad(f, num2(f.sub));

/**
 * The room is what remains after retention, detraction and withheld IGV, so those columns must be
 * filled in first.
 */
export const penDespuesDelIgv: Regla = (_, f) =>
  penalidad(f, num2(f.tot) - num2(f.ret) - num2(f.detr) - num2(f.rigv));

export const penPend: Regla = (_, f) => Math.max(0, ROUND(num2(f.penm) + num2(f.peno) - num2(f.pen), 2));

/** Días de atraso de un cierre que no se descontaron aunque el tope lo permitía. */
export const diasNoDesc: Regla = (c, f) => {
  const dias = num2(f.diasPen);
  if (!c.cerrado(f.per) || dias <= 0 || num2(f.penm) > 0.004) return 0;
  // Half a cent of tolerance keeps a rounding remainder in the cap from being reported as room for
  // more penalty.
  return aplicadas(c, f.per, "penm") < tope(c) - MEDIO_CENTIMO ? dias : 0;
};

export const otrasNoDesc: Regla = (c, f) => {
  if (!c.cerrado(f.per)) return 0;
  const falta = ROUND(otrasDelPeriodo(c, f.per) - num2(f.peno), 2);
  if (falta <= 0.004) return 0;
  // The closed period is included in the sum because its own peno already uses up part of the cap;
  // what is returned is the missing amount that would still fit.
  return Math.max(0, Math.min(falta, ROUND(tope(c) - aplicadas(c, f.per, "peno", true), 2)));
};

export const enValorizacion = (c: Cal): boolean => c.ctx.penVal;
/**
 * This and despuesDelIgv are both false when penVal is off, and exactly one is true when it is on.
 */
export const antesDelIgv = (c: Cal): boolean => c.ctx.penVal && penalidadAntesIgv(c.ctx);
export const despuesDelIgv = (c: Cal): boolean => c.ctx.penVal && !penalidadAntesIgv(c.ctx);

/** Hoy las penalidades van en la liquidación, pero algún cierre las descontó. */
const hayPenalidadesCerradas = (c: Cal): boolean =>
  c.v2 && !c.ctx.penVal && cerrados(c).some(n => c.crudo(n, "pen") !== 0);

export function penalidadesDelCierre(c: Cal, f: FilaCal): void {
  if (!c.cerrado(f.per) || !c.preparar(hayPenalidadesCerradas)) return;
  // Replaces the computed columns with the stored ones in closed periods, even where the stored
  // value is zero, once some closure has a nonzero pen.
  for (const col of ["pen", "penm", "peno"] as const) f[col] = c.crudo(f.per, col);
}
