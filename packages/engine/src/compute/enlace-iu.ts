// Desde enero de 2026 los índices unificados se publican en base diciembre de 2025 = 100; antes, en base
// julio de 1992. Aquí se lleva un índice de una base a la otra con el IU de diciembre de 2025 del monomio.
import type { Celda, FilaMonomio } from "../tipos";
import { esPositivo, isErr, isnum, MONTH, NAE, SUM, YEAR } from "../util/xl";
import type { Ctx } from "./ctx";

type Base = "1992" | "2025";
const PRIMER_MES_2025 = 202601;

const mesDe = (anio: number, mes: number) => anio * 100 + mes;

/** Mes aaaamm de una fecha (serie). */
export const mesDeFecha = (fecha: Celda): number | null =>
  isnum(fecha) ? mesDe(YEAR(fecha), MONTH(fecha)) : null;

export function mesPeriodoIu(ctx: Ctx, n: number): number | null {
  const { pInicio } = ctx.P;
  if (!isnum(pInicio)) return null;
  const meses = YEAR(pInicio) * 12 + MONTH(pInicio) - 1 + n - 1;
  return mesDe(Math.floor(meses / 12), (meses % 12) + 1);
}

/** Mes del índice que reajusta el período: el del pago en la versión 2, el propio en la 1. */
export const mesIndiceDelPeriodo = (ctx: Ctx, n: number): number | null =>
  mesPeriodoIu(ctx, ctx.v2 ? n + 1 : n);

export const baseDelMes = (ctx: Ctx, mes: number | null): Base =>
  mes === null ? ctx.baseIo : mes >= PRIMER_MES_2025 ? "2025" : "1992";

export const enlaceIuValido = (f: unknown): f is number => isnum(f) && Number.isFinite(f) && f > 0;

export function convertirBase(indice: Celda, de: Base, a: Base, f: Celda): Celda {
  if (de === a || !isnum(indice)) return indice;
  if (!enlaceIuValido(f)) throw NAE;
  return a === "2025" ? (indice * 100) / f : (indice * f) / 100;
}

/** Io en la base del índice del período. La versión 1 lo deja igual cuando falta el enlace. */
export function indiceEnBaseDelPeriodo(ctx: Ctx, indice: Celda, f: Celda, n: number | null): Celda {
  if (n === null || ctx.baseIo !== "1992") return indice;
  if (!ctx.v2 && !enlaceIuValido(f)) return indice;
  return convertirBase(indice, "1992", baseDelMes(ctx, mesIndiceDelPeriodo(ctx, n)), f);
}

/** Io en la base del mes en que se pagó un adelanto. */
export const ioParaAdelanto = (ctx: Ctx, io: Celda, f: Celda, fecha: Celda): Celda =>
  ctx.v2 && isnum(fecha) ? convertirBase(io, ctx.baseIo, baseDelMes(ctx, mesDeFecha(fecha)), f) : io;

export const iamEnBaseDelPeriodo = (ctx: Ctx, iam: Celda, f: Celda, n: number, fecha: Celda): Celda =>
  convertirBase(iam, baseDelMes(ctx, mesDeFecha(fecha)), baseDelMes(ctx, mesIndiceDelPeriodo(ctx, n)), f);

export function promedioPonderadoIu(pesos: readonly Celda[], valores: readonly Celda[]): number | typeof NAE {
  if (pesos.length === 0 || pesos.length !== valores.length) return NAE;
  if (!pesos.every(esPositivo) || !valores.every(esPositivo)) return NAE;
  return SUM(pesos.map((w, i) => w * valores[i]!)) / SUM(pesos);
}

export function ioParaAdelantoMonomio(ctx: Ctx, r: FilaMonomio, fecha: Celda): Celda {
  if (!ctx.v2 || !r.pond) return ioParaAdelanto(ctx, r.io, r.iu_dic25, fecha);
  const { w, io, dic } = r.pond;
  return promedioPonderadoIu(
    w,
    io.map((x, i) => ioParaAdelanto(ctx, x, dic[i] ?? null, fecha)),
  );
}

/** El índice del adelanto, sin convertir: el suyo o, si se permite, el de su monomio. */
export function iamCrudoMonomio(ctx: Ctx, r: FilaMonomio, iamAd: Celda, usarMono: boolean): Celda {
  if (esPositivo(iamAd)) return iamAd;
  if (!usarMono) return null;
  return ctx.v2 && r.pond ? promedioPonderadoIu(r.pond.w, r.pond.iam) : r.iam;
}

export function iamEnBasePeriodoMonomio(
  ctx: Ctx,
  r: FilaMonomio,
  n: number,
  fecha: Celda,
  iamAd: Celda,
  usarMono: boolean,
): Celda {
  const iam = iamCrudoMonomio(ctx, r, iamAd, usarMono);
  if (iam === null || isErr(iam)) return iam;
  if (!ctx.v2) return indiceEnBaseDelPeriodo(ctx, iam, r.iu_dic25, n);
  if (!r.pond) return iamEnBaseDelPeriodo(ctx, iam, r.iu_dic25, n, fecha);
  const { w, dic, iam: propios } = r.pond;
  if (esPositivo(iamAd)) return iamEnBaseDelPeriodo(ctx, iam, promedioPonderadoIu(w, dic), n, fecha);
  return promedioPonderadoIu(
    w,
    propios.map((x, i) => iamEnBaseDelPeriodo(ctx, x, dic[i] ?? null, n, fecha)),
  );
}

export const imrMonomio = (ctx: Ctx, r: FilaMonomio, n: number): Celda =>
  ctx.v2 && r.pond ? promedioPonderadoIu(r.pond.w, r.pond.idx[n - 1] ?? []) : (r.idx[n - 1] ?? null);

/** La fórmula y algún índice que usa la obra están en bases distintas. */
export function necesitaEnlaceV2(ctx: Ctx, np: number): boolean {
  const fechas: Celda[] = [ctx.P.pFAdDir, ctx.P.pFAdMat, ctx.P.pFAdAv];
  const adelantos = fechas.map(mesDeFecha);
  const meses =
    ctx.baseIo === "2025"
      ? adelantos
      : [...adelantos, ...Array.from({ length: np }, (_, i) => mesIndiceDelPeriodo(ctx, i + 1))];
  return meses.some(mes => baseDelMes(ctx, mes) !== ctx.baseIo);
}
