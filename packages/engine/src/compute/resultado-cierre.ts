// Lo que se vuelve a calcular a partir de un resultado: un período con los parámetros de su cierre, y el reparto
// por documento de los metrados finales.
import { clave } from "@marevia/shared/base/leer";
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { ResultadoMotor } from "../tipos";
import { cell, isErr, isnum } from "../util/xl";
import { compute, internalsOf } from "./calcular";
import { cierreGuardado, esCerradoExacto, perDe } from "./cerrados";
import type { Ctx } from "./ctx";
import { detalleCierres } from "./detalle-cierres";
import { proyectoDelCierre } from "./modo-cierre";
import { type LineaPeriodo, particionContrato, type SegmentoParte, type ValorizadoFila } from "./particion";
import { reglasGgPublicas } from "./reglas-regimen";

const recalculados = new WeakMap<ResultadoMotor, Map<number, ResultadoMotor>>();

/** El mismo resultado cuando el período no está cerrado o su cierre no guardó parámetros. */
export function resultadoConParametrosDelCierre(resultado: ResultadoMotor, per: number): ResultadoMotor {
  const interno = internalsOf(resultado);
  const hoy = resultado.config.fechaEvaluacion;
  const cierre = interno && cierreGuardado(interno.ctx, per);
  const proyecto = cierre && proyectoDelCierre(interno.ctx.input.proyecto, cierre);
  if (!proyecto || !hoy) return resultado;

  let porPeriodo = recalculados.get(resultado);
  if (!porPeriodo) recalculados.set(resultado, (porPeriodo = new Map()));
  let recalculado = porPeriodo.get(per);
  if (!recalculado) {
    recalculado = compute({ ...interno.ctx.input, proyecto }, { hoy, corte: per });
    porPeriodo.set(per, recalculado);
  }
  return recalculado;
}

export interface MetradoFinal {
  cod: string;
  final: number;
}

/**
 * La diferencia entre los metrados finales y el último cierre, repartida como si fuera el período siguiente. Lo que
 * pasa del contrato es mayor metrado. Nada en la versión 1, ni cuando ya no se sabe qué pagó cada documento.
 */
export function diferenciasPartesFinales(
  resultado: ResultadoMotor,
  finales: readonly MetradoFinal[],
): readonly LineaPeriodo[] | undefined {
  const interno = internalsOf(resultado);
  if (!interno?.ctx.v2) return undefined;
  const { ctx, filas, con } = interno;
  const ultimo = Math.max(0, ...ctx.input.cierres.filter(esCerradoExacto).map(c => perDe(c) ?? 0));
  const previas = new Map<string, number>();
  for (const { cod, cacum, cvig } of detalleCierres(ctx, ctx.input.cierreDetalle).periodo(ultimo))
    if (isnum(cacum)) previas.set(clave(cod), isnum(cvig) ? Math.min(cacum, cvig) : cacum);

  const posiciones = new Map<string, number>();
  filas.contrato.forEach((f, i) => {
    if (!posiciones.has(clave(f.cod))) posiciones.set(clave(f.cod), i);
  });
  const lineas = cell(() => {
    const particion = particionContrato(ctx, con.contratado);
    const valorizado = new Map<number, ValorizadoFila>();
    const mayores: LineaPeriodo[] = [];
    for (const { cod, final } of finales) {
      const i = posiciones.get(clave(cod)) ?? -1;
      const tramos = particion.segmentos[i] ?? [];
      if (!tramos[0]) continue;
      const { pu } = tramos[0];
      const qant = previas.get(clave(cod)) ?? 0;
      const limite = tramos.reduce((suma, tramo) => suma + tramo.limite, 0);
      const qn = Math.min(final, Math.max(qant, roundHalfAwayFromZero(limite, 6)));
      const cd = r2((qn - qant) * pu);
      valorizado.set(i + 1, { cd, cdErr: false, qn, qant });
      if (final > qn) mayores.push(mayorMetrado(ctx, tramos[0], final - qn, r2((final - qant) * pu) - cd));
    }
    return [...particion.periodo(ultimo + 1, valorizado), ...mayores];
  });
  return isErr(lineas) ? undefined : lineas;
}

const mayorMetrado = (ctx: Ctx, tramo: SegmentoParte, cant: number, cd: number): LineaPeriodo => ({
  ...tramo,
  ...{ tipo: "MM", cant, acum: cant, cd: r2(cd) },
  tg: reglasGgPublicas(ctx) ? 0 : tramo.tg,
});
