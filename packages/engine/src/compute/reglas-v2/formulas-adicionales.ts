// Las fórmulas de reajuste que no son la del contrato: las de un adicional o de un subpresupuesto. Cada una
// reajusta su propia parte de la valorización.
import { clave, texto } from "@marevia/shared/base/leer";
import { normText } from "../../entrada";
import type { FilaContrato, FormulaAdicional, ResultadoReajuste } from "../../tipos";
import { blank, eq, isnum, NAE, num2 } from "../../util/xl";
import { basesDeFormulas } from "../bases-cierre";
import { cierreDelPeriodo } from "../cerrados";
import type { Ctx } from "../ctx";
import { detalleCierres, type FilaDetalle } from "../detalle-cierres";
import { FORMULA_BASE, formulaPorSubp } from "../formulas";
import { type Contratado, type ParteSumada, type Programado, valorizadoPorFila } from "../particion";
import { posicionesDeContrato } from "../partidas-contrato";
import { reglasGgPublicas } from "../reglas-regimen";
import { type Ejecutado, partesDelPeriodo } from "./partes";
import { baseDeReajuste, partesProgramadas } from "./programa";
import { baseEsCostoDirecto, tasasDeFila } from "./tasas";

/** La fórmula que reajusta cada partida del contrato, en mayúsculas; null en las de la fórmula del contrato. */
export function formulaDePartidas(ctx: Ctx, formulas: readonly string[]): (string | null)[] {
  // Only names that have a formula count. An item pointing to any other falls back to the
  // contract's formula.
  const conocidas = new Set(formulas.map(clave));
  const porSubp = formulaPorSubp(ctx.input);
  return ctx.input.contrato.map(f => {
    const documento = clave(f.doc);
    // The additional's own formula wins over that of the subpresupuesto. Without one, the item
    // goes on to the subpresupuesto rule below.
    if (eq(texto(f.origen), "Adicional") && conocidas.has(documento)) return documento;
    const deSubp = clave(porSubp.get(clave(f.subp)) ?? FORMULA_BASE);
    return deSubp !== FORMULA_BASE && conocidas.has(deSubp) ? deSubp : null;
  });
}

/** Costo directo de un período que está por encima de la cantidad vigente sin los mayores metrados. */
export function cdMayorMetrado(
  ahora: number,
  antes: number,
  vigente: unknown,
  mayor: number,
  pu: number,
): number {
  // Leaves before looking at the current quantity, so an invalid one only raises NAE when the
  // result depends on it.
  if (mayor <= 0 || ahora === antes) return 0;
  if (!isnum(vigente)) throw NAE;
  // Part of an accumulated quantity that belongs to the extra, between 0 and mayor. Extra
  // quantities are thus the last to be executed: with 12 in force and 2 of extra, 11 gives 1 and 9
  // gives 0. The period takes the difference, which is negative if the accumulated quantity goes
  // down.
  const exceso = (cantidad: number) => Math.min(Math.max(cantidad - (vigente - mayor), 0), mayor);
  return Math.round((exceso(ahora) - exceso(antes)) * pu * 100) / 100;
}

/**
 * Adds up the extra quantities by item, counting approved and valid modifications only. calcMods
 * is read by position, so it must keep the order of mods.
 */
function mayoresMetrados({ mods, calcMods }: Contratado): Map<string, number> {
  const mayores = new Map<string, number>();
  mods.forEach((m, i) => {
    const rige = eq(m.tipo, "Mayor metrado") && eq(m.estado, "Aprobado") && calcMods[i]?.val === "OK";
    if (rige && isnum(m.cant)) mayores.set(clave(m.par), (mayores.get(clave(m.par)) ?? 0) + m.cant);
  });
  return mayores;
}

