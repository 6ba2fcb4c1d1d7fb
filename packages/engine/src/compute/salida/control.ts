// Las hojas de control publicadas: valorización, revisión, cierre, liquidación, informe y panel.
import type {
  CalcCierre,
  CalcDetalleCierre,
  CalcInforme,
  CalcLineaValorizacion,
  CalcLiquidacion,
  CalcPanel,
  CalcRevision,
  CalcValorizacion,
  Celda,
  ClaveResumen,
  FilaCal,
  FilaDetalleCierre,
  FilaRevision,
  Firmas,
  Grafico,
  HojaCierre,
  HojaInforme,
  HojaLiquidacion,
  HojaPanel,
  HojaRevision,
  HojaValorizacion,
  LineaValorizacion,
  ModoPeriodo,
  ParteValorizada,
} from "../../tipos";
import { esPositivo, isnum, oFecha, oMix, oNum, oTxt, type Salida } from "../../util/xl";
import { TIPOS_COSTO } from "../control";
import { type Ctx, periodosValorizables } from "../ctx";
import { convertir } from "./filas";

const firmas = (f: { residente: Celda; supervisor: Celda }): Firmas => ({
  residente: oTxt(f.residente),
  supervisor: oTxt(f.supervisor),
});

/**
 * Quantities closer than this count as equal, so floating-point residue does not bring extra
 * columns into a line.
 */
const TOLERANCIA = 1e-6;
/**
 * Gives false when either side is not a number: a blank or an error is not reported as a
 * difference.
 */
const difieren = (a: Celda, b: Celda) => isnum(a) && isnum(b) && Math.abs(a - b) > TOLERANCIA;

/**
 * The fixed columns are filled first, and the optional ones are added afterwards only where they
 * tell something the fixed ones do not. A missing optional key therefore carries meaning and
 * should not be replaced by a zero.
 */
export function lineaValorizacion(l: CalcLineaValorizacion): LineaValorizacion {
  const linea: LineaValorizacion = {
    fila: oNum(l.fila),
    item: oTxt(l.item),
    cod: oTxt(l.cod),
    desc: oTxt(l.desc),
    und: oTxt(l.und),
    cvig: oNum(l.cvig),
    pu: oNum(l.pu),
    mvig: oNum(l.mvig),
    cant_ant: oNum(l.cant_ant),
    cant_act: oNum(l.cant_act),
    cant_acum: oNum(l.cant_acum),
    saldo: oNum(l.saldo),
    pav: oMix(l.pav),
    m_ant: oNum(l.m_ant),
    m_act: oNum(l.m_act),
    m_acum: oNum(l.m_acum),
    est: oTxt(l.est),
  };
  const { cant_pend, cpres, cval_acum, cval_ant } = l;
  // The quantity decides for both columns: m_pend is never published without a positive cant_pend.
  if (esPositivo(cant_pend)) Object.assign(linea, { cant_pend, m_pend: oNum(l.m_pend) });
  // With cpres 100 and cvig 120 the budgeted quantity is published; with 100 in both it would only
  // repeat cvig.
  if (difieren(cpres, l.cvig)) Object.assign(linea, { cpres });
  // All four must be numbers because the two cval columns are published together. If the
  // accumulated pair is 12 against 10 and the previous pair is 5 against 5, both cval_acum and
  // cval_ant still go out, so the reader gets a consistent pair.
  const completas = [cval_acum, cval_ant, l.cant_acum, l.cant_ant].every(isnum);
  if (completas && (difieren(cval_acum, l.cant_acum) || difieren(cval_ant, l.cant_ant)))
    Object.assign(linea, { cval_acum, cval_ant });
  return linea;
}

export function hojaValorizacion(
  v: CalcValorizacion,
  lineas: readonly LineaValorizacion[],
  partes: readonly ParteValorizada[] | null,
  modo: ModoPeriodo | null,
): HojaValorizacion {
  // m_pend is set apart so that the general conversion of the totals does not publish it; it goes
  // back in only when positive, the same rule the lines follow for cant_pend.
  const { m_pend, ...totales } = v.totales;
  // partes and modo are omitted when null. The lines arrive already published and are passed on as
  // the same list, while partes is copied into a new array.
  return {
    ...(partes && { partes: [...partes] }),
    titulo: oTxt(v.titulo),
    fechas: oTxt(v.fechas),
    resumen: convertir<ClaveResumen, Salida>(v.resumen, oMix),
    nota: oTxt(v.nota),
    firmas: firmas(v.firmas),
    ...(modo && { modo }),
    totales: { ...convertir(totales, oNum), ...(esPositivo(m_pend) && { m_pend }) },
    totalPeriodo: oNum(v.t6),
    lineas,
  };
}

/**
 * defs, B and E are parallel lists: check number i takes its result from B[i] and its state from
 * E[i], so they must keep the same order and length.
 */
export const hojaRevision = (r: CalcRevision): HojaRevision => ({
  checks: r.defs.map(
    (d, i): FilaRevision => ({
      comprobacion: d.lbl,
      resultado: oMix(r.B[i]),
      criterio: d.crit,
      bloquea: d.bloq,
      estado: oTxt(r.E[i]),
      hoja: d.hoja,
    }),
  ),
  bloqueos: oNum(r.C5),
  mensaje: oTxt(r.H9),
});

