// Cómo se escriben los números y los porcentajes: comas de millares y decimales. También los nombres de los meses.
export { f2 } from "../base/round";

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

/** 0.15 × 6.10 no da 0.915 exacto, y se escribiría 0.91; con 15 cifras sí, como en una hoja de cálculo. */
export const sinRestoBinario = (x: number): number => Number(x.toPrecision(15));

const formatos = new Map<string, Intl.NumberFormat>();

/** Con comas de millares y de `min` a `max` decimales. Redondea la forma decimal: 1.005 da "1.01". */
export function cifra(x: number, min = 2, max = min): string {
  const decimales = `${min}-${max}`;
  let formato = formatos.get(decimales);
  if (!formato) {
    formato = new Intl.NumberFormat("en-US", { minimumFractionDigits: min, maximumFractionDigits: max });
    formatos.set(decimales, formato);
  }
  return formato.format(sinRestoBinario(x));
}

/** Una tasa como porcentaje: 0.0825 es "8.25 %". */
export const porcentaje = (tasa: number | null, min = 2, max = min): string =>
  tasa === null ? "—" : `${cifra(tasa * 100, min, max)} %`;
