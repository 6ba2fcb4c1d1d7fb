// Las fórmulas polinómicas de los subpresupuestos y los índices con que se reajusta cada monomio.

import { clave, texto } from "@marevia/shared/base/leer";
import type { Opcion } from "@marevia/shared/catalogo";
import type {
  Dato,
  FilaPartida,
  FilaPropuesta,
  FormulasPresupuesto,
  IndiceMonomio,
  ObraInput,
  PropuestaPolinomica,
} from "../tipos";
import { eq, esPositivo, isnum, oTxt } from "../util/xl";
import type { Ctx } from "./ctx";
import { modeloActual } from "./reglas-regimen";

/** La de una partida sin subpresupuesto, o de un subpresupuesto sin fórmula. */
export const FORMULA_BASE = "F1";
/**
 * `satisfies` ties the text to the catalogue options: if the option is renamed there, this stops
 * compiling instead of silently never matching.
 */
export const PONDERADO = "Promedio ponderado" satisfies Opcion<"polinomica_mono", "modo">;
export const REPRESENTATIVO = "Elemento representativo" satisfies Opcion<"polinomica_mono", "modo">;

export const OBS_SOLO_IPC =
  "Revisar: el monomio de gastos generales y utilidad usa como índice solo el IPC (IU 39) (D.S. 011-79-VC, arts. 2 y 5 d)";
/** El índice de precios al consumidor lleva los gastos generales y la utilidad. */
export const IU_IPC = "39";
const MAXIMO_PONDERADO = 3;

const formulaDe = (v: unknown): string => texto(v) || FORMULA_BASE;

/** De código de subpresupuesto, en mayúsculas, a su fórmula. */
export const formulaPorSubp = (input: ObraInput): Map<string, string> =>
  new Map(
    input.subpresupuestos.filter(s => clave(s.cod) !== "").map(s => [clave(s.cod), formulaDe(s.formula)]),
  );

/**
 * Finds the formulas that partidas really use, and the formula of each partida code. A formula
 * assigned to a subpresupuesto without partidas does not appear. When the project does not work
 * with subpresupuestos, `deCod` is empty and F1 is the only one.
 */
export function formulasDelPresupuesto(ctx: Ctx, partidas: readonly FilaPartida[]): FormulasPresupuesto {
  const deCod = new Map<string, string>();
  if (!ctx.conSubp) return { multi: false, lista: [FORMULA_BASE], deCod };
  const porSubp = formulaPorSubp(ctx.input);
  const enUso = new Set<string>();
  for (const f of partidas) {
    if (texto(f.tipo) !== "Partida" || clave(f.cod) === "") continue;
    const formula = porSubp.get(clave(f.subp)) ?? FORMULA_BASE;
    enUso.add(formula);
    // With a repeated code the last partida decides here, while `enUso` keeps the formulas of
    // both.
    deCod.set(clave(f.cod), formula);
  }
  // Sorted by the number after the letter: as text, F10 would go before F2.
  const numero = (formula: string) => Number(formula.slice(1));
  const usadas = [...enUso].sort((a, b) => numero(a) - numero(b));
  const lista = usadas.length > 0 ? usadas : [FORMULA_BASE];
  // A lone F2 is also `multi`, because its rows must be looked up by their own formula and not by
  // the base one.
  return { multi: lista.length > 1 || lista[0] !== FORMULA_BASE, lista, deCod };
}

/** Monomio que la obra asignó a cada índice en una fórmula; null si no le asignó ninguno. */
export function monoDeFormula(input: ObraInput, formula: string): (iu: unknown) => Dato {
  const monomios = new Map<string, Dato>();
  for (const f of input.polinomica) {
    const iu = clave(f.iu);
    // The first row of an index wins, even if its monomio is not a number and is stored as null.
    if (iu === "" || monomios.has(iu) || formulaDe(f.formula) !== formula) continue;
    monomios.set(iu, isnum(f.mono) ? f.mono : null);
  }
  return iu => monomios.get(clave(iu)) ?? null;
}

/** Pesos en porcentajes enteros: lo que falta para 100 va al mayor. */
function pesosEnteros(incidencias: readonly number[], total: number): number[] {
  // No index drops below 1 %, so the sum may also exceed 100 and the largest then gives up the
  // excess. Incidences of 996, 3 and 1 round to 100, 1 and 1, and end as 98, 1 and 1. In a tie,
  // the first one absorbs the difference.
  const pct = incidencias.map(x => Math.max(1, Math.round((x / total) * 100)));
  const mayor = pct.indexOf(Math.max(...pct));
  pct[mayor]! += 100 - pct.reduce((s, p) => s + p, 0);
  return pct.map(p => p / 100);
}

