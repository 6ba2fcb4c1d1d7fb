// La liquidación económica de la obra después de los períodos cerrados.
import { r2 } from "@marevia/shared/base/round";
import type { CalcLiquidacion, Celda, ColumnaCal, DetallePenalidades } from "../../tipos";
import { cell, esPositivo, iferror, isErr, isnum, le, N, num2 } from "../../util/xl";
import type { Ctx } from "../ctx";
import { interesesLegales } from "../intereses";
import { penalidadAntesIgv, reglaPenalidad } from "../penalidades";
import { regularizacionSugeridaPendiente } from "../regularizaciones";
import { sumarCostos, totalCerrado } from "./comun";
import * as c from "./liquidacion/cuentas";
import { estadoLiquidacion } from "./liquidacion/estado";

export type { DatosLiquidacion } from "./liquidacion/cuentas";

type Valores = { [clave: string]: Celda };
/**
 * Formulas stay as functions until `evaluar` runs them, each in its own cell. A value computed
 * while the object is being built would take the others down with it if it threw.
 */
type Formulas = { readonly [clave: string]: () => Celda };

/** Un valor que no se puede calcular no afecta a los demás. */
const evaluar = (formulas: Formulas): Valores =>
  Object.fromEntries(Object.entries(formulas).map(([clave, formula]) => [clave, cell(formula)]));

/**
 * The values both versions show. The totals read closed periods only, through totalCerrado, which
 * rounds to the cent in version 2.
 */
function valoresComunes(ctx: Ctx, d: c.DatosLiquidacion): Formulas {
  const { P } = ctx;
  const total = (columna: ColumnaCal) => totalCerrado(ctx, d.calendario, columna);
  // Compares the cost's period with the number of closed periods: with 2 closed, costs of periods
  // 1 and 2 enter. The margin uses this sum so that cost and executed work cover the same stretch,
  // while `costoTotal` has no such limit.
  const costoCerrados = () => sumarCostos(d, (_, per) => le(per, d.cerrados));
  const devueltas = () => c.cobradoPor(d, "Devolución de retención");
  const cobrado = () => c.cobrado(ctx, d).valorizaciones;
  return {
    contratoOriginal: () => d.cdOriginal,
    adicionales: () => d.adicionales,
    deductivos: () => d.deductivos,
    contratoVigente: () => d.cdVigente,
    valorizadoCerrado: () => total("cde"),
    saldoObra: () => r2(num2(d.cdVigente) - total("cde")),
    valorizacionAcum: () => total("v"),
    reajustes: () => total("reaj"),
    deducciones: () => total("ddir") + total("dmat"),
    regularizaciones: () => total("rreg"),
    amortDirecto: () => total("adir"),
    amortMateriales: () => total("amat"),
    igv: () => total("igv"),
    totalConIgv: () => total("tot"),
    retenciones: () => total("ret"),
    netoValorizado: () => total("neto"),
    adelantoDirPendiente: () => r2(num2(P.pAdDir) - total("adir")),
    adelantoMatPendiente: () => r2(num2(P.pAdMat) - total("amat")),
    cobrado,
    // Computes what was collected again instead of reading the `cobrado` value, so an error in it
    // surfaces inside this cell.
    saldoPorCobrar: () => c.saldoSin(ctx, d, cobrado()),
    retencionesDevueltas: devueltas,
    retencionPendiente: () => r2(total("ret") - devueltas()),
    costoTotal: () => sumarCostos(d, () => true),
    costoCerrados,
    margen: () => r2(total("cde") - costoCerrados()),
    amortPendienteConIgv: () => c.amortPendienteConIgv(ctx, d),
  };
}

/**
 * Version 1 keeps pending advances out of `saldoPorCobrar` and shows the balance after them as a
 * separate value: 13,000 − 11,800 = 1,200 for an advance of 10,000 not yet amortized.
 */
const valoresV1 = (ctx: Ctx, d: c.DatosLiquidacion): Formulas => {
  const deduccion = () => c.conIgv(ctx, c.dedReajPendiente(ctx, d));
  return {
    dedReajPendienteConIgv: deduccion,
    saldoDespuesAdelantos: () => {
      const saldo = c.saldoSin(ctx, d, c.cobrado(ctx, d).valorizaciones);
      return r2(saldo - c.amortPendienteConIgv(ctx, d) - deduccion());
    },
  };
};

