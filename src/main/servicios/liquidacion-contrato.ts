// Liquidación del contrato: formato F-01, trámite y comparativo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

/**
 * Extending Vista lets a caller read other keys as well, but as unknown; the fields named here
 * keep their own types.
 */
export interface PlazosLiquidacion extends Vista {
  fila: FilaObra | null;
  /**
   * The dates are nullable one by one, so having inicio does not guarantee any of the limits.
   */
  inicio: string | null;
  limPresenta: string | null;
  limPronuncia: string | null;
  limPago: string | null;
  bloquean: string[];
  faltan: string[];
  pagoRegistrado: boolean;
}

/**
 * The return type admits null, so a caller has to check it before reading keys.
 */
export const cuadroF01: (sesion: ObraSesion, resultado: ResultadoMotor, hoy: string) => Vista | null =
  pendiente("cuadroF01", null);
export const tramiteLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => PlazosLiquidacion | null = pendiente("tramiteLiquidacion", null);
/**
 * The object itself is not nullable, unlike the two results above; just its f01 can be null.
 */
export const comparativoLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => { filas: Vista[]; f01: Vista | null } = pendiente("comparativoLiquidacion", { filas: [], f01: null });
export const controlesLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesLiquidacion", []);
/**
 * The result is unknown, so the caller must narrow it before use.
 */
export const operarLiquidacion: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Datos,
) => unknown = pendiente("operarLiquidacion");