function pesosDecimales(incidencias: readonly number[], total: number): number[] {
  const cuatro = (x: number) => Math.round(x * 1e4) / 1e4;
  // The last index is not rounded on its own but takes what remains to 1: three equal ones give
  // 0.3333, 0.3333 and 0.3334.
  const pesos = incidencias.slice(0, -1).map(x => cuatro(x / total));
  return [...pesos, cuatro(1 - pesos.reduce((s, p) => s + p, 0))];
}

interface Miembro {
  iu: string;
  desc: string;
  inc: number;
}

/** Los índices de un monomio, de mayor a menor incidencia. */
function miembrosDe(filas: readonly FilaPropuesta[], mono: number): Miembro[] {
  // Rows without a positive incidence or a numeric rank are left out, so the total that divides
  // the weights is above zero.
  return filas
    .filter(f => f.mono === mono && esPositivo(f.inc) && isnum(f.rank))
    .sort((a, b) => Number(a.rank) - Number(b.rank))
    .map(f => ({ iu: oTxt(f.iu), desc: oTxt(f.desc), inc: Number(f.inc) }));
}

const esIpc = (m: Miembro): boolean => clave(m.iu) === IU_IPC;

/**
 * Needs at least one member. Weights are shares of the chosen indices, not of the whole monomio,
 * but the IPC remark looks at all members, including those beyond the third.
 */
function ponderado(miembros: readonly Miembro[], enteros: boolean): IndiceMonomio {
  const elegidos = miembros.slice(0, MAXIMO_PONDERADO);
  const incidencias = elegidos.map(m => m.inc);
  const total = incidencias.reduce((s, x) => s + x, 0);
  const solo = elegidos.length === 1;
  const pesos = enteros ? pesosEnteros(incidencias, total) : pesosDecimales(incidencias, total);
  return {
    ius: elegidos.map((m, i) => ({ iu: m.iu, desc: m.desc, w: solo ? null : pesos[i]! })),
    modo: PONDERADO,
    obs: miembros.some(esIpc)
      ? OBS_SOLO_IPC
      : solo
        ? "Aviso: con un solo IU, el promedio ponderado es el mismo índice"
        : "",
  };
}

function representativo(
  miembros: readonly Miembro[],
  elegido: string,
  mono: number,
  actual: boolean,
): IndiceMonomio {
  // An elected index must belong to the monomio. If it does not, the one with the highest
  // incidence represents it and the remark names the rejected one.
  const propio = miembros.find(m => clave(m.iu) === elegido.toUpperCase());
  const { iu, desc } = propio ?? miembros[0]!;
  const indice = { ius: [{ iu, desc, w: null }], modo: REPRESENTATIVO };
  if (elegido !== "" && !propio) {
    return { ...indice, obs: `Revisar: el IU representativo ${elegido} no está en el monomio ${mono}` };
  }
  // In the current model the IPC is flagged as soon as it shares the monomio with another index.
  // In the previous one, only if it is present and another index represents it.
  const soloIpc = miembros.some(esIpc) && (actual ? miembros.length > 1 : clave(iu) !== IU_IPC);
  return { ...indice, obs: soloIpc ? OBS_SOLO_IPC : "" };
}

/** El índice, o los índices ponderados, de cada uno de los ocho monomios. */
export function indicesMonomios(ctx: Ctx, propuesta: PropuestaPolinomica, formula: string): IndiceMonomio[] {
  const actual = modeloActual(ctx);
  const ajustes = ctx.input.polinomicaMono.filter(f => formulaDe(f.formula) === formula);
  return propuesta.mono.map(({ num }) => {
    const ajuste = ajustes.find(f => eq(f.mono as Dato, num));
    const miembros = miembrosDe(propuesta.filas, num);
    // Anything other than the weighted option, including a monomio without an adjustment row, is
    // treated as representative.
    const modo = texto(ajuste?.modo) === PONDERADO ? PONDERADO : REPRESENTATIVO;
    // Both functions below rely on a first member, so an empty monomio has to leave here.
    if (miembros.length === 0) return { ius: [], modo, obs: "" };
    if (modo === PONDERADO) return ponderado(miembros, actual);
    return representativo(miembros, texto(ajuste?.iu_rep), num, actual);
  });
}
