// Las columnas del presupuesto: del costo directo al total con impuestos.
import type { Celda, ColumnaPresupuesto, Tasas } from "../../tipos";
import { cell, chk, isnum, NAE, num2, ROUND, SUM, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";

export interface AjustesColumna {
  /** Las tasas de la columna; sin ellas, las que rigen en el contexto. */
  tasas?: Tasas;
  /** Monto que se suma antes de redondear. */
  ajusteGg?: () => number;
  ajusteUt?: () => number;
}

/** Un porcentaje de una base. Sin tasa solo vale cuando no hay sobre qué aplicarla. */
function porTasa(base: Celda, tasa: Celda, ajuste?: () => number): number {
  const b = chk(base);
  const x = siNumero(b);
  if (isnum(tasa)) return ROUND(x * tasa + (ajuste ? ajuste() : 0), 2);
  if (x !== 0) throw NAE;
  return 0;
}

export function presCol(ctx: Ctx, costoDirecto: Celda, ajustes: AjustesColumna = {}): ColumnaPresupuesto {
  const { tasas = ctx.tasas, ajusteGg, ajusteUt } = ajustes;
  const centimos = (x: number) => (ctx.v2 ? ROUND(x, 2) : x);
  const cd = ctx.v2 ? cell(() => ROUND(costoDirecto, 2)) : costoDirecto;
  const gg = cell(() => porTasa(cd, tasas.gg, ajusteGg));
  const ut = cell(() => porTasa(cd, tasas.ut, ajusteUt));
  const sub = cell(() => centimos(SUM([cd, gg, ut])));
  const igv = cell(() => porTasa(sub, tasas.igv));
  const tot = cell(() => centimos(num2(sub) + num2(igv)));
  return { cd, gg, ut, sub, igv, tot };
}
