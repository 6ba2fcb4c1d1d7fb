// Incidencia de las modificaciones y su nivel de aprobación.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export interface IncidenciaContrato extends Registro {
  /** Contrato original con IGV. */
  mc: number | null;
  sumaAlzada: boolean;
  docs: Registro[];
  sumPA: number;
  sumMM: number;
  sumPDV: number;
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
export const controlesIncidencia: Controlar = pendiente("controlesIncidencia", []);
