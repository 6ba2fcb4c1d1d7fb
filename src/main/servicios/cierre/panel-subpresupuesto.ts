// El avance de un subpresupuesto y los gastos generales valorizados, para el panel.
import { GGF_VAL_PERIODO } from "@marevia/engine/compute/gg-fijos";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { ImpactoCapitulo } from "../ejecucion/impacto-capitulos";
import { clave, type Lectura, leerProyecto, numero } from "../filas";
import { gruposSubp, tasasPieMotor } from "./cierres-subpresupuesto";
import { repartoCierres } from "./cierres-subpresupuesto-reparto";

/**
 * A zero or negative denominator gives null instead of Infinity or a misleading ratio. The result
 * is not capped, so it can exceed 1.
 */
const razon = (parte: number, todo: number): number | null => (todo > 0 ? parte / todo : null);
const sumar = (montos: readonly number[]): number =>
  importeVisible(montos.reduce((s, monto) => s + monto, 0));

export interface PanelSubpresupuesto {
  cod: string;
  desc: string;
  cdVigente: number;
  cdValorizado: number;
  cdProgramado: number;
  /** Fracciones del vigente y de lo programado. */
  avance: number | null;
  /**
   * Valorised over programmed up to the cut-off: 120 against 100 gives 1.2, and null means nothing
   * was programmed.
   */
  ia: number | null;
  /** Con gastos generales y utilidad, en todos los períodos cerrados. */
  valorizadoCerrado: number;
}

export function panelSubpresupuesto(
  sesion: Lectura,
  r: ResultadoMotor,
  cod: string,
  capitulos: readonly ImpactoCapitulo[],
): PanelSubpresupuesto | null {
  // The code is normalised for the lookup and grupo.cod is used from here on, so the subp of the
  // chapters and of the closings must come in that same form. An unknown code ends in null, not in
  // a panel of zeros.
  const grupo = gruposSubp(sesion).find(g => g.cod === clave(cod));
  if (!grupo) return null;
  const suyos = capitulos.filter(({ subp }) => subp === grupo.cod);
  const cdVigente = sumar(suyos.map(capitulo => capitulo.cdVigente));
  const cdValorizado = sumar(suyos.map(({ valAlCorte }) => valAlCorte));
  const cdProgramado = sumar(suyos.map(({ progAlCorte }) => progAlCorte));
  return {
    cod: grupo.cod,
    desc: grupo.desc,
    cdVigente,
    cdValorizado,
    cdProgramado,
    avance: razon(cdValorizado, cdVigente),
    ia: razon(cdValorizado, cdProgramado),
    valorizadoCerrado: sumar(
      repartoCierres(sesion, r).flatMap(({ filas }) =>
        filas.filter(({ subp }) => subp === grupo.cod).map(({ v }) => v),
      ),
    ),
  };
}

// ——— Gastos generales ———

interface AvanceGg {
  valorizado: number;
  vigente: number;
  pct: number | null;
}

export interface KpiGastosGenerales extends AvanceGg {
  /** Nulos cuando no se conoce qué parte es fija. */
  fijos: AvanceGg | null;
  variables: AvanceGg | null;
  criterio: string;
}

const avanceGg = (valorizado: number, vigente: number): AvanceGg => ({
  valorizado,
  vigente,
  pct: razon(valorizado, vigente),
});

export function kpiGastosGenerales(sesion: Lectura, r: ResultadoMotor): KpiGastosGenerales | null {
  const vigente = numero(r.presupuesto.vigente.gg) ?? 0;
  if (vigente <= 0) return null;
  const corte = numero(r.config.corte) ?? 0;
  // The first corte periods are added. Math.max matters because slice(0, -1) would take everything
  // but the last period instead of nothing.
  const valorizado = sumar(r.calendario.slice(0, Math.max(0, corte)).map(({ gg }) => numero(gg) ?? 0));
  const total = avanceGg(valorizado, vigente);
  const fijo = gastosFijos(sesion, r, vigente);
  if (fijo === null)
    return {
      ...total,
      fijos: null,
      variables: null,
      criterio: "Sin el desagregado de GG fijos y variables (oferta o expediente) no se separan por tipo",
    };

  const unaVez = periodoDeLosFijos(sesion);
  const juntos = unaVez !== null;
  // With 1000 vigente, 600 of it fixed and 300 valorised, the fixed share is 300 × 600 / 1000 =
  // 180. The early return above keeps vigente from being zero here.
  const proporcional = importeVisible((valorizado * fijo) / vigente);
  // When the fixed part is valorised at once it counts whole from its period onwards and as 0
  // before it; there are no intermediate values.
  const fijoValorizado = juntos ? (corte >= unaVez ? fijo : 0) : proporcional;
  // The variable part is the remainder, not a second proportion, so both parts add up to the total
  // after rounding: 300 − 180 = 120 of 400.
  return {
    ...total,
    fijos: avanceGg(fijoValorizado, fijo),
    variables: avanceGg(importeVisible(valorizado - fijoValorizado), importeVisible(vigente - fijo)),
    criterio: juntos
      ? `GG fijos en la valorización N° ${unaVez}`
      : "GG fijos y variables proporcionales al costo directo valorizado",
  };
}

/** El período que valoriza juntos todos los fijos; null si van en proporción al avance. */
export function periodoDeLosFijos(sesion: Lectura): number | null {
  const { txt, num } = leerProyecto(sesion);
  // Besides the chosen mode, tasasPieMotor must give null. A null ggf_val_per also leads to the
  // proportional split, since callers read null that way.
  return txt("ggf_val") === GGF_VAL_PERIODO && tasasPieMotor(sesion) === null ? num("ggf_val_per") : null;
}

/** La parte fija de los gastos generales vigentes: la de la oferta o la del desagregado. */
export function gastosFijos(
  sesion: Lectura,
  { gastosGenerales }: ResultadoMotor,
  vigente: number,
): number | null {
  const { txt, num } = leerProyecto(sesion);
  const [fijos, variables] = [num("oferta_ggf"), num("oferta_ggv")];
  // Just the ratio of the offer is used, so its amounts need not match the vigente ones: 300 fixed
  // and 200 variable turn 1000 into 600. Both must be present, and the positive sum protects the
  // division.
  if (fijos !== null && variables !== null && fijos + variables > 0)
    return importeVisible((vigente * fijos) / (fijos + variables));
  if (txt("gg_modo") === "Desagregado" && gastosGenerales && gastosGenerales.total > 0)
    return importeVisible((vigente * gastosGenerales.fijos) / gastosGenerales.total);
  // Null tells kpiGastosGenerales to give the total without separating it; a 0 would instead claim
  // that nothing is fixed.
  return null;
}
