// Análisis de precios unitarios de la oferta.
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export const vistaApuOferta: (sesion: ObraSesion) => {
  filas: Registro[];
  partidas: Registro[];
  s10: boolean;
} = pendiente("vistaApuOferta", { filas: [], partidas: [], s10: false });
export const controlesApuOferta: Controlar = pendiente("controlesApuOferta", []);
