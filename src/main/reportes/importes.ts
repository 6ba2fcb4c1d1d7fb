// Los importes como se imprimen, y la diferencia entre unas partes impresas y su total.
import type { InsumoCalculado, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible, sumaVisible } from "@marevia/shared/base/centimos";

export const ROTULO_REDONDEO = "Ajuste por presentación al céntimo";

const numeros = (valores: readonly unknown[]): number[] => valores.filter(v => typeof v === "number");

/** Lo que falta a las partes impresas para dar el total impreso. */
export const ajusteVisible = (partes: readonly unknown[], total: unknown): number =>
  typeof total === "number" ? importeVisible(importeVisible(total) - sumaVisible(numeros(partes))) : 0;

export const insumosVisibles = ({ insumos }: Pick<ResultadoMotor, "insumos">): InsumoCalculado[] =>
  insumos
    .filter(({ cod }) => cod !== "")
    .map(i => (typeof i.costo === "number" ? { ...i, costo: importeVisible(i.costo) } : i));
