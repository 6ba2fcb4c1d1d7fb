// El detalle de los cierres por período. Con muchos cierres pasa de cien mil filas: se agrupa una sola vez.
import type { Ctx } from "./ctx";

/** Las filas de cada período, en el orden de la tabla. */
export const detallePorPeriodo = <F extends { readonly [campo: string]: unknown }>(
  ctx: Ctx,
  detalle: readonly F[],
): ReadonlyMap<number, readonly F[]> =>
  ctx.memoria.etapa("cdt.per", [detalle], () => {
    const grupos = new Map<number, F[]>();
    for (const f of detalle) {
      if (typeof f.per !== "number") continue;
      const grupo = grupos.get(f.per);
      if (grupo) grupo.push(f);
      else grupos.set(f.per, [f]);
    }
    return grupos;
  });
