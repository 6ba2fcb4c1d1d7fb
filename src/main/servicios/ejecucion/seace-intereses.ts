// Los intereses legales de los pagos tardíos, que se valorizan en el mes en que se pagó.
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { interesesLegales } from "../contrato/penalidades";
import { type Lectura, proyectoDe } from "../filas";

export const MSG_SIN_INTERESES = (per: number): string =>
  `No hay pagos tardíos de valorizaciones en el período ${per}: no hay intereses legales que valorizar.`;

const conPeriodo = (sesion: Lectura) => {
  const inicio = proyectoDe(sesion)?.inicio;
  return interesesLegales(sesion).map(fila => ({ fila, per: periodoDeFecha(inicio, fila.pago) }));
};

export const interesesDelPeriodo = (sesion: Lectura, per: number) =>
  conPeriodo(sesion).flatMap(interes => (interes.per === per ? interes.fila : []));

/** Cuántos meses, hasta ese, tuvieron pagos tardíos. */
export const numeroDeIntereses = (sesion: Lectura, per: number): number =>
  new Set(
    conPeriodo(sesion).flatMap(interes => (interes.per !== null && interes.per <= per ? interes.per : [])),
  ).size;
