// La amortización de los adelantos y la deducción del reajuste que ya no les corresponde.
import { r2 } from "@marevia/shared/base/round";
import type { Celda, ColumnaCal, FilaCal, FilaMonomio, ResultadoReajuste } from "../../tipos";
import { blank, eq, esPositivo, exigir, isnum, NAE, nb, num2, ROUND } from "../../util/xl";
import { type AdelantoMateriales, AMORT_AV_CONTRATO, AMORT_MANUAL, seDeduceAvance } from "../ctx";
import { iamEnBasePeriodoMonomio, imrMonomio } from "../enlace-iu";
import type { Cal, Regla } from "./cal";
import {
  amortizarPorMaterial,
  entregados,
  iamDelAdelanto,
  monoIdx,
  saldoDe,
  usaIndiceDelMonomio,
} from "./materiales";

export const modoMateriales = (c: Cal): Celda => {
  const { pAmort, pAmortMat } = c.ctx.P;
  return c.v2 && nb(pAmortMat) ? pAmortMat : pAmort;
};

/** Lo que decide una amortización sin calcularla; undefined cuando hay que calcularla. */
function yaDecidida(
  c: Cal,
  f: FilaCal,
  adelanto: Celda,
  modo: Celda,
  manual: Celda | undefined,
  fecha: Celda,
): Celda | undefined {
  if (num2(adelanto) === 0) return 0;
  if (eq(modo, AMORT_MANUAL)) return manual ?? 0;
  if (isnum(manual)) return manual;
  return c.v2 && c.antesDe(f, fecha) ? 0 : undefined;
}

/** En proporción a lo valorizado; la última valorización absorbe todo el saldo que quepa en `absorbe`. */
function proporcional(
  c: Cal,
  f: FilaCal,
  col: "adir" | "amat",
  adelanto: Celda,
  absorbe: () => number,
): number {
  const { xVori, xVvig, valorPrincipal } = c.d;
  if (!isnum(xVori) || xVori === 0) throw NAE;
  const saldo = ROUND(num2(adelanto) - c.sumPrev(col, f.per), 2);
  if (c.esUltima(f)) return Math.max(0, Math.min(saldo, c.cent(absorbe())));
  const base = valorPrincipal ? valorPrincipal(f.per) : num2(f.v);
  const divisor = c.ctx.amortBase === "Vigente" && esPositivo(xVvig) ? xVvig : xVori;
  return Math.max(0, Math.min(ROUND((base * num2(adelanto)) / divisor, 2), saldo));
}

export const adir: Regla = (c, f) => {
  const { pAdDir, pAmort, pFAdDir } = c.ctx.P;
  return (
    yaDecidida(c, f, pAdDir, pAmort, f.adirm, pFAdDir) ?? proporcional(c, f, "adir", pAdDir, () => num2(f.v))
  );
};

export const amat: Regla = (c, f) => {
  const { pAdMat, pFAdMat } = c.ctx.P;
  const decidida = yaDecidida(c, f, pAdMat, modoMateriales(c), f.amatm, pFAdMat);
  if (decidida !== undefined) return decidida;
  if (c.ctx.matUtilizado) return amortizarPorMaterial(c, f);
  return proporcional(c, f, "amat", pAdMat, () => Math.max(0, num2(f.v) - num2(f.adir)));
};

/** Lo valorizado antes de que se pagara el adelanto por avance. */
const valorizadoAntes = (c: Cal, n: number, fecha: number): number =>
  c.filas.slice(0, n - 1).reduce((s, f) => {
    if (!isnum(f.fin) || f.fin >= fecha || blank(f.v)) return s;
    return s + num2(f.v);
  }, 0);

export const aav: Regla = (c, f) => {
  const { pAdAv, pFAdAv, pAmortAv } = c.ctx.P;
  const { xVori, xVvig, valorPrincipal } = c.d;
  if (!esPositivo(pAdAv) || c.antesDe(f, pFAdAv)) return 0;
  if (eq(pAmortAv, AMORT_MANUAL)) return f.aavm ?? 0;
  if (isnum(f.aavm)) return f.aavm;

  const porContrato = eq(pAmortAv, AMORT_AV_CONTRATO);
  const fecha = exigir(pFAdAv);
  const porEjecutar = porContrato ? exigir(xVori) : exigir(xVvig) - valorizadoAntes(c, f.per, fecha);
  if (porEjecutar <= 0) throw NAE;
  const saldo = ROUND(pAdAv - c.sumPrev("aav", f.per), 2);
  const cabe = Math.max(0, ROUND(num2(f.v) - num2(f.adir) - num2(f.amat), 2));
  if (c.esUltima(f)) return Math.max(0, Math.min(saldo, cabe));
  const base = porContrato && valorPrincipal ? valorPrincipal(f.per) : num2(f.v);
  return Math.max(0, Math.min(ROUND((base * pAdAv) / porEjecutar, 2), saldo, cabe));
};

