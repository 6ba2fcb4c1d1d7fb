// Incidencia de las modificaciones y su nivel de aprobación.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

/**
 * Keys that are not declared here can still be read, typed as unknown, through the index signature
 * of Vista.
 */
export interface IncidenciaContrato extends Vista {
  /** Contrato original con IGV. */
  mc: number | null;
  sumaAlzada: boolean;
  /**
   * Entries are loose views whose fields come out as unknown, so a reader has to narrow each one
   * before using it.
   */
  docs: Vista[];
  sumPA: number;
  sumMM: number;
  sumPDV: number;
  /**
   * Null has to be handled before formatting: fmtPctIncidencia takes only a number.
   */
  pct: number | null;
  pctExacto: number | null;
  tramo: string;
  aprobador: string;
  nivel: number;
}

export const incidenciaModificaciones: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => IncidenciaContrato | null = pendiente("incidenciaModificaciones", null);
export const fmtPctIncidencia: (pct: number) => string = pendiente("fmtPctIncidencia", "—");
export const controlesIncidencia: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesIncidencia", []);
