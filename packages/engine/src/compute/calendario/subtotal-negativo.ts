// La última valorización puede no alcanzar para amortizar todo: se amortiza menos, lo justo para no quedar en
// negativo. Lo que falte se descuenta en la liquidación.
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Celda, FilaCal } from "../../tipos";
import { blank, cell, eq, iferror, isErr, isnum } from "../../util/xl";
import { AMORT_MANUAL } from "../ctx";
import { dav, ddir, dmat, modoMateriales, porTextoMateriales } from "./adelantos";
import type { Asignacion, Cal, Regla } from "./cal";
import { recortar } from "./materiales";
import { subtotal } from "./pago";

const TOLERANCIA = -0.004;
const INTENTOS = 5;

interface Adelanto {
  amortizacion: "amat" | "adir" | "aav";
  deduccion: "dmat" | "ddir" | "dav";
  deducir: Regla;
  modo: Celda;
  manual: Celda | undefined;
}

const enOrden = (c: Cal, f: FilaCal): Adelanto[] => {
  const { pAmort, pAmortAv } = c.ctx.P;
  const lista: Adelanto[] = [
    { amortizacion: "amat", deduccion: "dmat", deducir: dmat, modo: modoMateriales(c), manual: f.amatm },
    { amortizacion: "adir", deduccion: "ddir", deducir: ddir, modo: pAmort, manual: f.adirm },
  ];
  if (c.v2) {
    lista.push({ amortizacion: "aav", deduccion: "dav", deducir: dav, modo: pAmortAv, manual: f.aavm });
  }
  return lista;
};

const alcanza = (f: FilaCal): boolean => isnum(f.sub) && f.sub >= TOLERANCIA;
/** La versión 1 no redondea el subtotal: un cero puede llegar con un resto de la suma. */
const noNegativo = (f: FilaCal): boolean => isnum(f.sub) && r2(f.sub) >= 0;

function reducir(c: Cal, f: FilaCal, a: Adelanto): void {
  const inicial = f[a.amortizacion];
  const deducido = f[a.deduccion];
  if (eq(a.modo, AMORT_MANUAL) || isnum(a.manual) || !isnum(f.sub) || !isnum(deducido)) return;
  if (!isnum(inicial) || inicial <= 0) return;
  const reparto: readonly Asignacion[] = c.repartos.amat.get(f.per) ?? [];

  const aplicar = (x: number) => {
    f[a.amortizacion] = r2(inicial - x);
    if (a.amortizacion === "amat" && c.ctx.matMulti) c.repartos.amat.set(f.per, recortar(reparto, x));
    f[a.deduccion] = cell(() => a.deducir(c, f));
    f.sub = cell(() => subtotal(c, f));
  };
  // Cada sol que no se amortiza deja también de deducirse, salvo que la deducción no dependa de lo amortizado.
  const proporcion = a.amortizacion === "amat" && porTextoMateriales(c) ? 0 : deducido / inicial;
  const porSol = proporcion > -1 ? 1 + proporcion : 1;
  let x = Math.min(inicial, Math.ceil(roundHalfAwayFromZero((-f.sub / porSol) * 100, 6)) / 100);
  aplicar(x);
  for (let i = 0; i < INTENTOS && !alcanza(f) && x < inicial; i++) {
    x = Math.min(inicial, r2(x + 0.01));
    aplicar(x);
  }
  for (let i = 0; i < INTENTOS && noNegativo(f) && x >= 0.01; i++) {
    const menor = r2(x - 0.01);
    aplicar(menor);
    if (!noNegativo(f)) {
      aplicar(x);
      return;
    }
    x = menor;
  }
}

export function corregirSubtotalNegativo(c: Cal, f: FilaCal): void {
  if (c.ctx.reajDif || c.cerrado(f.per) || isErr(f.cde) || blank(f.cde) || alcanza(f)) return;
  if (!isnum(f.sub) || !iferror(() => c.esUltima(f), false)) return;
  for (const adelanto of enOrden(c, f)) if (!alcanza(f)) reducir(c, f, adelanto);
  if (isnum(f.sub)) f.sub = r2(f.sub);
}
