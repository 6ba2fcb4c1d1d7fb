// Una obra valorizada para las pruebas: el contrato y los avances se calculan, el calendario se escribe a mano.
import type { EntradaParcial, FilaCal } from "../../tipos";
import { Memoria } from "../../util/memoria";
import { cell, SUM } from "../../util/xl";
import { avances } from "../avances";
import { contrato, modificaciones, programa } from "../contrato";
import type { Ctx } from "../ctx";
import { type Campos, preparar, proyecto } from "../obra-de-prueba";
import { reajuste } from "../reajuste";
import { cobros, costos } from "../valorizacion";
import type { ObraValorizada } from "./comun";

/** Una obra que empieza en enero de 2024 y dura 12 períodos, con la configuración completa. */
export const OBRA: Campos = {
  nombre: "Puente",
  codigo: "OB-7",
  inicio: "2024-01-01",
  plazo: 366,
  moneda: "PEN",
  gg: 0.1,
  ut: 0.05,
  igv: 0.18,
  reaj: "No",
  amort: "Proporcional",
  ret: 0,
  regimen: "Ley 32069",
  base_io: "1992",
};

/**
 * campos is spread last, so a test can replace any default, even with null. partida("A", 50, 100)
 * is worth 50 × 100 = 5,000 of direct cost.
 */
export const partida = (cod: string, cbase: number, pu: number, campos: Campos = {}): Campos => ({
  item: `01.${cod}`,
  cod,
  desc: `Partida ${cod}`,
  und: "m3",
  cbase,
  pu,
  origen: "Base",
  doc: "Contrato 015",
  fecha: "2023-12-10",
  estado: "Aprobado",
  ...campos,
});

/**
 * Approved and documented by default; a test creates an observed row by overriding doc, estado or
 * cant.
 */
export const avance = (fecha: string, par: string, cant: number, campos: Campos = {}): Campos => ({
  ref: "V-1",
  fecha,
  par,
  cant,
  estado: "Aprobado",
  doc: "Planilla",
  ...campos,
});

export interface Valorizada {
  ctx: Ctx;
  obra: ObraValorizada;
}

/** `filas` son las columnas de los primeros períodos del calendario. */
export function obraValorizada(
  entrada: EntradaParcial,
  filas: readonly Partial<FilaCal>[] = [],
  corte = 1,
  memoria = new Memoria(),
): Valorizada {
  // entrada is spread after the default project, so a proyecto passed by a test replaces it whole
  // and is not merged with OBRA.
  const { ctx, filas: leer } = preparar({ proyecto: proyecto(OBRA), ...entrada }, corte, memoria);
  const con = leer("contrato");
  const mods = leer("modificaciones");
  const detalle = ctx.input.cierreDetalle;
  // The modifications are calculated first because contrato takes their rows as input.
  const { calcMods, calcContrato } = memoria.etapa("prueba", [con, mods, detalle], () => {
    const calcMods = modificaciones(ctx, mods, con).filas;
    return { calcMods, calcContrato: contrato(ctx, con, mods, calcMods, detalle) };
  });
  // Keyed by number, so a period written as text finds the same entry; if a period is repeated,
  // its last row stays.
  const cierres = new Map(leer("cierres").map(f => [Number(f.per), f]));
  // Counted from the cierres table, not from the calendar: a test that writes "Cerrado" only in
  // filas still gets cerrados = 0.
  const cerrados = [...cierres.values()].filter(f => f.estado === "Cerrado").length;
  // One row for each of the ctx.np periods. Periods without a hand-written row stay "Programado"
  // with an empty val, and rows beyond ctx.np are ignored.
  const calendario = Array.from(
    { length: ctx.np },
    (_, i): FilaCal => ({ per: i + 1, estado: "Programado", val: "", ...filas[i] }),
  );
  const obra: ObraValorizada = {
    contrato: con,
    calcContrato,
    mods,
    calcMods,
    programa: leer("programa"),
    calcPrograma: programa(ctx, leer("programa"), con, calcContrato),
    avances: leer("avances"),
    calcAvances: avances(ctx, leer("avances"), con, calcContrato, cierres, detalle, cerrados),
    detalle,
    cierres,
    cerrados,
    reajuste: reajuste(ctx),
    formulasAd: [],
    calendario,
    cdVigente: cell(() => SUM(calcContrato.map(c => c.mvig))),
    filasCostos: leer("costos"),
    costos: costos(ctx, leer("costos"), con),
    filasCobros: leer("cobros"),
    cobros: cobros(ctx, leer("cobros")),
  };
  return { ctx, obra };
}
