// Última parte del cálculo: la valorización del corte y las hojas de control que la leen.
import { soloTexto } from "@marevia/shared/base/leer";
import type { Filas } from "../../entrada";
import type {
  CalcCierre,
  CalcInforme,
  CalcLiquidacion,
  CalcPanel,
  CalcRevision,
  CalcValorizacion,
  Celda,
  ModoPeriodo,
  ParteValorizada,
} from "../../tipos";
import { alLeer } from "../../util/al-leer";
import { ROUND } from "../../util/valores";
import { cell, countifs, eq, isErr, SUM } from "../../util/xl";
import { cierreGuardado } from "../cerrados";
import { cierre, informe, liquidacion, type ObraValorizada, panel, revision } from "../control";
import { type Ctx, conReajuste } from "../ctx";
import { incentivoCulminacion } from "../gg-fijos";
import { modoDeHoy, modoDelCierre } from "../modo-cierre";
import {
  cuadroPartes,
  historiaPartesRevisable,
  partesGuardadas,
  particionContrato,
  valorizadoPorFila,
} from "../particion";
import { baseEsCostoDirecto } from "../reglas-v2";
import { type Capitulos, capitulos } from "../salida/presupuesto";
import { bitacora, cobros, valorizacion } from "../valorizacion";
import type { Contrato } from "./contrato";
import type { Ejecucion } from "./ejecucion";
import type { Presupuesto } from "./presupuesto";

/** Cada hoja se calcula al leerla por primera vez. */
export interface Control {
  /** Solo en la versión 2: el modo de hoy y el de cada período cerrado. */
  modos: { hoy: ModoPeriodo; cierres: ReadonlyMap<number, ModoPeriodo>; corte: ModoPeriodo } | null;
  valorizacion: CalcValorizacion;
  /** El reparto por documento del período de corte. */
  partes(): readonly ParteValorizada[] | null;
  cobros: readonly { val: Celda }[];
  bitacora: readonly { idx: Celda }[];
  revision: CalcRevision;
  cierre: CalcCierre;
  liquidacion: CalcLiquidacion;
  informe: CalcInforme;
  capitulos: Capitulos;
  panel: CalcPanel;
}

/**
 * Receives every period that has a closing row, whatever its state; a period enters the map just
 * when cierreGuardado returns something for it.
 */
function modosDe(ctx: Ctx, cerrados: Iterable<number>): Control["modos"] {
  if (!ctx.v2) return null;
  const { proyecto } = ctx.input;
  const hoy = modoDeHoy(proyecto);
  const cierres = new Map<number, ModoPeriodo>();
  for (const per of cerrados) {
    const guardado = cierreGuardado(ctx, per);
    if (guardado) cierres.set(per, modoDelCierre(guardado, proyecto));
  }
  // An error in Corte becomes 0, and since period keys start at 1 it finds no entry and falls back
  // to today's mode.
  return { hoy, cierres, corte: cierres.get(Number(isErr(ctx.Corte) ? 0 : ctx.Corte)) ?? hoy };
}

/** El reparto por documento del período de corte: el que guardó su cierre o, si está abierto, el calculado. */
function partesDelCorte(ctx: Ctx, obra: ObraValorizada, cerrado: boolean): readonly ParteValorizada[] | null {
  // Gives null in version 1 and when Corte is an error, before Corte is used as a number.
  const { Corte } = ctx;
  if (!ctx.v2 || isErr(Corte)) return null;
  const guardadas = partesGuardadas(ctx, Corte);
  // A closed period whose closing kept no split returns null instead of being recomputed, since
  // today's data could share out the amounts differently from what was closed.
  if (guardadas || cerrado) return guardadas ?? null;
  // The coefficient comes from the additional's own formula when its key matches, otherwise from
  // the main adjustment. Periods count from 1 and kP from 0, so Corte 3 reads kP[2]; a missing
  // entry gives null.
  const kDe = (formula: string): Celda => {
    const propia = obra.formulasAd.find(f => eq(f.key, formula));
    return (propia?.rj ?? obra.reajuste).kP[Corte - 1] ?? null;
  };
  // An error thrown while splitting is caught by cell and ends as null below, so callers see
  // either a full split or none.
  const partes = cell(() => {
    const valorizado = valorizadoPorFila(
      ctx,
      obra.contrato,
      obra.calcContrato,
      obra.avances,
      obra.calcAvances,
    );
    const lineas = particionContrato(ctx, obra).periodo(Corte, valorizado(Corte));
    return cuadroPartes(lineas, obra.calendario[Corte - 1]!, {
      aplica: conReajuste(ctx),
      baseCd: baseEsCostoDirecto(ctx),
      coeficiente: kDe,
    });
  });
  return isErr(partes) ? null : partes;
}

const HISTORIA_PERDIDA =
  "Revisar: un cierre anterior no conserva la atribución por documento de una partida compartida con un adicional. Coteje las valorizaciones presentadas antes de calcular su ajuste; no se reasigna lo cerrado.";

/** La revisión con un aviso, que no bloquea, cuando ya no se sabe qué pagó cada documento. */
function conHistoriaPerdida(r: CalcRevision): CalcRevision {
  const def = {
    id: "historiaPartes",
    lbl: HISTORIA_PERDIDA,
    crit: "Cotejo documental",
    bloq: "No",
    tipo: "info",
    hoja: "Cierres",
  } as const;
  // defs, B and E each gain one entry at the end, which keeps the new notice at the same distance
  // from the end in all three. C5 is copied untouched, so the closing and the panel, which read
  // it, do not react to the notice.
  return {
    ...r,
    defs: [...r.defs, def],
    B: [...r.B, "Falta detalle económico histórico"],
    E: [...r.E, "Revisar"],
  };
}

