// El presupuesto propio de un adicional o de un deductivo vinculado.
import type { DesagregadoGg, ObraInput, ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/base/tipos";

export interface PartidaPropia {
  id: string;
  item: string;
  tipo: string;
  cod: string;
  desc: string;
  und: string;
  met: number | null;
  pu: number | null;
  parc: number | null;
  est: string;
  rend: number | null;
  /** Días que toma a su rendimiento. */
  dias: number | null;
  /** De su fila en Contrato. */
  tipoPrecio: string;
  acta: string;
}

export interface PresupuestoPropio {
  id: string;
  cod: string;
  desc: string;
  tipo: string;
  doc: string;
  formula: string;
  /** Su fila en Documentos de modificación. */
  reg: FilaObra | null;
  regimen: string;
  partidas: readonly PartidaPropia[];
  /** Partidas, sin contar los títulos. */
  n: number;
  cd: number | null;
  gg: number | null;
  ut: number | null;
  sub: number | null;
  igv: number | null;
  tot: number | null;
  ggFijos: number | null;
  ggVariables: number | null;
  /** Gastos generales como fracción del costo directo. */
  ggPct: number | null;
  /** De dónde salen los gastos generales. */
  ggFuente: "Desagregado" | "Porcentaje" | "Contrato";
  utPct: number;
  igvPct: number;
  /** Días. */
  plazo: number | null;
  gastos: DesagregadoGg | null;
  lineasGg: readonly FilaObra[];
  /** Todo lo observado; `est` es lo primero que hay que corregir. */
  estados: readonly string[];
  est: string;
  /** Partidas que ya están en Contrato como este adicional. */
  enContrato: number;
  aprobado: boolean;
  formulaRegistrada: readonly FilaObra[];
  /** Nulos en un deductivo vinculado: sus cifras son las del contrato. */
  r: ResultadoMotor | null;
  input: ObraInput | null;
}

export const PROPIO_VACIO: PresupuestoPropio = {
  id: "",
  cod: "",
  desc: "",
  tipo: "",
  doc: "",
  formula: "",
  reg: null,
  regimen: "",
  partidas: [],
  n: 0,
  cd: null,
  gg: null,
  ut: null,
  sub: null,
  igv: null,
  tot: null,
  ggFijos: null,
  ggVariables: null,
  ggPct: null,
  ggFuente: "Contrato",
  utPct: 0,
  igvPct: 0,
  plazo: null,
  gastos: null,
  lineasGg: [],
  estados: [],
  est: "OK",
  enContrato: 0,
  aprobado: false,
  formulaRegistrada: [],
  r: null,
  input: null,
};
