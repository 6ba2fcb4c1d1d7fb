// Las filas fijas de la revisión y del cierre; las de la liquidación están en su propio archivo.
import type { DefCondicion, DefRevision } from "../tipos";

export { filasLiquidacion, LIQ_FILAS, rotuloRegimen } from "./filas-liquidacion";

/**
 * The criterion text shown for each kind of check; its keys are the values allowed in the fourth
 * column of REVISIONES.
 */
const CRITERIOS = { eq0: "0", abs: "0.00", info: "Informativo" } as const;

/**
 * These labels are exported constants so that the table below and any importer share one text;
 * retyping one in the table would let them drift apart.
 */
export const SIN_PROGRAMA = "Partidas aprobadas sin programa";
export const PROGRAMA_DIF = "Programa vs contrato vigente (diferencia)";
export const SALDO_ADELANTOS = "Saldo de adelantos al final (a liquidar)";

/**
 * Each tuple is id, label, whether it blocks, kind of criterion and sheet, and REV_DEF unpacks it
 * by position, so the columns cannot be swapped. The order of the rows is the order of REV_DEF.
 * `as const` keeps the ids as literals, which the type below needs.
 */
const REVISIONES = [
  ["config", "Configuración del proyecto", "Sí", "eq0", "Proyecto"],
  ["recursos", "Recursos con observaciones", "No", "eq0", "Recursos"],
  ["partidas", "Partidas con observaciones", "No", "eq0", "Partidas"],
  ["apu", "Líneas de APU con observaciones", "No", "eq0", "APU"],
  ["metrados", "Metrados con observaciones", "No", "eq0", "Metrados"],
  ["contrato", "Contrato con observaciones", "Sí", "eq0", "Contrato"],
  ["modificaciones", "Modificaciones con observaciones", "Sí", "eq0", "Modificaciones"],
  ["avancesAprob", "Avances aprobados con observaciones", "Sí", "eq0", "Avances"],
  ["avancesBorr", "Avances en borrador con observaciones", "No", "eq0", "Avances"],
  ["programa", "Programa con observaciones", "No", "eq0", "Programa"],
  ["sinPrograma", SIN_PROGRAMA, "No", "eq0", "Programa"],
  ["programaDif", PROGRAMA_DIF, "No", "abs", "Programa"],
  ["valVsCal", "Valorización del período vs calendario", "Sí", "abs", "Valorizacion"],
  ["valExceso", "Partidas con exceso en la valorización", "Sí", "eq0", "Valorizacion"],
  ["formula", "Fórmula de reajuste", "Sí", "eq0", "Reajuste"],
  ["indicesCorte", "Índices de reajuste del período de corte", "Sí", "eq0", "Reajuste"],
  ["calendario", "Calendario: amortizaciones y valores con error", "Sí", "eq0", "Calendario"],
  ["cierresAlterados", "Cierres alterados", "Sí", "eq0", "Cierres"],
  ["detalleSinFila", "Detalle de cierres sin su fila en Cierres", "Sí", "eq0", "CierreDetalle"],
  ["saldoAdelantos", SALDO_ADELANTOS, "No", "abs", "Calendario"],
  ["netoNegativo", "Neto a pagar del período negativo", "No", "eq0", "Calendario"],
  ["provisionales", "Índices provisionales sin regularizar", "No", "eq0", "Calendario"],
  ["secuencia", "Cierres fuera de secuencia", "Sí", "eq0", "Cierres"],
  ["avancesCerrados", "Avances modificados en períodos cerrados", "Sí", "eq0", "Cierres"],
  ["cobros", "Cobros con observaciones", "No", "eq0", "Cobros"],
  ["costos", "Costos con observaciones", "No", "eq0", "Costos"],
  ["redondeoApu", "Efecto de redondeo del APU (insumos – presupuesto)", "No", "info", "Insumos"],
  ["sinIu", "Costo de recursos sin IU", "No", "info", "Polinomica"],
] as const;

/**
 * Union of the first column, so a new row in the table extends the type by itself and a misspelt
 * id fails to compile.
 */
export type IdRevision = (typeof REVISIONES)[number][0];

/**
 * Adds crit from the kind of check: sinPrograma is eq0 and gets "0", programaDif is abs and gets
 * "0.00", sinIu is info and gets "Informativo".
 */
export const REV_DEF: readonly (DefRevision & { id: IdRevision })[] = REVISIONES.map(
  ([id, lbl, bloq, tipo, hoja]) => ({ id, lbl, crit: CRITERIOS[tipo], bloq, tipo, hoja }),
);

/**
 * Doubles as the label of the "revision" condition below.
 */
export const SIN_BLOQUEOS = "Sin bloqueos en Revisión";

/** Por qué no se puede cerrar; la aplicación la repite con los bloqueos que el motor no ve. */
export const hayBloqueos = (n: number): string => `hay ${n} ${n === 1 ? "bloqueo" : "bloqueos"} en Revisión`;

/**
 * Pairs of id and label, in the order COND_DEF keeps. Only the texts live here; nothing in this
 * table evaluates a condition.
 */
const CONDICIONES = [
  ["siguiente", "El período de corte es el siguiente por cerrar"],
  ["plazo", "Dentro del plazo vigente"],
  ["config", "Configuración del proyecto completa"],
  ["revision", SIN_BLOQUEOS],
  ["sinError", "Valorización del período calculada sin errores"],
  ["detalle", "Detalle coincide con el calendario"],
  ["partidas", "Hay partidas aprobadas en el contrato"],
] as const;

/**
 * Derived from the table as IdRevision is, so ids are added or renamed in CONDICIONES alone.
 */
export type IdCondicion = (typeof CONDICIONES)[number][0];

/**
 * Turns the pairs into objects while keeping the literal id type, so code that looks a condition
 * up by id is checked by the compiler.
 */
export const COND_DEF: readonly (DefCondicion & { id: IdCondicion })[] = CONDICIONES.map(([id, lbl]) => ({
  id,
  lbl,
}));