export const detalleCierre = (d: CalcDetalleCierre): FilaDetalleCierre => ({
  fila: oNum(d.fila),
  per: oNum(d.per),
  cod: oTxt(d.cod),
  item: oTxt(d.item),
  desc: oTxt(d.desc),
  und: oTxt(d.und),
  cvig: oNum(d.cvig),
  pu: oNum(d.pu),
  cper: oNum(d.cper),
  cacum: oNum(d.cacum),
  mper: oNum(d.mper),
  macum: oNum(d.macum),
  mvig: oNum(d.mvig),
  idc: oTxt(d.idc),
  clave: oTxt(d.clave),
});

/**
 * condiciones has to follow the order of c.E, because each label is paired with its state by
 * position alone.
 */
export function hojaCierre(
  c: CalcCierre,
  detalle: readonly FilaDetalleCierre[],
  condiciones: readonly { lbl: string }[],
): HojaCierre {
  // listo depends on this exact text, so rewording the state where C8 is calculated would leave
  // the flag false even with every condition met.
  const estado = oTxt(c.C8);
  // Dates and texts are taken out by name because whatever remains in montos goes through oNum. A
  // new text column in the summary must be named here and converted below. The closing's own
  // estado is renamed since estado already holds the state of the sheet.
  const { fecha, version, mes, resp, obs, tipoidx, estado: cerrado, ...montos } = c.resumen;
  return {
    estado,
    listo: estado === "LISTO PARA CERRAR",
    condiciones: condiciones.map((d, i) => ({ condicion: d.lbl, estado: oTxt(c.E[i]) })),
    periodo: oNum(c.A20),
    resumen: {
      ...convertir(montos, oNum),
      fecha: oFecha(fecha),
      version: oTxt(version),
      mes: oTxt(mes),
      resp: oTxt(resp),
      obs: oTxt(obs),
      tipoidx: oTxt(tipoidx),
      estado: oTxt(cerrado),
    },
    detalle,
  };
}

export function hojaLiquidacion(
  l: CalcLiquidacion,
  filas: readonly { clave: string; rotulo: string; seccion: string }[],
): HojaLiquidacion {
  // filas decides which values are published and in what order; an entry of l.valores without a
  // row here does not go out.
  const publicas = filas.map(({ clave, rotulo, seccion }) => ({
    clave,
    rotulo,
    seccion,
    valor: oNum(l.valores[clave]),
  }));
  // Built from the converted rows, so looking up a value by clave gives the same figure as the
  // list. If a clave were repeated, the last row would win.
  return {
    filas: publicas,
    valores: Object.fromEntries(publicas.map(f => [f.clave, f.valor])),
    estado: oTxt(l.estado),
    firmas: firmas(l.firmas),
    abiertos: l.abiertos,
    igvRetenido: l.igvRetenido,
    ...(l.penalidades && { penalidades: l.penalidades }),
    ...(l.reajusteDiferido && { reajusteDiferido: l.reajusteDiferido }),
  };
}

export const hojaInforme = (i: CalcInforme): HojaInforme => ({
  titulo: oTxt(i.titulo),
  izquierda: convertir(i.izquierda, oMix),
  derecha: convertir(i.derecha, oMix),
  lectura: oTxt(i.lectura),
  firmas: firmas(i.firmas),
});

/**
 * Each key of series is the name of the curve, and the curves keep the order in which the keys are
 * written.
 */
const grafico = (
  titulo: string,
  categorias: readonly Celda[],
  series: Record<string, readonly (Celda | undefined)[]>,
): Grafico => ({
  titulo,
  categorias: categorias.map(oTxt),
  series: Object.entries(series).map(([nombre, valores]) => ({ nombre, valores: valores.map(oNum) })),
});

/** Períodos que muestran las curvas: los del contrato, o todo el horizonte si no se conocen. */
function periodosDelGrafico(ctx: Ctx): number {
  const n = ctx.atraso ? periodosValorizables(ctx) : ctx.pNP;
  // With a horizon of 24, a count of 12 shows 12 periods, while 0, 30 or a non-numeric count shows
  // all 24.
  return isnum(n) && n >= 1 && n <= ctx.np ? n : ctx.np;
}

export function hojaPanel(ctx: Ctx, p: CalcPanel, calendario: readonly FilaCal[]): HojaPanel {
  // Months and curves come from this same slice, so every point lines up with its category.
  const filas = calendario.slice(0, periodosDelGrafico(ctx));
  const meses = filas.map((f): Celda => f.ch_mes ?? null);
  const { kpis } = p;
  return {
    titulo: oTxt(p.titulo),
    estado: oTxt(p.estado),
    kpis: {
      contrato: oMix(kpis.contrato),
      contratoSub: oTxt(kpis.contratoSub),
      avance: oMix(kpis.avance),
      avanceSub: oTxt(kpis.avanceSub),
      neto: oMix(kpis.neto),
      netoSub: oTxt(kpis.netoSub),
      spi: oMix(kpis.spi),
      spiSub: oTxt(kpis.spiSub),
      cpi: oMix(kpis.cpi),
      cpiSub: oTxt(kpis.cpiSub),
    },
    graficos: {
      avance: grafico("Avance acumulado a costo directo", meses, {
        "Programado acumulado": filas.map(f => f.ch_pla),
        "Valorizado acumulado": filas.map(f => f.ch_eje),
      }),
      cdPeriodo: grafico("Costo directo por período", meses, {
        "CD programado": filas.map(f => f.ch_cdp),
        "CD valorizado": filas.map(f => f.ch_cde),
      }),
      capitulos: grafico("Contrato vigente por capítulo", p.capCat, { "Contrato vigente": p.capVal }),
      costoTipo: grafico("Costo real acumulado por tipo", TIPOS_COSTO, { "Costo real": p.costoTipo }),
    },
  };
}
