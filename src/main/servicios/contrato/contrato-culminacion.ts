// Una obra valorizada al 100 % sin su fecha de culminación: de ella dependen el atraso, la recepción y la liquidación.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { esFecha, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, numero, proyectoDe } from "../filas";
import { bloquear, type ItemControl, segun } from "../item-control";
import { dia, enDias } from "./observar";
import { suspensionDelTermino } from "./suspension-nota";

/**
 * Gives undefined when the calendar has no such period, so callers must allow for it.
 */
const filaDe = ({ calendario }: ResultadoMotor, per: number) => calendario.find(fila => fila.per === per);

/**
 * The 0.005 margin absorbs cent rounding: with a contract of 800,000, an accumulated 799,999.996
 * is already complete. A missing or zero contract amount gives false, so an empty budget does not
 * pass as a finished work.
 */
export function obraAl100(r: ResultadoMotor, per: number): boolean {
  const vigente = numero(r.presupuesto.vigente.cd) ?? 0;
  const ejecutado = numero(filaDe(r, per)?.cdea);
  return vigente > 0 && ejecutado !== null && ejecutado + 0.005 >= vigente;
}

/** Lo valorizado en los meses cerrados y lo aprobado en los abiertos llegan al contrato vigente. */
export function obraCompleta({ liquidacion, presupuesto }: ResultadoMotor): boolean {
  // Works on the whole contract rather than up to one period: it starts from the closed total and
  // adds the cd of each open entry, with the same margin as obraAl100.
  const vigente = numero(presupuesto.vigente.cd) ?? 0;
  const cerrado = numero(liquidacion.valores.valorizadoCerrado) ?? 0;
  const ejecutado = liquidacion.abiertos.reduce((suma, { cd }) => suma + cd, cerrado);
  return vigente > 0 && ejecutado + 0.005 >= vigente;
}

interface SinCulminacion {
  /** Fecha ISO del último avance aprobado. */
  ultimoAvance: string | null;
  /** Los que el período cuenta de atraso, y su penalidad; un período cerrado ya no cuenta ninguno. */
  dias: number;
  /**
   * Penalty amount for those days. Like dias, it is set to 0 for a closed period, which keeps that
   * period from being blocked.
   */
  mora: number;
  /** Hasta cuándo los cuenta. */
  hasta: string | null;
}

/**
 * Gathers the facts that both the block and the notice start from. It gives null when the period
 * is not in the calendar, a valid completion date is recorded, or the work is below 100 %.
 */
function obraCompletaSinCulminacion(sesion: Lectura, r: ResultadoMotor, per: number): SinCulminacion | null {
  const fila = filaDe(r, per);
  if (!fila || esFecha(proyectoDe(sesion)?.fecha_culminacion) || !obraAl100(r, per)) return null;
  const abierto = fila.estado !== "Cerrado";
  // Turns an empty result into null; otherwise the ?? used for hasta would keep it and never fall
  // back to the end of the period.
  const ultimoAvance = dia(r.config.ultimoAvance) || null;
  return {
    ultimoAvance,
    dias: abierto ? (numero(fila.diasPen) ?? 0) : 0,
    mora: abierto ? (numero(fila.penm) ?? 0) : 0,
    hasta: ultimoAvance ?? fila.fin,
  };
}

/**
 * Splits the cases between the two functions below: with days and a penalty it blocks the closing,
 * otherwise it is only a notice. A penalty of 0.01 counts, one of 0.004 does not.
 */
const conMora = ({ dias, mora }: SinCulminacion): boolean => dias > 0 && mora > 0.004;

/**
 * Gives null when there is nothing to block, so the caller can go on with the closing.
 */
export function bloqueoCulminacion(sesion: Lectura, r: ResultadoMotor, per: number): ItemControl | null {
  const caso = obraCompletaSinCulminacion(sesion, r, per);
  if (!caso || !conMora(caso)) return null;
  const { dias, mora, hasta, ultimoAvance } = caso;
  const proyecto = proyectoDe(sesion);
  const { corre } = suspensionDelTermino(sesion);
  const termino = fechaPe(r.config.fin);
  // This fragment is only printed inside the parentheses of the contract end date, so if termino
  // is empty the suspension is left out too.
  const suspension = corre > 0 ? `, con ${enDias(corre)} de suspensión del plazo` : "";
  const texto = [
    `No se cierra el período ${per}: la obra está valorizada al 100 % y falta la «Fecha de culminación de la obra» (Proyecto → Plazo).`,
    `Sin ella el programa cuenta ${dias} ${segun(dias, "día", "días")} de atraso, hasta el ${fechaPe(hasta)}${ultimoAvance ? " (su último avance aprobado)" : ""}, y descuenta ${simboloMoneda(proyecto)} ${f2(mora)} de penalidad por mora en esta valorización; la penalidad se aplica «por cada día de atraso» (${cita(proyecto, "RLGCP 120.1", "RLCE 162.1", "según el contrato")}).`,
    `Registre la fecha del asiento de culminación del cuaderno de obra: si no es posterior al término vigente${termino && ` (${termino}${suspension})`}, no hay mora`,
  ].join(" ");
  return bloquear(texto, "Sin fecha", "Fecha de culminación", "Proyecto");
}

/** Lo que se dice cuando todavía no cuesta nada. */
export function avisoCulminacion(sesion: Lectura, r: ResultadoMotor, per: number): string | null {
  const caso = obraCompletaSinCulminacion(sesion, r, per);
  // The exact opposite of the condition in bloqueoCulminacion, so the same case is never reported
  // by both.
  if (!caso || conMora(caso)) return null;
  const ultimo = caso.ultimoAvance ? ` (el último avance aprobado es del ${fechaPe(caso.ultimoAvance)})` : "";
  return `La obra está valorizada al 100 % y falta la «Fecha de culminación de la obra» (Proyecto → Plazo): registre la del asiento de culminación del cuaderno de obra${ultimo}. Mientras falte, el programa cuenta los días de atraso hasta el último avance aprobado, y de ella dependen la recepción y la liquidación`;
}
