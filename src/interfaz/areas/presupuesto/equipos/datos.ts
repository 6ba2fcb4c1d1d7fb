// Las partes de la vista del costo horario de los equipos.
import type { Vistas } from "../../../../respuestas";

export type DatosEquiposHm = Vistas["equipos_hm"];
/** La ficha con su costo por hora y el recurso al que da precio. */
export type FilaEquipoHm = DatosEquiposHm["filas"][number];
export type RecursoEquipo = DatosEquiposHm["recursosEquipo"][number];

/** Lo que se escribe en la ficha de una máquina. */
export interface FichaHm {
  id: string;
  codigo: string;
  nombre: string;
  potenciaHp: number;
  valorAdquisicion: number;
  rescatePct: number;
  vidaAnios: number;
  horasAnio: number;
  tasaAnualPct: number;
  combustibleTipo: string;
  galHora: number;
  precioCombustible: number;
  lubricantesPct: number;
  costoNeumaticos: number;
  vidaNeumaticosHoras: number;
  mantenimientoPct: number;
  operadorHh: number;
  factorOperador: number;
  recursoCod: string;
  fuente: string;
}

const MEDIO_CENTIMO = 0.004;

/** Su recurso tiene otro precio que la tarifa. */
export const porActualizar = ({ recursoCod, diferencia }: FilaEquipoHm): boolean =>
  recursoCod !== "" && diferencia !== null && Math.abs(diferencia) > MEDIO_CENTIMO;
