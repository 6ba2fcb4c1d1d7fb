// Un período cerrado conserva las reglas con que se valorizó, aunque la obra cambie después.

import { esRegistro, numero, texto } from "@marevia/shared/base/leer";
import { REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { leerBase } from "@marevia/shared/cierres/bases";
import { CAMPOS_CONTRACTUALES } from "@marevia/shared/cierres/parametros";
import { eligio, type FilaEntrada } from "../entrada";
import type { ModoPeriodo, ResultadoMotor } from "../tipos";
import { isnum } from "../util/xl";

export type { ModoPeriodo } from "../tipos";

export const REAJ_EN_LIQUIDACION = "En la liquidación";
export const PEN_EN_VALORIZACION = "En cada valorización";
export const PEN_ANTES_DEL_IGV = "Antes del IGV";
export const MODIF_INDEPENDIENTE = "Independiente";

/** Clave de `bases_fad` donde el cierre guarda los parámetros de la obra. */
export const CLAVE_PARAMETROS = "~par";
const VERSION = 2;

/** Los factores del interés legal quedan fuera: crecen con el tiempo y no cambian una valorización. */
export const PARAMETROS_DEL_CIERRE: readonly string[] = [
  ...CAMPOS_CONTRACTUALES.filter(campo => campo !== "int_factores"),
  "version_calculo",
  "detraccion",
  "obra_atrasada",
  "fecha_culminacion",
  "gg_modo",
  "apu_redondeo",
  "fecha_ppto",
];

type Fila = { readonly [campo: string]: unknown };
export type ParametrosDelCierre = { readonly [campo: string]: string | number | undefined };

function conValor(proyecto: Fila, campos: readonly string[]): { [campo: string]: string | number } {
  const guardados: { [campo: string]: string | number } = {};
  for (const campo of campos) {
    const v = proyecto[campo];
    const valor = typeof v === "string" ? v.trim() || null : numero(v);
    if (valor !== null) guardados[campo] = valor;
  }
  return guardados;
}

export const parametrosAlCerrar = (proyecto: Fila): ParametrosDelCierre => ({
  "~v": VERSION,
  ...conValor(proyecto, PARAMETROS_DEL_CIERRE),
});

/** Los parámetros que guardó un cierre; null en los que no guardaron ninguno. */
export function parametrosDelCierre(cierre: Fila | null | undefined): ParametrosDelCierre | null {
  const par = cierre && leerBase(cierre, CLAVE_PARAMETROS);
  return esRegistro(par) ? (par as ParametrosDelCierre) : null;
}

/** La obra como era al cerrar el período; null si el cierre no guardó sus parámetros. */
export function proyectoDelCierre(proyecto: FilaEntrada, cierre: Fila): FilaEntrada | null {
  const guardados = parametrosDelCierre(cierre);
  if (!guardados) return null;
  const copia: { [campo: string]: string | number | null } = {};
  for (const campo of PARAMETROS_DEL_CIERRE) {
    // Los primeros cierres no guardaban la fecha del presupuesto: vale la de la obra.
    if (campo === "fecha_ppto" && guardados["~v"] !== VERSION && !(campo in guardados)) continue;
    // Un contrato con sus gastos desagregados pudo cerrar meses antes de tener escrita su tasa.
    if (campo === "gg" && guardados.gg_modo === "Desagregado" && !(campo in guardados)) continue;
    copia[campo] = guardados[campo] ?? null;
  }
  return Object.freeze({ ...proyecto, ...copia });
}

export function modoDe(parametros: Fila, origen: ModoPeriodo["origen"]): ModoPeriodo {
  const v2 = eligio(parametros, "version_calculo", "2");
  return {
    origen,
    reaj: eligio(parametros, "reaj", "Sí"),
    reajDif:
      v2 &&
      eligio(parametros, "reaj_momento", REAJ_EN_LIQUIDACION) &&
      !eligio(parametros, "regimen", "Ley 30225"),
    inei: eligio(parametros, "reaj_tipo", REAJ_TIPO_INEI),
    penVal: v2 && eligio(parametros, "pen_modo", PEN_EN_VALORIZACION),
    penAntesIgv: v2 && eligio(parametros, "pen_igv", PEN_ANTES_DEL_IGV),
    igv: numero(parametros.igv),
    independiente: eligio(parametros, "modif_val", MODIF_INDEPENDIENTE),
  };
}

export const modoDeHoy = (proyecto: Fila): ModoPeriodo => modoDe(proyecto, "hoy");

/** Lo que los importes de un cierre dicen de las reglas con que se valorizó. */
function inferir(cierre: Fila): Pick<ModoPeriodo, "reaj" | "penVal" | "penAntesIgv"> {
  const [pen, sub, igv, tot] = [cierre.pen, cierre.sub, cierre.igv, cierre.tot].map(numero);
  const conTodo = isnum(pen) && isnum(sub) && isnum(igv) && isnum(tot);
  return {
    reaj: texto(cierre.tipoidx) !== "" || (numero(cierre.reaj) ?? 0) !== 0,
    penVal: isnum(pen),
    penAntesIgv: conTodo && pen > 0.004 && Math.abs(tot - (sub - pen + igv)) < 0.005,
  };
}

export function modoDelCierre(cierre: Fila, proyecto: Fila): ModoPeriodo {
  const guardados = parametrosDelCierre(cierre);
  const modo = guardados
    ? modoDe(guardados, "cierre")
    : { ...modoDe(proyecto, "inferido"), ...inferir(cierre) };
  return { ...modo, reajDif: texto(cierre.reaj_dif) === "Sí" };
}

/** El modo de un resultado que no trae otro: el de una obra de la versión de cálculo 1. */
export const modoDeLaObra = ({ config, liquidacion }: ResultadoMotor): ModoPeriodo => ({
  origen: "hoy",
  reaj: true,
  reajDif: config.reajDif === true,
  inei: config.inei === true,
  penVal: false,
  penAntesIgv: liquidacion.penalidades?.antesIgv === true,
  igv: null,
  independiente: false,
});

export const modoValorizacion = (resultado: ResultadoMotor): ModoPeriodo =>
  resultado.valorizacion.modo ?? modoDeLaObra(resultado);

export const modoDelPeriodo = (resultado: ResultadoMotor, n: number): ModoPeriodo =>
  resultado.calendario[n - 1]?.modo ?? resultado.config.modo ?? modoDeLaObra(resultado);

export const tieneReajusteEnLiquidacion = (resultado: ResultadoMotor): boolean =>
  "reajusteDiferido" in resultado.liquidacion.valores;

export const reajusteDelPeriodoEnLiquidacion = (resultado: ResultadoMotor, n: number): boolean =>
  resultado.config.reajDif === true || modoDelPeriodo(resultado, n).reajDif;
