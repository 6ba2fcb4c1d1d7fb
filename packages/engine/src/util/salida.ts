// Cómo sale cada celda en el resultado del motor.
import { numStr, serialToIso } from "./textos";
import { iferror, NA, NAE, type Valor } from "./valores";

/** Número, texto de aviso, o null cuando la celda está vacía. */
export type Salida = number | string | null;

export function oNum(v: Valor): Salida {
  if (typeof v === "number") return v;
  if (v === NAE) return NA;
  if (v === "" || v === undefined) return null;
  if (v === null) return 0;
  return typeof v === "boolean" ? Number(v) : v;
}

export function oTxt(v: Valor): string {
  if (typeof v === "string") return v;
  if (v === NAE) return NA;
  if (v === null || v === undefined) return "";
  return typeof v === "number" ? numStr(v) : v ? "TRUE" : "FALSE";
}

export const oMix = (v: Valor): Salida => (typeof v === "boolean" ? (v ? "TRUE" : "FALSE") : oNum(v));

export function oFecha(v: Valor): string | null {
  if (v === NAE) return NA;
  if (v === "" || v === null || v === undefined) return null;
  return typeof v === "number" ? iferror(() => serialToIso(v), NA) : oTxt(v);
}
