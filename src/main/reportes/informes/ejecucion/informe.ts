// El informe del período: lo avanzado, lo valorizado y su lectura.
import { reajusteDelPeriodoEnLiquidacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { rotuloReajusteNeto } from "@marevia/shared/valorizacion/resumen-mes";
import type { Proyecto } from "../../../servicios/filas";
import { firmas } from "../../firmas";
import { esc, pct3 } from "../../pagina";
import { num, seccion } from "../../piezas";
import { filasPenalidad, penAntesIgv } from "./resumen-periodo";

/**
 * Keys of r.informe.izquierda with their labels; the order here is the printed order.
 */
const AVANCE = [
  ["cdvig", "Costo directo vigente"],
  ["cdpa", "Programado acumulado (CD)"],
  ["cdea", "Valorizado acumulado (CD)"],
  ["avance", "Avance acumulado"],
  ["spi", "SPI"],
  ["cra", "Costo real acumulado"],
  ["cpi", "CPI"],
] as const;
/**
 * Keys of r.informe.derecha. The reajNeto label is computed again for each report, because it
 * depends on whether the adjustment is deferred to the liquidation, which is not known when the
 * module loads.
 */
const PAGO = [
  ["v", "Valorización sin IGV"],
  ["reajNeto", rotuloReajusteNeto(false)],
  ["amort", "Amortizaciones"],
  ["sub", "Subtotal"],
  ["igv", "IGV"],
  ["tot", "Total"],
  ["ret", "Retención"],
  ["neto", "Neto a pagar"],
] as const;

/** `indicadores` es el HTML de los del contrato. */
export function informe(r: ResultadoMotor, proyecto: Proyecto, indicadores = ""): string {
  const { titulo, izquierda, derecha, lectura } = r.informe;
  const { corte } = r.config;
  // Periods count from 1 and the array from 0, so corte 1 reads calendario[0]. If corte is not a
  // number there is no period, and the penalty rows are requested with undefined.
  const periodo = typeof corte === "number" ? r.calendario[corte - 1] : undefined;
  const avance = AVANCE.map(([clave, rotulo]) => {
    const valor = izquierda[clave];
    // Only "avance" is written with pct3; the other indicators, SPI and CPI included, go through
    // num.
    return `<tr><td>${rotulo}</td>${clave === "avance" ? `<td class="n">${pct3(valor)}</td>` : num(valor)}</tr>`;
  });
  const antesDelIgv = penAntesIgv(r);
  const diferido = typeof corte === "number" && reajusteDelPeriodoEnLiquidacion(r, corte);
  const pago = PAGO.map(([clave, delPago]) => {
    const rotulo = clave === "reajNeto" ? rotuloReajusteNeto(diferido) : delPago;
    // Asked twice for each payment key, for the rows that go before it and those that go after.
    // The subtotal is passed because a penalty taken before the IGV also shows the reduced tax
    // base.
    const penalidad = (despues: boolean) => filasPenalidad(clave, periodo, antesDelIgv, derecha.sub, despues);
    const clase = clave === "neto" ? ' class="neto"' : "";
    return `${penalidad(false)}<tr${clase}><td>${esc(conImpuesto(rotulo))}</td>${num(derecha[clave])}</tr>${penalidad(true)}`;
  });
  const tabla = (filas: readonly string[]) =>
    `<div><table class="pares"><tbody>${filas.join("")}</tbody></table></div>`;
  // The lectura is escaped and keeps its line breaks through pre-line; indicadores is inserted as
  // it comes, so it must already be HTML.
  return `<div class="sub">${esc(titulo)}</div><div class="dos">${tabla(avance)}${tabla(pago)}</div>${indicadores}
${seccion("Lectura del período", `<p style="white-space:pre-line">${esc(lectura)}</p>${firmas(proyecto)}`, "bloque")}`;
}
