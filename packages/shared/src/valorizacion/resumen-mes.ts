// Las líneas del resumen de un período, del costo directo al abono, en el orden en que se leen.

import { conImpuesto } from "../texto/internacional";
import { muestraAbono, ROTULO_ABONO, ROTULO_RETENCION_IGV } from "../texto/moneda";
import type { LineaRotulo } from "../texto/valor-motivo";
import { type FilaAjustes, lineasAjustesV2 } from "./ajustes-v2";
import { type FilaPenalidad, lineasPenalidad } from "./penalidad-periodo";

export const NOTA_REAJ_DIFERIDO =
  "El reajuste, sus deducciones y la retención por atraso se muestran como información: se pagan en la liquidación (RLGCP 209.4) y no entran en el subtotal.";

/** En el informe, que solo lleva el neto. */
export const rotuloReajusteNeto = (enLiquidacion: boolean): string =>
  `Reajuste neto de deducciones${enLiquidacion ? " (se paga en la liquidación: no entra en el subtotal)" : ""}`;

export interface LineaResumen extends LineaRotulo {
  decimales?: number;
  /** Lo que se cobra. */
  neto?: boolean;
}

interface Abono {
  readonly detr?: unknown;
  readonly rigv?: unknown;
  readonly abono?: unknown;
}

interface PartesResumen {
  /** Clave, rótulo y, si no son 2, decimales: `etiquetasValorizacion` o las del propio resumen. */
  filas: readonly (readonly [clave: string, rotulo: string, decimales?: number])[];
  valores: Readonly<Record<string, unknown>>;
  penalidad: FilaPenalidad | null | undefined;
  /** La penalidad se descuenta antes del impuesto. */
  penAntesIgv: boolean;
  ajustes?: FilaAjustes | null;
  /** Cuánto del reajuste es de cada fórmula que no es la del contrato. */
  reajustePropio?: readonly LineaRotulo[];
  pago?: Abono | null;
  /** Cómo se llama la detracción en la moneda de la obra. */
  detraccion?: string;
}

export function lineasResumenMes(partes: PartesResumen): LineaResumen[] {
  const {
    filas,
    valores,
    penalidad,
    penAntesIgv,
    ajustes,
    reajustePropio = [],
    pago,
    detraccion = "",
  } = partes;
  const lineas = filas.flatMap(([clave, rotulo, decimales]): LineaResumen[] => {
    const { antes, despues } = lineasPenalidad(clave, penalidad, penAntesIgv, valores.sub);
    return [
      ...(clave === "sub" ? lineasAjustesV2(ajustes) : []),
      ...antes,
      { clave, rotulo, valor: valores[clave], decimales, neto: clave === "neto" },
      ...despues,
      ...(clave === "reaj" ? reajustePropio : []),
    ];
  });
  if (pago && muestraAbono(pago)) {
    lineas.push({ clave: "detr", rotulo: detraccion, valor: pago.detr });
    if (pago.rigv !== undefined)
      lineas.push({ clave: "rigv", rotulo: ROTULO_RETENCION_IGV, valor: pago.rigv });
    lineas.push({ clave: "abono", rotulo: ROTULO_ABONO, valor: pago.abono, neto: true });
  }
  return lineas.map(linea => ({ ...linea, rotulo: conImpuesto(linea.rotulo) }));
}
