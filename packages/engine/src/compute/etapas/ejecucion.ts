// Tercera parte del cálculo: programa, reajuste, avances y el calendario de valorizaciones.
import { type Filas, normDate, normText } from "../../entrada";
import type {
  CalcAvances,
  CalcPrograma,
  Celda,
  ControlCierre,
  FilaCal,
  FilaCierre,
  FormulaAdicional,
  ManualPeriodo,
  ResultadoReajuste,
} from "../../tipos";
import { conservar, conservarLista, porValor } from "../../util/memoria";
import { cell, crit, eq, isnum, NAE, nb, num2, ROUND, type Valor } from "../../util/xl";
import { avances } from "../avances";
import { calendario } from "../calendario";
import { iamDelAdelanto } from "../calendario/materiales";
import { perDe } from "../cerrados";
import { programa } from "../contrato";
import { cierresControl } from "../control";
import type { Ctx } from "../ctx";
import { iamCrudoMonomio, ioParaAdelantoMonomio } from "../enlace-iu";
import { type GgFijoEnPeriodo, ggFijoEnPeriodo, ggFijosContrato } from "../gg-fijos";
import type { Contratado, Programado } from "../particion";
import { reajuste } from "../reajuste";
import { reglasGgPublicas } from "../reglas-regimen";
import {
  ajusteGgV2,
  ajusteUtV2,
  type Ejecutado,
  formulasAdicionales,
  programadoValorizado,
  valorPrincipalV2,
} from "../reglas-v2";
import { costos } from "../valorizacion";
import type { Contrato } from "./contrato";
import type { Presupuesto } from "./presupuesto";

/**
 * Results of the execution stage, read afterwards by the control sheets. avances and costos are
 * matched by position with their input rows, so neither list can be sorted or filtered on its own.
 */
export interface Ejecucion {
  /** Un cierre por período, y cuántos períodos están cerrados. */
  cierres: ReadonlyMap<number, FilaCierre>;
  cerrados: number;
  manual: ReadonlyMap<number, ManualPeriodo>;
  programa: readonly CalcPrograma[];
  reajuste: ResultadoReajuste;
  avances: CalcAvances;
  costos: readonly { per: Celda; est: Celda }[];
  control: readonly ControlCierre[];
  formulasAd: readonly FormulaAdicional[];
  /** Gastos generales variables vigentes; null cuando no se conoce la parte fija. */
  ggVariable: number | null;
  imaImoMat: Valor;
  /**
   * Date serial, or null when the late-work conditions of ultimoAvanceCompleto are not met.
   */
  ultimoAvance: number | null;
  calendario: readonly FilaCal[];
}

/** La fila de un período cerrado con los parámetros de su cierre; null cuando son los de hoy. */
export type Historico = (n: number) => FilaCal | null;

/** La primera fila de cada período del horizonte. */
function porPeriodo<F extends { readonly [campo: string]: unknown }>(
  ctx: Ctx,
  filas: readonly F[],
): Map<number, F> {
  const periodos = new Map<number, F>();
  for (const f of filas) {
    const per = perDe(f);
    // Keeps whole periods from 1 to ctx.np, and the first row wins on duplicates. With np = 6,
    // periods 0, 2.5 and 7 are skipped, and a second row for period 3 is ignored.
    if (per !== null && Number.isInteger(per) && per >= 1 && per <= ctx.np && !periodos.has(per))
      periodos.set(per, f);
  }
  return periodos;
}

function montosManuales(ctx: Ctx): Map<number, ManualPeriodo> {
  // Rows outside the horizon and repeated periods are dropped here, so each remaining period has a
  // single set of manual amounts.
  const filas = porPeriodo(ctx, ctx.input.calendarioManual);
  return new Map(
    [...filas].map(([per, f]) => [
      per,
      {
        adirm: normText(f.adirm),
        amatm: normText(f.amatm),
        rregm: normText(f.rregm),
        aavm: normText(f.aavm),
        davm: normText(f.davm),
        drajm: normText(f.drajm),
        drdoc: normText(f.drdoc),
      },
    ]),
  );
}

