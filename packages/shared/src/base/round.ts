// El redondeo de los montos: al céntimo o a los decimales que se pidan.
const POW10 = Array.from({ length: 23 }, (_, n) => Number(`1e${n}`));

const potencia10 = (n: number) => POW10[n] ?? 10 ** n;

/** Redondea alejando de cero los empates, con corrección del error binario: 1.005 da 1.01. */
export function roundHalfAwayFromZero(x: number, digits = 0): number {
  if (!Number.isFinite(x)) return x;
  if (x === 0) return 0;
  let a = Math.abs(x);
  if (digits >= 0 && (a >= 4_503_599_627_370_496 || Number.isInteger(a))) return x;
  let d = digits;
  if (d > 0) {
    // Nunca más decimales que cifras binarias tiene la fracción.
    const n = 52 - Math.floor(Math.log2(a));
    if (n <= 0) return x;
    if (n < d) d = n;
  }
  const fac = potencia10(Math.abs(d));
  if (d > 0) a *= fac;
  else if (d < 0) a /= fac;
  const w = a + 0.5;
  let f = Math.floor(w);
  const gap = f + 1 - w;
  if (gap < 1e-9 * w + 1e-12 && gap <= 0.5 * 10 ** (Math.floor(Math.log10(w)) - 14)) f += 1;
  const r = d > 0 ? f / fac : d < 0 ? f * fac : f;
  if (!Number.isFinite(r)) return x;
  return x < 0 && r !== 0 ? -r : r;
}

/** Dinero: dos decimales. */
export const r2 = (x: number): number => roundHalfAwayFromZero(x, 2);

/**
 * Dos decimales y comas de millares. Redondea el valor binario, como se guarda: 1.005 da "1.00",
 * distinto de `r2`.
 */
export function f2(x: unknown): string {
  if (typeof x !== "number" || !Number.isFinite(x)) return "—";
  const texto = (Math.abs(x) < 0.005 ? 0 : x).toFixed(2);
  return texto.length < 7 ? texto : texto.replace(/\B(?=(\d{3})+\.)/g, ",");
}
