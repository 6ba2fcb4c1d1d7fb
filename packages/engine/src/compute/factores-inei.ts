// Reajuste con los factores de edificación del INEI: K es el producto de los factores de cada mes.
import { eligio, normDate } from "../entrada";
import type { Celda, ResultadoReajuste } from "../tipos";
import { cell, gt, NAE, ROUND } from "../util/xl";
import type { Ctx } from "./ctx";
import { mesDeFecha, mesPeriodoIu } from "./enlace-iu";

/**
 * A hundred years of months: the most steps `producto` will take.
 */
const MESES_MAXIMOS = 1200;

/**
 * The last two digits must be a month: 202412 passes, 202413 and 202400 give null.
 */
const mesValido = (aaaamm: number): number | null => {
  const mes = aaaamm % 100;
  return mes >= 1 && mes <= 12 ? aaaamm : null;
};

/** Mes aaaamm escrito como número, "2024-03", "202403", "2024-03-15" o "3/2024". */
export function mesDeTexto(v: unknown): number | null {
  if (typeof v === "number") {
    return Number.isInteger(v) && v >= 190_001 && v <= 299_912 ? mesValido(v) : null;
  }
  if (typeof v !== "string") return null;
  const t = v.trim();
  // The day, if there is one, is accepted and dropped: "2024-03-15" gives 2024 * 100 + 3 = 202403.
  // With no match the empty array leaves `anio` undefined and the month/year form is tried.
  const [, anio, mes] = /^(\d{4})-?(\d{2})(?:-\d{2})?$/.exec(t) ?? [];
  if (anio) return mesValido(Number(anio) * 100 + Number(mes));
  const [, m, a] = /^(\d{1,2})\/(\d{4})$/.exec(t) ?? [];
  return a ? mesValido(Number(a) * 100 + Number(m)) : null;
}

/**
 * From December it jumps to January of the next year: 202412 + 89 = 202501.
 */
const mesSiguiente = (mes: number): number => (mes % 100 === 12 ? mes + 89 : mes + 1);

/** Producto de los factores desde `primero` hasta `hasta`; null si no se conoce el mes o falta un factor. */
function producto(
  factores: ReadonlyMap<number, number>,
  primero: number | null,
  hasta: number | null,
): number | null {
  // Both ends are included. If `hasta` is before `primero` the loop does not run and K is 1.
  // Rounding waits until the end, so that monthly roundings do not add up: 1.01 * 1.02 gives
  // 1.0302.
  if (primero === null || hasta === null) return null;
  let k = 1;
  let mes = primero;
  for (let i = 0; mes <= hasta && i < MESES_MAXIMOS; i++, mes = mesSiguiente(mes)) {
    const factor = factores.get(mes);
    if (factor === undefined) return null;
    k *= factor;
  }
  return ROUND(k, 4);
}

const esFactor = (v: unknown): v is number => typeof v === "number" && Number.isFinite(v) && v > 0;

function leerFactores(ctx: Ctx) {
  const totales = new Map<number, number>();
  const manoDeObra = new Map<number, number>();
  for (const f of ctx.input.factoresInei) {
    const mes = mesDeTexto(f.mes);
    // The first valid row of a month wins. A row without a usable total factor is skipped whole,
    // labour factor included, and leaves the month free for a later row.
    if (mes === null || totales.has(mes) || !esFactor(f.factor)) continue;
    totales.set(mes, f.factor);
    if (esFactor(f.factor_mo)) manoDeObra.set(mes, f.factor_mo);
  }
  return { totales, manoDeObra };
}

function primerMes(ctx: Ctx): number | null {
  const { proyecto } = ctx.input;
  const { fecha_ppto, contrato_fecha } = proyecto;
  // The contract date stands in when the budget date gives no month.
  const base = mesDeFecha(normDate(fecha_ppto)) ?? mesDeFecha(normDate(contrato_fecha));
  if (base === null) return null;
  // Unless the project chose to count the budget month itself, the product starts one month later:
  // a budget of 202412 starts at 202501.
  return eligio(proyecto, "inei_desde", "Mes del presupuesto") ? base : mesSiguiente(base);
}

/** El mismo resultado con K tomado de los factores. */
export function conFactoresInei(ctx: Ctx, rj: ResultadoReajuste): ResultadoReajuste {
  // Periods count from 1 and `kP` from 0.
  const fuera = (n: number) => rj.kP[n - 1] === ""; // el período no se valoriza
  const { totales, manoDeObra } = leerFactores(ctx);
  const primero = primerMes(ctx);
  const estado =
    primero === null ? "Revisar: fecha del presupuesto" : totales.size === 0 ? "Sin factores del INEI" : "OK";
  const ok = estado === "OK";
  const conMo = manoDeObra.size > 0;

  const hastaFecha =
    (factores: ReadonlyMap<number, number>) =>
    (fecha: Celda): Celda =>
      (ok ? producto(factores, primero, mesDeFecha(fecha)) : null) ?? NAE;
  // When the product cannot be formed, a period after the cut-off reads "Pendiente", while one up
  // to it is reported as not available.
  const enPeriodo = (factores: ReadonlyMap<number, number>, n: number): Celda =>
    cell<Celda>(
      () => producto(factores, primero, mesPeriodoIu(ctx, n)) ?? (gt(n, ctx.Corte) ? "Pendiente" : NAE),
    );
  const kFecha = hastaFecha(totales);
  // The spread goes first so that the fields below replace those of `rj`. In `kMes` a month
  // without K is null, not the error value used in `kP`.
  return {
    ...rj,
    estado,
    kIad: kFecha(ctx.P.pFAdDir),
    kIam: kFecha(ctx.P.pFAdMat),
    kIaav: ctx.v2 ? kFecha(ctx.P.pFAdAv) : null,
    kP: ctx.periodos.map(n => (fuera(n) ? "" : ok ? enPeriodo(totales, n) : NAE)),
    kMes: rj.kMes.map((_, i) => (ok ? producto(totales, primero, mesPeriodoIu(ctx, i + 1)) : null)),
    inei: {
      conMo,
      kMoP: ctx.periodos.map(n => (!conMo || fuera(n) ? "" : enPeriodo(manoDeObra, n))),
      kMoFecha: hastaFecha(manoDeObra),
      kFecha,
    },
  };
}
