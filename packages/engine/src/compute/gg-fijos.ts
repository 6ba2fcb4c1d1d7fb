// La parte fija de los gastos generales y el incentivo por culminar antes del plazo.
import { soloTexto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { eligio, normDate } from "../entrada";
import type { Celda, DesagregadoGg, TasasOferta } from "../tipos";
import { isnum, NAE } from "../util/xl";
import type { Ctx } from "./ctx";

export const GGF_VAL_PERIODO = "En la valorización N°";

/** Gastos generales fijos del contrato: los de la oferta o los del desagregado; null si no se conocen. */
export function ggFijosContrato(
  ctx: Ctx,
  ggOriginal: Celda,
  oferta: TasasOferta | null,
  desagregado: DesagregadoGg | null,
): number | null {
  const { oferta_ggf } = ctx.input.proyecto;
  if (oferta && isnum(oferta_ggf) && Number.isFinite(oferta_ggf)) return r2(Math.max(0, oferta_ggf));
  if (!ctx.ggDesagregado || !desagregado || desagregado.total <= 0 || !isnum(ggOriginal)) return null;
  return r2((ggOriginal * desagregado.fijos) / desagregado.total);
}

/** Gastos generales fijos que se valorizan juntos en un período. */
export interface GgFijoEnPeriodo {
  per: number;
  ggf: number;
  /** Tasa de los variables, que se valorizan con el avance. */
  tasaV: number;
}

export function ggFijoEnPeriodo(
  ctx: Ctx,
  ggf: number | null,
  ggOriginal: Celda,
  cdOriginal: Celda,
): GgFijoEnPeriodo | null {
  const { proyecto } = ctx.input;
  const { ggf_val_per: per } = proyecto;
  if (!ctx.v2 || !eligio(proyecto, "ggf_val", GGF_VAL_PERIODO) || ctx.pieSubp) return null;
  if (!isnum(per) || !Number.isInteger(per) || per < 1 || per > ctx.np) return null;
  if (ggf === null || !isnum(ggOriginal) || !isnum(cdOriginal) || cdOriginal <= 0) return null;
  return { per, ggf, tasaV: Math.max(0, ggOriginal - ggf) / cdOriginal };
}

/** Se valorizó trabajo posterior a la culminación registrada: esa fecha no dice cuándo terminó la obra. */
function siguioDespues({ input, memoria }: Ctx, culminacion: number): boolean {
  const ultimo = memoria.etapa("avances.ultimoAprobado", [input.avances], () =>
    input.avances.reduce(
      (u, f) => (f.estado === "Aprobado" && soloTexto(f.fecha) > u ? soloTexto(f.fecha) : u),
      "",
    ),
  );
  const serie = normDate(ultimo);
  return isnum(serie) && serie > culminacion;
}

/** Ley 32069: los gastos generales variables de los días que se ganaron. */
export function incentivoCulminacion(ctx: Ctx, ggVariable: number | null): Celda {
  const { pInicio, pPlazo } = ctx.P;
  const { proyecto } = ctx.input;
  const aplica =
    ctx.v2 &&
    eligio(proyecto, "regimen", "Ley 32069") &&
    !eligio(proyecto, "entrega", "Diseño y construcción");
  if (!aplica || !isnum(ctx.pCulm) || !isnum(pInicio) || !isnum(pPlazo) || pPlazo < 1) return 0;
  const plazo = Math.trunc(pPlazo);
  const ganados = Math.max(0, plazo - (ctx.pCulm - pInicio + 1 - ctx.diasSusp));
  if (ganados === 0 || siguioDespues(ctx, ctx.pCulm)) return 0;
  return ggVariable === null ? NAE : r2((ggVariable / plazo) * ganados);
}