/** La base de una fórmula en un cierre que no la guardó, deducida de su detalle. */
function baseDelDetalle(
  ctx: Ctx,
  contratado: Contratado,
  ejecutado: Ejecutado,
  formulaDe: readonly (string | null)[],
): (n: number, formula: string) => number {
  const { contrato, calcContrato } = contratado;
  const { avances, calcAvances } = ejecutado;
  const soloCosto = baseEsCostoDirecto(ctx);
  const tasas = tasasDeFila(ctx, contrato);
  const posiciones = posicionesDeContrato(ctx, contrato);
  // An empty map switches the deduction off: there are no overheads to remove from a base of
  // direct cost, nor when the extra quantities do collect them.
  const mayores =
    !soloCosto && reglasGgPublicas(ctx) ? mayoresMetrados(contratado) : new Map<string, number>();

  /** Gastos generales que la partida no cobró por sus mayores metrados. */
  const gastosSinPagar = (n: number, d: FilaDetalle, f: FilaContrato, i: number): number => {
    const mayor = mayores.get(clave(f.cod)) ?? 0;
    if (mayor === 0 || !isnum(d.cacum)) return 0;
    const { cvig } = calcContrato[i]!;
    // What exceeds the quantity in force is not counted: 18 executed against 17 stays at 17.
    const ahora = isnum(cvig) ? Math.min(d.cacum, cvig) : d.cacum;
    const valorizado = valorizadoPorFila(ctx, contrato, calcContrato, avances, calcAvances)(n).get(i + 1);
    // The earlier quantity comes from the valuation by row, keyed from 1. If the row is not there,
    // it is the accumulated minus the period's: 17 − 7 = 10.
    const antes = valorizado?.qant ?? d.cacum - num2(normText(d.cper));
    return cdMayorMetrado(ahora, antes, cvig, mayor, num2(f.pu)) * tasas.gg(i);
  };

  return (n, formula) => {
    let base = 0;
    for (const d of detalleCierres(ctx, ctx.input.cierreDetalle).periodo(n)) {
      const cod = normText(d.cod);
      // Positions start at 1, hence the subtraction. A blank code becomes -1 and is skipped below.
      const i = blank(cod) ? -1 : posiciones.pos(cod) - 1;
      const monto = num2(normText(d.mper));
      if (i < 0 || monto === 0 || formulaDe[i] !== formula) continue;
      // The amount is raised with the item's full rates and then loses the overheads its extra
      // quantities did not collect: 700 × 1.15 − 20 = 785.
      base += monto * (soloCosto ? 1 : 1 + tasas.gg(i) + tasas.ut(i)) - gastosSinPagar(n, d, contrato[i]!, i);
    }
    return base;
  };
}

/** La obra, para saber qué parte de cada período reajusta cada fórmula. */
export interface ObraReajustada extends Ejecutado, Programado {
  contratado: Contratado;
  reajusteDe(formula: string): ResultadoReajuste;
  cerrado(n: number): boolean;
}

export function formulasAdicionales(ctx: Ctx, obra: ObraReajustada): FormulaAdicional[] {
  const { contratado } = obra;
  // Rows without a name belong to the contract's formula and stay out. The set leaves one entry
  // per name, and sorting makes the order independent of the rows.
  const nombres = new Set(ctx.input.reajusteMonomios.map(m => texto(m.formula)).filter(f => f !== ""));
  const formulas = [...nombres]
    .sort()
    .map(key => ({ key, rj: obra.reajusteDe(key) }))
    .filter(f => f.rj.estado !== "Sin fórmula");
  if (formulas.length === 0) return [];

  const soloCosto = baseEsCostoDirecto(ctx);
  const formulaDe = formulaDePartidas(
    ctx,
    formulas.map(f => f.key),
  );
  const delDetalle = baseDelDetalle(ctx, contratado, obra, formulaDe);
  const deFormula = (partes: readonly ParteSumada[], formula: string) =>
    partes.reduce((s, p) => (clave(p.formula) === formula ? s + baseDeReajuste(p, soloCosto) : s), 0);

  return formulas.map(({ key, rj }): FormulaAdicional => {
    // The normalized name is used to match parts and saved bases, while key keeps the name as
    // written for the result.
    const formula = clave(key);
    return {
      key,
      rj,
      base(n) {
        // An open period is computed from its parts. A closed one keeps what it saved, so later
        // changes to the contract do not move it.
        if (!obra.cerrado(n)) return deFormula(partesDelPeriodo(ctx, contratado, obra, n), formula);
        const cierre = cierreDelPeriodo(ctx.input.cierres, n);
        const guardadas = cierre && basesDeFormulas(cierre);
        // Saved bases without this formula mean 0. The detail is used only when the closing saved
        // no bases at all.
        return guardadas ? (guardadas.get(formula) ?? 0) : delDetalle(n, formula);
      },
      // The programmed parts are indexed by period number, and a period without parts gives 0.
      progBase: n => deFormula(partesProgramadas(ctx, contratado, obra)[n] ?? [], formula),
    };
  });
}
