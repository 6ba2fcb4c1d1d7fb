// El saldo de los gastos generales: lo que falta pagar de ellos, o se devuelve, por el costo directo final.
import { importeVisible } from "../../../common/centimos";
import { numero } from "../filas";
import type { CtxF01 } from "./liquidacion-contexto";

export interface SaldoGastos {
  monto: number;
  /** Cómo se calculó. */
  base: string;
}

export function saldoGG(c: CtxF01): SaldoGastos {
  const { r, txt, norma } = c;
  if (!c.unitarios)
    return {
      monto: 0,
      base: `Suma alzada: los GG proporcionales ya se valorizaron (${norma("RLGCP 210.6", "RLCE 194.3")})`,
    };
  const { vigente } = r.presupuesto;
  const gg = numero(vigente.gg) ?? 0;
  const cd = numero(vigente.cd) ?? 0;
  const porValorizar = numero(r.liquidacion.valores.ggPorValorizar);
  if (gg <= 0 || cd <= 0 || porValorizar === null) return { monto: 0, base: "" };

  const articulo = c.privado ? "contrato" : norma("RLGCP 210.8", "RLCE 209.8");
  const valorizado = importeVisible(gg - porValorizar);
  const parte = importeVisible(c.valor("valorizadoCerrado") + c.mf.difCd) / cd;
  const pct = `${(parte * 100).toFixed(2)} %`;
  const { total = 0, variables = 0 } = r.gastosGenerales ?? {};
  const conDesagregado = total > 0 && txt("gg_modo") === "Desagregado";
  const { objetivo, base } = conDesagregado
    ? porClase(c, { gg, variables: gg * (variables / total), parte, pct, articulo })
    : {
        objetivo: gg * parte,
        base: `GG vigente proporcional al CD final (${pct}), menos lo valorizado (criterio del programa: el ${articulo} define el saldo sin fórmula; sin el desagregado fijo/variable no se distinguen los fijos ni los variables íntegros)`,
      };
  const saldo = importeVisible(objetivo - valorizado);
  // Solo se devuelven cuando el metrado final quedó por debajo de lo valorizado.
  return { monto: c.mf.difCd >= 0 ? Math.max(0, saldo) : saldo, base };
}

interface Clases {
  gg: number;
  variables: number;
  /** Costo directo final entre el vigente. */
  parte: number;
  pct: string;
  articulo: string;
}

function porClase({ r, txt, privado }: CtxF01, { gg, variables, parte, pct, articulo }: Clases) {
  const culminacion = txt("fecha_culminacion");
  const enPlazo = culminacion !== "" && Boolean(r.config.fin) && culminacion <= r.config.fin!;
  const fijosIntegros = txt("saldo_gg_fijos") === "Íntegro";
  const fijos = gg - variables;
  const criterio = privado ? "criterio del programa" : "Opinión D000053-2026, 2.1.2";
  const textoFijos = fijosIntegros
    ? "íntegros (GG fijo vigente − valorizado)"
    : `proporcionales al CD final (${pct}; criterio del programa: el ${articulo} define el saldo sin fórmula)`;
  const textoVariables = enPlazo
    ? `íntegros si la obra terminó en plazo (${criterio})`
    : `proporcionales al CD final (${pct}; la obra no terminó en plazo)`;
  return {
    objetivo: (fijosIntegros ? fijos : fijos * parte) + (enPlazo ? variables : variables * parte),
    base: `Fijos ${textoFijos} · variables ${textoVariables}, menos lo valorizado`,
  };
}
