// El programa valorizado con las tasas de cada parte del contrato.
import { siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { type Contratado, type ParteSumada, type Programado, particionContrato } from "../particion";
import { baseEsCostoDirecto } from "./tasas";

export interface ProgramaValorizado {
  /** Alguna parte lleva tasas distintas de las de la obra: el programa no es CD × factor general. */
  propias(): boolean;
  valor(n: number): number;
}

/** Lo programado en cada período por partes, desde el período 0. */
export function partesProgramadas(
  ctx: Ctx,
  contratado: Contratado,
  programado: Programado,
): readonly (readonly ParteSumada[])[] {
  const particion = particionContrato(ctx, contratado);
  const { programa, calcPrograma } = programado;
  return ctx.memoria.etapa("programa.partes", [particion.segmentos, programa, calcPrograma, ctx.np], () =>
    Array.from({ length: ctx.np + 1 }, (_, n) => particion.sumaProgramada(n, programado)),
  );
}

/** Monto de una parte sobre el que se calcula el reajuste. */
export const baseDeReajuste = (p: ParteSumada, soloCosto: boolean): number =>
  p.cd * (soloCosto ? 1 : 1 + p.tg + p.tu);

const TOLERANCIA = 1e-12;

export function programadoValorizado(
  ctx: Ctx,
  contratado: Contratado,
  programado: Programado,
): ProgramaValorizado {
  const soloCosto = baseEsCostoDirecto(ctx);
  const factor = 1 + siNumero(ctx.P.pGG) + siNumero(ctx.P.pUT);
  const { segmentos } = particionContrato(ctx, contratado);
  const propias = (): boolean =>
    segmentos
      .flat()
      .some(s => s.tipo !== "MM" && s.limite > 0 && Math.abs(1 + s.tg + s.tu - factor) > TOLERANCIA);
  return {
    propias: () => !soloCosto && ctx.memoria.etapa("programa.propias", [segmentos, factor], propias),
    valor: n =>
      (partesProgramadas(ctx, contratado, programado)[n] ?? []).reduce(
        (s, p) => s + baseDeReajuste(p, soloCosto),
        0,
      ),
  };
}
