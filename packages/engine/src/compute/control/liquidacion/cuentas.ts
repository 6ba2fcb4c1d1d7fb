// Los saldos de la liquidación: lo valorizado en períodos cerrados, lo cobrado y lo que falta descontar.

import { texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { Opcion } from "@marevia/shared/catalogo";
import type { Celda, EjecutadoAbierto, FilaReajusteDiferido, PagoDelPeriodo } from "../../../tipos";
import { eq, isnum, N, num2, SUM, siNumero } from "../../../util/xl";
import { ejecutadoPorPeriodo } from "../../avances";
import { cierreGuardado } from "../../cerrados";
import type { Ctx } from "../../ctx";
import { modoDelCierre } from "../../modo-cierre";
import { penalidadAntesIgv, penalidades, type ResultadoPenalidades } from "../../penalidades";
import {
  pendienteDeAmortizar,
  reajusteAmortizacionPendiente,
  reajusteDiferidoPorPeriodo,
} from "../adelantos-pendientes";
import { hayReajusteDiferido, type ObraValorizada, totalCerrado } from "../comun";

export interface DatosLiquidacion extends ObraValorizada {
  cdOriginal: Celda;
  adicionales: Celda;
  deductivos: Celda;
  /** Contrato vigente con IGV y sus gastos generales. */
  totalVigente: Celda;
  ggVigente: Celda;
  incentivo: Celda;
}

export const conIgv = (ctx: Ctx, monto: number): number => r2(monto * (1 + num2(ctx.P.pIGV)));

/** El costo directo de los meses que siguen abiertos, también de los que están después del período de corte. */
export function ejecutadoAbierto(ctx: Ctx, d: DatosLiquidacion): EjecutadoAbierto[] {
  const ejecutado = [...ejecutadoPorPeriodo(ctx, d.calcAvances)].sort(([a], [b]) => a - b);
  return ejecutado.flatMap(([per, monto]) => {
    const cd = isnum(monto) ? r2(monto) : 0;
    return cd === 0 || d.calendario[per - 1]?.estado === "Cerrado" ? [] : [{ per, cd }];
  });
}

/** El último mes que cuenta para toda la obra, sea cual sea el período de corte. */
const ultimoMes = (ctx: Ctx, d: DatosLiquidacion): number =>
  Math.max(
    0,
    ...d.calendario.filter(f => f.estado === "Cerrado").map(f => f.per),
    ...ejecutadoAbierto(ctx, d).map(({ per }) => per),
  );

/** Las penalidades de la obra y la parte que las valorizaciones todavía no descontaron. */
export const penalidadesDeObra = (ctx: Ctx, d: DatosLiquidacion): ResultadoPenalidades =>
  penalidades(ctx, () => d.totalVigente, ultimoMes(ctx, d));

export const penEnValorizaciones = (ctx: Ctx, { calendario }: DatosLiquidacion): number =>
  r2(SUM(calendario.filter(f => f.estado === "Cerrado").map(f => siNumero(cierreGuardado(ctx, f.per)?.pen))));

export const penPorDescontar = (ctx: Ctx, d: DatosLiquidacion): number =>
  r2(penalidadesDeObra(ctx, d).aplicadas - penEnValorizaciones(ctx, d));

/** Una penalidad que se descuenta antes del IGV también baja el impuesto. */
export const penPorDescontarSaldo = (ctx: Ctx, d: DatosLiquidacion): number =>
  penalidadAntesIgv(ctx) ? conIgv(ctx, penPorDescontar(ctx, d)) : penPorDescontar(ctx, d);

/** El reajuste que pagan esta liquidación y no las valorizaciones; null si la obra no lo difiere. */
export const reajusteDiferido = (ctx: Ctx, d: DatosLiquidacion): FilaReajusteDiferido[] | null =>
  ctx.reajDif || hayReajusteDiferido(ctx) ? reajusteDiferidoPorPeriodo(ctx, d.calendario) : null;

/** Lo que al total de las valorizaciones cerradas le quita el reajuste que no pagaron. */
export const reajusteSinPagar = (ctx: Ctx, { calendario }: DatosLiquidacion): number =>
  r2(
    SUM(
      calendario
        .filter(f => f.estado === "Cerrado" && cierreGuardado(ctx, f.per)?.reaj_dif === "Sí")
        .map(f => SUM([f.ddir, f.dmat, f.dav, f.dr]) - siNumero(f.reaj) - siNumero(f.rreg)),
    ),
  );

/** Lo que a ese total le quitan las penalidades que bajaron el IGV. */
export const penAntesDelIgv = (ctx: Ctx, { calendario }: DatosLiquidacion): number =>
  r2(
    -SUM(
      calendario.map(f => {
        const cierre = f.estado === "Cerrado" && cierreGuardado(ctx, f.per);
        return cierre && modoDelCierre(cierre, ctx.input.proyecto).penAntesIgv ? siNumero(cierre.pen) : 0;
      }),
    ),
  ) + 0;

export function amortPendienteConIgv(ctx: Ctx, { calendario }: DatosLiquidacion): number {
  const { pAdDir, pAdMat, pAdAv } = ctx.P;
  const pendiente =
    pendienteDeAmortizar(ctx, calendario, pAdDir, "adir") +
    pendienteDeAmortizar(ctx, calendario, pAdMat, "amat") +
    (ctx.v2 ? pendienteDeAmortizar(ctx, calendario, pAdAv, "aav") : 0);
  return texto(ctx.input.proyecto.ad_con_igv) === "No" ? r2(pendiente) : conIgv(ctx, pendiente);
}

export const dedReajPendiente = (ctx: Ctx, d: DatosLiquidacion): number =>
  reajusteAmortizacionPendiente(ctx, d.calendario).total;

/** La retención por atraso que cambió con los índices definitivos y ninguna valorización puso al día. */
export const retenidoPorIndices = ({ calendario }: DatosLiquidacion): number =>
  r2(SUM(calendario.map(f => siNumero(f.drPend))));

/** El saldo neto por cobrar cuando ya se cobró `cobrado`. */
export function saldoSin(ctx: Ctx, d: DatosLiquidacion, cobrado: number): number {
  const neto = totalCerrado(ctx, d.calendario, "neto");
  if (!ctx.v2) return r2(neto - cobrado);
  const diferido = (reajusteDiferido(ctx, d) ?? []).reduce((s, f) => s + f.total, 0);
  return r2(
    neto +
      conIgv(ctx, N(ctx.P.pRegFinal)) +
      r2(diferido) -
      penPorDescontarSaldo(ctx, d) -
      amortPendienteConIgv(ctx, d) -
      conIgv(ctx, r2(dedReajPendiente(ctx, d) + retenidoPorIndices(d))) -
      cobrado,
  );
}

export const cobradoPor = (
  { filasCobros, cobros }: DatosLiquidacion,
  concepto: Opcion<"cobros", "concepto">,
  per?: number,
): number =>
  SUM(
    filasCobros
      .filter((f, i) => cobros[i]!.val === "OK" && eq(f.estado, "Confirmado") && eq(f.concepto, concepto))
      .filter(f => per === undefined || f.per === per)
      .map(f => f.importe),
  );

/**
 * El IGV que el cliente retuvo al pagar cada valorización: ya es del contratista, y nadie más se lo cobrará. Si su
 * comprobante se registró como un cobro, no se cuenta otra vez.
 */
export const igvRetenido = (d: DatosLiquidacion): PagoDelPeriodo[] =>
  d.calendario.flatMap(f => {
    const [retenido, abono] = [siNumero(f.rigv), siNumero(f.abono)];
    if (f.estado !== "Cerrado" || retenido <= 0 || abono <= 0) return [];
    const pagado = Math.max(0, cobradoPor(d, "Valorización", f.per) + cobradoPor(d, "Detracción", f.per));
    const importe = r2(
      Math.min((retenido * pagado) / abono, Math.max(0, abono + retenido - pagado), retenido),
    );
    return importe === 0 ? [] : [{ per: f.per, importe }];
  });

const COBROS_DE_VALORIZACIONES = ["Valorización", "Detracción", "Regularización de reajuste"] as const;

/** La parte de un pago que salda, sin pasarse, un saldo a favor de quien lo recibe. */
const haciaCero = (pago: number, saldo: number): number =>
  pago > 0 ? Math.min(pago, Math.max(0, saldo)) : Math.max(pago, Math.min(0, saldo));

/**
 * Lo cobrado por las valorizaciones. Un cobro «Liquidación» salda lo que ellas dejaron pendiente, y uno negativo
 * lo que el contratista debía; el resto pagó otros conceptos de la liquidación del contrato.
 */
export function cobrado(ctx: Ctx, d: DatosLiquidacion): { valorizaciones: number; otros: number } {
  const retenido = ctx.v2 ? igvRetenido(d).reduce((s, { importe }) => s + importe, 0) : 0;
  const antes = COBROS_DE_VALORIZACIONES.reduce((s, concepto) => s + cobradoPor(d, concepto), retenido);
  const final = cobradoPor(d, "Liquidación");
  const aplicado = ctx.v2 ? r2(haciaCero(final, saldoSin(ctx, d, antes))) : final;
  return { valorizaciones: antes + aplicado, otros: r2(final - aplicado) };
}
