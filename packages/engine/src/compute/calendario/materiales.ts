// El adelanto para materiales: cuánto se amortiza por el material utilizado y a qué adelanto se imputa cuando
// hay varios.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { amortizadoDelCierre } from "@marevia/shared/cierres/bases";
import type { Celda, FilaCal, FilaMonomio, ResultadoReajuste } from "../../tipos";
import { eq, exigir, isnum, NAE, num2, siNumero } from "../../util/xl";
import { type AdelantoMateriales, type Ctx, periodoDesde } from "../ctx";
import { iamCrudoMonomio, ioParaAdelantoMonomio } from "../enlace-iu";
import type { Asignacion, Cal, Regla, Reparto } from "./cal";

/** Un monto que ya no alcanza para otro adelanto. */
const SIN_RESTO = 0.004;

const positivo = (v: Celda | undefined): number => {
  if (exigir(v) <= 0) throw NAE;
  return exigir(v);
};

/** Aplica `f` a la fila de un monomio; el error si no hay tal monomio. */
export function monoIdx<T>(rj: ResultadoReajuste, mm: Celda, f: (r: FilaMonomio) => T): T {
  const r = rj.rows[Math.trunc(num2(mm)) - 1];
  if (!r) throw NAE;
  return f(r);
}

/** El índice de un adelanto: el suyo, o el del monomio si es el adelanto de la fecha del proyecto. */
export const usaIndiceDelMonomio = (c: Cal, a: AdelantoMateriales): boolean => eq(a.fecha, c.ctx.P.pFAdMat);

/** El índice que registró el único adelanto del monomio; con él se amortiza y se deduce. */
export function iamDelAdelanto({ v2, adelantosMat }: Ctx, { num }: FilaMonomio): Celda {
  const suyos = v2 ? adelantosMat.filter(a => a.mono === num) : [];
  return suyos.length === 1 ? suyos[0]!.iam : null;
}

export function entregados(c: Cal, n: number): readonly AdelantoMateriales[] {
  const { adelantosMat, P } = c.ctx;
  const { pInicio } = P;
  const hasta = adelantosMat.filter(
    a => !isnum(a.fecha) || !isnum(pInicio) || periodoDesde(pInicio, a.fecha) <= n,
  );
  return hasta.length > 0 ? hasta : adelantosMat;
}

/** Los adelantos entregados, agrupados por monomio. */
const grupos = (c: Cal, n: number) => [...agruparPor(entregados(c, n), a => a.mono)];

const sumar = (partes: readonly Asignacion[]): number => r2(partes.reduce((s, p) => s + p.monto, 0));

/** Lo que falta amortizar de un adelanto antes del período `n`. */
export function saldoDe(reparto: Reparto, a: AdelantoMateriales, n: number): number {
  const usadas: Asignacion[] = [];
  for (const [per, partes] of reparto) {
    if (per < n) usadas.push(...partes.filter(p => p.adelanto === a));
  }
  return r2(a.monto - sumar(usadas));
}

/** El material de un monomio que contiene la valorización, con el coeficiente que le da cada fórmula. */
function materialUtilizado(c: Cal, f: FilaCal, r: FilaMonomio): number {
  const coef = positivo(r.coef);
  const deFormula = (rows: readonly FilaMonomio[]) => {
    const suyo = rows.find(x => clave(x.iu) === clave(r.iu))?.coef;
    return siNumero(suyo);
  };
  return c
    .adicionales(f.per)
    .reduce((s, b) => s + b.base * (deFormula(b.formula.rj.rows) - coef), coef * c.baseK(f));
}

const saldoTotal = (c: Cal, col: "amat" | "dmatA", n: number): number =>
  r2(num2(c.ctx.P.pAdMat) - c.sumPrev(col, n));

/** Quita un exceso de las últimas partes de un reparto. */
export function recortar(partes: readonly Asignacion[], exceso: number): Asignacion[] {
  let falta = exceso;
  const recortadas = partes.map(p => ({ ...p }));
  for (const p of recortadas.reverse()) {
    const quita = Math.min(p.monto, Math.max(0, falta));
    p.monto = r2(p.monto - quita);
    falta = r2(falta - quita);
  }
  return recortadas.reverse().filter(p => p.monto !== 0);
}

function porMaterialVarios(c: Cal, f: FilaCal): number {
  const partes: Asignacion[] = [];
  for (const [mono, lista] of grupos(c, f.per)) {
    const r = monoIdx(c.d.rj, mono, x => x);
    let utilizado = materialUtilizado(c, f, r);
    for (const adelanto of lista) {
      if (utilizado <= 1e-9) break;
      const iam = positivo(iamCrudoMonomio(c.ctx, r, adelanto.iam, usaIndiceDelMonomio(c, adelanto)));
      const io = positivo(ioParaAdelantoMonomio(c.ctx, r, adelanto.fecha));
      const saldo = saldoDe(c.repartos.amat, adelanto, f.per);
      if (saldo <= 0) continue;
      const tomado = Math.min(utilizado, (saldo * io) / iam);
      const monto = Math.min(saldo, r2((tomado * iam) / io));
      if (monto > 0) partes.push({ adelanto, monto });
      utilizado -= tomado;
    }
  }
  const total = sumar(partes);
  const monto = Math.max(0, Math.min(saldoTotal(c, "amat", f.per), total));
  const reparto = recortar(partes, r2(total - monto));
  c.repartos.amat.set(f.per, reparto);
  return sumar(reparto);
}

