export const MESES = [
  "enero",
  "febrero",
  "marzo",
  "abril",
  "mayo",
  "junio",
  "julio",
  "agosto",
  "setiembre",
  "octubre",
  "noviembre",
  "diciembre",
] as const;

/**
 * Dos decimales y comas de millares. Redondea el valor binario, como se guarda: 1.005 da "1.00",
 * distinto de `r2`.
 */
export function f2(x: unknown): string {
  if (typeof x !== "number" || !Number.isFinite(x)) return "—";
  const texto = (Math.abs(x) < 0.005 ? 0 : x).toFixed(2);
  return texto.length < 7 ? texto : texto.replace(/\B(?=(\d{3})+\.)/g, ",");
}
