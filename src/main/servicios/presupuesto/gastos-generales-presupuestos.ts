// Los gastos generales de cada subpresupuesto y de cada adicional, con su desagregado.
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo, type Lectura, numero, type Proyecto, porId, proyectoDe, texto } from "../filas";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import {
  esSubpPropio,
  listaSubpresupuestos,
  TIPO_SUBP_DV,
  todosSubpresupuestos,
} from "./subpresupuestos-filas";
import { resumenSubpresupuestos } from "./subpresupuestos-resumen";

export type LineaGastos = FilaObra & { tcalc: number | null; parcial: number | null; est: string };

/**
 * One budget with its lines and totals. `propio` tells which calculation produced the figures, and
 * `aprobado` can be true only for those with their own budget. A null in the summary means not
 * calculated, which differs from zero.
 */
export interface GastosDePresupuesto {
  cod: string;
  desc: string;
  tipo: string;
  doc: string;
  propio: boolean;
  aprobado: boolean;
  filas: LineaGastos[];
  resumen: {
    cd: number | null;
    plazo: number | null;
    fijos: number | null;
    variables: number | null;
    total: number | null;
    pct: number | null;
    estado: string;
  };
}

/** Las líneas guardadas con lo que el motor calculó de cada una. */
export function lineasCalculadas(
  lineas: readonly FilaObra[],
  gastos: DesagregadoGg | null,
  sinCalcular = "",
): LineaGastos[] {
  // Matched by id, so the stored order is kept. A line without a result, or every line when
  // `gastos` is null, gets nulls and the `sinCalcular` text as its state.
  const calculadas = porId(gastos?.filas ?? []);
  return lineas.map(linea => {
    const { tiempo = null, parcial = null, est = sinCalcular } = calculadas.get(linea.id) ?? {};
    return { ...linea, tcalc: tiempo, parcial, est };
  });
}

/** Con el que se hizo el presupuesto: una ampliación no lo encarece. */
export const plazoDelPresupuesto = (proyecto: Proyecto | null): number | null =>
  proyecto?.plazo_orig ?? proyecto?.plazo ?? null;

/**
 * The common result of the two calculations below, so that `gastosPorPresupuesto` treats both
 * kinds alike.
 */
interface Calculo {
  cd: number | null;
  plazo: number | null;
  gastos: DesagregadoGg | null;
  aprobado: boolean;
}

function calculoExpediente(
  sesion: Lectura,
  r: ResultadoMotor,
  { id, cod }: FilaObra,
  lineas: readonly FilaObra[],
): Calculo {
  const proyecto = proyectoDe(sesion);
  const [ut, igv] = [proyecto?.ut ?? 0, proyecto?.igv ?? 0];
  // The subbudget must appear in the summary with the same id; if it did not, reading `cd` would
  // throw.
  const cd = numero(resumenSubpresupuestos(sesion, r).filas.find(fila => fila.id === id)!.cd);
  const plazo = plazoDelPresupuesto(proyecto);
  // With no lines, or a direct cost that is null or zero, there is nothing to calculate and
  // `gastos` stays null. Callers rely on that null to tell a missing breakdown from one that adds
  // up to zero.
  const conGastos = lineas.length > 0 && cd !== null && cd > 0;
  const gastos = conGastos ? gastosGenerales(lineas, cd, ut, igv, plazo, texto(cod)) : null;
  return { cd, plazo, gastos, aprobado: false };
}

/**
 * `cod` must belong to a budget of its own, since the result is used without checking for null. An
 * amount already in the contract counts as approval too.
 */
function calculoAdicional(sesion: ObraSesion, r: ResultadoMotor, cod: string): Calculo {
  const { cd, plazo, gastos, aprobado, enContrato } = presupuestoPropio(sesion, r, cod)!;
  return { cd, plazo, gastos, aprobado: aprobado || enContrato > 0 };
}

export interface GastosDeSubpresupuesto {
  cod: string;
  desc: string;
  lineas: readonly FilaObra[];
  gastos: DesagregadoGg;
  /** Los que lleva el presupuesto, con la tasa del subpresupuesto. */
  delPresupuesto: number | null;
}

