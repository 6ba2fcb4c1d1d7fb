// El saldo de los gastos generales: lo que falta pagar de ellos, o se devuelve, por el metrado final.

import { importeVisible } from "@marevia/shared/base/centimos";
import { mayoresConGastos } from "@marevia/shared/norma/regimen";
import { numero } from "../filas";
import type { CtxF01 } from "./liquidacion-contexto";
import { gastosFijos, periodoDeLosFijos } from "./panel-subpresupuesto";

export interface SaldoGastos {
  monto: number;
  /** Cómo se calculó. */
  base: string;
}

/**
 * Adds what the final measurement should recognise to any share owed in full, then subtracts what
 * was already valued. Amounts below zero survive only when the final measurement itself removed
 * overheads (mf.ggMf < 0); otherwise the result stops at 0.
 */
export function saldoGG(c: CtxF01): SaldoGastos {
  const { r, txt, norma, mf } = c;
  if (!c.unitarios)
    return {
      monto: 0,
      base: `Suma alzada: los GG proporcionales ya se valorizaron (${norma("RLGCP 210.6", "RLCE 194.3")})`,
    };
  const { vigente } = r.presupuesto;
  const gg = numero(vigente.gg) ?? 0;
  const cd = numero(vigente.cd) ?? 0;
  const porValorizar = numero(r.liquidacion.valores.ggPorValorizar);
  // Later steps divide by gg and cd, so both must be positive here. A null porValorizar means the
  // valued part can't be derived, and the balance stays at 0 with no explanation text.
  if (gg <= 0 || cd <= 0 || porValorizar === null) return { monto: 0, base: "" };

  const valorizado = importeVisible(gg - porValorizar);
  const sinTope = mayoresConGastos(c.proyecto);
  const proporcional = valorizado - fijosSinEjecutar(c, gg, cd) + mf.ggMf;
  // The ceiling is the larger of gg and valorizado, so the cap alone can't push the result below
  // what was already valued.
  const ejecutado = sinTope ? proporcional : Math.min(proporcional, Math.max(gg, valorizado));

  const articulo = c.privado ? "contrato" : norma("RLGCP 210.8", "RLCE 209.8");
  const hasta = sinTope ? "" : ", hasta el GG vigente";
  const { total = 0, variables = 0 } = r.gastosGenerales ?? {};
  // variables / total is only evaluated once total > 0. In the other branch integros is 0, which
  // reduces the balance to ejecutado − valorizado.
  const { integros, base } =
    total > 0 && txt("gg_modo") === "Desagregado"
      ? porClase(c, variables / total, `${((ejecutado / gg) * 100).toFixed(2)} %`, articulo)
      : {
          integros: 0,
          base: `GG de cada partida por su metrado final${hasta}, menos lo valorizado (criterio del programa: el ${articulo} define el saldo sin fórmula; sin el desagregado fijo/variable no se distinguen los fijos ni los variables íntegros)`,
        };
  // With gg 1000, valorizado 800, ejecutado 900 and integros 0.4, the balance is 900 + 0.4 × 100 −
  // 800 = 140. Once ejecutado reaches gg there is nothing left for integros to add.
  const saldo = importeVisible(ejecutado + integros * Math.max(0, gg - ejecutado) - valorizado);
  // Solo se devuelven los del metrado que se quitó.
  return { monto: mf.ggMf < 0 ? saldo : Math.max(0, saldo), base };
}

/** Los fijos que un cierre valorizó juntos, antes de ejecutarse la obra a la que corresponden. */
function fijosSinEjecutar({ sesion, r, cerrados, valor }: CtxF01, gg: number, cd: number): number {
  const per = periodoDeLosFijos(sesion);
  if (per === null || !cerrados.has(per)) return 0;
  // Fixed overheads of 300 with 600 of 1000 direct cost closed leave 300 × 0.4 = 120 not yet
  // executed. Closing more than cd gives 0, not a negative amount.
  return (gastosFijos(sesion, r, gg) ?? 0) * Math.max(0, 1 - valor("valorizadoCerrado") / cd);
}

/** Qué parte de los gastos generales se reconoce entera, aunque se ejecute menos. */
function porClase({ r, txt, privado }: CtxF01, variables: number, pct: string, articulo: string) {
  const culminacion = txt("fecha_culminacion");
  // The dates are compared as text, which follows the calendar only when both are written year
  // first. Finishing on the end date itself counts as in time; a missing date on either side does
  // not.
  const enPlazo = culminacion !== "" && Boolean(r.config.fin) && culminacion <= r.config.fin!;
  const fijosIntegros = txt("saldo_gg_fijos") === "Íntegro";
  const criterio = privado ? "criterio del programa" : "Opinión D000053-2026, 2.1.2";
  const textoFijos = fijosIntegros
    ? "íntegros (GG fijo vigente − valorizado)"
    : `proporcionales al metrado final de cada partida (${pct}; criterio del programa: el ${articulo} define el saldo sin fórmula)`;
  const textoVariables = enPlazo
    ? `íntegros si la obra terminó en plazo (${criterio})`
    : `proporcionales al metrado final de cada partida (${pct}; la obra no terminó en plazo)`;
  return {
    integros: (fijosIntegros ? 1 - variables : 0) + (enPlazo ? variables : 0),
    base: `Fijos ${textoFijos} · variables ${textoVariables}, menos lo valorizado`,
  };
}
