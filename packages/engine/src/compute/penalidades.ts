// Las penalidades del contratista: la diaria por mora según el régimen, las otras y sus topes.

import { texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { Opcion } from "@marevia/shared/catalogo";
import { TOPE_PENALIDADES } from "@marevia/shared/norma/penalidades";
import type { Celda } from "../tipos";
import { blank, esPositivo, isnum, NAE, num2 } from "../util/xl";
import { type Ctx, diasDeAtraso, diasDeAtrasoEn } from "./ctx";
import { PEN_ANTES_DEL_IGV } from "./modo-cierre";
import { obraPrivada } from "./reglas-regimen";

export const PEN_PRIV_DIA = "S/ por día" satisfies Opcion<"proyecto", "pen_priv_tipo">;
export const PEN_PRIV_MIL = "Por mil del monto por día" satisfies Opcion<"proyecto", "pen_priv_tipo">;

const LEY_30225 = "Ley 30225";

export interface ReglaPenalidad {
  tipo: string;
  /** La mora y las otras penalidades tienen topes separados. */
  porTipo: boolean;
  topePct: number;
  /** Obra privada sin tope pactado: se usa el legal. */
  topePrograma: boolean;
  /** Monto o tasa pactada. */
  valor: number | null;
  f(plazo: number): number | null;
  /** Penalidad por día de atraso para un monto vigente. */
  diaria(monto: number): number;
}

export interface ResultadoPenalidades {
  diaria: number;
  mora: number;
  otras: number;
  aplicadas: number;
  dias: number;
  tope: number | null;
  /** Solo cuando las otras penalidades tienen el suyo. */
  topeOtras: number | null;
}

export function factorPenalidad(regimen: unknown, plazo: number): number {
  if (plazo <= 60) return 0.4;
  return texto(regimen) !== LEY_30225 && plazo <= 120 ? 0.25 : 0.15;
}

/** La penalidad se descuenta de la base del IGV. */
export const penalidadAntesIgv = (ctx: Ctx): boolean =>
  ctx.v2 && texto(ctx.input.proyecto.pen_igv) === PEN_ANTES_DEL_IGV;

const positivo = (v: unknown): number | null => (isnum(v) && Number.isFinite(v) && v > 0 ? v : null);

export function reglaPenalidad(ctx: Ctx): ReglaPenalidad {
  const { proyecto } = ctx.input;
  const regimen = texto(ctx.P.pRegimen);
  const privada = obraPrivada(ctx);
  const pactada = privada ? texto(proyecto.pen_priv_tipo) : "";
  const conValor = pactada === PEN_PRIV_DIA || pactada === PEN_PRIV_MIL;
  const valor = conValor ? positivo(proyecto.pen_priv_valor) : null;
  const topePactado = privada ? positivo(proyecto.pen_priv_tope) : null;
  const f = (plazo: number) => (conValor ? null : factorPenalidad(regimen, plazo));

  const diaria = (monto: number): number => {
    if (conValor) {
      if (valor === null) throw NAE;
      return r2(pactada === PEN_PRIV_DIA ? valor : (valor / 1000) * monto);
    }
    const { pPlazo } = ctx.P;
    if (!isnum(pPlazo) || pPlazo <= 0) throw NAE;
    return r2((0.1 * monto) / (factorPenalidad(regimen, pPlazo) * pPlazo));
  };
  return {
    tipo: privada ? pactada || "Sin pactar" : regimen === LEY_30225 ? LEY_30225 : "Ley 32069",
    porTipo: regimen === LEY_30225,
    topePct: topePactado ?? TOPE_PENALIDADES,
    topePrograma: privada && topePactado === null,
    valor,
    f,
    diaria,
  };
}

const enteroPositivo = (v: unknown): number => (esPositivo(v) ? Math.trunc(v) : 0);

/**
 * Los días registrados o los que resultan de las fechas: hasta la culminación y, sin ella, hasta el último mes
 * ejecutado. Los que se descuentan en cada valorización se suman a los registrados.
 */
function diasDeMora(ctx: Ctx, ultimoMes: number): number {
  const { pDiasAtraso } = ctx.P;
  const registrados = enteroPositivo(pDiasAtraso);
  if (!ctx.atraso || (!ctx.penVal && !blank(pDiasAtraso))) return registrados;
  const dias = isnum(ctx.pCulm) ? diasDeAtraso(ctx, null) : diasDeAtrasoEn(ctx, ultimoMes || null);
  return registrados + (dias ?? 0);
}

/**
 * Penalidades de toda la obra. `monto` es el contrato vigente con IGV y solo se pide si hay penalidades;
 * `ultimoMes`, el último período cerrado o con avances, 0 si no hay ninguno.
 */
export function penalidades(ctx: Ctx, monto: () => Celda, ultimoMes = 0): ResultadoPenalidades {
  const { proyecto, penalidades: registradas } = ctx.input;
  const dias = diasDeMora(ctx, ultimoMes) + enteroPositivo(proyecto.dias_mora_rec);
  const otras = r2(
    registradas.reduce((s, p) => s + (positivo(p.monto) ?? 0), positivo(ctx.P.pOtrasPen) ?? 0),
  );
  const ninguna = { diaria: 0, mora: 0, otras, aplicadas: 0, dias, tope: null, topeOtras: null };
  if (dias === 0 && otras === 0) return ninguna;

  const regla = reglaPenalidad(ctx);
  const vigente = num2(monto());
  const tope = r2(regla.topePct * vigente);
  const topeOtras = regla.porTipo ? tope : null;
  if (dias === 0) return { ...ninguna, aplicadas: Math.min(otras, tope), tope, topeOtras };
  const diaria = regla.diaria(vigente);
  const mora = r2(diaria * dias);
  const aplicadas = regla.porTipo
    ? Math.min(mora, tope) + Math.min(otras, tope)
    : Math.min(mora + otras, tope);
  return { diaria, mora, otras, aplicadas: r2(aplicadas), dias, tope, topeOtras };
}
