// Dos formas de llevar un importe al céntimo, además de `r2`. No son intercambiables: cambiarlas altera
// cifras ya impresas.
import { r2 } from "./round";

/** Sobre el valor binario: 1.005 da 1.00. Solo para los costos de mano de obra, equipos y precios. */
export const centimos = (x: number): number => Math.round(x * 100) / 100;

/** Como se imprime, alejando de cero los empates aunque el binario o una suma larga queden un pelo por debajo. */
export const importeVisible = (x: number): number => r2(x + Math.sign(x) * 1e-9) + 0;

/** El total de las partes tal como se leen. */
export const sumaVisible = (importes: readonly number[]): number =>
  importeVisible(importes.reduce((suma, x) => suma + importeVisible(x), 0));

/** Reparte una tasa sobre bases sucesivas: las cuotas impresas suman la de la base acumulada. */
export function cuotasVisibles(bases: readonly number[], tasa: number): number[] {
  let base = 0;
  let parte = 0;
  return bases.map(b => {
    base = importeVisible(base + b);
    const anterior = parte;
    parte = importeVisible(base * tasa);
    return importeVisible(parte - anterior);
  });
}

/** Lo que separa un total de la suma de sus partes, cada una llevada al céntimo. */
export const DIFERENCIA_REDONDEO = "Diferencia por redondeo";
/** Más de un sol no lo deja el redondeo: le falta una parte. */
export const esRedondeo = (diferencia: number): boolean =>
  Math.abs(diferencia) >= 0.005 && Math.abs(diferencia) < 1;