/** Índice del adelanto para materiales entre el índice base de su monomio; de varios, el más lejano de 1. */
function razonMateriales(ctx: Ctx, rj: ResultadoReajuste): Valor {
  const { pAdMat, pMonoMat, pFAdMat } = ctx.P;
  // undefined means there is no materials advance to measure; NAE, further down, means there is
  // one but its ratio cannot be computed.
  if (!ctx.matUtilizado || !isnum(pAdMat) || pAdMat <= 0) return undefined;
  // Leaving out suyo differs from passing null: when omitted, the index comes from iamDelAdelanto;
  // a null goes on to iamCrudoMonomio, which may use the monomial's own index if the date equals
  // pFAdMat. The advance's index is not converted; in version 2 Io is brought to the base of the
  // payment month instead.
  const razon = (mono: Celda, fecha: Celda, suyo?: Celda): Celda => {
    // Monomials are numbered from 1, so mono 3 reads rows[2]. A number without a row, or a
    // coefficient that is not positive, gives NAE.
    const monomio = isnum(mono) ? rj.rows[Math.trunc(mono) - 1] : undefined;
    if (!monomio || !isnum(monomio.coef) || monomio.coef <= 0) return NAE;
    const propio = suyo === undefined ? iamDelAdelanto(ctx, monomio) : suyo;
    const iam = iamCrudoMonomio(ctx, monomio, propio, eq(fecha, pFAdMat));
    const io = ioParaAdelantoMonomio(ctx, monomio, fecha);
    // Both indices must be positive numbers, which rules out dividing by zero: 210 over 200 gives
    // 1.05.
    return isnum(iam) && isnum(io) && iam > 0 && io > 0 ? ROUND(iam / io, 4) : NAE;
  };
  if (!ctx.matMulti) return razon(pMonoMat, pFAdMat);
  // De un adelanto sin su índice avisa el diagnóstico del período.
  const razones = ctx.adelantosMat.map(a => razon(a.mono, a.fecha, a.iam)).filter(isnum);
  // Distance is measured on the logarithm so that rises and falls compare by proportion: 0.5 is at
  // 0.69 and 1.5 at 0.41, so 0.5 is chosen although both differ from 1 by 0.5. On a tie the
  // earlier advance stays.
  const lejania = (r: number) => Math.abs(Math.log(r));
  return razones.length > 0 ? razones.reduce((x, y) => (lejania(y) > lejania(x) ? y : x)) : NAE;
}

/** Fecha del último avance de una obra atrasada que ya se ejecutó completa sin registrar su culminación. */
function ultimoAvanceCompleto(
  ctx: Ctx,
  cdVigente: Celda,
  cierres: ReadonlyMap<number, FilaCierre>,
  { avances: filas, calcAvances }: Ejecutado,
): number | null {
  // Applies to late work with no completion date and a positive current direct cost; anything else
  // returns null before adding up.
  if (!ctx.atraso || isnum(ctx.pCulm) || !isnum(cdVigente) || cdVigente <= 0) return null;
  // The executed total has three sources: the alDia amounts, the direct cost of closed periods
  // and, in the loop below, the approved progress rows.
  let ejecutado = calcAvances.alDia.reduce((s, a) => s + a.monto, 0);
  for (const c of cierres.values()) if (eq(c.estado, "Cerrado") && isnum(c.cd)) ejecutado += c.cd;
  const serie = porValor(normDate);
  let ultima: number | null = null;
  for (let i = 0; i < filas.length; i++) {
    const f = filas[i]!;
    const { cd, val } = calcAvances[i]!;
    if (!eq(f.estado, "Aprobado") || !nb(f.par)) continue;
    // One approved row with an NAE cost makes the total unknowable, so the whole answer is null
    // instead of a date based on a partial sum.
    if (cd === NAE) return null;
    if (isnum(cd)) ejecutado += cd;
    // A row whose val is not OK still adds its cost but cannot supply the date.
    const fecha = val === "OK" ? serie(f.fecha) : null;
    if (isnum(fecha) && (ultima === null || fecha > ultima)) ultima = fecha;
  }
  // Half a cent of slack absorbs rounding: for a current cost of 1000, 999.995 already counts as
  // complete. Even then the result is null if no row gave a valid date.
  return ejecutado >= cdVigente - 0.005 ? ultima : null;
}

/** Lo que el calendario usa solo en la versión 2. */
function datosV2(
  ctx: Ctx,
  con: Contrato,
  contratado: Contratado,
  ejecutado: Ejecutado,
  programado: Programado,
  ggFijo: GgFijoEnPeriodo | null,
) {
  // undefined in ggTope and valorPrincipal marks a rule that does not apply: the first needs the
  // public gg rules, the second amortBase equal to OP.
  return {
    ajusteGg: ajusteGgV2(ctx, contratado, ejecutado, ggFijo?.tasaV),
    ajusteUt: ajusteUtV2(ctx, contratado, ejecutado),
    xTotOri: con.original.tot,
    xTotVig: con.vigente.tot,
    xVvig: con.vigente.sub,
    ggTope: reglasGgPublicas(ctx) ? con.vigente.gg : undefined,
    ggFijo,
    progValor: programadoValorizado(ctx, contratado, programado),
    valorPrincipal: ctx.amortBase === "OP" ? valorPrincipalV2(ctx, contratado, ejecutado) : undefined,
  };
}

