// El programa de ejecución: reparte el monto de cada partida entre los períodos de sus tramos.
import { eligio, type FilaEntrada } from "../entrada";
import type { CalcContrato, CalcPrograma, Celda, FilaContrato, FilaPrograma } from "../tipos";
import {
  blank,
  cell,
  countaRow,
  DATE,
  EOMONTH,
  isErr,
  isnum,
  MONTH,
  NAE,
  num2,
  ROUND,
  SUM,
  YEAR,
} from "../util/xl";
import type { Ctx } from "./ctx";
import { CONTRATO_OBSERVADO } from "./observaciones";
import { codigoUnico, posicionesDeContrato, tramosPorPartida } from "./partidas-contrato";

/**
 * Checks each tramo of the program, works out its amount and spreads it over consecutive periods.
 * programa prepares the lookups once; then, for each row, revisarTramo gives the verdict, the
 * amount follows from it, and repartir turns that amount into a start period and a list. Amounts
 * go out in equal shares or by calendar days, depending on the project's setting. A row that fails
 * its check yields errors in its periods, not figures.
 */
const PRG_IN = ["par", "ini", "dur", "pct"] as const;

const esPeriodo = (v: Celda): v is number => isnum(v) && Number.isInteger(v) && v >= 1;

/** Una parte en blanco es la partida entera. */
const parteDe = (f: FilaPrograma): Celda => (blank(f.pct) ? 1 : f.pct);

function revisarTramo(f: FilaPrograma, unica: boolean, mvig: Celda, partes: number, ultimo: Celda): string {
  if (countaRow(f, PRG_IN) === 0) return "";
  if (!unica) return "Revisar: partida";
  if (!isnum(mvig)) return CONTRATO_OBSERVADO;
  // The start period counts as part of the duration: ini 3 with dur 4 covers periods 3 to 6, hence
  // the minus one.
  if (!esPeriodo(f.ini) || !esPeriodo(f.dur) || !isnum(ultimo) || f.ini + f.dur - 1 > ultimo) {
    return "Revisar: inicio o duración (dentro del plazo vigente)";
  }
  const parte = parteDe(f);
  if (!isnum(parte) || parte <= 0 || parte > 1) return "Revisar: porcentaje";
  return Math.abs(partes - 1) > 1e-6 ? "Revisar: los tramos no suman 100%" : "OK";
}

/** Lo programado en los tramos de una partida; el último se lleva lo que el redondeo deje. */
function montosDeTramos(monto: number, partes: readonly number[]): number[] {
  const montos = partes.slice(0, -1).map(parte => ROUND(monto * parte, 2));
  // With 10.01 split 0.3, 0.3 and 0.4, the first two get 3.00 each and the last 4.01; rounding it
  // by itself would give 4.00 and lose a cent.
  return [...montos, ROUND(monto - SUM(montos), 2)];
}

/** Días de cada período del plazo, desde el 1: el primero y el último pueden ser meses incompletos. */
function diasPorPeriodo(ctx: Ctx): number[] {
  const { pInicio } = ctx.P;
  const { pFin, pNP } = ctx;
  return ctx.periodos.map(n => {
    // Without a start date each period has 0 days, and porDias answers a total of 0 with errors.
    if (!isnum(pInicio)) return 0;
    const desde = n === 1 ? pInicio : DATE(YEAR(pInicio), MONTH(pInicio) + n - 1, 1);
    const hasta = n === pNP && isnum(pFin) ? pFin : EOMONTH(pInicio, n - 1);
    // Both ends count, hence the plus one: a start on 15 March leaves 17 days in that month.
    return Math.max(0, hasta - desde + 1);
  });
}

/** Cuotas iguales; la última se lleva lo que falte. */
function cuotas(monto: number, dur: number): number[] {
  // 100 over 3 periods gives 33.33, 33.33 and 33.34. The duration must be a whole number from 1
  // up, which revisarTramo has already required.
  const cuota = ROUND(monto / dur, 2);
  const montos = new Array<number>(dur).fill(cuota);
  montos[dur - 1] = monto - cuota * (dur - 1);
  return montos;
}