function valoresV2(ctx: Ctx, d: c.DatosLiquidacion): Formulas {
  const { P } = ctx;
  const total = (columna: ColumnaCal) => totalCerrado(ctx, d.calendario, columna);
  const penalidad = (cual: "mora" | "otras" | "aplicadas") => () => c.penalidadesDeObra(ctx, d)[cual];
  const final = N(P.pRegFinal);
  return {
    regularizacionFinal: () => final,
    // With 120.50 suggested and 100 registered, 20.50 is pending. When the reajuste is deferred to
    // the liquidation the suggestion counts as 0, and what remains is the registered amount with
    // its sign changed.
    regularizacionPendiente: () =>
      r2((ctx.reajDif ? 0 : regularizacionSugeridaPendiente(d.calendario)) - final),
    // Sin atraso también: es lo que costaría un día.
    penalidadDiaria: () => c.penalidadesDeObra(ctx, d).diaria || (diariaPorMora(ctx, d) ?? 0),
    penalidadMora: penalidad("mora"),
    otrasPenalidades: penalidad("otras"),
    penalidadesAplicadas: penalidad("aplicadas"),
    penalidadesEnValorizaciones: () => c.penEnValorizaciones(ctx, d),
    // What the net lost beyond the retention. A penalty of 10 taken after the IGV shows up here
    // (1,331.34 − 1,321.34); one taken before it has already lowered the total, so the difference
    // is 0.
    penalidadesEnCierres: () => r2(total("tot") - total("ret") - total("neto")),
    cobradoOtrosLiquidacion: () => c.cobrado(ctx, d).otros,
    penalidadesAntesIgv: () => c.penAntesDelIgv(ctx, d),
    detracciones: () => total("detr"),
    ggPorValorizar: () => r2(num2(d.ggVigente) - total("gg")),
    interesesLegales: () => interesesLegales(ctx),
    reajusteAdicionales: () => total("rad"),
    incentivo: () => d.incentivo,
    amortAvance: () => total("aav"),
    deduccionesAvance: () => total("dav"),
    adelantoAvPendiente: () => r2(num2(P.pAdAv) - total("aav")),
    reajusteRetenido: () => total("dr"),
    retenidoPorIndices: () => c.retenidoPorIndices(d),
    dedReajPendiente: () => c.dedReajPendiente(ctx, d),
  };
}

/**
 * The current total is a cell and may hold an error or a text. Null then stands for "no amount",
 * and the penalty steps that depend on it become null too.
 */
const montoVigente = ({ totalVigente }: c.DatosLiquidacion): number | null =>
  isnum(totalVigente) && Number.isFinite(totalVigente) ? totalVigente : null;

function diariaPorMora(ctx: Ctx, d: c.DatosLiquidacion): number | null {
  const monto = montoVigente(d);
  return monto === null ? null : iferror(() => reglaPenalidad(ctx).diaria(monto), null);
}

/** Cómo se llegó a la penalidad, paso a paso; null en lo que no se puede calcular. */
function detallePenalidades(ctx: Ctx, d: c.DatosLiquidacion): DetallePenalidades {
  const regla = reglaPenalidad(ctx);
  const { pPlazo } = ctx.P;
  const monto = montoVigente(d);
  // Without a positive term the factor `f` is not evaluated and stays null.
  const plazo = esPositivo(pPlazo) ? pPlazo : null;
  const tope = monto === null ? null : r2(regla.topePct * monto);
  // If the calculation fails, mora, otras and aplicadas become null together, while the days fall
  // to 0. The steps that need only the rule, the amount or the term still show.
  const calculadas = iferror(() => c.penalidadesDeObra(ctx, d), null);
  return {
    regla: regla.tipo,
    monto,
    plazo,
    f: plazo === null ? null : regla.f(plazo),
    valor: regla.valor,
    diaria: diariaPorMora(ctx, d),
    dias: calculadas?.dias ?? 0,
    mora: calculadas?.mora ?? null,
    otras: calculadas?.otras ?? null,
    aplicadas: calculadas?.aplicadas ?? null,
    tope,
    topeOtras: regla.porTipo ? tope : null,
    topePct: regla.topePct,
    topePrograma: regla.topePrograma,
    enValorizaciones: iferror(() => c.penEnValorizaciones(ctx, d), null),
    porDescontar: iferror(() => c.penPorDescontar(ctx, d), null),
    porDescontarSaldo: iferror(() => c.penPorDescontarSaldo(ctx, d), null),
    antesIgv: penalidadAntesIgv(ctx),
  };
}

/**
 * The order matters: estadoLiquidacion receives `valores`, so the deferred reajuste has to be
 * added to it before the state is worked out.
 */
export function liquidacion(ctx: Ctx, d: c.DatosLiquidacion): CalcLiquidacion {
  const { pResp, pSup } = ctx.P;
  const valores = evaluar({
    ...valoresComunes(ctx, d),
    ...(ctx.v2 ? valoresV2(ctx, d) : valoresV1(ctx, d)),
  });
  // There are three outcomes. Null means there is no deferred reajuste, and its keys are left out;
  // an error is shown as the value, without a list; a list is added up by its net amounts and also
  // returned row by row.
  const diferido = cell(() => c.reajusteDiferido(ctx, d));
  if (diferido !== null) {
    valores.reajusteDiferido = isErr(diferido) ? diferido : r2(diferido.reduce((s, f) => s + f.neto, 0));
    valores.reajusteSinPagar = cell(() => c.reajusteSinPagar(ctx, d));
  }
  // Spreading a false condition adds nothing, so version 1 has no `penalidades` key at all,
  // whereas `igvRetenido` is present in both versions and empty in the first.
  return {
    valores,
    estado: cell(() => estadoLiquidacion(ctx, d, valores)),
    firmas: { residente: pResp, supervisor: pSup },
    abiertos: c.ejecutadoAbierto(ctx, d),
    igvRetenido: ctx.v2 ? c.igvRetenido(d) : [],
    ...(ctx.v2 && { penalidades: detallePenalidades(ctx, d) }),
    ...(Array.isArray(diferido) && { reajusteDiferido: diferido }),
  };
}
