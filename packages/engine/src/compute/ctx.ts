// El contexto de un cálculo: lo que todas las hojas leen de la obra, deducido una sola vez.

import { soloTexto } from "@marevia/shared/base/leer";
import { NP_BASE, NP_MAX } from "@marevia/shared/base/periodos";
import {
  AMORT_MAT_UTILIZADO,
  DED_LITERAL,
  DMAT_TEXTO,
  PIE_POR_SUBPRESUPUESTO,
  RET_MODO_GARANTIA,
} from "@marevia/shared/catalogo/rotulos";
import { reprogramaciones, reprogramadoDesde } from "@marevia/shared/cierres/versiones-programa";
import { eligio, type FilaEntrada, normDate, normText } from "../entrada";
import type { Celda, ObraInput, OpcionesCalculo, Tasas } from "../tipos";
import { Memoria, porValor } from "../util/memoria";
import { blank, EOMONTH, eq, esPositivo, esSerie, isnum, MONTH, NAE, siNumero, YEAR } from "../util/xl";
import { esCerradoLaxo, perDe } from "./cerrados";
import { esMonomio, identificar, revisarConfiguracion } from "./configuracion";
import { modoDeHoy } from "./modo-cierre";
import { leerParametros, type Parametros } from "./parametros";
import { MEDIO_CENTIMO } from "./regularizaciones";
import { diasEnIntervalos, type Intervalo, suspensionesDelPlazo } from "./suspensiones";

export { suspensionesDelPlazo, tramosDeSuspension } from "./suspensiones";

export const ATRASO_SOLO_MIENTRAS = "Solo mientras la obra está atrasada (Formato 09 MTC)";
export const ATRASO_NO_APLICAR = "No aplicar";
export const AMORT_AV_CONTRATO = "Proporcional al monto del contrato";
export const AMORT_MANUAL = "Manual";

export interface AdelantoMateriales {
  id: string;
  mono: number;
  monto: number;
  fecha: Celda;
  iam: number | null;
}

interface TasasSubp {
  gg: number | null;
  ut: number | null;
}

const claveSubp = (v: unknown) => soloTexto(v).toUpperCase();
const tasaPropia = (v: unknown) => (typeof v === "number" && v >= 0 && v < 1 ? v : null);
const esPeriodo = (v: unknown): v is number => Number.isInteger(v) && Number(v) >= 1 && Number(v) <= NP_MAX;

/** Período de una fecha contado en meses de calendario; el mes de `inicio` es el 1. */
export const periodoDesde = (inicio: number, fecha: number): number =>
  (YEAR(fecha) - YEAR(inicio)) * 12 + MONTH(fecha) - MONTH(inicio) + 1;

function piePorSubpresupuesto(input: ObraInput): Map<string, TasasSubp> | null {
  const pie = new Map<string, TasasSubp>();
  for (const s of input.subpresupuestos) {
    const cod = claveSubp(s.cod);
    if (cod !== "") pie.set(cod, { gg: tasaPropia(s.gg_pct), ut: tasaPropia(s.ut_pct) });
  }
  return [...pie.values()].some(t => t.gg !== null || t.ut !== null) ? pie : null;
}

function adelantosDeMateriales(input: ObraInput, monoMat: Celda): AdelantoMateriales[] {
  const lista: AdelantoMateriales[] = [];
  for (const a of input.adelantos) {
    if (soloTexto(a.tipo) !== "Materiales" || typeof a.monto !== "number" || a.monto <= 0) continue;
    const mono = normText(a.mono);
    lista.push({
      id: a.id,
      mono: esMonomio(mono) ? mono : isnum(monoMat) ? monoMat : 1,
      monto: a.monto,
      fecha: normDate(a.fecha),
      iam: esPositivo(a.iam) ? a.iam : null,
    });
  }
  const dia = (a: AdelantoMateriales) => (isnum(a.fecha) ? a.fecha : Number.MAX_VALUE);
  return lista.sort((a, b) => dia(a) - dia(b));
}

