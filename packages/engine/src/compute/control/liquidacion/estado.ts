// Si la liquidación está conciliada y, si no, qué falta.
import { texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { cita } from "@marevia/shared/norma/regimen";
import type { Celda } from "../../../tipos";
import { esPositivo, FIXED, N, num2 } from "../../../util/xl";
import type { Ctx } from "../../ctx";
import { provisionalesSinResolver, regularizacionesPendientes } from "../../regularizaciones";
import type { DatosLiquidacion } from "./cuentas";

/**
 * Returned only when every balance and regularization check passes, or, without ctx.v2, when the
 * balances alone pass.
 */
const CONCILIADO =
  "Conciliado: alcance valorizado, adelantos amortizados, cobros y retenciones saldados. Revise actas y obligaciones antes de formalizar.";
export const PENDIENTE =
  "Pendiente: revise saldo de obra, cierres, amortizaciones, cobros y devolución de retenciones.";
/**
 * Last resort for when neither an unresolved provisional index nor a period of the calendar
 * explains the difference.
 */
const NO_COINCIDE =
  "Pendiente: la regularización de reajuste sugerida no coincide con la registrada en la liquidación.";

/** Por qué el reajuste sugerido sigue sin regularizarse. */
function regularizacionPendiente(ctx: Ctx, { calendario }: DatosLiquidacion, provisionales: number): string {
  // Provisional indices come first: while they are unresolved, the suggested amounts below may
  // still be incomplete.
  if (provisionales > 0) {
    const sujeto =
      provisionales === 1
        ? "un período cerrado con índices provisionales sigue"
        : `${provisionales} períodos cerrados con índices provisionales siguen`;
    return `Pendiente: ${sujeto} sin índice definitivo o sin regularización calculable. Complete los índices definitivos en Reajuste y registre la regularización.`;
  }
  // Amounts under half a cent are dropped because they would print as 0.00. With ctx.reajDif the
  // list stays empty, so the answer is NO_COINCIDE.
  const origenes = ctx.reajDif
    ? []
    : regularizacionesPendientes(calendario).filter(r => Math.abs(r.monto) >= 0.005);
  const n = origenes.length;
  if (n === 0) return NO_COINCIDE;
  const periodos = origenes.map(r => r.per).join(", ");
  const suma = FIXED(r2(origenes.reduce((s, r) => s + r.monto, 0)), 2);
  const detalle = `${n === 1 ? "período" : "períodos"} ${periodos}; ${suma}`;
  const registrada = N(ctx.P.pRegFinal);
  // Something was registered but it does not settle the suggestion: 50 registered against 70
  // suggested in period 3 shows 50.00 beside "período 3; 70.00".
  if (registrada !== 0) {
    return `Pendiente: la regularización de reajuste registrada en la liquidación (${FIXED(registrada, 2)}) no coincide con la sugerida sin registrar (${detalle}).`;
  }
  const [sugeridas, registre] =
    n === 1
      ? ["una regularización de reajuste sugerida", "Regístrela"]
      : [`${n} regularizaciones de reajuste sugeridas`, "Regístrelas"];
  const norma = cita(texto(ctx.P.pRegimen), "RLGCP 209.2", "RLCE 38.3");
  return `Pendiente: hay ${sugeridas} sin registrar (${detalle}). ${registre} en una valorización posterior o en la liquidación antes de dar por conciliada la obra (${norma}).`;
}

/** Los saldos que deben quedar en cero. */
const SALDOS = ["saldoObra", "saldoPorCobrar", "retencionPendiente"];
/**
 * Without ctx.v2 the advances must reach zero by themselves; with it, saldoSin already subtracts
 * the pending amortization.
 */
const SALDOS_V1 = [...SALDOS, "adelantoDirPendiente", "adelantoMatPendiente"];

export function estadoLiquidacion(
  ctx: Ctx,
  d: DatosLiquidacion,
  valores: { readonly [clave: string]: Celda },
): string {
  // Half a cent is the limit: 0.004 counts as zero, 0.005 and -0.005 do not.
  const enCero = (clave: string) => Math.abs(num2(valores[clave])) < 0.005;
  const porCerrar = d.calendario.some(f => f.estado === "Abierto" && esPositivo(f.cde));
  const saldados = (ctx.v2 ? SALDOS : SALDOS_V1).map(enCero);
  // At least one closing is required, otherwise a project that never started, with all its
  // balances at zero, would read as reconciled.
  const conciliada = d.cerrados > 0 && !porCerrar && !saldados.includes(false);
  if (!ctx.v2) return conciliada ? CONCILIADO : PENDIENTE;

  const regularizada = enCero("regularizacionPendiente");
  if (!conciliada) return PENDIENTE;
  // Looked up only once the balances are settled, so the general message wins while any of them is
  // open.
  const provisionales = provisionalesSinResolver(d.calendario, d.cierres, d.reajuste.tipos);
  return regularizada && provisionales === 0 ? CONCILIADO : regularizacionPendiente(ctx, d, provisionales);
}
