// El valor de cada comprobación que la revisión siempre muestra.
import { NP_MAX } from "@marevia/shared/base/periodos";
import type { IdRevision } from "../../../sheets/definiciones";
import type { Celda } from "../../../tipos";
import { cell, chk, eq, iferror, isErr, isnum, N, num2, ROUND, SUM } from "../../../util/xl";
import { type Ctx, conReajuste } from "../../ctx";
import { detalleCierres } from "../../detalle-cierres";
import { tramosPorPartida } from "../../partidas-contrato";
import { modeloActual } from "../../reglas-regimen";
import {
  cerroProvisional,
  provisionalesSinResolver,
  regularizacionSugeridaPendiente,
} from "../../regularizaciones";
import { countifsSum, countRevisar, filaDeCorte, startsRevisar } from "../comun";
import type { DatosRevision } from "./datos";

/** Las filas observadas de una tabla. Las hojas grandes solo se recorren cuando cambian. */
const observadas = <C extends string>(
  ctx: Ctx,
  nombre: string,
  filas: readonly { readonly [K in C]: Celda }[],
  campo: C,
): number =>
  ctx.memoria.etapa(`revision.${nombre}`, [filas], () =>
    filas.reduce((n, f) => (startsRevisar(f[campo]) ? n + 1 : n), 0),
  );

/**
 * What is kept of each observed progress entry: enough to split them by approval and by period
 * without going through the whole table again.
 */
interface AvanceObservado {
  aprobado: boolean;
  per: Celda;
}

/**
 * The cut-off period is not among the memo's keys, so nothing that depends on it may be computed
 * inside; callers filter by Corte on the returned list.
 */
const avancesObservados = (ctx: Ctx, { avances, calcAvances }: DatosRevision): readonly AvanceObservado[] =>
  ctx.memoria.etapa("revision.avances", [avances, calcAvances], () => {
    const observados: AvanceObservado[] = [];
    // Both arrays are matched by position, so calcAvances must keep the order of avances and be no
    // longer than it.
    calcAvances.forEach(({ val, per }, i) => {
      if (startsRevisar(val)) observados.push({ aprobado: eq(avances[i]!.estado, "Aprobado"), per });
    });
    return observados;
  });

/**
 * If the period or the cut-off is not a number the answer is false, which leaves the entry among
 * those of the current closing instead of setting it aside as a later one.
 */
const despuesDelCorte = ({ Corte }: Ctx, { per }: AvanceObservado): boolean =>
  isnum(per) && isnum(Corte) && per > Corte;

/**
 * The other half of avancesAprob: with the cut-off at 5, an approved observed entry of period 6
 * counts here and one of period 5 counts there. Both must share despuesDelCorte so that no entry
 * is lost or counted twice.
 */
export const avancesPosteriores = (ctx: Ctx, d: DatosRevision): number =>
  avancesObservados(ctx, d).filter(a => a.aprobado && despuesDelCorte(ctx, a)).length;

/**
 * Counts approved contract rows whose code has no stretch in the programme. A code repeated in
 * several approved rows counts once per row.
 */
const sinPrograma = (ctx: Ctx, { contrato, programa }: DatosRevision): number =>
  ctx.memoria.etapa("revision.sinPrograma", [contrato, programa], () => {
    const programadas = tramosPorPartida(ctx, programa);
    return contrato.filter(f => eq(f.estado, "Aprobado") && programadas.count(f.cod) === 0).length;
  });

/** 1 cuando el período de corte se reajusta y su K no se puede calcular. */
function indicesCorte(ctx: Ctx, d: DatosRevision): number {
  const { cde, dr } = filaDeCorte(ctx, d.calendario);
  if (!conReajuste(ctx)) return 0;
  // When the direct cost is an error there is no amount to compare with zero; the current model
  // treats the period as valued, and otherwise it counts as not valued.
  const valorizado = isErr(cde) ? modeloActual(ctx) : N(cde) !== 0;
  const retiene = ctx.v2 && isErr(dr);
  // The K of period n is at position n − 1, so a cut-off of 3 reads kP[2]. An error in dr also
  // demands the K in version 2, even if the period has no direct cost.
  return (valorizado || retiene) && !isnum(d.reajuste.kP[num2(ctx.Corte) - 1]) ? 1 : 0;
}

/** Lo que falta amortizar al terminar la obra. */
function saldoAdelantos(ctx: Ctx, { calendario, cdVigente }: DatosRevision): number {
  const fila = filaDeCorte(ctx, calendario);
  const ejecutado = chk(fila.cdea);
  // Before the last valuation a balance is normal, so the result is 0. An executed amount that is
  // not numeric enters as negative infinity, below any finite current direct cost.
  if (!ctx.esUltima(fila.per, isnum(ejecutado) ? ejecutado : Number.NEGATIVE_INFINITY, num2(cdVigente)))
    return 0;
  // Each advance is rounded and made positive separately, so they cannot offset each other: 100
  // left on one and 100 over-amortized on the other give 200, not 0.
  const saldo = (monto: Celda, columna: "adir" | "amat") =>
    Math.abs(ROUND(num2(monto) - countifsSum(calendario, columna, `<=${fila.per}`), 2));
  return saldo(ctx.P.pAdDir, "adir") + saldo(ctx.P.pAdMat, "amat");
}

/**
 * Version 1 reports just the marked periods, and a deferred adjustment follows its own rule.
 * Otherwise the registered final regularization may settle the marks, within half a cent: 150.00
 * settles a pending 150.004. A final amount of 0 settles nothing.
 */
