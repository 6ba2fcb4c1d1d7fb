// Lo que cada período cerrado debe o ya cobró por los índices que se publicaron después.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { decimalesK } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import { MOTIVO_FALTA_INDICE } from "@marevia/shared/texto/valor-motivo";
import type { SesionLectura } from "../../../db/filas/lectura";
import { numero, proyectoDe } from "../../../servicios/filas";
import {
  notable,
  type RegularizacionOrigen,
  regularizacionesPorOrigen,
  sumar,
} from "../../../servicios/indices/regularizaciones";
import { CIFRA, columnas, lista, TEXTO, total, vacia } from "../../lista";
import { esc, n4 } from "../../pagina";
import { nota, num } from "../../piezas";

/**
 * Each early return explains why there is no table: no readjustment, payment in the settlement, or
 * no differences. Past those, the rows come grouped by period of origin and the totals are added
 * from the same list.
 */
export function htmlRegularizaciones(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto = proyectoDe(sesion);
  if (proyecto?.reaj !== "Sí") return "<p>La obra no tiene reajuste por fórmula polinómica (Proyecto).</p>";
  // Tested before the rows are gathered, because in this mode the amounts belong to the deferred
  // report.
  if (r.config.reajDif)
    return "<p>El reajuste se paga en la liquidación (RLGCP 209.4): la regularización de cada período entra en el «Reajuste diferido por valorización».</p>";
  const origenes = regularizacionesPorOrigen(sesion, r);
  const intro = `<p>Se usan los índices publicados a la fecha de la solicitud de pago; publicados los del mes en que debió pagarse, se regulariza (${cita(proyecto, "RLGCP 209.2", "RLCE 195")}). Pendiente = sugerida − registrada.</p>`;
  if (origenes.length === 0)
    return `${intro}<p>Sin regularizaciones: ningún período cerrado tiene diferencia entre el K del cierre y el K con los índices vigentes.</p>`;

  const decK = decimalesK(r.config.inei === true);
  /** El de cada fórmula, con su nombre cuando son varias. */
  const coeficientes = (o: RegularizacionOrigen, cual: "kCierre" | "kVigente") =>
    !o.formulas
      ? n4(o[cual], decK, MOTIVO_FALTA_INDICE)
      : o.formulas.map(k => `${esc(k.nombre)}: ${n4(k[cual], decK, MOTIVO_FALTA_INDICE)}`).join("<br>");
  /** Lo que sugiere cada fórmula y, aparte, lo que cambian las deducciones por adelantos. */
  const sugerida = ({ sugerida: suma, formulas = [] }: RegularizacionOrigen) => {
    // What remains after removing each formula's suggestion is the change in the advance
    // deductions. If 100 is suggested and the formulas give 70 and 40, the remainder is −10.
    const deducciones = sumar([suma, ...formulas.map(f => -f.sugerida)]);
    const partes = formulas.map(f => `${esc(f.nombre)}: ${n4(f.sugerida)}`);
    // Without a breakdown by formula the remainder would be the whole amount, so the line needs
    // both formulas and a notable difference.
    if (formulas.length > 0 && notable(deducciones)) partes.push(`Deducciones: ${n4(deducciones)}`);
    // The breakdown is hidden when the total is not notable, even if its parts cancel out.
    return n4(suma) + (notable(suma) ? partes.map(parte => `<br><small>${parte}</small>`).join("") : "");
  };
  // Columns rendered with `String` receive finished markup or formatted numbers, so formula names
  // are escaped before they get here. In the collection column each number gains a P: "3, 5"
  // becomes "P3, P5", and an empty list becomes a dash.
  const titulos = columnas<RegularizacionOrigen>(
    ["Período de origen", o => `P${o.per}`, TEXTO],
    ["Mes", o => o.mes, TEXTO],
    ["Índice al cerrar", o => o.tipoCierre || "—", TEXTO],
    ["Índice hoy", o => o.tipoActual || "—", TEXTO],
    ["K del cierre", o => coeficientes(o, "kCierre"), String],
    ["K con índices vigentes", o => coeficientes(o, "kVigente"), String],
    ["Sugerida", sugerida, String],
    ["Registrada", o => o.registrada, CIFRA],
    ["Se cobra en", o => o.cobro.replace(/\d+/g, "P$&") || "—", TEXTO],
    ["Pendiente", o => (o.pendiente === null ? "No se regulariza" : n4(o.pendiente)), String],
  );
  // A null pending amount contributes nothing, so periods that are not regularised leave that
  // total alone.
  const suma = (campo: "sugerida" | "registrada" | "pendiente") => num(sumar(origenes.map(o => o[campo])));
  const totales = total("Totales", suma("sugerida"), suma("registrada"), vacia(), suma("pendiente"));
  // This figure comes from the settlement and already discounts what the project registers, so it
  // can differ from the table's pending total. Without a number the paragraph is omitted.
  const enLiquidacion = numero(r.liquidacion.valores.regularizacionPendiente);
  const pendiente =
    enLiquidacion === null
      ? ""
      : `<p>Regularización pendiente en la liquidación (pendiente − la registrada en Proyecto): ${n4(enLiquidacion)}.</p>`;
  return `${intro}${lista(titulos, [...origenes, totales])}
${pendiente}${nota("«No se regulariza»: el período se cerró con índice definitivo y el programa no lo regulariza. Sin filas en Regularizaciones, lo cobrado con la «Regularización ingresada» del Calendario se imputa al período de origen más antiguo con saldo.")}`;
}
