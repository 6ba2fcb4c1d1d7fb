// El reajuste que no se cobra mientras la obra está atrasada: lo que excede del que habría dado el programa. Se
// devuelve cuando la obra se pone al día.

import { clave, texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { usadoDelCierre } from "@marevia/shared/cierres/bases";
import { esPublico } from "@marevia/shared/norma/regimen";
import type { Celda, FilaCal, FormulaAdicional } from "../../tipos";
import { add, blank, eq, iferror, isnum, NAE, nb, num2, ROUND } from "../../util/xl";
import { programaDelCierre } from "../bases-cierre";
import { ATRASO_NO_APLICAR, ATRASO_SOLO_MIENTRAS } from "../ctx";
import { reajusteDeFormula } from "../reglas-v2";
import { MEDIO_CENTIMO } from "../regularizaciones";
import type { Cal, Regla } from "./cal";
import { costoProgramado, costosPorFormula, ultimoProgramado } from "./costos-por-formula";
import { reajustar } from "./periodo";

const seRetiene = (c: Cal): boolean => {
  const { pRegimen, pReajAtraso } = c.ctx.P;
  return c.conReajuste && (esPublico(texto(pRegimen)) || c.ctx.inei) && !eq(pReajAtraso, ATRASO_NO_APLICAR);
};

/** Lo programado en el período que se reajustaría. */
function programadoValorizado(c: Cal, f: FilaCal): number {
  const cdp = num2(f.cdp);
  if (c.baseCd) return cdp;
  const { progValor } = c.d;
  if (progValor?.propias()) {
    const total = num2(c.programa(f.per));
    if (Math.abs(cdp - total) < MEDIO_CENTIMO) return progValor.valor(f.per);
    if (total !== 0) return (cdp * progValor.valor(f.per)) / total;
  }
  return cdp * (1 + num2(c.ctx.P.pGG) + num2(c.ctx.P.pUT));
}

/** Lo programado que guardó el cierre del período. */
function programaGuardado(c: Cal, n: number) {
  const cierre = c.cerrado(n) ? c.cierre(n) : undefined;
  return cierre ? programaDelCierre(cierre) : null;
}

const baseProgramada = (c: Cal, n: number, formula: FormulaAdicional): number =>
  programaGuardado(c, n)?.ad.get(clave(formula.key)) ?? formula.progBase(n);

export const bprog: Regla = (c, f) =>
  c.conReajuste
    ? JSON.stringify({
        v: programadoValorizado(c, f),
        ad: Object.fromEntries(c.formulas.map(x => [x.key, x.progBase(f.per)])),
      })
    : "";

export const rprog: Regla = (c, f) => {
  if (!c.conReajuste) return "";
  const kPer = c.kDe(f.per);
  if (eq(f.cde, 0) && !eq(f.cdp, 0) && !isnum(kPer)) throw NAE;
  const k = isnum(kPer) ? kPer : num2(f.k);
  let principal = programaGuardado(c, f.per)?.v ?? programadoValorizado(c, f);
  let adicionales = 0;
  for (const formula of c.formulas) {
    const base = baseProgramada(c, f.per, formula);
    principal -= base;
    adicionales += reajusteDeFormula(base, formula.rj.kP[f.per - 1]);
  }
  return ROUND(ROUND(principal * (k - 1), 2) + adicionales, 2);
};

/** El reajuste del período como se valorizaría hoy: un cierre puede haber usado índices provisionales. */
export const reajv: Regla = (c, f) => {
  const kPer = c.kDe(f.per);
  const guardado = f.reaj ?? null;
  if (!c.cerrado(f.per) || !c.conReajuste || eq(f.cde, 0) || !isnum(kPer)) return guardado;
  return iferror<Celda, Celda>(() => {
    const sinCambio = c.formulas.length === 0 && Math.abs(kPer - num2(f.k)) < 1e-9;
    return sinCambio ? guardado : reajustar(c, f, kPer);
  }, guardado);
};

/** El reajuste de un período que corresponde a una fórmula: el valorizado y el programado. */
function reajustesDeFormula(c: Cal, f: FilaCal, formula: FormulaAdicional): { real: number; prog: number } {
  const n = f.per;
  const k = formula.rj.kP[n - 1];
  const valorizado = (): number => {
    const base = eq(f.cde, 0) ? 0 : formula.base(n);
    if (base === 0 || isnum(k) || !c.cerrado(n)) return reajusteDeFormula(base, k);
    return c.formulas.length === 1 ? c.crudo(n, "rad") : 0;
  };
  return { real: valorizado(), prog: reajusteDeFormula(baseProgramada(c, n, formula), k) };
}

/** Una parte de la obra que puede atrasarse por separado. */
interface Serie {
  ejecutado(f: FilaCal): number;
  programado(f: FilaCal): number;
  reajuste(f: FilaCal): { real: number; prog: number };
  /** Último período con programa; 0 si no hay. */
  fin: number;
  programaEntero(): number;
}

/** Cada período se acumula muchas veces: sus montos se calculan una. */
function recordar<T>(hacer: (f: FilaCal) => T): (f: FilaCal) => T {
  const hechos = new Map<number, T>();
  return f => {
    if (!hechos.has(f.per)) hechos.set(f.per, hacer(f));
    return hechos.get(f.per) as T;
  };
}

function series(c: Cal): Serie[] {
  if (c.formulas.length === 0 || c.ctx.inei) {
    return [
      {
        ejecutado: f => num2(f.cde),
        programado: f => num2(f.cdp),
        reajuste: f => ({ real: num2(f.reajv), prog: num2(f.rprog) }),
        fin: ultimoProgramado(c, n => costoProgramado(c, n)),
        programaEntero: c.programaEntero,
      },
    ];
  }
  const costos = costosPorFormula(c);
  const sumar = (monto: (x: FormulaAdicional) => number) => c.formulas.reduce((s, x) => s + monto(x), 0);
  const principal = (n: number) => Math.max(0, costoProgramado(c, n) - sumar(x => costos.programado(n, x)));
  return [
    {
      ejecutado: recordar(f => num2(f.cde) - sumar(x => costos.ejecutado(f.per, x))),
      programado: recordar(f => principal(f.per)),
      reajuste: recordar(f => ({
        real: r2(num2(f.reajv) - sumar(x => reajustesDeFormula(c, f, x).real)),
        prog: r2(num2(f.rprog) - sumar(x => reajustesDeFormula(c, f, x).prog)),
      })),
      fin: ultimoProgramado(c, principal),
      programaEntero: () => c.programaEntero() - sumar(costos.programaEntero),
    },
    ...c.formulas.map(
      (formula): Serie => ({
        ejecutado: recordar(f => costos.ejecutado(f.per, formula)),
        programado: recordar(f => costos.programado(f.per, formula)),
        reajuste: recordar(f => reajustesDeFormula(c, f, formula)),
        fin: ultimoProgramado(c, n => costos.programado(n, formula)),
        programaEntero: () => costos.programaEntero(formula),
      }),
    ),
  ];
}

interface Programado {
  /** Lo programado acumulado hasta el período. */
  acumulado: number;
  /** Por cuánto se multiplica lo programado en el período. */
  veces: number;
}

/**
 * Lo programado en cada período al medir el período `m`. En una obra reprogramada los tramos no siempre completan lo
 * ejecutado hasta entonces: lo que sobra no se exige dos veces y lo que falta toca al último mes del programa.
 */
function programadoPorPeriodo(c: Cal, serie: Serie, m: number): Programado[] {
  const entero = c.topeProgramado(m, serie.programaEntero);
  let acumulado = 0;
  return c.filas.slice(0, m).map(f => {
    const juzgado = c.cuentaLoEjecutado(f.per, m);
    const propio = juzgado ? (nb(f.cde) ? serie.ejecutado(f) : 0) : serie.programado(f);
    acumulado = Math.min(add(acumulado, propio), entero);
    const falta = entero - acumulado;
    if (juzgado || f.per !== serie.fin || !Number.isFinite(falta)) return { acumulado, veces: 1 };
    acumulado = entero;
    return { acumulado, veces: 1 + falta / propio };
  });
}

/** La serie está atrasada en el período `m` para el modo de retención de la obra. */
function estaAtrasada(c: Cal, serie: Serie, m: number, programado: readonly Programado[]): boolean {
  let ejecutado = 0;
  let algunaVez = false;
  let ahora = false;
  let alTerminarPrograma = false;
  for (const [i, f] of c.filas.slice(0, m).entries()) {
    const valorizado = nb(f.cde);
    if (valorizado) ejecutado = add(ejecutado, serie.ejecutado(f));
    const porDebajo = ejecutado < programado[i]!.acumulado - MEDIO_CENTIMO;
    ahora = valorizado && porDebajo;
    algunaVez ||= ahora;
    if (f.per === serie.fin) alTerminarPrograma = porDebajo;
  }
  if (!eq(c.ctx.P.pReajAtraso, ATRASO_SOLO_MIENTRAS)) return algunaVez;
  return ahora || (serie.fin > 0 && m > serie.fin && alTerminarPrograma);
}

/**
 * Reajuste retenido de una serie hasta el período `m`. Reprogramar la obra no perdona el atraso anterior: lo que
 * retuvieron los cierres sigue retenido, y el programa nuevo solo juzga lo que viene después.
 */
function retenidoDeSerie(c: Cal, serie: Serie, m: number): number {
  const programado = programadoPorPeriodo(c, serie, m);
  const atrasada = estaAtrasada(c, serie, m, programado);
  if (!atrasada && eq(c.ctx.P.pReajAtraso, ATRASO_SOLO_MIENTRAS)) return 0;
  const yaJuzgados = c.filas.slice(0, m).filter(f => c.cuentaLoEjecutado(f.per, m)).length;
  let retenido = yaJuzgados > 0 ? retenidoDeSerie(c, serie, yaJuzgados) : 0;
  let tope = 0;
  for (const [i, f] of c.filas.slice(0, m).entries()) {
    if (!nb(f.cde)) continue;
    const { real, prog } = serie.reajuste(f);
    tope += real;
    if (atrasada && f.per > yaJuzgados) retenido += real - prog * programado[i]!.veces;
  }
  return Math.min(Math.max(0, ROUND(tope, 2)), Math.max(0, ROUND(retenido, 2)));
}

/** Reajuste retenido hasta el período `m`, con los ajustes que se ingresaron a mano. */
function retenido(c: Cal, m: number): number {
  const calculado = seRetiene(c)
    ? c.preparar(series).reduce((s, serie) => r2(s + retenidoDeSerie(c, serie, m)), 0)
    : 0;
  const valorizadas = c.filas.slice(0, m).filter(f => nb(f.cde));
  const ajustes = valorizadas.reduce((s, f) => (isnum(f.draj) ? s + f.draj : s), 0);
  if (ajustes === 0) return calculado;
  const tope = valorizadas.reduce((s, f) => s + num2(f.reajv), 0);
  return Math.min(Math.max(0, ROUND(tope, 2)), Math.max(0, ROUND(calculado + ajustes, 2)));
}

export const draj: Regla = (c, f) => (seRetiene(c) ? (f.drajm ?? 0) : 0);

export const dr: Regla = (c, f) => ROUND(retenido(c, f.per) - c.sumPrev("dr", f.per), 2);

/** Lo que cambió, con los índices de hoy, de lo retenido hasta el período anterior. */
export const drAj: Regla = (c, f) =>
  f.per === 1 ? 0 : ROUND(retenido(c, f.per - 1) - c.sumPrev("dr", f.per), 2);

/**
 * Lo que los índices de hoy cambian de lo retenido hasta el último cierre. Lo pone al día la valorización
 * siguiente o, si no hay otra, la liquidación. Un cierre que no guardó su retención o su programa queda como está;
 * también el de una obra reprogramada que no dice qué usó: la midió con el programa anterior.
 */
export const drPend: Regla = (c, f) => {
  if (!c.cerrado(f.per) || c.cerrado(f.per + 1)) return 0;
  const cerradas = c.filas.filter(({ per }) => c.cerrado(per));
  const conocidas = cerradas.every(({ per }) => {
    const cierre = c.cierre(per);
    if (!cierre || !isnum(cierre.dr) || !programaGuardado(c, per)) return false;
    return c.ctx.reprogramadoDesde(per) === 0 || usadoDelCierre(cierre) !== null;
  });
  return conocidas ? ROUND(retenido(c, f.per) - c.sumPrev("dr", f.per, true), 2) : 0;
};

const cercanos = (a: Celda | undefined, b: Celda | undefined): boolean =>
  isnum(a) && isnum(b) && Math.abs(a - b) < MEDIO_CENTIMO;

/** Los montos del período que se ingresaron a mano. */
export const ingresados: Regla = (c, f) => {
  if (c.cerrado(f.per)) {
    const guardados = texto(c.cierre(f.per)?.ing).split(",");
    return guardados
      .map(x => x.trim())
      .filter(x => x !== "")
      .join(",");
  }
  if (blank(f.cde)) return "";
  const usados: [boolean, string][] = [
    [cercanos(f.aavm, f.aav) && num2(c.ctx.P.pAdAv) > 0, "aav"],
    [cercanos(f.davm, f.dav) && !eq(f.aav, 0), "dav"],
    [isnum(f.draj) && f.draj !== 0, "dr"],
  ];
  return usados
    .filter(([usado]) => usado)
    .map(([, cual]) => cual)
    .join(",");
};

/** El documento que sustenta el ajuste de la retención. */
export const documentoRetencion: Regla = (c, f) => texto(c.cerrado(f.per) ? c.cierre(f.per)?.drdoc : f.drdoc);