/** Amortización por el material utilizado (D.S. 022-80-VC). */
export function amortizarPorMaterial(c: Cal, f: FilaCal): number {
  if (c.ctx.matMulti) return porMaterialVarios(c, f);
  return monoIdx(c.d.rj, c.ctx.P.pMonoMat, r => {
    const utilizado = materialUtilizado(c, f, r);
    const iam = positivo(iamCrudoMonomio(c.ctx, r, iamDelAdelanto(c.ctx, r), true));
    const io = positivo(ioParaAdelantoMonomio(c.ctx, r, c.ctx.P.pFAdMat));
    return Math.max(0, Math.min(saldoTotal(c, "amat", f.per), r2((utilizado * iam) / io)));
  });
}

/** Llena los adelantos en orden, cada uno hasta su saldo; devuelve lo que no entró. */
function llenar(
  reparto: Reparto,
  n: number,
  lista: readonly AdelantoMateriales[],
  monto: number,
  partes: Asignacion[],
): number {
  let resto = monto;
  for (const adelanto of lista) {
    if (resto <= SIN_RESTO) break;
    const parte = r2(Math.min(resto, Math.max(0, saldoDe(reparto, adelanto, n))));
    if (parte <= 0) continue;
    partes.push({ adelanto, monto: parte });
    resto = r2(resto - parte);
  }
  return resto;
}

/** Lo que un cierre amortizó de cada adelanto; null si no lo guardó o ya no suma lo que amortizó. */
function repartoDelCierre(c: Cal, n: number, total: number): Asignacion[] | null {
  const cierre = c.cerrado(n) ? c.cierre(n) : undefined;
  const guardado = cierre && amortizadoDelCierre(cierre);
  if (!guardado) return null;
  const partes = c.ctx.adelantosMat.flatMap(adelanto => {
    const monto = guardado.get(adelanto.id) ?? 0;
    return monto === 0 ? [] : [{ adelanto, monto }];
  });
  return sumar(partes) === total ? partes : null;
}

export const amortizadoPorAdelanto: Regla = (c, f) =>
  JSON.stringify(Object.fromEntries((c.repartos.amat.get(f.per) ?? []).map(p => [p.adelanto.id, p.monto])));

/** Con varios adelantos, reparte la amortización del período que no se imputó por material utilizado. */
export function repartirAmortizacion(c: Cal, f: FilaCal): void {
  if (!c.ctx.matMulti || c.repartos.amat.has(f.per)) return;
  const total = isnum(f.amat) ? r2(f.amat) : 0;
  const guardado = repartoDelCierre(c, f.per, total);
  if (guardado) {
    c.repartos.amat.set(f.per, guardado);
    return;
  }
  const montoDe = (lista: readonly AdelantoMateriales[]) => lista.reduce((s, a) => s + a.monto, 0);
  const porGrupo = grupos(c, f.per);
  const entregado = montoDe(entregados(c, f.per));
  const partes: Asignacion[] = [];
  let porRepartir = total;
  porGrupo.forEach(([, lista], i) => {
    const ultimo = i === porGrupo.length - 1;
    const parte = ultimo ? porRepartir : r2((total * montoDe(lista)) / entregado);
    porRepartir = r2(porRepartir - parte);
    const resto = llenar(c.repartos.amat, f.per, lista, parte, partes);
    if (resto <= SIN_RESTO) return;
    const adelanto = lista.at(-1)!;
    const suya = partes.find(p => p.adelanto === adelanto);
    if (suya) suya.monto = r2(suya.monto + resto);
    else partes.push({ adelanto, monto: resto });
  });
  c.repartos.amat.set(f.per, partes);
}

/** El monto A de la deducción según el texto del artículo 7: el material valorizado, hasta el adelanto. */
export const montoDelTexto: Regla = (c, f) => {
  const { pAdMat, pFAdMat, pMonoMat } = c.ctx.P;
  if (num2(pAdMat) === 0 || c.antesDe(f, pFAdMat)) return 0;
  if (!c.ctx.matMulti) {
    const utilizado = monoIdx(c.d.rj, pMonoMat, r => r2(materialUtilizado(c, f, r)));
    return Math.max(0, Math.min(utilizado, saldoTotal(c, "dmatA", f.per)));
  }
  const partes: Asignacion[] = [];
  for (const [mono, lista] of grupos(c, f.per)) {
    const utilizado = monoIdx(c.d.rj, mono, r => r2(materialUtilizado(c, f, r)));
    llenar(c.repartos.dmatA, f.per, lista, utilizado, partes);
  }
  c.repartos.dmatA.set(f.per, partes);
  return sumar(partes);
};