function provisionales(ctx: Ctx, d: DatosRevision): number {
  const { calendario, cierres } = d;
  const marcados = SUM(calendario.map(f => f.rsugf));
  if (!ctx.v2) return marcados;
  if (ctx.reajDif) return provisionalesSinResolver(calendario, cierres, d.reajuste.tipos);
  const final = N(ctx.P.pRegFinal);
  const saldados = final !== 0 && Math.abs(regularizacionSugeridaPendiente(calendario) - final) < 0.005;
  // Periods closed provisionally with no numeric suggestion are not part of any amount that could
  // be compared, so they still count when the rest is settled.
  const sinSugerencia = calendario.filter(
    f => f.estado === "Cerrado" && cerroProvisional(cierres.get(f.per)) && !isnum(f.rsug),
  );
  return (saldados ? 0 : marcados) + sinSugerencia.length;
}

const cerrado = ({ cierres }: DatosRevision, per: number): boolean => eq(cierres.get(per)?.estado, "Cerrado");

const periodosHasta = (n: number): number[] => Array.from({ length: n }, (_, i) => i + 1);

const unoSi = (falla: boolean): number => (falla ? 1 : 0);

/**
 * The mapped type demands one function per IdRevision, so a new id without its calculation does
 * not compile. Many entries return a count or a 1/0 flag, where 0 means nothing to report.
 */
export const VALORES: { readonly [K in IdRevision]: (ctx: Ctx, d: DatosRevision) => Celda } = {
  config: ctx => unoSi(!ctx.cfgOK),
  recursos: (ctx, d) => observadas(ctx, "recursos", d.recursos, "est"),
  partidas: (ctx, d) => observadas(ctx, "partidas", d.partidas, "est"),
  apu: (ctx, d) => observadas(ctx, "apu", d.apu, "est"),
  metrados: (ctx, d) => observadas(ctx, "metrados", d.metrados, "est"),
  contrato: (ctx, d) => observadas(ctx, "contrato", d.calcContrato, "val"),
  modificaciones: (ctx, d) => observadas(ctx, "modificaciones", d.calcMods, "val"),
  avancesAprob: (ctx, d) =>
    avancesObservados(ctx, d).filter(a => a.aprobado && !despuesDelCorte(ctx, a)).length,
  // Unapproved entries count whatever their period; the cut-off separates the approved ones alone.
  avancesBorr: (ctx, d) => avancesObservados(ctx, d).filter(a => !a.aprobado).length,
  programa: (ctx, d) => observadas(ctx, "programa", d.calcPrograma, "est"),
  sinPrograma,
  // The programmed total is memoized by calcPrograma, and the comparison stays outside so that a
  // change in cdVigente is noticed without adding the programme again.
  programaDif: (ctx, { calcPrograma, cdVigente }) => {
    const programado = ctx.memoria.etapa("revision.programado", [calcPrograma], () =>
      cell(() => SUM(calcPrograma.map(c => SUM(c.p)))),
    );
    return ROUND(num2(programado) - num2(cdVigente), 2);
  },
  valVsCal: (ctx, d) => ROUND(num2(d.hoja.t6) - N(filaDeCorte(ctx, d.calendario).cde), 2),
  // The current model counts only lines whose message begins with "revisar: excede"; other
  // observations on the sheet do not enter this check.
  valExceso: (ctx, { hoja }) =>
    modeloActual(ctx)
      ? hoja.lineas.filter(l => startsRevisar(l.est) && /^revisar: excede/i.test(l.est)).length
      : countRevisar(hoja.lineas.map(l => l.est)),
  formula: (ctx, d) => unoSi(conReajuste(ctx) && d.reajuste.estado !== "OK"),
  indicesCorte,
  calendario: (_, d) => countRevisar(d.calendario.map(f => f.val)),
  cierresAlterados: (_, d) => d.control.filter(c => c.integ === "Alterado").length,
  // Looks for periods that have closing detail but whose closing is absent or not "Cerrado".
  detalleSinFila: (ctx, d) => {
    const { bloques } = detalleCierres(ctx, d.detalle);
    return periodosHasta(NP_MAX).filter(per => bloques.has(per) && !cerrado(d, per)).length;
  },
  saldoAdelantos,
  // If the net amount cannot be calculated the result is 0, so this check reports negative amounts
  // and not errors.
  netoNegativo: (ctx, d) => iferror(() => unoSi(N(filaDeCorte(ctx, d.calendario).neto) < 0), 0),
  provisionales,
  // Measures gaps at the start of the sequence. With cerrados at 3 and periods 1, 2 and 4 closed,
  // only two of the first three are closed and the result is 1.
  secuencia: (_, d) => d.cerrados - periodosHasta(d.cerrados).filter(per => cerrado(d, per)).length,
  // Un cierre que no se puede comparar con sus avances tampoco está bien.
  avancesCerrados: (_, d) => d.control.filter(c => isErr(c.avq) || startsRevisar(c.avq)).length,
  cobros: (_, d) => countRevisar(d.cobros.map(f => f.val)),
  costos: (_, d) => countRevisar(d.costos.map(f => f.est)),
  redondeoApu: (_, d) => iferror(() => ROUND(num2(d.costoInsumos) - num2(d.cdEstimado), 2), "—"),
  sinIu: (_, d) => d.costoSinIu,
};