/** Los subpresupuestos del expediente que tienen su propio desagregado. */
export function gastosDeSubpresupuestos(sesion: Lectura, r: ResultadoMotor): GastosDeSubpresupuesto[] {
  // A subbudget with a blank code gets no lines, so it yields no expenses and drops out, as do
  // those whose direct cost is not yet positive. `delPresupuesto` comes from the summary, to be
  // compared with the total of the breakdown.
  const todas = sesion.db.listado("gg_desagregado");
  const { filas } = resumenSubpresupuestos(sesion, r);
  return listaSubpresupuestos(sesion).flatMap(subp => {
    const [cod, desc] = [texto(subp.cod), texto(subp.desc)];
    const lineas = cod === "" ? [] : deCodigo(todas, "pres", cod);
    const { gastos } = calculoExpediente(sesion, r, subp, lineas);
    const delPresupuesto = numero(filas.find(fila => fila.id === subp.id)?.gg);
    return gastos ? [{ cod, desc, lineas, gastos, delPresupuesto }] : [];
  });
}

/** Por qué el desagregado que se imprime no es lo que lleva el presupuesto; vacío si lo es. */
export function porqueEsPrevio(sesion: Lectura, r: ResultadoMotor): string {
  // When the summary has no `pieMotor`, the project's mode decides: only «Desagregado» makes the
  // printed breakdown the one in force. Otherwise the rates come from the subbudgets, and one with
  // its own breakdown is enough to return an empty text.
  if (!resumenSubpresupuestos(sesion, r).pieMotor)
    return proyectoDe(sesion)?.gg_modo === "Desagregado"
      ? ""
      : "El presupuesto usa un % único de gastos generales (Proyecto)";
  // Con desagregados propios, una tabla compara cada uno con lo que lleva el presupuesto.
  return gastosDeSubpresupuestos(sesion, r).length > 0
    ? ""
    : "El presupuesto usa las tasas de gastos generales de cada subpresupuesto (Subpresupuestos)";
}

interface PartesGg {
  fijos: number;
  variables: number;
}

/** Los fijos y variables de un presupuesto con las tasas de sus subpresupuestos; null si no todos los desagregan. */
export function partesPorSubpresupuesto(sesion: Lectura, r: ResultadoMotor): PartesGg | null {
  const total = numero(r.presupuesto.estimado.gg);
  const propios = gastosDeSubpresupuestos(sesion, r);
  const desagregado = propios.reduce((suma, { gastos }) => suma + gastos.total, 0);
  // The breakdowns must account for the whole amount to the cent: with a total of 1000.00 and
  // breakdowns adding up to 999.99, the result is null.
  if (total === null || r2(total - desagregado) !== 0) return null;
  const fijos = r2(propios.reduce((suma, { gastos }) => suma + gastos.fijos, 0));
  // Taken by subtraction so that both parts add up exactly to the total: 1000.00 with 700.00 fixed
  // leaves 300.00 variable, with no cent lost by rounding each part separately.
  return { fijos, variables: r2(total - fijos) };
}

/**
 * Goes through the subbudgets of the project and those with their own budget, choosing the
 * calculation by `propio`. Returning an empty list from `flatMap` omits a row.
 */
export function gastosPorPresupuesto(sesion: ObraSesion, r: ResultadoMotor): GastosDePresupuesto[] {
  const todas = sesion.db.listado("gg_desagregado");
  return todosSubpresupuestos(sesion).flatMap(subp => {
    const cod = texto(subp.cod);
    const propio = esSubpPropio(subp);
    // A blank code cannot be matched with its lines, and own budgets of type `TIPO_SUBP_DV` are
    // left out.
    if (cod === "" || (propio && subp.tipo === TIPO_SUBP_DV)) return [];
    const lineas = deCodigo(todas, "pres", cod);
    const { cd, plazo, gastos, aprobado } = propio
      ? calculoAdicional(sesion, r, cod)
      : calculoExpediente(sesion, r, subp, lineas);
    // Only for lines the engine gave no result for. With a positive direct cost the text is empty,
    // because the missing cost is not the reason.
    const sinCalcular = cd !== null && cd > 0 ? "" : "Revisar: el presupuesto aún no tiene costo directo";
    const { fijos = null, variables = null, total = null, pct = null } = gastos ?? {};
    // The engine's state prevails. Without a calculation, lines that exist are waiting for a
    // direct cost; with no lines there is simply no breakdown.
    const estado = gastos?.estado ?? (lineas.length > 0 ? "Sin costo directo" : "Sin desagregado");
    return {
      cod,
      desc: texto(subp.desc),
      tipo: texto(subp.tipo),
      doc: texto(subp.doc),
      propio,
      aprobado,
      filas: lineasCalculadas(lineas, gastos, sinCalcular),
      resumen: { cd, plazo, fijos, variables, total, pct, estado },
    };
  });
}
