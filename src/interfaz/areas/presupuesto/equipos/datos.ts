// Lo que trae la vista del costo horario de los equipos.

import type { CabeceraPeriodos } from "../../../nucleo/estado";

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

/** La ficha con su costo por hora y el recurso al que da precio. */
export interface FilaEquipoHm extends FichaHm {
  vidaHoras: number;
  depreciacionHm: number;
  interesSeguroHm: number;
  posesionHm: number;
  combustibleHm: number;
  lubricantesHm: number;
  neumaticosHm: number;
  mantenimientoHm: number;
  operadorCostoHm: number;
  operacionHm: number;
  tarifaSecaHm: number;
  tarifaHm: number;
  recursoUnd: string;
  precioActual: number | null;
  diferencia: number | null;
}

export interface RecursoEquipo {
  id: string;
  cod: string;
  desc: string;
  und: string;
}

export interface DatosEquiposHm {
  _cab?: CabeceraPeriodos;
  /** Símbolo. */
  moneda: string;
  filas: readonly FilaEquipoHm[];
  recursosEquipo: readonly RecursoEquipo[];
  hhOperario: number | null;
  avisos: readonly string[];
}

const MEDIO_CENTIMO = 0.004;

/** Su recurso tiene otro precio que la tarifa. */
export const porActualizar = ({ recursoCod, diferencia }: FilaEquipoHm): boolean =>
  recursoCod !== "" && diferencia !== null && Math.abs(diferencia) > MEDIO_CENTIMO;
