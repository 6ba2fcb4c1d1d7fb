// El cálculo de las penalidades y de los intereses por pagos tardíos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import {
  type LineaPenalidades,
  resumenPenalidades,
  vistaPenalidades,
} from "../../../servicios/contrato/penalidades";
import { type Lectura, proyectoDe } from "../../../servicios/filas";
import { columnas, lista, oRaya, siHay } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, nota, seccion } from "../../piezas";

/**
 * This text explains the method, but the interest in the table comes already calculated. As an
 * example of the second formula, 100,000 at a TEA of 4 % over 90 days gives 100,000 × (1.04^0.25 −
 * 1) = 985.34.
 */
const NOTA_INTERESES =
  "Cobros pagados después de su vencimiento: valorizaciones y su detracción, valorizaciones de mayores gastos generales y de mayores costos directos, regularización de reajuste y saldo de la liquidación (no los adelantos ni la devolución de la retención). Con «Factores acumulados», I = monto × (factor del pago ÷ factor del vencimiento − 1) con los factores de la tasa de interés legal que registre en Proyecto; si no, con la TEA registrada: I = monto × ((1 + TEA)^(días/360) − 1).";

/**
 * The order of the checks matters. Text passes through as it is, and null must be ruled out before
 * the unit is added, or the term would read "null días". Day counts are printed without decimals;
 * everything else is treated as money.
 */
function valorDe({ clave, valor }: LineaPenalidades): string {
  if (typeof valor === "string") return valor;
  if (valor === null) return "—";
  if (clave === "plazo") return `${valor} días`;
  return clave === "dias" ? String(valor) : f2(valor);
}

/**
 * An empty nota makes the && give an empty string, so the line break and the small text disappear
 * together. The value is escaped before it reaches celda, because valorDe can return free text.
 */
const filaResumen = (linea: LineaPenalidades): string =>
  `<tr${linea.clave === "aplicadas" ? ' class="tot"' : ""}><td>${esc(linea.concepto)}${linea.nota && `<br><small>${esc(linea.nota)}</small>`}</td>${celda(esc(valorDe(linea)))}</tr>`;

type Vista = ReturnType<typeof vistaPenalidades>;

const PERIODOS = columnas<Vista["periodos"][number]>(
  ["Período", p => p.per],
  ["Mes", p => p.mes],
  ["Días de atraso", p => p.dias, oRaya],
  ["Mora", p => p.mora, f2],
  ["Otras", p => p.otras, f2],
  ["Descontado", p => p.pen, f2],
  ["A la liquidación", p => p.pend, f2],
);
/**
 * A penalty with no momento is shown as applied in the "Valorización", the default case.
 */
const REGISTRADAS = columnas<Vista["filas"][number]>(
  ["Tipo", f => f.tipo],
  ["Supuesto", f => f.supuesto],
  ["Fecha", f => fechaPe(f.fecha)],
  ["Período", f => f.per ?? "—"],
  ["Monto", f => f.mcalc, f2],
  ["Se aplica en", f => f.momento ?? "Valorización"],
  ["Documento", f => f.doc],
);
/**
 * The factor needs six decimals, since two would hide the differences that produce the interest.
 * If n4 returns an empty text, a dash replaces it.
 */
const INTERESES = columnas<Vista["intereses"][number]>(
  ["Cobro", f => f.ref],
  ["Valorización", f => f.per ?? "—"],
  ["Monto", f => f.importe, f2],
  ["Vencimiento", f => fechaPe(f.vence)],
  ["Pago", f => fechaPe(f.pago)],
  ["Días", f => f.dias, oRaya],
  ["Factor", f => f.factor, factor => n4(factor, 6) || "—"],
  ["Interés", f => f.interes, f2],
  ["Método", f => f.metodo],
);

/**
 * The summary is printed even when there is nothing else to show; the other three tables depend on
 * having rows. The interest section carries the "salto" class and its explanatory note inside the
 * same callback, so the note is not left alone.
 */
export function pdfPenalidades(sesion: Lectura, r: ResultadoMotor): string {
  const { periodos, filas, intereses } = vistaPenalidades(sesion, r);
  const resumen = resumenPenalidades(proyectoDe(sesion), r).map(filaResumen).join("");
  return [
    seccion("Cálculo de penalidades", `<table class="resumen"><tbody>${resumen}</tbody></table>`),
    siHay(periodos, () => seccion("Aplicadas en las valorizaciones", lista(PERIODOS, periodos))),
    siHay(filas, () => seccion("Otras penalidades registradas", lista(REGISTRADAS, filas))),
    siHay(intereses, () =>
      seccion(
        "Cálculo de intereses legales (referencial)",
        lista(INTERESES, intereses) + nota(NOTA_INTERESES),
        "salto",
      ),
    ),
  ].join("");
}