/**
 * Needs the finished results of the three earlier stages, because it reads the current totals from
 * con and the calendar and closings from ejec. The charges, the shared obra object and the modes
 * are computed at once; the sheets wait until they are read.
 */
export function calcularControl(
  ctx: Ctx,
  filas: Filas,
  ppto: Presupuesto,
  con: Contrato,
  ejec: Ejecucion,
): Control {
  const calcCobros = cobros(ctx, filas.cobros);
  // One object feeds the review, closing, settlement, report and panel, so they work from the same
  // rows. The spread brings in the contract rows and the modifications with their calculations.
  const obra: ObraValorizada = {
    ...con.contratado,
    avances: filas.avances,
    calcAvances: ejec.avances,
    programa: filas.programa,
    calcPrograma: ejec.programa,
    detalle: ctx.input.cierreDetalle,
    cierres: ejec.cierres,
    cerrados: ejec.cerrados,
    reajuste: ejec.reajuste,
    formulasAd: ejec.formulasAd,
    calendario: ejec.calendario,
    cdVigente: con.vigente.cd,
    filasCostos: filas.costos,
    costos: ejec.costos,
    filasCobros: filas.cobros,
    cobros: calcCobros,
  };
  const modos = modosDe(ctx, ejec.cierres.keys());
  // 0 stands for a cut-off that is an error. It matches no closing row, so modoCorte stays
  // undefined and the period is treated as open.
  const corte = isErr(ctx.Corte) ? 0 : ctx.Corte;
  const modoCorte = modos?.cierres.get(corte);
  // The sheet is needed by valorizacion, revision and cierre, so all three go through this same
  // stage. A mode and tipoidx are passed just when the cut-off period has a stored closing;
  // otherwise the argument is null.
  const hoja = () =>
    ctx.memoria.etapa("valorizacion", [ejec], () =>
      valorizacion(
        ctx,
        obra,
        modoCorte ? { modo: modoCorte, tipoidx: soloTexto(ejec.cierres.get(corte)?.tipoidx) } : null,
      ),
    );
  const revisar = () => {
    const { principal, varias } = ppto.formulas();
    // Without several formulas, the main one is wrapped in a list so that the sum of costs without
    // IU works the same in both cases.
    const propuestas = varias ?? [principal];
    // The two cost figures round differently: the insumos are rounded one by one and then added,
    // while costoSinIu is added first and rounded once. Two costs of 0.004 give 0 the first way
    // and 0.01 the second.
    const calc = revision(ctx, {
      ...obra,
      recursos: ppto.recursos,
      partidas: ppto.partidas,
      apu: ppto.apu.observadas,
      metrados: ppto.metrados,
      hoja: hoja(),
      control: ejec.control,
      // Como se lee en Insumos, para que la diferencia con el presupuesto sea la que se ve.
      costoInsumos: cell(() =>
        SUM(ppto.insumos().map(i => (typeof i.costo === "number" ? ROUND(i.costo, 2) : i.costo))),
      ),
      cdEstimado: con.estimado.cd,
      costoSinIu: cell(() => ROUND(SUM(propuestas.map(f => f.propuesta.sinIu.costo)), 2)),
    });
    // The history is examined just for version 2 with a cut-off above 0 and no stored mode; the
    // tests run in this order, so historiaPartesRevisable is not called with period 0.
    const historiaPerdida =
      ctx.v2 && corte > 0 && modoCorte === undefined && historiaPartesRevisable(ctx, corte);
    return historiaPerdida ? conHistoriaPerdida(calc) : calc;
  };
  // The functions below refer to control itself, which works because they run on a later read,
  // when the constant is already assigned. Dependencies must not form a loop: cierre reads
  // revision, and panel reads revision, cierre and capitulos, so revision cannot read any of those
  // back.
  const control: Control = alLeer({
    modos: () => modos,
    valorizacion: hoja,
    // The double arrow is deliberate in its effect: reading the property yields a function, and
    // the split is computed when that function is called.
    partes: () => () =>
      ctx.memoria.etapa("valorizacion.partes", [ejec], () =>
        partesDelCorte(ctx, obra, modoCorte !== undefined),
      ),
    cobros: () => calcCobros,
    bitacora: () => bitacora(filas.bitacora),
    revision: revisar,
    // Takes C5 from control.revision, so reading the closing also triggers the review, including
    // the version with the lost-history notice.
    cierre: () => cierre(ctx, obra, hoja(), control.revision.C5),
    // Compares the original direct cost with the current totals, and derives the incentive from
    // ggVariable, which is null when the fixed part of gg is unknown.
    liquidacion: () =>
      liquidacion(ctx, {
        ...obra,
        cdOriginal: con.original.cd,
        adicionales: con.modificaciones.adic,
        deductivos: con.modificaciones.ded,
        totalVigente: con.vigente.tot,
        ggVigente: con.vigente.gg,
        incentivo: incentivoCulminacion(ctx, ejec.ggVariable),
      }),
    informe: () => informe(ctx, obra, countifs(filas.bitacora, [f => f.estado, "Abierto"])),
    capitulos: () => capitulos(ctx, filas.partidas, ppto.partidas, filas.contrato, con.filas),
    // Readiness depends on the exact text in C8; if cierre worded it differently, listoParaCerrar
    // would turn false with no error.
    panel: () =>
      panel(ctx, {
        ...obra,
        bloqueos: control.revision.C5,
        listoParaCerrar: control.cierre.C8 === "LISTO PARA CERRAR",
        totalVigente: con.vigente.tot,
        capitulos: control.capitulos.filas,
      }),
  });
  return control;
}
