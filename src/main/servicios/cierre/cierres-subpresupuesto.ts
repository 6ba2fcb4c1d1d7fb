// Reparto de los cierres por subpresupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export interface FilaContratoSubp extends Registro {
  id: string;
  cod: string;
  subp: string;
}
export interface GrupoSubp {
  cod: string;
  desc: string;
  tipo: string;
  doc: string;
}

/** Las cifras del panel de un subpresupuesto. */
export interface PanelSubpresupuesto extends Pick<GrupoSubp, "cod" | "desc"> {
  doc?: string;
  cdVigente: number;
  cdValorizado: number;
  cdProgramado: number;
  avance: number | null;
  ia: number | null;
  valorizadoCerrado: number;
}
interface ParteGg {
  pct: number | null;
}
/** Qué parte de los gastos generales se valorizó. */
export interface KpiGastosGenerales extends ParteGg {
  fijos: ParteGg | null;
  variables: ParteGg | null;
  criterio: string;
}

export const filasContratoSubp: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => ReadonlyMap<string, FilaContratoSubp> = pendiente("filasContratoSubp", new Map());
export const subpDeDetalle: (
  fila: FilaObra,
  contrato: ReadonlyMap<string, FilaContratoSubp>,
) => { subp: string; derivado: boolean; enContrato: boolean } = pendiente("subpDeDetalle", {
  subp: "",
  derivado: false,
  enContrato: false,
});
export const gruposSubp: (sesion: ObraSesion) => readonly GrupoSubp[] = pendiente("gruposSubp", []);
export const panelSubpresupuesto: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  cod: string,
) => PanelSubpresupuesto | null = pendiente("panelSubpresupuesto", null);
export const kpiGastosGenerales: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => KpiGastosGenerales | null = pendiente("kpiGastosGenerales", null);
export const controlesSubpCierres: Controlar = pendiente("controlesSubpCierres", []);
