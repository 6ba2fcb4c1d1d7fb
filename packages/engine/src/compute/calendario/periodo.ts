// Cada período del calendario: estado, fechas, programado, valorización, reajuste con su K y costo real.
import { normDate } from "../../entrada";
import type { Celda, FilaCal } from "../../tipos";
import {
  add,
  blank,
  chk,
  DATE,
  div,
  EOMONTH,
  eq,
  isErr,
  isnum,
  le,
  MESES,
  MONTH,
  NAE,
  num2,
  ROUND,
  SUM,
  str,
  text00,
  YEAR,
} from "../../util/xl";
import { ejecutadoPorPeriodo } from "../avances";
import { finDelCierre } from "../bases-cierre";
import { reajusteDeFormula } from "../reglas-v2";
import { MEDIO_CENTIMO } from "../regularizaciones";
import type { Cal, Regla } from "./cal";
import { costoProgramado, ultimoProgramado } from "./costos-por-formula";

/** El período está dentro del plazo, o la obra no tiene uno registrado. */
const enPlazo = (c: Cal, n: number): boolean => le(n, c.ctx.pNP);

/**
 * Being closed wins over everything else. Past the term, a period counts as delay just if
 * atrasoPer accepts it and it is not after the cut-off.
 */
export const estado: Regla = (c, { per }) => {
  const { pNP, Corte } = c.ctx;
  if (c.cerrado(per)) return "Cerrado";
  if (!isnum(pNP)) return "Sin plazo";
  if (per > pNP) return c.ctx.atrasoPer(per) && le(per, Corte) ? "Atraso" : "Fuera de plazo";
  return le(per, Corte) ? "Abierto" : "Programado";
};

export const inicio: Regla = (c, { per }) => {
  const { pInicio } = c.ctx.P;
  if (!isnum(pInicio)) return "";
  // The first period starts on the real start date and the rest on the first of the month: a start
  // on 15 January gives 1 March for period 3. The month number may exceed 12, so this relies on
  // DATE carrying it into the next year.
  return per === 1 ? pInicio : DATE(YEAR(pInicio), MONTH(pInicio) + per - 1, 1);
};

export const fin: Regla = (c, { per }) => {
  const { pFin, pNP, pCulm, pUlt, atraso, P } = c.ctx;
  if (!isnum(P.pInicio)) return "";
  const cierre = c.v2 && c.cerrado(per) ? c.cierre(per) : undefined;
  const guardado = cierre && finDelCierre(cierre);
  // In version 2, the end date stored by a closure wins over the dates computed below, so a later
  // change of term does not move it.
  if (guardado) return normDate(guardado);
  const finDeMes = EOMONTH(P.pInicio, per - 1);
  // The last period of the term ends on pFin if there is no delay. With delay it runs to month end
  // while there is no completion date, or to completion if that falls earlier but after pFin;
  // completion on or before pFin leaves pFin.
  if (isnum(pFin) && per === pNP) {
    if (!atraso) return pFin;
    if (!isnum(pCulm)) return finDeMes;
    return pCulm > pFin ? Math.min(finDeMes, pCulm) : pFin;
  }
  // In the last delay period, a completion date inside the month cuts it short.
  const culmina = c.ctx.atrasoPer(per) && per === pUlt && isnum(pCulm) && pCulm <= finDeMes;
  return culmina ? pCulm : finDeMes;
};

export const mes: Regla = (c, f) => {
  // A closed period keeps the label it was closed with; the others derive it from f.fin, so fin
  // must be computed first. A blank end date gives a label such as P3.
  if (c.cerrado(f.per)) return str(c.guardado(f.per, "mes"));
  return blank(f.fin) ? `P${f.per}` : `${MESES[MONTH(f.fin) - 1]}-${text00(YEAR(f.fin) % 100)}`;
};

export const cdp: Regla = (c, { per }) => {
  const guardado = c.cerrado(per) ? c.guardado(per, "cdprog") : null;
  // A numeric amount stored at closing wins over the current programme; without one, delay periods
  // programme nothing.
  if (isnum(guardado)) return guardado;
  return c.ctx.atrasoPer(per) ? 0 : c.programa(per);
};

