// Liquidación del contrato: formato F-01, trámite y comparativo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export interface PlazosLiquidacion extends Registro {
  fila: FilaObra | null;
  inicio: string | null;
  limPresenta: string | null;
  limPronuncia: string | null;
  limPago: string | null;
  bloquean: string[];
  faltan: string[];
  pagoRegistrado: boolean;
}

export const cuadroF01: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Registro | null =
  pendiente("cuadroF01", null);
export const tramiteLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => PlazosLiquidacion | null = pendiente("tramiteLiquidacion", null);
export const comparativoLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => { filas: Registro[]; f01: Registro | null } = pendiente("comparativoLiquidacion", {
  filas: [],
  f01: null,
});
export const controlesLiquidacion: Controlar = pendiente("controlesLiquidacion", []);
export const operarLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Pedido,
) => unknown = pendiente("operarLiquidacion");
