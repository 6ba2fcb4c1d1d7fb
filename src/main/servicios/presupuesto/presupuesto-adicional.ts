// Los presupuestos propios de los adicionales, como los piden las vistas, los controles y los informes.
import { type DatosFichaApu, fichaApu } from "@marevia/engine/sheets/ficha-apu";
import type { ApuCalculado, MetradoCalculado, PartidaCalculada, ResultadoMotor } from "@marevia/engine/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import type { ObraSesion } from "../../db/sesion";
import { clave, deCodigo, type Lectura, texto } from "../filas";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { soloPartidas } from "./presupuesto-adicional-estados";
import { PROPIO_VACIO, type PresupuestoPropio } from "./presupuesto-adicional-tipos";
import { SUBP_SIN_REGISTRAR, subpresupuestosPropios } from "./subpresupuestos-filas";

interface CalculoPropios {
  partidas: PartidaCalculada[];
  apu: ApuCalculado[];
  metrados: MetradoCalculado[];
  /** Códigos de sus partidas, para las listas de elección. */
  codigos: string[];
}

/** Lo que el motor calculó de todos los adicionales, para unirlo a lo del expediente. */
export function calculoPropios(sesion: Lectura, r: ResultadoMotor): CalculoPropios {
  const calculos = subpresupuestosPropios(sesion).flatMap(
    ({ cod }) => presupuestoPropio(sesion, r, cod)?.r ?? [],
  );
  return {
    partidas: calculos.flatMap(({ partidas }) => partidas),
    apu: calculos.flatMap(({ apu }) => apu),
    metrados: calculos.flatMap(({ metrados }) => metrados),
    codigos: calculos.flatMap(({ listas }) => listas.partidas),
  };
}

/** Nula cuando la partida es del expediente. */
export function fichaPropia(sesion: ObraSesion, r: ResultadoMotor, cod: string): DatosFichaApu | null {
  if (subpresupuestosPropios(sesion).length === 0) return null;
  const partida = deCodigo(sesion.db.listado("partidas"), "cod", cod).find(({ tipo }) => tipo === "Partida");
  const propio = clave(partida?.subp) === "" ? null : presupuestoPropio(sesion, r, partida!.subp);
  return propio?.input && propio.r ? fichaApu(propio.input, propio.r, cod) : null;
}

type SinResumir = "r" | "input" | "partidas" | "reg" | "gastos" | "lineasGg" | "formulaRegistrada";
export type ResumenPropio = Omit<PresupuestoPropio, SinResumir | "ggFuente"> & {
  ggFuente: PresupuestoPropio["ggFuente"] | "";
};

export function resumenPropio(sesion: ObraSesion, r: ResultadoMotor, cod: unknown): ResumenPropio {
  const propio = presupuestoPropio(sesion, r, cod) ?? {
    ...PROPIO_VACIO,
    cod: texto(cod),
    ggFuente: "" as const,
    est: SUBP_SIN_REGISTRAR,
  };
  const { r: _, input, partidas, reg, gastos, lineasGg, formulaRegistrada, ...resumen } = propio;
  return resumen;
}

/** El agrupamiento de la fórmula de cada adicional que ya tiene partidas. */
export const polinomicasPropias = (sesion: ObraSesion, r: ResultadoMotor) =>
  subpresupuestosPropios(sesion).flatMap(({ cod }) => {
    const { formula, doc, n, partidas, r: suyo } = presupuestoPropio(sesion, r, cod)!;
    if (!suyo || n === 0 || formula === "" || formula === FORMULA_CONTRATO) return [];
    return [
      { ...suyo.polinomica, formula, doc, partidas: soloPartidas(partidas).map(partida => partida.cod) },
    ];
  });
