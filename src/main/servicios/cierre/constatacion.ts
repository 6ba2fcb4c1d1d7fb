// Constatación física, inventario y cuenta mancomunada.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ItemControl } from "../../../common/tipos-vistas";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";

export interface CuentaMancomunada {
  filas: Registro[];
  ingresos: number;
  egresos: number;
  saldo: number;
  diferencia: number;
  desde: string | null;
  valorizacionesCobradas: number;
}

export const resolucionDe: (sesion: ObraSesion) => Registro | null = pendiente("resolucionDe", null);
export const inventarioValorizado: (sesion: ObraSesion) => ({ filas: Registro[] } & Registro) | null =
  pendiente("inventarioValorizado", null);
export const cuentaMancomunada: (sesion: ObraSesion) => CuentaMancomunada | null = pendiente(
  "cuentaMancomunada",
  null,
);
export const controlesConstatacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => readonly ItemControl[] = pendiente("controlesConstatacion", []);
