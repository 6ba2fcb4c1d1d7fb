// Regularizaciones del reajuste: qué sugieren los índices definitivos y qué se pagó ya de ello.
import { r2 } from "@marevia/shared/base/round";
import type { Celda, Dato, FilaCal, FilaCierre } from "../tipos";
import { eq, isnum } from "../util/xl";

/** Montos por período. */
export type Montos = ReadonlyMap<number, number>;

export interface Imputacion {
  /** Período cuya sugerencia se paga. */
  origen: number;
  monto: number;
}

/** Diferencia que se toma por cero entre dos montos. */
export const MEDIO_CENTIMO = 0.005;

const porPeriodo = (montos: Montos): [number, number][] => [...montos].sort(([a], [b]) => a - b);

/** Períodos seguidos, con montos a favor y en contra, que suman justo lo pagado; null si no los hay. */
export function tramoQueCoincide(
  pendientes: readonly number[],
  pago: number,
): readonly [number, number] | null {
  for (let desde = 0; desde < pendientes.length; desde++) {
    for (let hasta = pendientes.length - 1; hasta > desde; hasta--) {
      const tramo = pendientes.slice(desde, hasta + 1);
      const suma = tramo.reduce((s, x) => s + x, 0);
      const deAmbosSignos = tramo.some(x => x >= MEDIO_CENTIMO) && tramo.some(x => x <= -MEDIO_CENTIMO);
      if (deAmbosSignos && Math.abs(suma - pago) < MEDIO_CENTIMO) return [desde, hasta];
    }
  }
  return null;
}

/** Descuenta un pago de los períodos pendientes, del más antiguo al último. */
function descontar(pendientes: number[], pago: number): void {
  const tramo = tramoQueCoincide(pendientes, pago);
  if (tramo) {
    pendientes.fill(0, tramo[0], tramo[1] + 1);
    return;
  }
  let resto = pago;
  for (let i = 0; i < pendientes.length && Math.abs(resto) >= MEDIO_CENTIMO; i++) {
    const pendiente = pendientes[i]!;
    if (pendiente * resto <= 0) continue;
    const parte = Math.sign(resto) * Math.min(Math.abs(resto), Math.abs(pendiente));
    pendientes[i] = pendiente - parte;
    resto -= parte;
  }
  if (Math.abs(resto) >= MEDIO_CENTIMO) pendientes[pendientes.length - 1]! -= resto;
}

/**
 * Lo que falta regularizar de cada período sugerido. Con imputaciones registradas solo cuentan ellas; si no,
 * cada pago salda los períodos anteriores al suyo.
 */
export function imputarRegularizaciones(
  sugeridas: Montos,
  pagos: Montos,
  imputaciones: readonly Imputacion[] = [],
): Montos {
  const periodos = porPeriodo(sugeridas).map(([per]) => per);
  const restante = periodos.map(per => sugeridas.get(per)!);
  if (imputaciones.length > 0) {
    for (const { origen, monto } of imputaciones) {
      const i = periodos.indexOf(origen);
      if (i >= 0) restante[i]! -= monto;
    }
  } else {
    for (const [per, pago] of porPeriodo(pagos)) {
      const anteriores = restante.slice(0, periodos.filter(p => p < per).length);
      if (anteriores.length === 0) continue;
      descontar(anteriores, pago);
      restante.splice(0, anteriores.length, ...anteriores);
    }
  }
  return new Map(periodos.map((per, i) => [per, r2(restante[i]!)]));
}

export interface RegularizacionPendiente {
  per: number;
  monto: number;
}

export const regularizacionesPendientes = (filas: readonly FilaCal[]): RegularizacionPendiente[] =>
  filas.flatMap(({ per, rsugf, rsugp, rsug }) => {
    const monto = isnum(rsugp) ? rsugp : rsug;
    return rsugf === 1 && isnum(monto) ? [{ per, monto }] : [];
  });

export const regularizacionSugeridaPendiente = (filas: readonly FilaCal[]): number =>
  Math.round(regularizacionesPendientes(filas).reduce((s, r) => s + r.monto, 0) * 100) / 100;

type ConMontos = { readonly [C in "v" | "adir" | "amat" | "aav"]?: unknown };

/** Un mes cerrado sin nada valorizado ni amortizado no usó índices, y no espera los definitivos. */
export const usoIndices = ({ v, adir, amat, aav }: ConMontos): boolean =>
  v !== 0 || [adir, amat, aav].some(Boolean);

export const cerroProvisional = (cierre: (ConMontos & { readonly tipoidx?: unknown }) | undefined): boolean =>
  cierre !== undefined && eq(cierre.tipoidx as Celda, "Provisional") && usoIndices(cierre);

/** Períodos cerrados con índices provisionales que siguen sin índice definitivo o sin sugerencia. */
export const provisionalesSinResolver = (
  filas: readonly FilaCal[],
  cierres: ReadonlyMap<number, FilaCierre>,
  tipos: readonly Dato[],
): number =>
  filas.filter(
    ({ per, estado, rsug }) =>
      estado === "Cerrado" &&
      cerroProvisional(cierres.get(per)) &&
      (!eq(tipos[per - 1], "Definitivo") || !isnum(rsug)),
  ).length;
