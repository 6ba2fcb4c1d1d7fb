// Lo que se vuelve a calcular a partir de un resultado: un período con los parámetros de su cierre, y el reparto
// por documento de los metrados finales.
import { clave } from "@marevia/shared/leer";
import type { ResultadoMotor } from "../tipos";
import { R2 } from "../util/round";
import { cell, isErr, isnum } from "../util/xl";
import { compute, internalsOf } from "./calcular";
import { cierreGuardado, esCerradoExacto, perDe } from "./cerrados";
import { detalleCierres } from "./detalle-cierres";
import { proyectoDelCierre } from "./modo-cierre";
import { type LineaPeriodo, particionContrato, type ValorizadoFila } from "./particion";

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
 * La diferencia entre los metrados finales y el último cierre, repartida como si fuera el período siguiente.
 * Nada en la versión 1, ni cuando ya no se sabe qué pagó cada documento.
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
  const valorizado = new Map<number, ValorizadoFila>();
  for (const { cod, final } of finales) {
    const i = posiciones.get(clave(cod));
    const pu = i === undefined ? null : filas.contrato[i]!.pu;
    if (i === undefined || !isnum(pu)) continue;
    const qant = previas.get(clave(cod)) ?? 0;
    valorizado.set(i + 1, { cd: R2((final - qant) * pu), cdErr: false, qn: final, qant });
  }
  const lineas = cell(() => particionContrato(ctx, con.contratado).periodo(ultimo + 1, valorizado));
  return isErr(lineas) ? undefined : lineas;
}
