// La hoja de reajuste: los monomios, sus términos y el K de cada período.
import { clave } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type {
  Celda,
  FormulaAdicional,
  FormulaAdicionalPublica,
  HojaReajuste,
  ResultadoReajuste,
  Valor,
} from "../../tipos";
import { cell, esPositivo, isnum, oNum, oTxt, ROUND, siNumero } from "../../util/xl";
import { leerPartesCierre } from "../bases-cierre";
import { cierreGuardado } from "../cerrados";
import type { Ctx } from "../ctx";
import { reajusteDeFormula } from "../reglas-v2";

const monomios = (rj: ResultadoReajuste) => rj.rows.map((r, i) => ({ num: r.num, est: oTxt(rj.est[i]) }));

/** Lo más que el redondeo de una línea aparta de su suma. */
const POR_LINEA = 0.005;

/** Un mes cerrado conserva el reajuste de cada fórmula y el K con que se valorizó. */
function reajusteCerrado(ctx: Ctx, per: number, key: string, base: number, vigente: Celda, unica: boolean) {
  const cierre = cierreGuardado(ctx, per);
  if (!cierre || base === 0) return null;
  const lineas = leerPartesCierre(cierre)?.flatMap(parte => parte.lineas);
  const guardado = unica
    ? siNumero(cierre.rad as Celda)
    : lineas && r2(lineas.reduce((s, l) => (clave(l.formula) === clave(key) ? s + siNumero(l.reaj) : s), 0));
  if (guardado === undefined) return null;
  const sinCambio = isnum(vigente) && reajusteDeFormula(base, vigente) === guardado;
  const k = sinCambio ? vigente : ROUND(1 + guardado / base, 3);
  // Las líneas se guardaron cada una al céntimo: su suma puede no ser lo que se pagó.
  const pagado = reajusteDeFormula(base, k);
  const esElMismo = !unica && Math.abs(pagado - guardado) < POR_LINEA * (lineas?.length ?? 0) + POR_LINEA;
  return { reaj: esElMismo ? pagado : guardado, k };
}

const terminosDe = ({ terms, rows }: ResultadoReajuste, conAvance: boolean): HojaReajuste["terminos"] =>
  terms.map(({ elem, iad, iam, iaav, p }, i) => ({
    ...{ num: rows[i]!.num, elem: oTxt(elem), iad: oNum(iad), iam: oNum(iam), p: p.map(oNum) },
    ...(conAvance && { iaav: oNum(iaav) }),
  }));

const conAdelantoPorAvance = (ctx: Ctx): boolean => ctx.v2 && esPositivo(ctx.P.pAdAv);

const formulaPublica = (
  ctx: Ctx,
  { key, rj, base }: FormulaAdicional,
  unica: boolean,
): FormulaAdicionalPublica => ({
  formula: key,
  periodos: ctx.periodos.map(per => {
    const monto = cell(() => base(per));
    const k = rj.kP[per - 1] ?? null;
    const cerrado = isnum(monto) ? reajusteCerrado(ctx, per, key, monto, k, unica) : null;
    const reaj = isnum(monto) ? cell(() => reajusteDeFormula(monto, k)) : monto;
    return { per, base: oNum(monto), k: oNum(cerrado?.k ?? k), reaj: oNum(cerrado?.reaj ?? reaj) };
  }),
  monomios: monomios(rj),
  sumaCoef: oNum(rj.sumaCoef),
  estado: oTxt(rj.estado),
  terminos: terminosDe(rj, conAdelantoPorAvance(ctx)),
  k: { iad: oNum(rj.kIad), iaav: oNum(rj.kIaav), p: rj.kP.map(oNum) },
});

export function hojaReajuste(
  ctx: Ctx,
  rj: ResultadoReajuste,
  adicionales: readonly FormulaAdicional[],
  imaImoMat: Valor,
): HojaReajuste {
  const conAvance = conAdelantoPorAvance(ctx);
  return {
    monomios: monomios(rj),
    sumaCoef: oNum(rj.sumaCoef),
    estado: oTxt(rj.estado),
    terminos: terminosDe(rj, conAvance),
    k: { iad: oNum(rj.kIad), iam: oNum(rj.kIam), p: rj.kP.map(oNum) },
    kaDir: oNum(rj.kIad),
    kaMat: oNum(rj.kIam),
    ...(conAvance && { kaAv: oNum(rj.kIaav) }),
    ...(ctx.v2 && { kMes: rj.kMes }),
    ...(imaImoMat !== undefined && { imaImoMat: oNum(imaImoMat) }),
    ...(adicionales.length > 0 && {
      formulasAd: adicionales.map(f => formulaPublica(ctx, f, adicionales.length === 1)),
    }),
  };
}
