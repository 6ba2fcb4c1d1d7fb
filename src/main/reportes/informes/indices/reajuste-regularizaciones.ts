// Lo que cada período cerrado debe o ya cobró por los índices que se publicaron después.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cita } from "@marevia/shared/regimen";
import { decimalesK } from "../../../../common/ka";
import { MOTIVO_FALTA_INDICE } from "../../../../common/valor-motivo";
import type { SesionLectura } from "../../../db/lectura";
import { numero, proyectoDe } from "../../../servicios/filas";
import {
  notable,
  type RegularizacionOrigen,
  regularizacionesPorOrigen,
  sumar,
} from "../../../servicios/indices/regularizaciones";
import { esc, n4 } from "../../pagina";
import { celda, deIndices, nota, num, textos } from "../../piezas";

export function htmlRegularizaciones(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto = proyectoDe(sesion);
  if (proyecto?.reaj !== "Sí") return "<p>La obra no tiene reajuste por fórmula polinómica (Proyecto).</p>";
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
      ? deIndices(o[cual], decK)
      : celda(
          o.formulas.map(k => `${esc(k.nombre)}: ${n4(k[cual], decK, MOTIVO_FALTA_INDICE)}`).join("<br>"),
        );
  /** Lo que sugiere cada fórmula y, aparte, lo que cambian las deducciones por adelantos. */
  const sugerida = ({ sugerida: total, formulas = [] }: RegularizacionOrigen) => {
    const deducciones = sumar([total, ...formulas.map(f => -f.sugerida)]);
    const partes = formulas.map(f => `${esc(f.nombre)}: ${n4(f.sugerida)}`);
    if (formulas.length > 0 && notable(deducciones)) partes.push(`Deducciones: ${n4(deducciones)}`);
    return celda(
      n4(total) + (notable(total) ? partes.map(parte => `<br><small>${parte}</small>`).join("") : ""),
    );
  };
  const filas = origenes.map(o => {
    const cobro = o.cobro === "" ? "—" : o.cobro.replace(/\d+/g, "P$&");
    const pendiente = o.pendiente === null ? celda("No se regulariza") : num(o.pendiente);
    return `<tr>${textos(`P${o.per}`, o.mes, o.tipoCierre || "—", o.tipoActual || "—")}${coeficientes(o, "kCierre")}${coeficientes(o, "kVigente")}${sugerida(o)}${num(o.registrada)}${textos(cobro)}${pendiente}</tr>`;
  });
  const total = (campo: "sugerida" | "registrada" | "pendiente") => num(sumar(origenes.map(o => o[campo])));
  const enLiquidacion = numero(r.liquidacion.valores.regularizacionPendiente);
  const pendiente =
    enLiquidacion === null
      ? ""
      : `<p>Regularización pendiente en la liquidación (pendiente − la registrada en Proyecto): ${n4(enLiquidacion)}.</p>`;
  return `${intro}<table><thead><tr>${["Período de origen", "Mes", "Índice al cerrar", "Índice hoy"].map(t => `<th>${t}</th>`).join("")}${["K del cierre", "K con índices vigentes", "Sugerida", "Registrada"].map(t => `<th class="n">${t}</th>`).join("")}<th>Se cobra en</th><th class="n">Pendiente</th></tr></thead>
<tbody>${filas.join("")}<tr class="tot"><td colspan="6">Totales</td>${total("sugerida")}${total("registrada")}<td></td>${total("pendiente")}</tr></tbody></table>
${pendiente}${nota("«No se regulariza»: el período se cerró con índice definitivo y el programa no lo regulariza. Sin filas en Regularizaciones, lo cobrado con la «Regularización ingresada» del Calendario se imputa al período de origen más antiguo con saldo.")}`;
}
