// El costo horario de cada equipo y los parámetros que lo sustentan.

import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../../../db/sesion";
import { proyectoDe } from "../../../servicios/filas";
import { calcularEquipoHm, type FichaHm } from "../../../servicios/presupuesto/equipos-hm-ficha";
import { leerEquiposHm } from "../../../servicios/presupuesto/equipos-hm-guardado";
import { columnas, lista, TEXTO } from "../../lista";
import { esc, n4 } from "../../pagina";

/**
 * This is printed text, while the figures come from calcularEquipoHm, so a change of method has to
 * be made in both places. As an example of the first formula, N = 5, Va = 100 and Vr = 20 give (6
 * × 100 + 4 × 20) ÷ 10 = 68.
 */
const METODOLOGIA =
  "Metodología CAPECO / MTC: IMA = ((N+1)·Va + (N−1)·Vr) ÷ (2·N); Depreciación = (Va−Vr) ÷ Ve; Interés y seguros = (IMA × tasa anual) ÷ horas/año; Costo de Posesión (CP) = Depreciación + Interés/Seguros; Costo de Operación (CO) = Combustible + Lubricantes/Filtros + Neumáticos + Mantenimiento/Reparación + Operador incluido; Tarifa HM = CP + CO (sin IGV).";

/** Cada ficha con lo que se calcula de ella. */
const calculado = (ficha: FichaHm) => ({ ficha, c: calcularEquipoHm(ficha) });
/**
 * Derived from calculado, so a field added to the calculation becomes available to both tables
 * without declaring it again.
 */
type Equipo = ReturnType<typeof calculado>;

const fuerte = (importe: unknown): string => `<b>${f2(importe)}</b>`;

/**
 * An empty recursoCod short-circuits to an empty string and adds nothing to the cell. This relies
 * on it being a string, since undefined would be printed as a word.
 */
const equipo = ({ nombre, recursoCod }: FichaHm): string =>
  `<td>${esc(nombre)}${recursoCod && ` <small>[Rec: ${esc(recursoCod)}]</small>`}</td>`;

/**
 * A function rather than a constant because the currency symbol goes into the last heading.
 * Entered data is read from ficha and results from c. The equipment column passes the whole ficha
 * as its value, since its cell needs both the name and the resource code. A power of 0 prints as a
 * dash.
 */
const tarifas = (moneda: string) =>
  columnas<Equipo>(
    ["Código", ({ ficha }) => ficha.codigo, TEXTO],
    ["Equipo / Maquinaria", ({ ficha }) => ficha, { celda: ficha => equipo(ficha as FichaHm) }],
    ["HP", ({ ficha }) => ficha.potenciaHp || "—", String],
    ["Va sin IGV", ({ ficha }) => ficha.valorAdquisicion, f2],
    ["Ve (h)", ({ c }) => c.vidaHoras, horas => n4(horas, 0)],
    ["Deprec.", ({ c }) => c.depreciacionHm, f2],
    ["Int.+Seg.", ({ c }) => c.interesSeguroHm, f2],
    ["Posesión (CP)", ({ c }) => c.posesionHm, fuerte],
    ["Combust.", ({ c }) => c.combustibleHm, f2],
    ["Lubr.+Filt.", ({ c }) => c.lubricantesHm, f2],
    ["Neumát.", ({ c }) => c.neumaticosHm, f2],
    ["Mant.+Rep.", ({ c }) => c.mantenimientoHm, f2],
    ["Operador", ({ c }) => c.operadorCostoHm, f2],
    ["Operación (CO)", ({ c }) => c.operacionHm, fuerte],
    [`Tarifa HM (${moneda})`, ({ c }) => c.tarifaHm, fuerte],
  );

/**
 * Shows the inputs behind the rates, with the code repeated so that a row can be matched to the
 * first table. Products are written out and not worked out: 4 per hour at 15 prints as 4 × S/
 * 15.00 when the symbol is S/.
 */
const parametros = (moneda: string) =>
  columnas<Equipo>(
    ["Código", ({ ficha }) => ficha.codigo, TEXTO],
    ["Rescate %", ({ ficha }) => `${ficha.rescatePct} %`, String],
    ["Vida (años × h/año)", ({ ficha }) => `${ficha.vidaAnios} × ${ficha.horasAnio}`, String],
    ["IMA", ({ c }) => c.ima, f2],
    ["Tasa %", ({ ficha }) => `${ficha.tasaAnualPct} %`, String],
    [
      "Combustible (consumo × precio)",
      ({ ficha: f }) => `${f.combustibleTipo}: ${f.galHora} × ${moneda} ${f2(f.precioCombustible)}`,
      TEXTO,
    ],
    ["Lubr. %", ({ ficha }) => `${ficha.lubricantesPct} %`, String],
    ["Mant. %", ({ ficha }) => `${ficha.mantenimientoPct} %`, String],
    ["Máq. seca", ({ c }) => c.tarifaSecaHm, f2],
    ["Fuente / Sustento", ({ ficha }) => ficha.fuente || "—", TEXTO],
  );

export function pdfEquiposHm(sesion: ObraSesion): string {
  // Each record is calculated once and the same array feeds both tables, which keeps their rows in
  // the same order and their figures in agreement.
  const equipos = leerEquiposHm(sesion).map(calculado);
  // With no records the result is a single sentence, without headings, tables or the methodology
  // note.
  if (equipos.length === 0) return "<p>La obra aún no registra fichas de costo horario de equipos (HM).</p>";
  const moneda = simboloMoneda(proyectoDe(sesion));
  return `${lista(tarifas(moneda), equipos, { clase: "compacta" })}
<h2>Parámetros técnicos y sustento por equipo</h2>
${lista(parametros(moneda), equipos, { clase: "compacta" })}
<p class="nota">${conImpuesto(METODOLOGIA)}</p>`;
}
