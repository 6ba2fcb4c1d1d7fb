// Tasas propias de cada partida del contrato y el reajuste de una base.
import { r2 } from "@marevia/shared/base/round";
import type { Celda, FilaContrato } from "../../tipos";
import { eq, exigir, isnum, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { utilidadPropiaAplica } from "../reglas-regimen";

export interface TasasDeFila {
  /** Gastos generales y utilidad de la partida en la posición `i`, desde 0. */
  gg(i: number): number;
  ut(i: number): number;
}

export function tasasDeFila(ctx: Ctx, contrato: readonly FilaContrato[]): TasasDeFila {
  const crudas = ctx.input.contrato;
  const esAdicional = (i: number) => eq(contrato[i]?.origen, "Adicional");
  const utilidadPropia = utilidadPropiaAplica(ctx);
  return {
    gg(i) {
      const propia = crudas[i]?.gg_ad;
      if (esAdicional(i) && isnum(propia)) return propia;
      return ctx.tasaSubp(contrato[i]?.subp, "gg") ?? siNumero(ctx.P.pGG);
    },
    ut(i) {
      const general = siNumero(ctx.P.pUT);
      if (!esAdicional(i)) return ctx.tasaSubp(contrato[i]?.subp, "ut") ?? general;
      const propia = crudas[i]?.ut_ad;
      return utilidadPropia && isnum(propia) ? propia : general;
    },
  };
}

export function reajusteDeFormula(base: number, k: Celda | undefined): number {
  return base === 0 ? 0 : r2(base * (exigir(k) - 1));
}

/** El reajuste se calcula sobre el costo directo y no sobre la valorización. */
export const baseEsCostoDirecto = (ctx: Ctx): boolean => eq(ctx.P.pReajBase, "Costo directo");
