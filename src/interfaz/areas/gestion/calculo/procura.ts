// El camino de un pedido: requerimiento, cotización, orden e ingreso al almacén.

import { importeVisible } from "@marevia/shared/base/centimos";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import type { RegistroG } from "@marevia/shared/gestion/modelo-tablas";

/**
 * Tolerance for decimal sums: receiving 0.1 and 0.7 adds up to slightly less than 0.8, and without
 * it that order would stay pending.
 */
const NADA = 0.000001;

/**
 * Whole percentage, 0 when there is nothing to divide by and never above 100: 1 of 3 gives 33.
 */
const pct = (parte: number, todo: number): number =>
  todo > 0 ? Math.min(100, Math.round((parte / todo) * 100)) : 0;

export function embudoProcura(g: DocumentoGestion, hoy: string) {
  const { requerimientos, cotizaciones, compras } = g;
  // A set, so three quotations for one request cover it once.
  const cotizados = new Set(cotizaciones.map(({ requerimiento }) => requerimiento));
  const aprobados = requerimientos.filter(({ estado }) => estado === "Aprobado");
  const ordenes = compras.filter(({ estado }) => estado === "Aprobada");
  // Holds an entry for each approved order, which is what lets the lookups below assert that the
  // value exists. They must keep to ordenes, not compras.
  const llegadas = new Map(ordenes.map(({ id }) => [id, recibido(g, id)]));
  const pendientes = ordenes.filter(({ id, cantidad }) => llegadas.get(id)! + NADA < cantidad);
  const importe = (cantidadDe: (orden: RegistroG<"compras">) => number) =>
    importeVisible(ordenes.reduce((total, orden) => total + cantidadDe(orden) * orden.precio, 0));
  const ordenado = importe(({ cantidad }) => cantidad);
  // Each order counts up to what it asked for, so an excess in one cannot hide a shortage in
  // another: 12 received of 10 at a price of 5 counts as 50, not 60.
  const ingresado = importe(({ id, cantidad }) => Math.min(cantidad, llegadas.get(id)!));
  return {
    pedidos: requerimientos.length,
    aprobados: aprobados.length,
    pctAprobados: pct(aprobados.length, requerimientos.length),
    sinCotizar: aprobados.filter(({ id }) => !cotizados.has(id)).length,
    ofertas: cotizaciones.length,
    cobertura: pct(cotizados.size, requerimientos.length),
    ordenes: compras.length,
    ordenesAprobadas: ordenes.length,
    pctOrdenes: pct(ordenes.length, compras.length),
    ordenado,
    pctRecibido: pct(ingresado, ordenado),
    completas: ordenes.length - pendientes.length,
    enTransito: pendientes.length,
    vencidas: pendientes.filter(({ hasta }) => hasta < hoy).length,
  };
}
