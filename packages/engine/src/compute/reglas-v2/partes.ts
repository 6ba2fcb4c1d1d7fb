// Lo que las tasas propias de cada parte del contrato cambian en la valorización.
import { r2 } from "@marevia/shared/base/round";
import type { CalcAvances, FilaAvance } from "../../tipos";
import { cell, chk, type NAE, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import {
  type Contratado,
  cantidadesAnteriores,
  type ParteSumada,
  particionContrato,
  valorizadoDelPeriodo,
  valorizadoPorFila,
} from "../particion";

export interface Ejecutado {
  avances: readonly FilaAvance[];
  calcAvances: CalcAvances;
}

/** Lo valorizado en un período por partes. Se recuerda entre cálculos: casi ninguna edición lo cambia. */
export function partesDelPeriodo(
  ctx: Ctx,
  contratado: Contratado,
  ejecutado: Ejecutado,
  n: number,
): readonly ParteSumada[] {
  const { avances, calcAvances } = ejecutado;
  const { contrato, calcContrato } = contratado;
  const { cierres, cierreDetalle } = ctx.input;
  const particion = particionContrato(ctx, contratado);
  // Todos los períodos juntos: los que ya no se calculan retendrían las listas de cuando se calcularon.
  const periodos = ctx.memoria.etapa(
    "partes",
    [particion.segmentos, avances, calcAvances, cierres, cierreDetalle],
    () => new Map<number, readonly ParteSumada[] | typeof NAE>(),
  );
  let partes = periodos.get(n);
  if (partes === undefined) {
    partes = cell(() => {
      const conHistoria = particion.compartida && cantidadesAnteriores(ctx, n) !== undefined;
      const valorizado = conHistoria
        ? valorizadoPorFila(ctx, contrato, calcContrato, avances, calcAvances)(n)
        : valorizadoDelPeriodo(calcContrato, avances, calcAvances, n);
      return particion.sumaDelPeriodo(n, valorizado);
    });
    periodos.set(n, partes);
  }
  return chk(partes);
}

type PorPeriodo = (n: number) => number;

const sumar = (partes: readonly ParteSumada[], tasa: (p: ParteSumada) => number): number =>
  partes.reduce((s, p) => s + p.cd * tasa(p), 0);

/** Lo que se suma a CD × tasa. `tasa` reemplaza a la de la obra cuando una parte de los gastos va aparte. */
export function ajusteGgV2(
  ctx: Ctx,
  contratado: Contratado,
  ejecutado: Ejecutado,
  tasa: number = siNumero(ctx.P.pGG),
): PorPeriodo {
  return n => sumar(partesDelPeriodo(ctx, contratado, ejecutado, n), p => (p.propiaGg ? p.tg - tasa : 0));
}

export function ajusteUtV2(ctx: Ctx, contratado: Contratado, ejecutado: Ejecutado): PorPeriodo {
  const general = siNumero(ctx.P.pUT);
  return n => sumar(partesDelPeriodo(ctx, contratado, ejecutado, n), p => p.tu - general);
}

/** Valorización de la obra principal, sobre la que se amortizan los adelantos cuando el contrato lo dice. */
export function valorPrincipalV2(ctx: Ctx, contratado: Contratado, ejecutado: Ejecutado): PorPeriodo {
  return n => {
    const principales = partesDelPeriodo(ctx, contratado, ejecutado, n).filter(p => p.tipo === "OP");
    return r2(sumar(principales, p => 1 + p.tg + p.tu));
  };
}

/** Lo que las tasas propias suman a todo el contrato vigente. */
function ajusteVigente(ctx: Ctx, contratado: Contratado, cual: "tg" | "tu"): number {
  const { segmentos } = particionContrato(ctx, contratado);
  const general = siNumero(cual === "tg" ? ctx.P.pGG : ctx.P.pUT);
  return ctx.memoria.etapa(`partes.vigente.${cual}`, [segmentos, general], () => {
    let ajuste = 0;
    for (const suyos of segmentos)
      for (const s of suyos) if (s[cual] !== general) ajuste += r2(s.limite * s.pu) * (s[cual] - general);
    return ajuste;
  });
}

export const ajusteGgVigenteV2 = (ctx: Ctx, contratado: Contratado): number =>
  ajusteVigente(ctx, contratado, "tg");

export const ajusteUtVigenteV2 = (ctx: Ctx, contratado: Contratado): number =>
  ajusteVigente(ctx, contratado, "tu");
