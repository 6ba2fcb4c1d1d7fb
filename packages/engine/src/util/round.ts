// El redondeo del motor: alejando de cero los empates, como en la hoja de cálculo.
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";

export const xround = roundHalfAwayFromZero;
export const R2 = r2;
