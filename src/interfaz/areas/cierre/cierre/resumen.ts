// Lo que el cierre conserva del período, y lo que se lee antes de cerrarlo.

import { etiquetasValorizacion } from "@marevia/shared/indices/ka";
import { rotuloDetraccion } from "@marevia/shared/texto/moneda";
import { esNumeroFinito, type LineaRotulo } from "@marevia/shared/texto/valor-motivo";
import { lineasPenalidad } from "@marevia/shared/valorizacion/penalidad-periodo";
import { type LineaResumen, lineasResumenMes } from "@marevia/shared/valorizacion/resumen-mes";
import type { DatosCierre } from "./datos";

export function lineasCierre({
  _cab,
  cierre,
  pen,
  ajustes,
  reajustePropio,
  ajustesRotulos,
  pago,
}: DatosCierre): LineaResumen[] {
  const { resumen } = cierre;
  return lineasResumenMes({
    filas: etiquetasValorizacion(_cab.inei),
    valores: { ...resumen, cde: resumen.cd },
    penalidad: pen,
    penAntesIgv: _cab.penAntesIgv,
    ajustes: { ...ajustes, ...ajustesRotulos },
    reajustePropio,
    pago,
    detraccion: rotuloDetraccion(_cab),
  });
}

/** La penalidad que se descuenta en el período; ninguna si es cero. */
export function penalidadDelCierre({ _cab, cierre, pen }: DatosCierre): LineaRotulo | undefined {
  const { penAntesIgv } = _cab;
  const [linea] = lineasPenalidad(penAntesIgv ? "igv" : "neto", pen, penAntesIgv, cierre.resumen.sub).antes;
  return esNumeroFinito(linea?.valor) && linea.valor !== 0 ? linea : undefined;
}