export class Ctx {
  readonly P: Parametros;
  readonly baseIo: "1992" | "2025";
  readonly v2: boolean;
  /** La entrada trae los campos de base de índices, aunque estén vacíos. */
  readonly entradaIu1: boolean;
  readonly ggDesagregado: boolean;
  /** El desagregado de gastos generales pone la tasa, porque la obra no tiene una propia. */
  readonly ggSinTasa: boolean;
  readonly apuS10: boolean;
  readonly conSubp: boolean;
  readonly pieSubp: Map<string, TasasSubp> | null;
  readonly amortBase: "OP" | "Vigente" | "";
  readonly penVal: boolean;
  readonly reajDif: boolean;
  readonly inei: boolean;
  readonly matUtilizado: boolean;
  readonly dedLiteral: boolean;
  readonly dmatTexto: boolean;
  readonly retIgv: boolean;
  readonly adelantosMat: readonly AdelantoMateriales[];
  readonly matMulti: boolean;
  readonly R3: Celda;
  readonly diasSusp: number;
  readonly suspSinTermino: readonly Intervalo[];
  /** Último día del plazo (serie), o "" sin inicio o plazo. */
  readonly pFin: number | "";
  /** Períodos del plazo, o "". */
  readonly pNP: number | "";
  readonly atraso: boolean;
  readonly atrasoPorCierre: number;
  readonly pCulm: Celda;
  /** Horizonte del cálculo: de 36 a 60 períodos. */
  readonly np: number;
  /** Último período que el programa puede ocupar: el del plazo o, en una obra atrasada, el mes en que va. */
  readonly progHasta: number | "";
  /** Del 1 a `np`. */
  readonly periodos: readonly number[];
  readonly Corte: number | typeof NAE;
  readonly pNH: number | "";
  /** Período de la última valorización; null mientras una obra atrasada siga abierta. */
  readonly pUlt: number | null;
  readonly cfg: string;
  readonly cfgMsg: string;
  readonly ident: string;
  /** Fecha del último avance aprobado de una obra atrasada ya ejecutada por completo. */
  ultimoAvanceCompleta: number | null = null;
  readonly memo = new Map<string, unknown>();
  readonly #reprogramaciones: readonly number[];

  constructor(
    readonly input: ObraInput,
    opciones: Partial<OpcionesCalculo> = {},
    /** Lo que las etapas recuerdan entre cálculos de la misma obra. */
    readonly memoria: Memoria = new Memoria(),
  ) {
    const p = input.proyecto;
    const P = leerParametros(p);
    this.P = P;
    this.baseIo = p.base_io === "2025" ? "2025" : "1992";
    this.v2 = String(p.version_calculo ?? "").trim() === "2";
    const v2 = this.v2;
    this.entradaIu1 = "base_io" in p || input.reajusteMonomios.some(m => "iu_dic25" in m);
    this.ggDesagregado = eligio(p, "gg_modo", "Desagregado");
    this.ggSinTasa = this.ggDesagregado && !isnum(P.pGG);
    if (this.ggSinTasa) P.pGG = 0;
    this.apuS10 = eligio(p, "apu_redondeo", "Tipo S10");
    const tieneSubp = (f: FilaEntrada) => soloTexto(f.subp) !== "" || typeof f.subp === "number";
    this.conSubp = input.partidas.some(tieneSubp);
    // El contrato firmado conserva su pie aunque después cambien las partidas del presupuesto.
    const conPies = this.conSubp || input.contrato.some(tieneSubp);
    this.pieSubp =
      v2 && conPies && eligio(p, "pie_modo", PIE_POR_SUBPRESUPUESTO) ? piePorSubpresupuesto(input) : null;
    this.amortBase = !v2
      ? ""
      : eligio(p, "amort_base", "Obra principal / contrato original")
        ? "OP"
        : eligio(p, "amort_base", "Valorización total / contrato vigente")
          ? "Vigente"
          : "";
    const { penVal, reajDif, inei } = modoDeHoy(p);
    this.penVal = penVal;
    this.reajDif = reajDif;
    this.inei = inei;
    const amortMat = blank(P.pAmortMat) ? P.pAmort : P.pAmortMat;
    this.matUtilizado = v2 && !this.inei && eq(amortMat, AMORT_MAT_UTILIZADO);
    this.dedLiteral = v2 && soloTexto(p.ded_metodo).startsWith(DED_LITERAL);
    this.dmatTexto = v2 && soloTexto(p.dmat_metodo).startsWith(DMAT_TEXTO);
    this.retIgv = v2 && eligio(p, "ret_igv", "Sí");
    this.adelantosMat = adelantosDeMateriales(input, P.pMonoMat);
    const sumaMat = this.adelantosMat.reduce((s, a) => s + a.monto, 0);
    this.matMulti =
      v2 && this.adelantosMat.length >= 2 && isnum(P.pAdMat) && Math.abs(sumaMat - P.pAdMat) <= 0.01;
    this.R3 = normText(opciones.corte ?? p.corte);

    const inicio = isnum(P.pInicio) ? P.pInicio : null;
    const plazo = isnum(P.pPlazo) && P.pPlazo >= 1 ? Math.trunc(P.pPlazo) : null;
    const dias = p.dias_susp;
    this.diasSusp = typeof dias === "number" && Number.isFinite(dias) && dias > 0 ? Math.floor(dias) : 0;
    const susp = suspensionesDelPlazo(inicio, plazo, this.diasSusp, input.suspensiones);
    this.suspSinTermino = susp.sinTermino;
    const fin = inicio !== null && plazo !== null ? inicio + plazo + susp.corre - 1 : Number.NaN;
    this.pFin = esSerie(fin) ? fin : "";
    this.pNP = inicio !== null && isnum(this.pFin) ? periodoDesde(inicio, this.pFin) : "";

    const cerrados = input.cierres.filter(esCerradoLaxo).map(perDe).filter(esPeriodo);
    const marcada = eligio(p, "obra_atrasada", "Sí");
    const { pNP } = this;
    this.atrasoPorCierre =
      marcada || !isnum(pNP) ? 0 : cerrados.reduce((m, per) => (per > pNP ? Math.max(m, per) : m), 0);
    this.atraso = marcada || this.atrasoPorCierre > 0;
    this.pCulm = normDate(p.fecha_culminacion);
    const tardia = this.#periodoCulminacionTardia();
    const alcanzado = this.#alcanzado(cerrados, tardia);
    this.np = Math.min(NP_MAX, Math.max(NP_BASE, alcanzado));
    this.progHasta = v2 && this.atraso && isnum(pNP) ? Math.min(NP_MAX, alcanzado) : pNP;
    this.#reprogramaciones = v2 ? reprogramaciones(input.versionesPrograma) : [];
    this.periodos = Array.from({ length: this.np }, (_, i) => i + 1);
    this.Corte =
      isnum(this.R3) && Number.isInteger(this.R3) && this.R3 >= 1 && this.R3 <= this.np ? this.R3 : NAE;
    this.pNH = this.#ultimoValorizable(tardia);
    this.pUlt = !isnum(pNP) || !isnum(this.pNH) || (this.atraso && !isnum(this.pCulm)) ? null : this.pNH;

    const garantiaProrrateada = this.garantiaV2();
    const { cfg, cfgMsg } = revisarConfiguracion({ P, pNP, v2, inei: this.inei, garantiaProrrateada });
    this.cfg = cfg;
    this.cfgMsg = cfgMsg;
    this.ident = identificar(P);
  }