/** En proporción a los días del tramo; el último período se lleva lo que falte. */
function porDias(monto: number, dias: readonly number[]): Celda[] {
  const total = dias.reduce((s, d) => s + d, 0);
  if (total <= 0) return dias.map(() => NAE);
  let repartido = 0;
  return dias.map((d, i) => {
    // For 1000 over 17, 30 and 31 days the shares are 217.95 and 384.62, and the last takes
    // 397.43, although its own proportion would round to 397.44.
    if (i === dias.length - 1) return ROUND(monto - repartido, 2);
    const parte = ROUND((monto * d) / total, 2);
    repartido += parte;
    return parte;
  });
}

/** Montos aprobados con una versión del programa, por fila; solo rigen con el programa congelado. */
function montosFijos(ctx: Ctx): Map<string, number> {
  const congelado = eligio(ctx.input.proyecto, "prog_congelado", "Sí");
  const filas: readonly FilaEntrada[] = congelado ? ctx.input.programa : [];
  return new Map(
    filas.flatMap(f => (isnum(f.monto_fijo) && Number.isFinite(f.monto_fijo) ? [[f.id, f.monto_fijo]] : [])),
  );
}

/**
 * The list starts at period ini, not at period 1: p[0] belongs to ini, p[1] to the next one.
 */
type Tramo = Pick<CalcPrograma, "ini" | "p">;
const SIN_TRAMO: Tramo = { ini: 1, p: [] };

export function programa(
  ctx: Ctx,
  filas: readonly FilaPrograma[],
  contrato: readonly FilaContrato[],
  calculadas: readonly CalcContrato[],
): CalcPrograma[] {
  const unico = codigoUnico(ctx, contrato);
  const posiciones = posicionesDeContrato(ctx, contrato);
  const tramos = tramosPorPartida(ctx, filas);
  const fijos = montosFijos(ctx);
  const dias = eligio(ctx.input.proyecto, "prog_reparto", "Por días calendario") ? diasPorPeriodo(ctx) : null;

  // Marks with errors the periods from ini to fin that fall within 1 and np: 0 to 14 with np 12
  // marks all 12. The list is empty if nothing falls inside.
  const conError = (ini: number, fin: number): Tramo => {
    const desde = Math.max(1, Math.ceil(ini));
    const periodos = Math.min(ctx.np, Math.floor(fin)) - desde + 1;
    return { ini: desde, p: new Array<Celda>(Math.max(0, periodos)).fill(NAE) };
  };
  const repartir = (f: FilaPrograma, est: string, mprog: Celda): Tramo => {
    if (mprog === "") return SIN_TRAMO;
    const ini = cell(() => num2(f.ini));
    const dur = cell(() => num2(f.dur));
    // When start or duration cannot be read there is no telling which periods are affected, so all
    // of them are marked.
    if (isErr(ini) || isErr(dur) || Number.isNaN(ini + dur)) return conError(1, ctx.np);
    if (est !== "OK" || isErr(mprog)) return conError(ini, ini + dur - 1);
    // Period n sits at index n - 1 of the days, so the slice starts at ini - 1.
    const montos = dias ? porDias(num2(mprog), dias.slice(ini - 1, ini - 1 + dur)) : cuotas(num2(mprog), dur);
    return { ini, p: ini + dur - 1 > ctx.np ? montos.slice(0, ctx.np - ini + 1) : montos };
  };

  return filas.map((f): CalcPrograma => {
    const conPartida = !blank(f.par);
    const mvig: Celda = conPartida ? (calculadas[posiciones.pos(f.par) - 1]?.mvig ?? NAE) : "";
    const suyos = conPartida ? tramos.get(f.par) : [];
    const partes = suyos.map(parteDe);
    const est = revisarTramo(f, unico(f.par), mvig, SUM(partes), ctx.progHasta);
    const montoDelTramo = () =>
      ctx.v2
        ? montosDeTramos(num2(mvig), partes.map(num2))[suyos.indexOf(f)]!
        : num2(mvig) * num2(parteDe(f));
    // A fixed amount, even 0, replaces the computed one, but only if the tramo passes its check.
    const mprog: Celda = !conPartida ? "" : est !== "OK" ? NAE : ROUND(fijos.get(f.id) ?? montoDelTramo(), 2);
    const { ini, p } = repartir(f, est, mprog);
    return { mvig, est, mprog, ini, p };
  });
}
