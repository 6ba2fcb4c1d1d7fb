// El desagregado de gastos generales.
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { f2, porcentaje } from "../../../../common/formato-num";
import { etiquetaImpuesto } from "../../../../common/internacional";
import type { ObraSesion } from "../../../db/sesion";
import { numero, type Registro, texto } from "../../../servicios/filas";
import { datos } from "../../../servicios/presupuesto/gastos-generales";
import { htmlFirmasPresupuesto } from "../../firmas";
import { esc } from "../../pagina";
import { cabecera, celda, monto, nota } from "../../piezas";

const VISTA_PREVIA = `<p class="nota">El presupuesto usa un % único de gastos generales (Proyecto). Este desagregado es una vista previa: no es el GG del presupuesto.</p>`;
/** Los dos bloques se leen como uno: las mismas columnas con el mismo ancho. */
const CABEZA_GG = `<colgroup>${[15, 27, 6, 8, 8, 8, 17, 11].map(w => `<col style="width:${w}%">`).join("")}</colgroup><thead><tr><th>Rubro</th><th>Descripción</th><th class="c">Und.</th><th class="n">Cantidad</th><th class="n">Tiempo</th><th class="n">Particip.</th><th class="n">Precio / tasa</th><th class="n">Parcial</th></tr></thead>`;

type LineaCalculada = DesagregadoGg["filas"][number];

function filaGasto(linea: Registro, calculada: LineaCalculada | undefined): string {
  const est = calculada?.est ?? "";
  const observacion = est === "" || est === "OK" ? "" : nota(est, true);
  const tasa = numero(linea.tasa);
  const [cantidad, tiempo, participacion, precio] =
    texto(linea.und) === "%"
      ? ["", "", "", `${tasa === null ? "" : porcentaje(tasa, 0, 4)} ${esc(linea.base)}`]
      : [
          f2(numero(linea.cant) ?? 1),
          monto(calculada?.tiempo),
          porcentaje(numero(linea.part) ?? 1, 0, 3),
          monto(linea.pu),
        ];
  return `<tr><td>${esc(linea.rubro)}</td><td>${esc(linea.desc)}${observacion}</td><td class="c">${esc(linea.und)}</td>${[cantidad, tiempo, participacion, precio, monto(calculada?.parcial)].map(celda).join("")}</tr>`;
}

export function pdfGastosGenerales(sesion: ObraSesion, r: ResultadoMotor): string {
  const { proyecto, lineas, plazo, gastos } = datos(sesion, r);
  const calculadas = new Map(gastos?.filas.map(fila => [fila.id, fila]));
  const bloque = (titulo: string, tipo: string, cuales: string, total: unknown) =>
    `<h2>${titulo}</h2><table>${CABEZA_GG}<tbody>${lineas
      .filter(linea => linea.tipo === tipo)
      .map(linea => filaGasto(linea, calculadas.get(linea.id)))
      .join(
        "",
      )}<tr class="tot"><td colspan="7">Total de gastos generales ${cuales}</td>${celda(monto(total))}</tr></tbody></table>`;
  return [
    proyecto?.gg_modo === "Desagregado" ? "" : VISTA_PREVIA,
    bloque("I. Gastos generales fijos", "Fijo", "fijos", gastos?.fijos),
    bloque("II. Gastos generales variables", "Variable", "variables", gastos?.variables),
    gastos ? resumenGastos(gastos, plazo) : "",
    htmlFirmasPresupuesto(sesion),
  ].join("");
}

function resumenGastos(g: DesagregadoGg, plazo: number | null): string {
  const fila = (rotulo: string, importe: unknown, pct: number | null, clase = "") =>
    `<tr${clase}><td>${rotulo}</td>${celda(monto(importe))}${celda(pct === null ? "" : porcentaje(pct))}</tr>`;
  const subtotal =
    g.baseSubtotal === null
      ? ""
      : ` Subtotal sin ${etiquetaImpuesto()} usado en las líneas en %: ${f2(g.baseSubtotal)}.`;
  return `<div class="bloque"><h2>Resumen</h2><table class="resumen">${cabecera(["Concepto", "Monto", "% del costo directo"], 1)}<tbody>
${fila("Costo directo", g.cd, null)}${fila("Gastos generales fijos", g.fijos, g.pctFijos)}${fila("Gastos generales variables", g.variables, g.pctVariables)}
${fila("Total de gastos generales", g.total, g.pct, ' class="tot"')}</tbody></table>
<p class="nota">Plazo del expediente: ${plazo ?? "—"} días calendario (meses = días ÷ 30). GG variable diario (GGV ÷ plazo): ${f2(g.ggvDiario)}.${subtotal} Estado: ${esc(g.estado)}.</p></div>`;
}
