// La hoja de reajuste: los monomios, sus términos y el K de cada período.
import type {
  FormulaAdicional,
  FormulaAdicionalPublica,
  HojaReajuste,
  ResultadoReajuste,
  Valor,
} from "../../tipos";
import { cell, esPositivo, isnum, oNum, oTxt } from "../../util/xl";
import type { Ctx } from "../ctx";
import { reajusteDeFormula } from "../reglas-v2";

const monomios = (rj: ResultadoReajuste) => rj.rows.map((r, i) => ({ num: r.num, est: oTxt(rj.est[i]) }));

const formulaPublica = (ctx: Ctx, { key, rj, base }: FormulaAdicional): FormulaAdicionalPublica => ({
  formula: key,
  periodos: ctx.periodos.map(per => {
    const monto = cell(() => base(per));
    return {
      per,
      base: oNum(monto),
      reaj: oNum(isnum(monto) ? cell(() => reajusteDeFormula(monto, rj.kP[per - 1])) : monto),
    };
  }),
  monomios: monomios(rj),
  sumaCoef: oNum(rj.sumaCoef),
  estado: oTxt(rj.estado),
  terminos: rj.terms.map((t, i) => ({ num: rj.rows[i]!.num, elem: oTxt(t.elem), p: t.p.map(oNum) })),
  k: { p: rj.kP.map(oNum) },
});

export function hojaReajuste(
  ctx: Ctx,
  rj: ResultadoReajuste,
  adicionales: readonly FormulaAdicional[],
  imaImoMat: Valor,
): HojaReajuste {
  const conAvance = ctx.v2 && esPositivo(ctx.P.pAdAv);
  return {
    monomios: monomios(rj),
    sumaCoef: oNum(rj.sumaCoef),
    estado: oTxt(rj.estado),
    terminos: rj.terms.map((t, i) => ({
      num: rj.rows[i]!.num,
      elem: oTxt(t.elem),
      iad: oNum(t.iad),
      iam: oNum(t.iam),
      p: t.p.map(oNum),
      ...(conAvance && { iaav: oNum(t.iaav) }),
    })),
    k: { iad: oNum(rj.kIad), iam: oNum(rj.kIam), p: rj.kP.map(oNum) },
    kaDir: oNum(rj.kIad),
    kaMat: oNum(rj.kIam),
    ...(conAvance && { kaAv: oNum(rj.kIaav) }),
    ...(ctx.v2 && { kMes: rj.kMes }),
    ...(imaImoMat !== undefined && { imaImoMat: oNum(imaImoMat) }),
    ...(adicionales.length > 0 && { formulasAd: adicionales.map(f => formulaPublica(ctx, f)) }),
  };
}
