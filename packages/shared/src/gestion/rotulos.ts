// Cómo se nombra un registro.
import { texto } from "../base/leer";
import { type DocumentoGestion, porId } from "./modelo";
import type { RegistroG, TablaG } from "./modelo-tablas";

type Suelto = Readonly<Record<string, unknown>> & { readonly id: string };

/**
 * Sunday comes first, matching the 0 to 6 that Date.getDay returns.
 */
export const DIAS_SEMANA = ["Dom", "Lun", "Mar", "Mié", "Jue", "Vie", "Sáb"] as const;

/**
 * Empty parts are dropped before joining, so no stray separator appears: "A1", "" and "Muro" give
 * "A1 · Muro".
 */
export const unir = (...partes: readonly unknown[]): string => partes.filter(Boolean).map(texto).join(" · ");

function nombreDe(g: DocumentoGestion, registro: Suelto): string {
  const { nombre, proveedor, detalle, actividad, documento, inicio } = registro;
  const suya = actividad ? porId(g.actividades).get(texto(actividad))?.nombre : "";
  // The first non-empty value wins, so the order of this list is the order of preference.
  return texto([nombre, proveedor, detalle, suya, documento, inicio].find(Boolean));
}

export function rotuloRegistro(g: DocumentoGestion, tabla: TablaG, id: unknown): string {
  const registro = porId<RegistroG>(g[tabla]).get(texto(id)) as Suelto | undefined;
  if (!registro) return texto(id) || "—";
  // With neither code nor name, the first eight characters of the id are shown.
  return unir(registro.codigo, nombreDe(g, registro)) || registro.id.slice(0, 8);
}