  get cfgOK(): boolean {
    return this.cfg === "OK";
  }

  /** Período de una culminación posterior al plazo; null cuando no la hay. */
  #periodoCulminacionTardia(): number | null {
    const { pInicio } = this.P;
    if (!this.atraso || !isnum(this.pCulm) || !isnum(this.pFin) || !isnum(pInicio)) return null;
    return this.pCulm > this.pFin ? periodoDesde(pInicio, this.pCulm) : null;
  }

  /** Último período del plazo o, si la obra llegó más lejos, aquel en que va. */
  #alcanzado(cerrados: readonly number[], tardia: number | null): number {
    const { pInicio } = this.P;
    const { pFin } = this;
    const hasta = [siNumero(this.pNP), ...cerrados];
    if (this.atraso && isnum(pFin) && isnum(pInicio)) {
      if (tardia !== null) hasta.push(tardia);
      else if (!isnum(this.pCulm)) {
        if (esPeriodo(this.R3)) hasta.push(this.R3);
        const tope = EOMONTH(pInicio, NP_MAX - 1);
        const { avances } = this.input;
        const ultima = this.memoria.etapa("avances.ultimo", [avances, pFin, tope], () => {
          const serie = porValor(normDate);
          return avances.reduce((u, f) => {
            const fecha = serie(f.fecha);
            return isnum(fecha) && fecha > u && fecha <= tope ? fecha : u;
          }, pFin);
        });
        if (ultima > pFin) hasta.push(periodoDesde(pInicio, ultima));
      }
    }
    return Math.max(...hasta);
  }

  #ultimoValorizable(tardia: number | null): number | "" {
    const { pNP } = this;
    if (!isnum(pNP) || !this.atraso) return pNP;
    if (tardia !== null) return Math.min(NP_MAX, Math.max(pNP, tardia));
    return isnum(this.pCulm) ? pNP : NP_MAX;
  }

  get tasas(): Tasas {
    return { gg: this.P.pGG, ut: this.P.pUT, igv: this.P.pIGV };
  }

  /** Las tasas del contrato, que rigen desde que se conoce la oferta. */
  fijarTasas({ gg, ut }: Tasas): void {
    this.P.pGG = gg;
    this.P.pUT = ut;
  }

  garantiaV2(): boolean {
    return this.v2 && eq(this.P.pRetModo, RET_MODO_GARANTIA);
  }

  monoMatOk(): boolean {
    return esMonomio(this.P.pMonoMat);
  }

  /** La tasa propia de un subpresupuesto; null cuando rige la del contrato. */
  tasaSubp(subp: unknown, cual: "gg" | "ut"): number | null {
    return this.pieSubp?.get(claveSubp(subp))?.[cual] ?? null;
  }

  /** Hasta cuándo corre el atraso; null mientras no tenga fin. */
  finDelAtraso(): number | null {
    return isnum(this.pCulm) ? this.pCulm : this.ultimoAvanceCompleta;
  }

  /**
   * La última valorización es la que completa la obra: la que llega al costo directo vigente o la del mes en que
   * culminó. El fin del plazo solo bastaba en la versión 1.
   */
  esUltima(per: number, ejecutado: number, cdVigente: number): boolean {
    const { pInicio } = this.P;
    const culmina = isnum(pInicio) && isnum(this.pCulm) ? periodoDesde(pInicio, this.pCulm) : null;
    const final = this.v2 ? culmina : this.atraso ? this.pUlt : this.pNP;
    return (isnum(final) && per >= final) || ejecutado >= cdVigente - MEDIO_CENTIMO;
  }

  /** El período está después del plazo de una obra atrasada y aún se valoriza. */
  atrasoPer(n: number): boolean {
    return this.atraso && isnum(this.pNP) && isnum(this.pNH) && n > this.pNP && n <= this.pNH;
  }

  /** Desde qué período rige el programa con que se mide el período `n`; 0 si nadie reprogramó la obra. */
  reprogramadoDesde(n: number): number {
    return reprogramadoDesde(this.#reprogramaciones, n);
  }

  enHorizonte(n: number): boolean {
    return isnum(this.pNP) && (n <= this.pNP || this.atrasoPer(n));
  }

  diasSuspendidosEn(a: number, b: number): number {
    return b > a ? diasEnIntervalos(this.suspSinTermino, a, b) : 0;
  }

  /** Lo que varias hojas comparten dentro de un cálculo; se arma una sola vez. */
  group<T>(nombre: string, hacer: () => T): T {
    if (!this.memo.has(nombre)) this.memo.set(nombre, hacer());
    return this.memo.get(nombre) as T;
  }
}

