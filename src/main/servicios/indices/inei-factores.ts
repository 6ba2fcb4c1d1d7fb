// Un factor de reajuste del INEI y cómo se leen el mes y los números que lo escriben.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { MESES } from "@marevia/shared/texto/formato-num";
import { normaliza, pad } from "@marevia/shared/texto/valores";
import { texto } from "../filas";

export interface FactorInei {
  /** "AAAA-MM" */
  mes: string;
  factor: number;
  factor_mo: number | null;
  rj: string | null;
}

export const errorInei = (mensaje: string, detalle?: string): ErrorUsuario =>
  new ErrorUsuario(mensaje, "inei", detalle);

/** Fuera de estos límites no es un factor de un mes, sino otra columna o una coma mal puesta. */
export const esFactor = (n: number): boolean => Number.isFinite(n) && n >= 0.5 && n <= 2;

const NUMERO_DE_MES: ReadonlyMap<string, number> = new Map([
  ...MESES.flatMap((mes, i): [string, number][] => [
    [mes, i + 1],
    [mes.slice(0, 3), i + 1],
  ]),
  ["septiembre", 9],
  ["sep", 9],
]);
export const numeroDeMes = (nombre: string): number | undefined => NUMERO_DE_MES.get(normaliza(nombre));

export function mesInei(valor: unknown): string | null {
  if (valor instanceof Date) {
    return Number.isNaN(valor.getTime()) ? null : valor.toISOString().slice(0, 7);
  }
  const t = normaliza(texto(valor));
  const [, a1, m1] = /^(\d{4})-?(\d{2})(?:-\d{2})?$/.exec(t) ?? [];
  const [, m2, a2] = /^(\d{1,2})[/-](\d{4})$/.exec(t) ?? [];
  const [, nombre, a3] = /^([a-z]+)\.?[\s/-]*(?:de\s+)?(\d{4})$/.exec(t) ?? [];
  const mes = Number(m1 ?? m2 ?? (nombre && numeroDeMes(nombre)));
  return mes >= 1 && mes <= 12 ? `${a1 ?? a2 ?? a3}-${pad(mes)}` : null;
}

/** Sin separadores de millares: un factor no los lleva. */
export function numeroInei(valor: unknown): number {
  if (typeof valor === "number") return valor;
  const t = texto(valor).replace(/\s/g, "");
  return /^\d+([.,]\d+)?$/.test(t) ? Number(t.replace(",", ".")) : Number.NaN;
}