/** Con qué Ka se deduce un adelanto: el del contrato y el de cada fórmula adicional. */
interface Adelanto {
  fecha: Celda;
  ka(rj: ResultadoReajuste): Celda;
}

const directo = (c: Cal): Adelanto => ({ fecha: c.ctx.P.pFAdDir, ka: rj => rj.kIad });
const porAvance = (c: Cal): Adelanto => ({ fecha: c.ctx.P.pFAdAv, ka: rj => rj.kIaav });

/** Parte del monto amortizado que se deduce, antes de aplicarla a la porción que se reajusta. */
function tasa(c: Cal, f: FilaCal, k: number, { fecha, ka }: Adelanto): number {
  const { rj } = c.d;
  if (!c.ctx.inei && c.ctx.dedLiteral) return k - 1;
  const total = k / exigir(ka(rj)) - 1;
  if (!c.ctx.inei || !rj.inei?.conMo || !isnum(fecha)) return total;
  return total - (exigir(rj.inei.kMoP[f.per - 1]) / exigir(rj.inei.kMoFecha(fecha)) - 1);
}

/** La fracción de la base que reajusta cada fórmula adicional, con su tasa de deducción. */
function partesPorFormula(c: Cal, f: FilaCal, { ka }: Adelanto): { fraccion: number; tasa: number }[] {
  if (c.ctx.inei || c.formulas.length === 0) return [];
  const total = c.baseK(f);
  if (Math.abs(total) <= 0.004) return [];
  return c.adicionales(f.per).flatMap(({ formula, base, k }) => {
    const kf = exigir(k);
    const fraccion = base / total;
    if (c.ctx.dedLiteral) return [{ fraccion, tasa: kf - 1 }];
    const kaF = ka(formula.rj);
    return esPositivo(kaF) ? [{ fraccion, tasa: kf / kaF - 1 }] : [];
  });
}

const deduccionSimple = (c: Cal, f: FilaCal, monto: number, k: number, adelanto: Adelanto): number =>
  ROUND(monto * tasa(c, f, k, adelanto) * c.fac(f), 2);

function deduccionPorFormula(c: Cal, f: FilaCal, monto: number, k: number, adelanto: Adelanto): number {
  const partes = partesPorFormula(c, f, adelanto);
  if (partes.length === 0) return deduccionSimple(c, f, monto, k, adelanto);
  let resto = monto;
  let deducido = 0;
  for (const p of partes) {
    const parte = ROUND(monto * p.fraccion, 2);
    resto -= parte;
    deducido += ROUND(parte * p.tasa * c.fac(f), 2);
  }
  return ROUND(deducido + deduccionSimple(c, f, ROUND(resto, 2), k, adelanto), 2);
}

/** El K con que se deduce lo que un cierre dejó por amortizar: el definitivo, aunque cerrara con otro. */
function kDelFactor(c: Cal, f: FilaCal): number {
  const vigente = c.v2 && c.cerrado(f.per) ? c.kDe(f.per) : null;
  return isnum(vigente) ? vigente : exigir(f.k);
}

const factorEfectivo = (c: Cal, f: FilaCal, adelanto: Adelanto): number => {
  const partes = partesPorFormula(c, f, adelanto);
  const propio = partes.reduce((s, p) => s + p.fraccion * p.tasa, 0);
  const fracciones = partes.reduce((s, p) => s + p.fraccion, 0);
  return (propio + (1 - fracciones) * tasa(c, f, kDelFactor(c, f), adelanto)) * c.fac(f);
};

export const seDeduce = (c: Cal): boolean => c.conReajuste && eq(c.ctx.P.pDedAd, "Sí");

const exigirFormula = (c: Cal): void => {
  if (c.d.rj.estado !== "OK") throw NAE;
};

/** Deducción de cada adelanto con un K dado: el del período al valorizar, el vigente al regularizar. */
export const deducirDirecto = (c: Cal, f: FilaCal, k: number): number =>
  deduccionPorFormula(c, f, exigir(f.adir), k, directo(c));

export const deducirAvance = (c: Cal, f: FilaCal, k: number): number =>
  deduccionPorFormula(c, f, exigir(f.aav), k, porAvance(c));

