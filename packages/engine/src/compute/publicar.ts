// El resultado completo, armado con los bloques de `salida`.
import { soloTexto } from "@marevia/shared/base/leer";
import type { Filas } from "../entrada";
import { COND_DEF, filasLiquidacion } from "../sheets/definiciones";
import type { OpcionesCalculo, ResultadoMotor } from "../tipos";
import { alLeer } from "../util/al-leer";
import { oNum, oTxt, siNumero } from "../util/xl";
import { cierreGuardado } from "./cerrados";
import { hayReajusteDiferido } from "./control";
import type { Ctx } from "./ctx";
import type { Contrato } from "./etapas/contrato";
import type { Control } from "./etapas/control";
import type { Ejecucion } from "./etapas/ejecucion";
import type { Presupuesto } from "./etapas/presupuesto";
import { PEN_PRIV_DIA, PEN_PRIV_MIL } from "./penalidades";
import { modeloActual } from "./reglas-regimen";
import * as s from "./salida";

/** Versión de las reglas de cálculo. */
const REGLAS = "0.5.0";

/**
 * What publicar needs to build the result: the context and options, the input rows, and the
 * outcome of the budget, contract, execution and control stages. The sections match input rows
 * with calculated rows by position, so a stage has to keep one result per input row, in the same
 * order.
 */
export interface Calculo {
  ctx: Ctx;
  opciones: OpcionesCalculo;
  filas: Filas;
  ppto: Presupuesto;
  con: Contrato;
  ejec: Ejecucion;
  control: Control;
}

/**
 * The difference and the four direct costs are worked out up front because two sections share
 * them: dif feeds both diferencia and the cd that sinCapitulo receives next to the chapters.
 */
function presupuestoPublico({ ctx, filas, ppto, con, control }: Calculo): ResultadoMotor["presupuesto"] {
  const { estimado, original, vigente } = con;
  const dif = s.diferencia(ctx, vigente, estimado);
  const cd = { est: estimado.cd, ori: original.cd, vig: vigente.cd, dif: dif.cd };
  return alLeer({
    estimado: () => s.convertir(estimado, oNum),
    original: () => s.convertir(original, oNum),
    vigente: () => s.convertir(vigente, oNum),
    diferencia: () => s.convertir(dif, oNum),
    capitulos: () => s.capitulosPublicos(control.capitulos),
    sinCapitulo: () => s.sinCapitulo(control.capitulos, cd),
    detalle: () => s.publicarFilas(ctx.memoria, "detalle", filas.partidas, ppto.partidas, s.detalle),
  });
}

/**
 * Each row joins the calculated period with its manual entry and, if there is one, its saved
 * closure. All three are looked up by per, not by position.
 */
const calendarioPublico = ({ ctx, ejec, control }: Calculo): ResultadoMotor["calendario"] =>
  ctx.memoria.etapa("salida.calendario", [ejec], () =>
    ejec.calendario.map(f => {
      const modo = control.modos?.cierres.get(f.per);
      const fila = cierreGuardado(ctx, f.per);
      // The closure is passed on only when the period has both a mode and a saved row; with just
      // one of them the row is built as if it had no closure.
      return s.filaCalendario(ctx, f, ejec.manual.get(f.per), modo && fila ? { fila, modo } : undefined);
    }),
  );

function liquidacionPublica({ ctx, control }: Calculo): ResultadoMotor["liquidacion"] {
  const { proyecto } = ctx.input;
  const regimen = soloTexto(proyecto.regimen);
  // These flags decide which rows the sheet has, apart from the values that fill them. Some come
  // from the project's settings and others from amounts already calculated, such as withheld or
  // penalty values other than zero, so control must be complete by now.
  const filas = filasLiquidacion({
    v2: ctx.v2,
    reajDif: ctx.reajDif || hayReajusteDiferido(ctx),
    igvRetenido: control.liquidacion.igvRetenido.length > 0,
    retenidoPorIndices: siNumero(control.liquidacion.valores.retenidoPorIndices ?? null) !== 0,
    penAntesIgv: siNumero(control.liquidacion.valores.penalidadesAntesIgv ?? null) !== 0,
    libro050: !modeloActual(ctx),
    adSinIgv: soloTexto(proyecto.ad_con_igv) === "No",
    regimen,
    penPactada: [PEN_PRIV_DIA, PEN_PRIV_MIL].includes(soloTexto(proyecto.pen_priv_tipo)),
  });
  return s.hojaLiquidacion(control.liquidacion, filas);
}

/**
 * Each section is handed to alLeer as a function, and calls such as ppto.insumos() or
 * control.partes() stay inside those functions. Moving one out would run it on each publication,
 * even when its section is not used.
 */
