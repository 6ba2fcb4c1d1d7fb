// Lo programado y lo ejecutado de las partidas de cada fórmula adicional. El atraso se juzga fórmula por fórmula.
import { clave } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { Celda, FormulaAdicional } from "../../tipos";
import { iferror, isErr, isnum, NAE, num2 } from "../../util/xl";
import { leerPartesCierre, programaDelCierre } from "../bases-cierre";
import { formulaDePartidas } from "../reglas-v2";
import { MEDIO_CENTIMO } from "../regularizaciones";
import type { Cal } from "./cal";

/** Montos por período y fórmula, con la clave de `en`. */
type Montos = Map<string, number>;
const en = (n: number, formula: string) => `${n}|${formula}`;
/**
 * Repeated keys add up, and a NaN already stored stays NaN whatever is added later.
 */
const cargar = (montos: Montos, id: string, monto: number) => montos.set(id, (montos.get(id) ?? 0) + monto);

export interface CostosPorFormula {
  programado(n: number, formula: FormulaAdicional): number;
  /** Lo que suma el programa entero. */
  programaEntero(formula: FormulaAdicional): number;
  ejecutado(n: number, formula: FormulaAdicional): number;
}

/** Costo directo programado del período; 0 si el programa tiene observaciones. */
export function costoProgramado(c: Cal, n: number): number {
  // The amount stored at closing wins even when the programme has remarks for that period; a
  // closing without a numeric cdprog falls through to the current programme.
  const guardado = c.cerrado(n) ? c.guardado(n, "cdprog") : null;
  if (isnum(guardado)) return guardado;
  return c.ctx.atrasoPer(n) ? 0 : iferror(() => num2(c.programa(n)), 0);
}

/**
 * Amounts up to half a cent count as nothing programmed, so rounding residue does not extend the
 * programme. The result is 0 when no period qualifies.
 */
export const ultimoProgramado = (c: Cal, costo: (n: number) => number): number =>
  c.ctx.periodos.findLast(n => costo(n) > MEDIO_CENTIMO) ?? 0;

/**
 * Groups programme, progress and closing detail once by period and formula, then answers queries
 * from those maps. Items without an additional formula are left out of all three. The programme
 * and progress rows are matched to their calculated rows by position, so prgC and avRows must keep
 * the order of their input tables.
 */
export function costosPorFormula(c: Cal): CostosPorFormula {
  const { ctx, d } = c;
  const { contrato, subpresupuestos, programa, cierres, cierreDetalle, avances } = ctx.input;
  const claves = c.formulas.map(f => clave(f.key));
  // Equal lists of formulas give equal strings, whereas claves is a new array on every call and
  // would not serve as a stable dependency.
  const todas = claves.join("|");

  const formulaDe = ctx.memoria.etapa("atraso.formulas", [contrato, subpresupuestos, todas], () => {
    const formulas = formulaDePartidas(ctx, claves);
    return new Map(contrato.map((f, i) => [clave(f.cod), formulas[i] ?? null]));
  });
  const deFila = (cod: unknown) => formulaDe.get(clave(cod)) ?? null;

  const programados = ctx.memoria.etapa("atraso.programa", [formulaDe, programa, d.prgC], () => {
    const montos: Montos = new Map();
    programa.forEach((f, i) => {
      const calc = d.prgC[i];
      const formula = deFila(f.par);
      if (!calc || formula === null) return;
      calc.p.forEach((monto, k) => {
        if (isnum(monto)) cargar(montos, en(calc.ini + k, formula), monto);
      });
    });
    return montos;
  });

  const valorizados = ctx.memoria.etapa("atraso.avances", [formulaDe, avances, d.avRows], () => {
    const montos: Montos = new Map();
    avances.forEach((f, i) => {
      const { per, cd } = d.avRows[i]!;
      const formula = cd === 0 || cd === "" ? null : deFila(f.par);
      // An error in one item is stored as NaN, which spoils only the sum of its own period and
      // formula; enAvances turns it back into NAE when that sum is requested.
      if (formula !== null && isnum(per)) cargar(montos, en(per, formula), isErr(cd) ? Number.NaN : num2(cd));
    });
    return montos;
  });

  const cerrados = ctx.memoria.etapa("atraso.cierres", [formulaDe, cierres, cierreDetalle], () => {
    const montos: Montos = new Map();
    const conDetalle = new Set<unknown>();
    for (const f of cierreDetalle) {
      // The period is noted before the row is judged usable, so a detailed closing with nothing
      // for a formula answers 0 instead of falling back to older sources.
      conDetalle.add(f.per);
      const formula = isnum(f.per) && isnum(f.mper) ? deFila(f.cod) : null;
      if (formula !== null) cargar(montos, en(Number(f.per), formula), Number(f.mper));
    }
    return { montos, conDetalle };
  });

  /** Los cierres antiguos sin detalle se leen de su reparto por documento. */
  const enPartes = (n: number, formula: string): number | null => {
    const cierre = c.cierre(n);
    const partes = cierre && leerPartesCierre(cierre);
    // Null means that there is no breakdown and lets ejecutado use the progress rows; a breakdown
    // without lines for the formula gives 0, which is final.
    if (!partes) return null;
    const lineas = partes.flatMap(p => p.lineas).filter(l => deFila(l.cod) === formula && isnum(l.monto));
    return lineas.reduce((s, l) => s + l.monto, 0);
  };

  const enAvances = (n: number, formula: string): number => {
    const monto = valorizados.get(en(n, formula)) ?? 0;
    if (Number.isNaN(monto)) throw NAE;
    return monto;
  };

  return {
    programado(n, { key }) {
      const formula = clave(key);
      if (!c.cerrado(n) && ctx.atrasoPer(n)) return 0;
      const propio = programados.get(en(n, formula)) ?? 0;
      const guardado: Celda = c.cerrado(n) ? c.guardado(n, "cdprog") : null;
      const total = iferror(() => num2(c.programa(n)), 0);
      // While the stored total still matches the programme to within half a cent, the current
      // share of the formula is used unchanged.
      if (!isnum(guardado) || Math.abs(guardado - total) < MEDIO_CENTIMO) return propio;
      // El programa cambió después del cierre: lo guardado se reparte como entonces.
      const cierre = c.cierre(n);
      const entonces = cierre && programaDelCierre(cierre);
      // If 50,000 was stored and the formula held 10,000 of 40,000 in the programme of that
      // closing, its share is 50,000 × 10,000 / 40,000 = 12,500. Without that programme, the
      // current proportions are used instead.
      if (entonces && entonces.v > 0) return (guardado * (entonces.ad.get(formula) ?? 0)) / entonces.v;
      return total > 0 ? (guardado * propio) / total : propio;
    },
    programaEntero: ({ key }) =>
      ctx.periodos
        .filter(n => !ctx.atrasoPer(n))
        .reduce((s, n) => s + (programados.get(en(n, clave(key))) ?? 0), 0),
    ejecutado(n, { key }) {
      const formula = clave(key);
      if (!c.cerrado(n)) return r2(enAvances(n, formula));
      if (cerrados.conDetalle.has(n)) return r2(cerrados.montos.get(en(n, formula)) ?? 0);
      // The ?? operator keeps a breakdown of 0; only null reaches the progress rows.
      return r2(enPartes(n, formula) ?? enAvances(n, formula));
    },
  };
}