/** Lo que las fórmulas adicionales cambian en las deducciones de los adelantos directo y por avance. */
export const diferenciaPorFormula = (c: Cal, f: FilaCal, cual: "adir" | "aav"): number => {
  const adelanto = cual === "adir" ? directo(c) : porAvance(c);
  const monto = exigir(f[cual]);
  const k = exigir(f.k);
  return deduccionPorFormula(c, f, monto, k, adelanto) - deduccionSimple(c, f, monto, k, adelanto);
};

/** El monto de materiales sobre el que se deduce. */
export const columnaMateriales = (c: Cal): "amat" | "dmatA" => (porTextoMateriales(c) ? "dmatA" : "amat");
export const porTextoMateriales = (c: Cal): boolean => c.ctx.matUtilizado && c.ctx.dmatTexto;

/** Aumento del índice del material desde que se pagó el adelanto hasta el período. */
function alzaDelIndice(c: Cal, n: number, r: FilaMonomio, a: AdelantoMateriales | null): number {
  const { ctx } = c;
  const iam = a
    ? iamEnBasePeriodoMonomio(ctx, r, n, a.fecha, a.iam, usaIndiceDelMonomio(c, a))
    : iamEnBasePeriodoMonomio(ctx, r, n, ctx.P.pFAdMat, iamDelAdelanto(ctx, r), true);
  const imr = imrMonomio(ctx, r, n);
  if (!esPositivo(iam) || !esPositivo(imr)) throw NAE;
  return imr / iam - 1;
}

function tasaMateriales(c: Cal, f: FilaCal, k: number, a: AdelantoMateriales | null): number {
  const { rj } = c.d;
  if (c.ctx.inei) {
    const ka = a && rj.inei ? rj.inei.kFecha(a.fecha) : rj.kIam;
    return (k / exigir(ka) - 1) * c.fac(f);
  }
  const alza = monoIdx(rj, a ? a.mono : c.ctx.P.pMonoMat, r => alzaDelIndice(c, f.per, r, a));
  return c.ctx.matUtilizado ? alza : alza * c.fac(f);
}

export function deducirMateriales(c: Cal, f: FilaCal, k: number): number {
  const col = columnaMateriales(c);
  if (!c.ctx.matMulti) return ROUND(exigir(f[col]) * tasaMateriales(c, f, k, null), 2);
  const partes = c.repartos[col].get(f.per) ?? [];
  return r2(partes.reduce((s, p) => s + ROUND(p.monto * tasaMateriales(c, f, k, p.adelanto), 2), 0));
}

const sinMonto = (f: FilaCal, col: ColumnaCal): boolean => eq(f[col], 0);

export const ddir: Regla = (c, f) => {
  if (!seDeduce(c) || sinMonto(f, "adir")) return 0;
  exigirFormula(c);
  return deducirDirecto(c, f, exigir(f.k));
};

export const dmat: Regla = (c, f) => {
  if (!seDeduce(c) || sinMonto(f, columnaMateriales(c))) return 0;
  exigirFormula(c);
  return deducirMateriales(c, f, exigir(f.k));
};

export const dav: Regla = (c, f) => {
  const { pAdAv, pFAdAv } = c.ctx.P;
  if (!esPositivo(pAdAv) || !c.conReajuste || sinMonto(f, "aav")) return 0;
  if (isnum(f.davm)) return f.davm;
  if (!seDeduceAvance(c.ctx)) return 0;
  exigir(pFAdAv);
  exigirFormula(c);
  return deducirAvance(c, f, exigir(f.k));
};

// Los factores se muestran aunque el período no amortice nada: la liquidación deduce con el último.

export const fdd: Regla = (c, f) =>
  seDeduce(c) && esPositivo(c.ctx.P.pAdDir) && c.d.rj.estado === "OK" ? factorEfectivo(c, f, directo(c)) : "";

export const fda: Regla = (c, f) => {
  const { pAdAv, pFAdAv } = c.ctx.P;
  const deducido = c.conReajuste && seDeduceAvance(c.ctx) && esPositivo(pAdAv) && isnum(pFAdAv);
  return deducido && c.d.rj.estado === "OK" ? factorEfectivo(c, f, porAvance(c)) : "";
};

export const fdm: Regla = (c, f) => {
  if (!seDeduce(c) || !esPositivo(c.ctx.P.pAdMat) || c.d.rj.estado !== "OK") return "";
  const k = kDelFactor(c, f);
  if (!c.ctx.matMulti) return tasaMateriales(c, f, k, null);
  let saldos = 0;
  let deducido = 0;
  for (const a of entregados(c, f.per)) {
    const saldo = Math.max(0, saldoDe(c.repartos.amat, a, f.per + 1));
    saldos += saldo;
    if (saldo > 0) deducido += saldo * tasaMateriales(c, f, k, a);
  }
  return saldos === 0 ? 0 : deducido / saldos;
};
