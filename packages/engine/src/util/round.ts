// El redondeo del motor: alejando de cero los empates, como en la hoja de cálculo.
import { r2, roundHalfAwayFromZero } from "@marevia/shared/round";

export const xround = roundHalfAwayFromZero;
export const R2 = r2;

/** K − 1 sin el error binario de la resta, que en los empates quita un céntimo al reajuste. */
export const alzaDeK = (k: number): number => xround(k - 1, 9);