export const cdpa: Regla = (c, { per: n }) => {
  // Adds up to and including this period, taking executed cost where cuentaLoEjecutado says so and
  // programmed cost elsewhere. It needs cde and cdp already filled in for all those rows.
  const acumulado = SUM(c.filas.slice(0, n).map(f => (c.cuentaLoEjecutado(f.per, n) ? f.cde : f.cdp)));
  // A total that is not finite means there is no last month to complete, and the minimum then
  // leaves the accumulated sum as it is. With a total of 100,000 and stretches adding up to
  // 99,999.98, the last programmed month returns 100,000.
  const entero = c.topeProgramado(n, c.programaEntero);
  const fin = Number.isFinite(entero) ? ultimoProgramado(c, per => costoProgramado(c, per)) : 0;
  // Lo que no completan los tramos toca al último mes del programa.
  return fin > 0 && fin <= n && !c.cuentaLoEjecutado(fin, n) ? entero : Math.min(acumulado, entero);
};

const avancesPorPeriodo = (c: Cal) => ejecutadoPorPeriodo(c.ctx, c.d.avRows);

export const cde: Regla = (c, { per }) => {
  // An empty string marks periods after the cut-off or outside both term and delay; it differs
  // from 0, which means a period that counts but had no progress. k and cr depend on that
  // difference.
  if (!le(per, c.ctx.Corte) || !(enPlazo(c, per) || c.ctx.atrasoPer(per))) return "";
  if (!c.ctx.cfgOK) throw NAE;
  return c.cent(num2(c.preparar(avancesPorPeriodo).get(per)));
};

/** Gastos generales sin pasar de lo que el contrato vigente reconoce. */
const conTope = (monto: number, saldo: number): number =>
  monto > 0 ? Math.min(monto, Math.max(0, ROUND(saldo, 2))) : monto;

export const gg: Regla = (c, f) => {
  const { ajusteGg, ggFijo, ggTope } = c.d;
  const ajuste = ajusteGg ? ajusteGg(f.per) : 0;
  const tope = ggTope === undefined ? null : num2(ggTope);
  const previo = tope === null ? 0 : c.sumPrev("gg", f.per);
  // Without ggTope nothing is limited. conTope lets negative amounts through untouched, so a
  // downward adjustment still applies when the cap is exhausted.
  const limitar = (monto: number) => (tope === null ? monto : conTope(monto, tope - previo));
  if (!ggFijo) return limitar(ROUND(num2(f.cde) * num2(c.ctx.P.pGG) + ajuste, 2));

  const { per, ggf, tasaV } = ggFijo;
  // The fixed part is charged once, in the period named by ggFijo; every other period carries just
  // the variable part.
  const fijo = per === f.per ? ggf : 0;
  const variable = ROUND(num2(f.cde) * tasaV + ajuste, 2);
  if (tope === null) return ROUND(fijo + variable, 2);
  // Takes the fixed part out of the previous sum once its period has passed, leaving just the
  // variable part already charged.
  const variablePrevio = ROUND(per < f.per ? previo - ggf : previo, 2);
  // The variable part may not use the room kept for ggf, even before that is charged. With a cap
  // of 10,000, ggf of 4,000 in period 1 and 9,000 accumulated, variablePrevio is 5,000 and 1,000
  // is left, so a variable of 1,500 becomes 1,000. The outer limit then checks fixed and variable
  // together.
  return limitar(ROUND(fijo + conTope(variable, tope - ggf - variablePrevio), 2));
};

export const ut: Regla = (c, f) => {
  const ajuste = c.d.ajusteUt ? c.d.ajusteUt(f.per) : 0;
  return ROUND(num2(f.cde) * num2(c.ctx.P.pUT) + ajuste, 2);
};

export const valorizacion: Regla = (c, f) => c.cent(num2(f.cde) + num2(f.gg) + num2(f.ut));

export const k: Regla = (c, f) => {
  const vigente = () => (c.conReajuste ? chk(c.kDe(f.per)) : 1);
  // The K does not depend on the amount executed, so it can still be shown when f.cde is an error.
  // This check comes before the blank and zero ones.
  if (isErr(f.cde) && (c.v2 || c.ctx.entradaIu1)) return vigente();
  if (blank(f.cde)) return "";
  // A period with no executed cost has a neutral K of 1, matching seReajusta, which gives it no
  // adjustment.
  return eq(f.cde, 0) ? 1 : vigente();
};

const seReajusta = (c: Cal, f: FilaCal): boolean => c.conReajuste && !eq(f.cde, 0);

