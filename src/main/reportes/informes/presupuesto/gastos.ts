// El desagregado de gastos generales.
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { f2, porcentaje } from "../../../../common/formato-num";
import { conImpuesto, etiquetaImpuesto } from "../../../../common/internacional";
import type { ObraSesion } from "../../../db/sesion";
import { numero, type Registro, texto } from "../../../servicios/filas";
import { datos } from "../../../servicios/presupuesto/gastos-generales";
import {
  type GastosDeSubpresupuesto,
  gastosDeSubpresupuestos,
  porqueEsPrevio,
} from "../../../servicios/presupuesto/gastos-generales-presupuestos";
import { resumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { htmlFirmasPresupuesto } from "../../firmas";
import { esc } from "../../pagina";
import { cabecera, celda, monto, nota } from "../../piezas";

/** Los dos bloques se leen como uno: las mismas columnas con el mismo ancho. */
const CABEZA_GG = `<colgroup>${[15, 27, 6, 8, 8, 8, 17, 11].map(w => `<col style="width:${w}%">`).join("")}</colgroup><thead><tr><th>Rubro</th><th>Descripción</th><th class="c">Und.</th><th class="n">Cantidad</th><th class="n">Tiempo</th><th class="n">Particip.</th><th class="n">Precio / tasa</th><th class="n">Parcial</th></tr></thead>`;

type LineaCalculada = DesagregadoGg["filas"][number];

function filaGasto(linea: Registro, calculada: LineaCalculada | undefined): string {
  const est = calculada?.est ?? "";
  const observacion = est === "" || est === "OK" ? "" : nota(est, true);
  const tasa = numero(linea.tasa);
  const [cantidad, tiempo, participacion, precio] =
    texto(linea.und) === "%"
      ? ["", "", "", `${tasa === null ? "" : porcentaje(tasa, 0, 4)} ${esc(conImpuesto(texto(linea.base)))}`]
      : [
          f2(numero(linea.cant) ?? 1),
          monto(calculada?.tiempo),
          porcentaje(numero(linea.part) ?? 1, 0, 3),
          monto(linea.pu),
        ];
  return `<tr><td>${esc(linea.rubro)}</td><td>${esc(linea.desc)}${observacion}</td><td class="c">${esc(linea.und)}</td>${[cantidad, tiempo, participacion, precio, monto(calculada?.parcial)].map(celda).join("")}</tr>`;
}

const TIPOS = [
  ["I. Gastos generales fijos", "Fijo", "fijos"],
  ["II. Gastos generales variables", "Variable", "variables"],
] as const;

function porTipo(lineas: readonly Registro[], gastos: DesagregadoGg | null, deQuien = ""): string {
  const calculadas = new Map<unknown, LineaCalculada>(gastos?.filas.map(fila => [fila.id, fila]));
  return TIPOS.map(([titulo, tipo, cuales]) => {
    const filas = lineas
      .filter(linea => linea.tipo === tipo)
      .map(linea => filaGasto(linea, calculadas.get(linea.id)));
    const total = `<tr class="tot"><td colspan="7">Total de gastos generales ${cuales}</td>${celda(monto(gastos?.[cuales]))}</tr>`;
    return `<h2>${titulo}${esc(deQuien)}</h2><table>${CABEZA_GG}<tbody>${filas.join("")}${total}</tbody></table>`;
  }).join("");
}

export function pdfGastosGenerales(sesion: ObraSesion, r: ResultadoMotor): string {
  const { lineas, plazo, gastos } = datos(sesion, r);
  const propios = gastosDeSubpresupuestos(sesion, r);
  const porque = porqueEsPrevio(sesion, r);
  const conGenerales = lineas.length > 0 || propios.length === 0;
  return [
    porque &&
      `<p class="nota">${porque}. Este desagregado es una vista previa: no es el GG del presupuesto.</p>`,
    conGenerales ? porTipo(lineas, gastos) : "",
    conGenerales && gastos ? resumenGastos(gastos, plazo) : "",
    ...propios.map(
      propio =>
        porTipo(propio.lineas, propio.gastos, ` · ${propio.cod} ${propio.desc}`) +
        resumenGastos(propio.gastos, propio.gastos.plazo, ` · ${propio.cod} ${propio.desc}`),
    ),
    propios.length > 0 ? delPresupuesto(sesion, r, propios) : "",
    htmlFirmasPresupuesto(sesion),
  ].join("");
}

/** Lo que suman los subpresupuestos y lo que lleva el presupuesto, con sus tasas. */
function delPresupuesto(
  sesion: ObraSesion,
  r: ResultadoMotor,
  propios: readonly GastosDeSubpresupuesto[],
): string {
  const desagregados = new Map(propios.map(({ cod, gastos }) => [cod, gastos.total]));
  const { filas, sinSubp } = resumenSubpresupuestos(sesion, r);
  const sueltas = sinSubp.n > 0 ? [{ ...sinSubp, cod: "", desc: "Partidas sin subpresupuesto" }] : [];
  const cuerpo = [...filas, ...sueltas].map(
    ({ cod, desc, cd, gg }) =>
      `<tr><td>${esc(`${cod} ${desc}`.trim())}</td>${[cd, desagregados.get(cod), gg].map(v => celda(monto(v))).join("")}</tr>`,
  );
  const { cd, gg } = r.presupuesto.estimado;
  const titulos = ["Subpresupuesto", "Costo directo", "Su desagregado", "Gastos generales del presupuesto"];
  return `<div class="bloque"><h2>Gastos generales del presupuesto</h2><table class="resumen">${cabecera(titulos, 1)}<tbody>${cuerpo.join("")}<tr class="tot"><td>Total</td>${celda(monto(cd))}<td></td>${celda(monto(gg))}</tr></tbody></table></div>`;
}

function resumenGastos(g: DesagregadoGg, plazo: number | null, deQuien = ""): string {
  const fila = (rotulo: string, importe: unknown, pct: number | null, clase = "") =>
    `<tr${clase}><td>${rotulo}</td>${celda(monto(importe))}${celda(pct === null ? "" : porcentaje(pct))}</tr>`;
  const subtotal =
    g.baseSubtotal === null
      ? ""
      : ` Subtotal sin ${etiquetaImpuesto()} usado en las líneas en %: ${f2(g.baseSubtotal)}.`;
  return `<div class="bloque"><h2>Resumen${esc(deQuien)}</h2><table class="resumen">${cabecera(["Concepto", "Monto", "% del costo directo"], 1)}<tbody>
${fila("Costo directo", g.cd, null)}${fila("Gastos generales fijos", g.fijos, g.pctFijos)}${fila("Gastos generales variables", g.variables, g.pctVariables)}
${fila("Total de gastos generales", g.total, g.pct, ' class="tot"')}</tbody></table>
<p class="nota">Plazo del expediente: ${plazo ?? "—"} días calendario (meses = días ÷ 30). GG variable diario (GGV ÷ plazo): ${f2(g.ggvDiario)}.${subtotal} Estado: ${esc(g.estado)}.</p></div>`;
}
