// Cuántos períodos tiene la obra para las pantallas y los informes.
import type { ResultadoMotor } from "@marevia/engine/tipos/resultado";
import { NP_BASE, NP_MAX } from "@marevia/shared/base/periodos";

export function horizonte({ config, calendario }: ResultadoMotor): number {
  const n = config.horizonte;
  if (Number.isInteger(n) && n >= 1) return Math.min(n, NP_MAX);
  return Math.min(calendario.length || NP_BASE, NP_MAX);
}

/** El número sin pasar del horizonte; si no es un número, el valor dado en su lugar. */
export const topeHorizonte = <D>(r: ResultadoMotor, n: unknown, porDefecto: D): number | D =>
  typeof n === "number" && Number.isFinite(n) ? Math.min(n, horizonte(r)) : porDefecto;

/** Los períodos que un informe recorre: los valorizables de una obra atrasada o los del plazo. */
export const periodosDelReporte = <D>(r: ResultadoMotor, porDefecto: D): number | D =>
  topeHorizonte(r, typeof r.config.nv === "number" ? r.config.nv : r.config.np, porDefecto);

/** El valor cuando es un período de la obra. */
export const periodoDeLaObra = (r: ResultadoMotor, v: unknown): number | null =>
  typeof v === "number" && Number.isInteger(v) && v >= 1 && v <= horizonte(r) ? v : null;
