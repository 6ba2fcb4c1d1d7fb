// Precios de la oferta ganadora.
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { RespuestaConfirmable } from "../operaciones";

export const leerOferta: (origen: { texto?: string; ruta?: string }) => Promise<unknown[]> =
  pendiente("leerOferta");
export const aplicarOferta: (
  sesion: ObraSesion,
  lineas: readonly unknown[],
  confirmado?: boolean,
) => RespuestaConfirmable = pendiente("aplicarOferta");
