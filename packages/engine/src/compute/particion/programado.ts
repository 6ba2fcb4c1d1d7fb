// Lo programado por período, en la forma de lo valorizado.
import type { CalcPrograma, FilaContrato, FilaPrograma } from "../../tipos";
import type { Ctx } from "../ctx";
import { posicionesDeContrato } from "../partidas-contrato";
import type { Valorizado, ValorizadoFila } from "./valorizado";

/**
 * `calcPrograma[i]` belongs to `programa[i]`; a shorter calculated list would break the reading
 * below.
 */
export interface Programado {
  programa: readonly FilaPrograma[];
  calcPrograma: readonly CalcPrograma[];
}

/** Desde el período 0; cada uno trae solo las partidas con monto programado en él. */
export function programadoPorPeriodo(
  ctx: Ctx,
  contrato: readonly FilaContrato[],
  { programa, calcPrograma }: Programado,
): Valorizado[] {
  const posiciones = posicionesDeContrato(ctx, contrato);
  // The index is the period, from 0 to `np`, so `ini + k` must stay within that range.
  const meses = Array.from({ length: ctx.np + 1 }, () => new Map<number, ValorizadoFila>());
  programa.forEach((f, i) => {
    const fila = posiciones.pos(f.par);
    const pu = contrato[fila - 1]?.pu;
    // Positions start at 1, so a position of 0 finds no price and the row is skipped. A zero price
    // is skipped too, because the quantity comes from dividing by it.
    if (typeof pu !== "number" || pu === 0) return;
    const { ini, p } = calcPrograma[i]!;
    p.forEach((monto, k) => {
      if (typeof monto !== "number" || monto === 0) return;
      const mes = meses[ini + k]!;
      const previo = mes.get(fila);
      if (previo) previo.cd += monto;
      else mes.set(fila, { cd: monto, cdErr: false, qn: 0, qant: 0 });
    });
  });
  const acumulado = new Map<number, number>();
  // Periods must run in ascending order, since each starts from the quantity left by the last one
  // that had the item. At a price of 10, amounts of 50 and then 30 give `qn` 5, then `qant` 5 and
  // `qn` 8.
  for (const mes of meses) {
    for (const [fila, v] of mes) {
      v.qant = acumulado.get(fila) ?? 0;
      v.qn = v.qant + v.cd / Number(contrato[fila - 1]!.pu);
      acumulado.set(fila, v.qn);
    }
  }
  return meses;
}
