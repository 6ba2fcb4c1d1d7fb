// Análisis de precios unitarios de la oferta.
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

/**
 * The declared result is never null, so callers can read the three fields directly; empty lists
 * stand for nothing to show.
 */
export const vistaApuOferta: (sesion: ObraSesion) => { filas: Vista[]; partidas: Vista[]; s10: boolean } =
  pendiente("vistaApuOferta", { filas: [], partidas: [], s10: false });
export const controlesApuOferta: (sesion: ObraSesion) => readonly ItemControl[] = pendiente(
  "controlesApuOferta",
  [],
);