export function publicar(c: Calculo): ResultadoMotor {
  const { ctx, filas, ppto, con, ejec, control } = c;
  const { memoria } = ctx;
  // Taken out beforehand because the last entry depends on it: without gastosGenerales the key is
  // left out of the object altogether.
  const { gastosGenerales } = ppto;
  const { modificaciones } = con;
  return alLeer<ResultadoMotor>({
    reglas: () => REGLAS,
    config: () => s.config(ctx, c.opciones, control.modos?.hoy),
    recursos: () => s.publicarFilas(memoria, "recursos", filas.recursos, ppto.recursos, s.recurso),
    partidas: () => s.publicarFilas(memoria, "partidas", filas.partidas, ppto.partidas, s.partida),
    apu: () => {
      const { recursos, partidas } = ppto.apu;
      // The published apu rows also depend on where their resources and partidas sit in those
      // tables, so both position lists go along as an extra argument.
      const posiciones = [recursos.posiciones, partidas.posiciones];
      return s.publicarFilas(memoria, "apu", filas.apu, ppto.apu.filas(), s.apu(ppto.apu), posiciones);
    },
    metrados: () => s.publicarFilas(memoria, "metrados", filas.metrados, ppto.metrados, s.metrado),
    presupuesto: () => presupuestoPublico(c),
    // Matched against the resource rows because the insumos are calculated one per resource, with
    // an empty row where the code is blank.
    insumos: () => s.publicarFilas(memoria, "insumos", filas.recursos, ppto.insumos(), s.insumo),
    polinomica: () => s.hojaPolinomica(filas.iu, ppto.formulas().principal),
    // Without several formulas the section is undefined, not an empty list. Each formula becomes a
    // full sheet over the same indices, plus its own name and partidas.
    polinomicas: () =>
      ppto.formulas().varias?.map(f => ({
        ...s.hojaPolinomica(filas.iu, f),
        formula: f.formula,
        partidas: f.partidas,
      })),
    contrato: () => s.publicarFilas(memoria, "contrato", filas.contrato, con.filas, s.contrato),
    modificaciones: () => ({
      filas: s.publicarFilas(
        memoria,
        "modificaciones",
        filas.modificaciones,
        modificaciones.filas,
        s.modificacion,
      ),
      adicionales: oNum(modificaciones.adic),
      deductivos: oNum(modificaciones.ded),
      neto: oNum(modificaciones.neto),
    }),
    // A program row lists amounts only from its own ini, so the converter is created with the
    // number of periods, np.
    programa: () => s.publicarFilas(memoria, "programa", filas.programa, ejec.programa, s.programa(ctx.np)),
    calendario: () => calendarioPublico(c),
    reajuste: () => s.hojaReajuste(ctx, ejec.reajuste, ejec.formulasAd, ejec.imaImoMat),
    avances: () => s.publicarFilas(memoria, "avances", filas.avances, ejec.avances, s.avance),
    valorizacion: () =>
      s.hojaValorizacion(
        control.valorizacion,
        s.publicarLista(memoria, "valorizacion", control.valorizacion.lineas, s.lineaValorizacion),
        control.partes(),
        control.modos?.corte ?? null,
      ),
    // Costs, collections and the logbook publish just the id and a few calculated values. The
    // assertions rely on the calculated list having an entry for each input row.
    costos: () =>
      filas.costos.map(({ id }, i) => ({
        id,
        per: oNum(ejec.costos[i]!.per),
        est: oTxt(ejec.costos[i]!.est),
      })),
    cobros: () => filas.cobros.map(({ id }, i) => ({ id, val: oTxt(control.cobros[i]!.val) })),
    bitacora: () => filas.bitacora.map(({ id }, i) => ({ id, idx: oNum(control.bitacora[i]!.idx) })),
    informe: () => s.hojaInforme(control.informe),
    revision: () => s.hojaRevision(control.revision),
    cierre: () =>
      s.hojaCierre(
        control.cierre,
        s.publicarLista(memoria, "cierre", control.cierre.detalle(), s.detalleCierre),
        COND_DEF,
      ),
    // These rows come from ejec.control, the per-period checks of the execution stage, and not
    // from the control stage unpacked above.
    cierres: () =>
      ejec.control.map(f => ({
        per: f.per,
        ctrlv: oNum(f.ctrlv),
        integ: oTxt(f.integ),
        avq: oTxt(f.avq),
      })),
    liquidacion: () => liquidacionPublica(c),
    panel: () => s.hojaPanel(ctx, control.panel, ejec.calendario),
    // The partidas list is read from basePartidas, the first pass, since codes do not depend on
    // prices. The logbook is listed by ref, the other three by cod.
    listas: () => ({
      partidas: s.codigos(memoria, "partidas", filas.partidas, ppto.basePartidas, f => f.cod),
      recursos: s.codigos(memoria, "recursos", filas.recursos, ppto.recursos, f => f.cod),
      contrato: s.codigos(memoria, "contrato", filas.contrato, con.filas, f => f.cod),
      bitacora: s.codigos(memoria, "bitacora", filas.bitacora, control.bitacora, f => f.ref),
    }),
    ...(gastosGenerales && { gastosGenerales: () => gastosGenerales }),
  });
}
