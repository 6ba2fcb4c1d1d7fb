// La hoja resumen, el pie del presupuesto y su comparación con la inversión viable.

import { r2 } from "@marevia/shared/base/round";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { montoEnLetras } from "@marevia/shared/texto/letras";
import { numero, type Proyecto } from "../../../servicios/filas";
import { type HojaResumen, type LineaHoja, rotuloTotal } from "../../../servicios/presupuesto/hoja-resumen";
import { columnas, lista, TEXTO } from "../../lista";
import { esc } from "../../pagina";
import { celda, monto } from "../../piezas";

/**
 * Totals keep their class, while subtotals take the one the caller's table uses: "tit" in the
 * sheet, "sub-s10" in the footer. Other lines get none; "nota" is styled in its cell by
 * `concepto`.
 */
const claseDe = ({ clase }: LineaHoja, deSubtotal: string): string =>
  clase === "tot" ? clase : clase === "sub" ? deSubtotal : "";

/**
 * Returns the complete cell. The stored text is trimmed, so the indent of a note comes from the
 * padding and not from leading spaces.
 */
const concepto = ({ concepto: escrito, clase }: LineaHoja): string =>
  `<td${clase === "nota" ? ' class="nota" style="padding-left:14pt"' : ""}>${esc(escrito.trim())}</td>`;

/**
 * Takes the raw label and value: it escapes one and formats the other, so callers must not escape
 * beforehand. An empty `clase` writes no attribute.
 */
const filaSimple = (rotulo: string, valor: unknown, clase = ""): string =>
  `<tr${clase && ` class="${clase}"`}><td>${esc(rotulo)}</td>${celda(monto(valor))}</tr>`;

/**
 * The sheet itself, followed by two optional parts: the cost per m² when there is a roofed area,
 * and the concepts outside the works budget, closed by the project total.
 */
export function htmlHojaResumen({ lineas, fuera, totalProyecto, m2 }: HojaResumen, moneda: string): string {
  const titulos = columnas<LineaHoja>(
    ["Concepto", linea => linea, { celda: linea => concepto(linea as LineaHoja) }],
    [`Monto (${moneda})`, linea => linea.monto, monto],
  );
  const resumen = lista(titulos, lineas, { clase: "resumen", deFila: linea => claseDe(linea, "tit") });
  const porM2 = m2
    ? `<p class="nota">Área techada ${monto(m2.area)} m²: costo directo por m² ${monto(m2.cd)}; total por m² ${monto(m2.total)}.</p>`
    : "";
  const otros =
    fuera.length > 0
      ? `<h2>Conceptos fuera del presupuesto de obra</h2><table class="resumen"><tbody>${fuera
          .map(f => filaSimple(f.concepto, f.monto))
          .join("")}${filaSimple("Total del proyecto", totalProyecto, "tot")}</tbody></table>`
      : "";
  return resumen + porM2 + otros;
}

/** El pie bajo el detalle del presupuesto, con su total en letras. */
export function htmlPie({ lineas }: HojaResumen, moneda: string): string {
  // The direct cost is left out by its `clave`, so renaming or moving the line does not bring it
  // back.
  const filas = lineas
    .filter(({ clave }) => clave !== "cd")
    .map(linea => {
      const clase = claseDe(linea, "sub-s10");
      return `<tr${clase && ` class="${clase}"`}>${concepto(linea)}${celda(monto(linea.monto))}</tr>`;
    });
  // Searched in all the lines, not in the filtered rows. Without a total the amount in words is
  // omitted, since there is no figure to spell out.
  const total = totalDe(lineas);
  const letras = total === null ? "" : `<div class="son-s10">${esc(montoEnLetras(total, moneda))}</div>`;
  return `<div class="pie-s10-wrap"><table class="resumen pie-s10"><tbody>${filas.join("")}</tbody></table></div>${letras}`;
}

/**
 * Goes by `clave`, not by the `clase` of the same value that `claseDe` reads. Null covers both a
 * missing line and a line without amount.
 */
const totalDe = (lineas: readonly LineaHoja[]): number | null =>
  lineas.find(({ clave }) => clave === "tot")?.monto ?? null;

// ——— Comparación con la inversión viable ———

export function comparativoViable(proyecto: Proyecto | null, hoja: HojaResumen, moneda: string): string {
  // No project, no amount and an amount of 0 all end as 0 and are reported as not registered. This
  // also keeps the division in `tablaViable` away from zero.
  const viable = numero(proyecto?.monto_viable) ?? 0;
  const total = totalDe(hoja.lineas);
  const inversion =
    viable > 0 && total !== null
      ? tablaViable(viable, total, hoja.totalProyecto, rotuloTotal(proyecto ?? {}), moneda)
      : `<p class="nota">Sin monto de inversión viable registrado (Proyecto → Ubicación e identificación).</p>`;
  const { m2 } = hoja;
  const porM2 = m2
    ? `<table class="resumen"><tbody>${filaSimple("Área techada (m²)", m2.area)}${filaSimple("Costo directo por m²", m2.cd)}${filaSimple("Total por m²", m2.total, "tot")}</tbody></table>`
    : `<p class="nota">Sin área techada registrada: no se calcula el costo por m².</p>`;
  return inversion + porM2;
}

/**
 * Requires `viable` above zero, because the percentages divide by it; `comparativoViable` checks
 * that before calling.
 */
function tablaViable(
  viable: number,
  total: number,
  totalProyecto: number | null,
  rotulo: string,
  moneda: string,
): string {
  // The class does two jobs: it styles the row, and "tit" marks the viable amount, whose
  // difference with itself is left blank.
  type Inversion = readonly [concepto: string, importe: number, clase?: "tit" | "tot"];
  const titulos = columnas<Inversion>(
    ["Concepto", ([rotulo]) => rotulo, TEXTO],
    [`Monto (${moneda})`, ([, importe]) => importe, f2],
    ["% del monto viable", ([, importe]) => porcentaje(importe / viable), String],
    [
      "Diferencia con el monto viable",
      ([, importe, clase]) => (clase === "tit" ? "" : f2(r2(importe - viable))),
      String,
    ],
  );
  const filas: Inversion[] = [
    ["Monto de inversión viable (Invierte.pe)", viable, "tit"],
    [`${rotulo} (con IGV)`, total],
  ];
  // Without a project total the table stays at two rows, and the verdict below rests on the budget
  // total alone.
  if (totalProyecto !== null)
    filas.push([
      "Total del proyecto (con los conceptos fuera del presupuesto de obra)",
      totalProyecto,
      "tot",
    ]);
  // The verdict uses the larger figure. With 900 in the budget, 1100 in the project and 1000
  // viable, the excess is 100.00 (10.00 %) although the budget alone would fit.
  const mayor = Math.max(total, totalProyecto ?? total);
  const exceso = mayor - viable;
  // Up to half a céntimo is not an excess: 0.004 would otherwise be announced as 0.00. The 1e-9
  // absorbs the residue of subtracting decimals, so 1357 against 1356.995 stays within.
  const nota =
    exceso > 0.005 + 1e-9
      ? `Revisar: el presupuesto supera el monto de inversión viable en ${f2(r2(exceso))} (${porcentaje(mayor / viable - 1)}). Revise la consistencia con la fase de formulación.`
      : "El presupuesto está dentro del monto de inversión viable.";
  return `${lista(titulos, filas, { clase: "resumen", deFila: ([, , clase = ""]) => clase })}<p class="nota">${nota}</p>`;
}
