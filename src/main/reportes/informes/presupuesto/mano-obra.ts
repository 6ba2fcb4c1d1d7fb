// El costo de la hora-hombre de cada categoría, con sus componentes y sus fuentes.

import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import { enDolares } from "@marevia/shared/texto/moneda";
import type { SesionLectura } from "../../../db/filas/lectura";
import { numero, proyectoDe, type Registro, texto } from "../../../servicios/filas";
import { AVISO_MONEDA_HH, requiereRevisionMoneda } from "../../../servicios/presupuesto/mano-obra-avisos";
import {
  type ComparacionHh,
  type CostoCategoria,
  calcularManoObra,
  compararHH2026,
} from "../../../servicios/presupuesto/mano-obra-calculo";
import { BASE_POR_DIA } from "../../../servicios/presupuesto/mano-obra-tablas";
import { columnas, lista, TEXTO } from "../../lista";
import { esc } from "../../pagina";

/**
 * Calculates the categories once and feeds both the cost table and the comparison with that
 * result. The component table shows the stored records instead, so that rates and sources can be
 * checked.
 */
export function pdfManoObra(sesion: SesionLectura): string {
  const categorias = sesion.db.listado("mo_categorias");
  const componentes = sesion.db.listado("mo_componentes");
  const costos = calcularManoObra(categorias, componentes);
  // Must come before `tablaCostos`, which reads the first category without checking that it
  // exists.
  if (costos.length === 0) return "<p>La obra no tiene categorías de mano de obra.</p>";
  const proyecto = proyectoDe(sesion);
  // The reference figures are left out in international mode and for works in dollars; the empty
  // list then removes the whole comparison section.
  const comparables = esModoInternacional() || enDolares(proyecto) ? [] : compararHH2026(categorias, costos);
  return [
    tablaCostos(costos),
    `<h2>Componentes y fuentes</h2>${lista(COMPONENTES, componentes, { clase: "compacta" })}`,
    notaJornales(categorias),
    requiereRevisionMoneda(proyecto, categorias) ? `<p>${AVISO_MONEDA_HH}</p>` : "",
    comparables.length > 0 ? comparacion(comparables) : "",
  ].join("");
}

/**
 * A table row that knows how to take its figure from a category. The third element marks the rows
 * printed as totals.
 */
type Concepto = readonly [rotulo: string, valorDe: (costo: CostoCategoria) => string, total?: true];

/**
 * The table is turned around: concepts go down and categories across, so each cell is the row's
 * function applied to the column's category.
 */
function tablaCostos(costos: readonly CostoCategoria[]): string {
  // The row names come from the first category and are looked up by name in the others, so
  // position does not matter. This relies on the categories sharing the same component names.
  const componentes = costos[0]!.componentes.map(
    ({ comp }): Concepto => [comp, costo => f2(costo.componentes.find(otro => otro.comp === comp)?.monto)],
  );
  const conceptos: Concepto[] = [
    ["Jornal básico", ({ jornal }) => f2(jornal)],
    ["BUC", ({ buc }) => f2(buc)],
    ...componentes,
    ["Movilidad (por día trabajado)", ({ movilidad }) => f2(movilidad)],
    ["Costo por día", ({ dia }) => f2(dia), true],
    ["Jornada (horas)", ({ jornada }) => String(jornada)],
    ["Costo por hora-hombre", ({ hh }) => f2(hh), true],
  ];
  // One column is added per category, with its name as the title. `as const` keeps each entry a
  // tuple instead of a plain array, as `columnas` is given elsewhere.
  const titulos = columnas<Concepto>(
    ["Concepto", ([rotulo]) => rotulo, TEXTO],
    ...costos.map(costo => [costo.cat, ([, valorDe]: Concepto) => valorDe(costo), String] as const),
  );
  return lista(titulos, conceptos, { deFila: ([, , total]) => (total ? "tot" : "") });
}

/**
 * The base decides how the number reads: 0.5 is the amount 0.50 when it is paid per day, and 50.00
 * % otherwise. A missing value says so, to keep it distinct from a real 0.
 */
function valorDe({ base, valor }: Registro): string {
  const v = numero(valor);
  if (v === null) return "sin valor";
  return texto(base) === BASE_POR_DIA ? f2(v) : porcentaje(v);
}

const COMPONENTES = columnas<Registro>(
  ["Componente", c => c.comp, TEXTO],
  ["Se aplica sobre", c => c.base, TEXTO],
  ["Valor", valorDe, String],
  ["Categorías", c => c.aplica, TEXTO],
  ["Fuente", c => c.fuente, TEXTO],
);

/**
 * Lists the source and validity of each category's wage, escaped once after joining. The rest is
 * fixed text describing the calculation, so a change in how the cost is built or rounded has to be
 * reflected here.
 */
function notaJornales(categorias: readonly Registro[]): string {
  const jornales = categorias.map(
    ({ cat, fuente, vigencia }) => `${texto(cat)} ${texto(fuente)} (${texto(vigencia)})`,
  );
  return `<p class="nota">Jornales: ${esc(jornales.join("; "))}. Costo por día = jornal básico + BUC + componentes + movilidad; hh = costo por día ÷ jornada, redondeado al céntimo tras redondear cada componente diario. La plantilla de referencia supone tres hijos para escolaridad y excluye la BAE en categorías básicas. Ajuste los supuestos de su obra. Los componentes sin valor no se suman: regístrelos con su fuente.</p>`;
}

const COMPARACION = columnas<ComparacionHh>(
  ["Categoría", f => f.cat, TEXTO],
  ["Día de la obra", f => f.dia, f2],
  ["Día del ejemplo", f => f.diario, f2],
  ["HH de la obra", f => f.hh, f2],
  ["HH del ejemplo", f => f.referencia, f2],
  ["Diferencia por HH", f => f.diferencia, f2],
);

/**
 * The caller invokes it only with rows to show. The source, page and eight-hour day are written in
 * the text, while the figures come from `compararHH2026`: if the reference example changes, both
 * must change together.
 */
function comparacion(filas: readonly ComparacionHh[]): string {
  return `<div class="bloque"><h2>Comparación de la hora-hombre · 2026</h2>
<p>Suplemento Técnico, junio de 2026, p. 50. Ejemplo de edificación con jornada de ocho horas. El costo de la obra conserva sus propios componentes, seguros y redondeo.</p>
${lista(COMPARACION, filas)}
<p>Contraste Vida Ley, SCTR, escolaridad, overoles y las bases de los aportes con los documentos de la obra. Los valores de ejemplo solo sirven para comparar.</p></div>`;
}
