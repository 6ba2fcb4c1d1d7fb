// Reparto de los cierres por subpresupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

export interface FilaContratoSubp extends Vista {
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
) => Vista | null = pendiente("panelSubpresupuesto", null);
export const kpiGastosGenerales: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista | null = pendiente(
  "kpiGastosGenerales",
  null,
);
export const controlesSubpCierres: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly ItemControl[] =
  pendiente("controlesSubpCierres", []);
