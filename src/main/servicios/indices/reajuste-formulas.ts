// Lo que reajusta cada fórmula en un mes: la del contrato y las de subpresupuestos y adicionales.
import type { FilaCalendario, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import {
  esFormulaDeSubpresupuestos,
  FORMULA_CONTRATO,
  nombreFormula,
  tituloFormula,
} from "@marevia/shared/cierres/formulas";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { LineaRotulo } from "@marevia/shared/texto/valor-motivo";
import { numero } from "../filas";

export interface ParteReajustada {
  formula: string;
  nombre: string;
  /** Lo valorizado que reajusta. */
  base: number;
  k: Salida;
  reaj: number;
  /** Con los índices de hoy. */
  kVigente: Salida;
  /** Al pagarse cada adelanto. */
  kaDir?: Salida;
  kaAv?: Salida;
}

/** Las que no son la del contrato y reajustan algo en el período. */
export const partesPropias = (
  { reajuste }: Pick<ResultadoMotor, "reajuste">,
  per: number,
): ParteReajustada[] =>
  (reajuste.formulasAd ?? [])
    .flatMap(({ formula, periodos, k }) => {
      const suyo = periodos?.find(p => p.per === per);
      const base = numero(suyo?.base);
      if (!suyo || !base) return [];
      return [
        {
          formula,
          nombre: tituloFormula(formula),
          base,
          k: suyo.k,
          reaj: numero(suyo.reaj) ?? 0,
          kVigente: k.p[per - 1] ?? null,
          kaDir: k.iad,
          kaAv: k.iaav,
        },
      ];
    })
    .sort(
      (a, b) => Number(esFormulaDeSubpresupuestos(b.formula)) - Number(esFormulaDeSubpresupuestos(a.formula)),
    );

const CENTIMO = 0.01;
const ROTULO_RAD =
  "· de ello, con las fórmulas de subpresupuestos y adicionales (D.S. 011-79-VC, arts. 4 y 7 A a)";

/** Con la del contrato delante; juntas dan la base y el reajuste del período. */
export function partesReajustadas(
  r: ResultadoMotor,
  fila: FilaCalendario,
  soloCd: boolean,
): ParteReajustada[] {
  const propias = partesPropias(r, fila.per);
  const resto = (total: unknown, campo: "base" | "reaj") =>
    importeVisible((numero(total) ?? 0) - propias.reduce((suma, parte) => suma + parte[campo], 0));
  const delContrato: ParteReajustada = {
    formula: "",
    nombre: FORMULA_CONTRATO,
    base: resto(soloCd ? fila.cde : fila.v, "base"),
    k: fila.k,
    kVigente: fila.kvig ?? null,
    reaj: resto(fila.reaj, "reaj"),
  };
  // Cada fórmula se redondea por su lado: un céntimo por cada una no es una valorización del contrato.
  const soloRedondeo = Math.abs(delContrato.base) < CENTIMO * propias.length + CENTIMO / 2;
  return soloRedondeo && propias.length > 0 ? propias : [delContrato, ...propias];
}

/** Las líneas que, bajo el reajuste del mes, dicen cuánto es de cada una de esas fórmulas. */
export function lineasReajustePropio(r: ResultadoMotor, fila: FilaCalendario | undefined): LineaRotulo[] {
  if (!fila || Number(fila.rad ?? 0) === 0) return [];
  const partes = partesPropias(r, fila.per);
  if (partes.length === 0) return [{ clave: "rad", rotulo: ROTULO_RAD, valor: fila.rad }];
  return partes.map(({ formula, k, reaj }) => {
    const norma = esFormulaDeSubpresupuestos(formula) ? "art. 4" : "art. 7 A a";
    const conK = typeof k === "number" ? `, K ${cifra(k, 3)}` : "";
    return {
      clave: "rad",
      rotulo: `· de ello, con ${nombreFormula(formula)}${conK} (D.S. 011-79-VC, ${norma})`,
      valor: reaj,
    };
  });
}
