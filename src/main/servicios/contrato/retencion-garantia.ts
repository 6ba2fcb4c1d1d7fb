// Retención como garantía de fiel cumplimiento.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";

export interface ProcedenciaRetencion {
  aplica: boolean;
  procede: boolean;
  /** Por qué no procede. */
  obs: string[];
  cita: string;
  cuantia?: unknown;
}

export const retencionProcede: (
  proyecto: FilaObra | null,
  resultado: ResultadoMotor,
) => ProcedenciaRetencion = pendiente("retencionProcede", {
  aplica: false,
  procede: false,
  obs: [],
  cita: "",
});
