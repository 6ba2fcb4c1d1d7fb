// El pie del presupuesto cuando cada subpresupuesto lleva sus propias tasas.

import { clave } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { PIE_REDONDEO_SUMA } from "@marevia/shared/catalogo/rotulos";
import { eligio } from "../../entrada";
import type { Celda, ColumnaPresupuesto } from "../../tipos";
import { cell, isErr, isnum, NAE, num2, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { type Contratado, particionContrato } from "../particion";

export interface FilaPie {
  subp: unknown;
  monto: Celda;
}

export interface Pie {
  cd: number;
  gg: number;
  ut: number;
}
/** Por subpresupuesto, en mayúsculas; lo que no tiene ninguno va en "". */
export type Pies = ReadonlyMap<string, Pie>;

/** Cada columna es la suma de los pies de sus subpresupuestos, redondeados por separado. */
export const pieSumaSubp = (ctx: Ctx): boolean =>
  ctx.pieSubp !== null && eligio(ctx.input.proyecto, "pie_redondeo", PIE_REDONDEO_SUMA);

/** Lo que se suma a CD × `general` por las tasas propias de los subpresupuestos. */
export function ajustePieSubp(
  ctx: Ctx,
  filas: readonly FilaPie[],
  cual: "gg" | "ut",
  general: Celda,
): number {
  if (!ctx.pieSubp) return 0;
  let ajuste = 0;
  for (const { subp, monto } of filas) {
    const tasa = ctx.tasaSubp(subp, cual);
    if (tasa !== null && isnum(monto)) ajuste += monto * (tasa - siNumero(general));
  }
  return ajuste;
}

function sumarPies(filas: Iterable<Pie & { subp: unknown }>): Pies {
  const pies = new Map<string, Pie>();
  for (const { subp, cd, gg, ut } of filas) {
    const pie = pies.get(clave(subp));
    if (!pie) pies.set(clave(subp), { cd, gg, ut });
    else {
      pie.cd += cd;
      pie.gg += gg;
      pie.ut += ut;
    }
  }
  return pies;
}

export const gruposPieSubp = (ctx: Ctx, filas: readonly FilaPie[], gg: Celda, ut: Celda): Pies =>
  sumarPies(
    filas.flatMap(({ subp, monto }) =>
      isnum(monto)
        ? [
            {
              subp,
              cd: monto,
              gg: monto * (ctx.tasaSubp(subp, "gg") ?? siNumero(gg)),
              ut: monto * (ctx.tasaSubp(subp, "ut") ?? siNumero(ut)),
            },
          ]
        : [],
    ),
  );

export const gruposPieVigente = (ctx: Ctx, contratado: Contratado): Pies =>
  sumarPies(
    particionContrato(ctx, contratado)
      .vigente()
      .map(({ subp, cd, tg, tu }) => ({ subp, cd, gg: cd * tg, ut: cd * tu })),
  );

/** El impuesto es la suma del de cada pie, no el del subtotal. */
export function presColSumaSubp(ctx: Ctx, cd: Celda, pies: Pies): ColumnaPresupuesto {
  const grupos = [...pies.values()].map(p => ({ cd: r2(p.cd), gg: r2(p.gg), ut: r2(p.ut) }));
  const total = (monto: (p: Pie) => number) => r2(grupos.reduce((s, p) => s + monto(p), 0));
  const { pIGV } = ctx.P;
  const gg = isErr(cd) ? NAE : total(p => p.gg);
  const ut = isErr(cd) ? NAE : total(p => p.ut);
  const sub = cell(() => r2(num2(cd) + num2(gg) + num2(ut)));
  const igv = isnum(pIGV) ? total(p => r2((p.cd + p.gg + p.ut) * pIGV)) : NAE;
  return { cd, gg, ut, sub, igv, tot: cell(() => r2(num2(sub) + num2(igv))) };
}