/**
 * Runs after the contract stage, whose rows and columns it takes from con. Closings come first
 * because progress needs them; programme, adjustment and progress then feed the additional
 * formulas, and the calendar comes last since it gathers them all.
 */
export function calcularEjecucion(
  ctx: Ctx,
  filas: Filas,
  ppto: Presupuesto,
  con: Contrato,
  historico?: Historico,
): Ejecucion {
  const { input, memoria } = ctx;
  const { contratado } = con;
  const cierres = porPeriodo(ctx, filas.cierres);
  const esCerrado = crit("Cerrado");
  // Having a closing row is not enough; its estado must match Cerrado. A period without a row
  // passes undefined to the test.
  const cerrado = (n: number) => esCerrado(cierres.get(n)?.estado);
  const cerrados = [...cierres.keys()].filter(cerrado).length;
  const manual = montosManuales(ctx);

  const { prog_congelado, prog_reparto } = input.proyecto;
  // These terms join the rows in the stage's input list, so a change of horizon, end or start date
  // counts as a change even when no row was touched.
  const plazo = [ctx.np, ctx.progHasta, ctx.pNP, ctx.pFin, ctx.P.pInicio, prog_congelado, prog_reparto];
  const prg = memoria.etapa<readonly CalcPrograma[]>(
    "programa",
    [filas.programa, input.programa, filas.contrato, con.filas, ...plazo],
    anterior => {
      const calculado = programa(ctx, filas.programa, filas.contrato, con.filas);
      // Compares each row's amounts with those of the previous row at the same position before
      // comparing the whole list, so unchanged amounts can keep their earlier array.
      const montos = ({ p }: CalcPrograma, i: number) => conservarLista(anterior?.[i]?.p, p);
      return conservar(
        anterior,
        calculado.map((c, i) => ({ ...c, p: montos(c, i) })),
      );
    },
  );
  const rj = reajuste(ctx);
  const calcAvances = avances(
    ctx,
    filas.avances,
    filas.contrato,
    con.filas,
    cierres,
    input.cierreDetalle,
    cerrados,
  );
  const ejecutado: Ejecutado = { avances: filas.avances, calcAvances };
  const programado: Programado = { programa: filas.programa, calcPrograma: prg };
  const cCostos = costos(ctx, filas.costos, filas.contrato);
  const control = cierresControl(ctx, cierres, input.cierreDetalle, filas.avances, calcAvances);
  // Version 1 gets an empty list, so later searches by formula key find nothing and fall back to
  // the main adjustment.
  const formulasAd = ctx.v2
    ? formulasAdicionales(ctx, {
        contratado,
        ...ejecutado,
        ...programado,
        // Each additional formula runs through the same reajuste as the main one, which is called
        // above without a formula.
        reajusteDe: formula => reajuste(ctx, formula),
        cerrado,
      })
    : [];

  const { original, vigente } = con;
  // null in version 1, and from here it decides whether ggVariable can be known.
  const ggFijos = ctx.v2 ? ggFijosContrato(ctx, original.gg, con.oferta, ppto.gastosGenerales) : null;
  const ggFijo = ggFijoEnPeriodo(ctx, ggFijos, original.gg, original.cd);
  const ultimoAvance = ultimoAvanceCompleto(ctx, vigente.cd, cierres, ejecutado);
  // Written to ctx before calendario is called, because the calendar receives ctx but not this
  // date among its other arguments. Moving it below would leave the calendar with the earlier
  // value.
  ctx.ultimoAvanceCompleta = ultimoAvance;
  // Costs are joined by position with their computed period and state. In version 1 the last
  // spread receives false and adds nothing, so the version 2 fields are absent.
  const filasCalendario = calendario(ctx, {
    prgC: prg,
    avRows: calcAvances,
    cieByPer: cierres,
    integ: control.map(c => c.integ),
    rj,
    costos: filas.costos.map((f, i) => ({ importe: f.importe, per: cCostos[i]!.per, est: cCostos[i]!.est })),
    xVori: original.sub,
    xCDvig: vigente.cd,
    manual,
    historico,
    formulasAd,
    ...(ctx.v2 && datosV2(ctx, con, contratado, ejecutado, programado, ggFijo)),
  });
  // ggVariable is the current gg minus the fixed part, for example 1000 - 400 = 600, and null if
  // either is unknown. imaImoMat goes through cell because converting Io without a valid link
  // throws NAE.
  return {
    cierres,
    cerrados,
    manual,
    programa: prg,
    reajuste: rj,
    avances: calcAvances,
    costos: cCostos,
    control,
    formulasAd,
    ggVariable: ggFijos !== null && isnum(vigente.gg) ? num2(vigente.gg) - ggFijos : null,
    imaImoMat: cell(() => razonMateriales(ctx, rj)),
    ultimoAvance,
    calendario: filasCalendario,
  };
}
