// El K con que se reajusta lo que recién paga la liquidación: el último con índices definitivos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { clave, type Lectura, leerProyecto, numero } from "../filas";
import { tiposDeIndice } from "../periodos-cerrados";

export interface KLiquidacion {
  k: number | null;
  per: number | null;
}

/** Sin fórmula, la del contrato; `tope` es el último período que cuenta. */
export function kFormulaLiquidacion(
  sesion: Lectura,
  { reajuste }: ResultadoMotor,
  formula: string | null,
  tope: number | null,
): KLiquidacion {
  if (leerProyecto(sesion).txt("reaj") !== "Sí") return { k: 1, per: null };
  const propia = [FORMULA_CONTRATO, ""].includes(clave(formula))
    ? undefined
    : reajuste.formulasAd?.find(f => clave(f.formula) === clave(formula));
  const serie = propia?.k.p.length ? propia.k.p : reajuste.k.p;
  const tipos = tiposDeIndice(sesion);
  for (let per = Math.min(serie.length, tope ?? serie.length); per >= 1; per--) {
    const k = numero(serie[per - 1]);
    if (k !== null && k > 0 && tipos.get(per) !== "Provisional") return { k, per };
  }
  return { k: null, per: null };
}

/** El de la fórmula del contrato hasta una fecha. */
export const kLiquidacion = (sesion: Lectura, r: ResultadoMotor, fecha: string | null): KLiquidacion =>
  kFormulaLiquidacion(sesion, r, null, periodoDeFecha(leerProyecto(sesion).proyecto.inicio, fecha));