export const conReajuste = ({ P }: Ctx): boolean => eq(P.pReaj, "Sí");

/** El adelanto por avance deduce su reajuste como los demás, si la obra no dice otra cosa. */
export const seDeduceAvance = ({ P }: Ctx): boolean => eq(blank(P.pDedAv) ? P.pDedAd : P.pDedAv, "Sí");

export function periodosValorizables(ctx: Ctx): number {
  const { np, pNP, pNH, pUlt, Corte } = ctx;
  if (!isnum(pNP)) return 0;
  const n = Math.min(np, pNP);
  if (!ctx.atraso) return n;
  if (pUlt) return Math.min(np, Math.max(n, pUlt));
  return Math.min(np, isnum(pNH) ? pNH : np, Math.max(n, siNumero(Corte)));
}

/** Días de atraso hasta `finCorte` o hasta que terminó el atraso, lo que ocurra antes. */
export function diasDeAtraso(ctx: Ctx, finCorte: number | null): number | null {
  const { pFin } = ctx;
  if (!isnum(pFin)) return null;
  const fines = [finCorte, ctx.finDelAtraso()].filter(isnum);
  if (fines.length === 0) return null;
  const fin = Math.min(...fines);
  return Math.max(0, Math.round(fin - pFin) - ctx.diasSuspendidosEn(pFin, fin));
}

/** Días de atraso hasta el fin de un período. */
export function diasDeAtrasoEn(ctx: Ctx, per: Celda): number | null {
  const { pInicio } = ctx.P;
  return diasDeAtraso(ctx, isnum(per) && isnum(pInicio) ? EOMONTH(pInicio, per - 1) : null);
}
