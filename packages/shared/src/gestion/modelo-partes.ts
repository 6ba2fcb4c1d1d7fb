// La producción que registran los partes de campo.
import { agruparPor } from "../base/agrupar-por";
import { memorizar } from "../base/memorizar";
import type { DocumentoGestion } from "./modelo";
import { redondear } from "./modelo-lectores";
import type { ActividadGestion, ParteGestion } from "./modelo-tablas";

/** La que vale: la corregida, si el parte se corrigió. */
export const cantidadParte = ({
  cantidad,
  cantidadCorregida,
}: Pick<ParteGestion, "cantidad" | "cantidadCorregida">): number =>
  Number((cantidadCorregida ?? "") === "" ? cantidad : cantidadCorregida);

type Partes = readonly ParteGestion[];

/** En una sola pasada: se pide tras cada cambio de un parte. */
export function totalesPorActividad(partes: Partes): ReadonlyMap<string, number> {
  const totales = new Map<string, number>();
  for (const p of partes) {
    if (p.estado !== "Confirmado") continue;
    totales.set(p.actividad, (totales.get(p.actividad) ?? 0) + cantidadParte(p));
  }
  return totales;
}

const agrupador = (campo: "actividad" | "compromiso") =>
  memorizar(
    (partes: Partes): ReadonlyMap<string, Partes> =>
      agruparPor(
        partes.filter(parte => parte.estado === "Confirmado" && parte[campo] !== ""),
        parte => parte[campo],
      ),
  );
const porActividad = agrupador("actividad");
const porCompromiso = agrupador("compromiso");

const sumar = (partes: Partes = [], hasta?: string): number =>
  redondear(partes.reduce((total, p) => (hasta && p.fecha > hasta ? total : total + cantidadParte(p)), 0));

type ConPartes = Pick<DocumentoGestion, "partes">;

/** Lo confirmado de una actividad, hasta esa fecha si se da. */
export const producidoActividad = ({ partes }: ConPartes, actividad: string, hasta?: string): number =>
  sumar(porActividad(partes).get(actividad), hasta);
/** Lo ya hecho no se promete otra vez: el plan no se podría comprometer. */
export const porHacer = (g: ConPartes, { id, cantidad }: Pick<ActividadGestion, "id" | "cantidad">): number =>
  Math.max(0, redondear(cantidad - producidoActividad(g, id)));
export const producidoCompromiso = ({ partes }: ConPartes, compromiso: string, hasta?: string): number =>
  sumar(porCompromiso(partes).get(compromiso), hasta);
export const conProduccion = ({ partes }: ConPartes, actividad: string): boolean =>
  porActividad(partes).has(actividad);