/** Reajuste de lo valorizado con un K del contrato; cada fórmula adicional reajusta su base con el suyo. */
export function reajustar(c: Cal, f: FilaCal, kContrato: Celda): number {
  const bases = c.adicionales(f.per);
  // The additional bases are taken out of the main one so that no amount is adjusted twice. With a
  // total base of 100,000, 20,000 of it additional, and a contract K of 1.05, the contract part is
  // 80,000 × 0.05 = 4,000, and the additional formulas add theirs with their own K.
  const principal = c.baseK(f) - bases.reduce((s, b) => s + b.base, 0);
  const propio = ROUND(principal * (num2(kContrato) - 1), 2);
  return ROUND(propio + sumarReajustes(c, f), 2);
}

const sumarReajustes = (c: Cal, f: FilaCal): number =>
  c.adicionales(f.per).reduce((s, b) => s + reajusteDeFormula(b.base, b.k), 0);

export const reaj: Regla = (c, f) => (seReajusta(c, f) ? reajustar(c, f, f.k!) : 0);

export const bfad: Regla = (c, f) =>
  c.formulas.length === 0
    ? ""
    : JSON.stringify(Object.fromEntries(c.formulas.map(x => [x.key, x.base(f.per)])));

/**
 * This amount is already inside reaj; it shows the share from the additional formulas and must not
 * be added to it.
 */
export const rad: Regla = (c, f) => (seReajusta(c, f) ? ROUND(sumarReajustes(c, f), 2) : 0);

export const rreg: Regla = (_, f) => f.rregm ?? 0;

/** Costo real de cada período, de los gastos sin observaciones. */
const costosPorPeriodo = (c: Cal): Map<number, number> => {
  const costos = new Map<number, number>();
  for (const { per, importe, est } of c.d.costos) {
    // Costs with a non-numeric period or amount, or with a status other than OK, are left out;
    // several in one period add up.
    if (isnum(per) && isnum(importe) && est === "OK") costos.set(per, (costos.get(per) ?? 0) + importe);
  }
  return costos;
};

/**
 * Follows cde: where that is blank or an error the cost is blank too, and a valid period without
 * expenses gives 0. cra then passes the blank on, and desempeno turns it into n.a.
 */
export const cr: Regla = (c, f) =>
  isErr(f.cde) || blank(f.cde) ? "" : (c.preparar(costosPorPeriodo).get(f.per) ?? 0);

export const cra: Regla = (c, f) => (blank(f.cr) ? "" : c.sumPrev("cr", f.per, true));

export const cdea: Regla = (c, f) => c.sumPrev("cde", f.per, true);

/** Índice de desempeño: lo ejecutado acumulado entre lo programado o lo gastado. */
export const desempeno =
  (col: "cdpa" | "cra"): Regla =>
  (_, f) =>
    blank(f[col]) || eq(f[col], 0) ? "n.a." : div(num2(f.cdea), num2(f[col]));

export const revision: Regla = (c, f) => {
  const { pAdDir, pAdMat, pAdAv } = c.ctx.P;
  // An error in neto is reported before the later checks, which need usable amounts.
  if (isErr(f.neto)) return "Revisar: hay datos con error (ver Revisión)";
  if (blank(f.neto)) return "";
  // Compares the accumulated amortization, this period included, with the advance plus half a
  // cent, so rounding alone does not raise the warning.
  const excede = (col: "adir" | "amat" | "aav", adelanto: Celda) =>
    c.sumPrev(col, f.per, true) > add(num2(adelanto), MEDIO_CENTIMO);
  if (excede("adir", pAdDir) || excede("amat", pAdMat) || (c.v2 && excede("aav", pAdAv))) {
    return "Revisar: la amortización excede el adelanto";
  }
  // integ is indexed from 0 and periods from 1, hence the subtraction.
  return c.cerrado(f.per) && !eq(c.d.integ[f.per - 1], "Íntegro") ? "Revisar: cierre alterado" : "OK";
};

/**
 * Reads f.estado, so estado must be filled in first; delay and closed periods are drawn even
 * beyond the term.
 */
const seGrafica = (c: Cal, f: FilaCal): boolean =>
  enPlazo(c, f.per) || f.estado === "Atraso" || f.estado === "Cerrado";

export const mesGrafico: Regla = (c, f) => (seGrafica(c, f) ? f.mes! : "");

/** Un período sin dato deja un hueco en la curva. */
export const programadoGrafico =
  (col: "cdp" | "cdpa"): Regla =>
  (c, f) =>
    seGrafica(c, f) ? f[col]! : NAE;

export const ejecutadoGrafico =
  (col: "cde" | "cdea"): Regla =>
  (_, f) =>
    isnum(f[col]) ? f[col] : NAE;
