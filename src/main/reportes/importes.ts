// Los importes como se imprimen, y la diferencia entre unas partes impresas y su total.
import type { InsumoCalculado, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "../../common/centimos";

export const ROTULO_REDONDEO = "Ajuste por presentación al céntimo";

/** El total de las partes tal como se leen. */
export const sumaVisible = (importes: readonly number[]): number =>
  importeVisible(importes.reduce((suma, x) => suma + importeVisible(x), 0));

const numeros = (valores: readonly unknown[]): number[] => valores.filter(v => typeof v === "number");

/** Lo que falta a las partes impresas para dar el total impreso. */
export const ajusteVisible = (partes: readonly unknown[], total: unknown): number =>
  typeof total === "number" ? importeVisible(total - sumaVisible(numeros(partes))) : 0;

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

export const insumosVisibles = ({ insumos }: Pick<ResultadoMotor, "insumos">): InsumoCalculado[] =>
  insumos
    .filter(({ cod }) => cod !== "")
    .map(i => (typeof i.costo === "number" ? { ...i, costo: importeVisible(i.costo) } : i));
