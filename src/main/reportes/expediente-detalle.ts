// Los documentos de detalle del expediente: gastos generales, subpresupuestos y fórmula polinómica.

import type { DesagregadoGg, HojaPolinomica, MonomioFormula, ResultadoMotor } from "@marevia/engine/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { formulaDe } from "@marevia/shared/cierres/partidas";
import { f2, porcentaje } from "../../common/formato-num";
import { fechaPe } from "../../common/plazos-habiles";
import type { SesionLectura } from "../db/lectura";
import type { ObraSesion } from "../db/sesion";
import { clave, numero, type Proyecto, proyectoDe, type Registro, texto } from "../servicios/filas";
import { datos } from "../servicios/gastos-generales";
import { listaSubpresupuestos } from "../servicios/subpresupuestos-filas";
import { type PieImportes, resumenSubpresupuestos } from "../servicios/subpresupuestos-resumen";
import { cabecera, celda, monto } from "./celdas";
import { htmlFirmasPresupuesto } from "./expediente";
import { esc, n4 } from "./pagina";
import type { GrupoSubpresupuesto } from "./secciones/presupuesto";

// ——— Gastos generales ———

const VISTA_PREVIA = `<p class="nota">El presupuesto usa un % único de gastos generales (Proyecto). Este desagregado es una vista previa: no es el GG del presupuesto.</p>`;
/** Los dos bloques se leen como uno: las mismas columnas con el mismo ancho. */
const CABEZA_GG = `<colgroup>${[15, 27, 6, 8, 8, 8, 17, 11].map(w => `<col style="width:${w}%">`).join("")}</colgroup><thead><tr><th>Rubro</th><th>Descripción</th><th class="c">Und.</th><th class="n">Cantidad</th><th class="n">Tiempo</th><th class="n">Particip.</th><th class="n">Precio / tasa</th><th class="n">Parcial</th></tr></thead>`;

/**
 * One line as the engine returns it: its time, its parcial and its status.
 */
type LineaCalculada = DesagregadoGg["filas"][number];

/**
 * Joins what the user typed with what the engine calculated for one line. A line in % leaves
 * quantity, time and participation blank and shows rate and base in the price column: 0.015 on
 * "Costo directo" prints "1.5 % Costo directo". In other lines an empty quantity or participation
 * is shown as 1, so a residente with time 3, participation 0.5 and price 40 reads 1.00, 3.00, 50
 * %, 40.00 and a parcial of 60.00.
 */
function filaGasto(linea: Registro, calculada: LineaCalculada | undefined): string {
  const est = calculada?.est ?? "";
  // An empty status or OK prints nothing; any other status goes under the description as a note.
  const observacion = est === "" || est === "OK" ? "" : `<div class="nota rev">${esc(est)}</div>`;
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

/**
 * Prints the fixed block, the variable block, the summary and the signatures. The engine may bring
 * no gastos: the lines are then still listed without their parciales, and the summary is left out.
 */
export function pdfGastosGenerales(sesion: ObraSesion, r: ResultadoMotor): string {
  const { proyecto, lineas, plazo, gastos } = datos(sesion, r);
  // Lines and results are matched by id and not by position. With no gastos the map is simply
  // empty.
  const calculadas = new Map(gastos?.filas.map(fila => [fila.id, fila]));
  // A line appears in the block whose tipo it carries exactly; one with a different tipo is not
  // listed. The colspan of 7 leaves the last of the eight columns of CABEZA_GG for the total.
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
  // A null percentage leaves its cell blank, as in the direct cost row, which is itself the base
  // of the percentages.
  const fila = (rotulo: string, importe: unknown, pct: number | null, clase = "") =>
    `<tr${clase}><td>${rotulo}</td>${celda(monto(importe))}${celda(pct === null ? "" : porcentaje(pct))}</tr>`;
  // The subtotal is mentioned only when the engine gives one, since it is the base of lines in %.
  const subtotal =
    g.baseSubtotal === null ? "" : ` Subtotal sin IGV usado en las líneas en %: ${f2(g.baseSubtotal)}.`;
  return `<div class="bloque"><h2>Resumen</h2><table class="resumen">${cabecera(["Concepto", "Monto", "% del costo directo"], 1)}<tbody>
${fila("Costo directo", g.cd, null)}${fila("Gastos generales fijos", g.fijos, g.pctFijos)}${fila("Gastos generales variables", g.variables, g.pctVariables)}
${fila("Total de gastos generales", g.total, g.pct, ' class="tot"')}</tbody></table>
<p class="nota">Plazo del expediente: ${plazo ?? "—"} días calendario (meses = días ÷ 30). GG variable diario (GGV ÷ plazo): ${f2(g.ggvDiario)}.${subtotal} Estado: ${esc(g.estado)}.</p></div>`;
}

// ——— Subpresupuestos ———

export interface ReporteSubpresupuestos {
  /**
   * The registered subpresupuestos with the ids of their partidas; empty when the obra does not
   * use them.
   */
  grupos: GrupoSubpresupuesto[];
  /** Su tabla resumen. */
  html: string;
}

const SUMA_PIES =
  "Pie por subpresupuesto (suma de pies): cada subpresupuesto calcula y redondea su propio GG, utilidad e IGV con sus tasas; el presupuesto general es la suma exacta de los subpresupuestos.";
const PIE_PROPIO =
  "Pie por subpresupuesto: cada subpresupuesto aplica sus tasas propias de GG y utilidad sobre su costo directo.";
const PIE_GENERAL =
  "Pie general: el GG, la utilidad y el IGV del presupuesto se reparten por el costo directo de cada subpresupuesto; la suma es el total del presupuesto al céntimo.";
const NO_CUADRA =
  " Revisar: la suma de los subpresupuestos no cuadra con el presupuesto o hay partidas sin subpresupuesto.";

/**
 * Builds the groups and the summary table from the same registered rows, so both follow the same
 * order. When subpresupuestos are not active it returns no groups and empty HTML, and the caller
 * needs no separate check.
 */
export function subpresupuestosReporte(
  sesion: SesionLectura,
  r: ResultadoMotor,
  moneda: string,
): ReporteSubpresupuestos {
  const s = resumenSubpresupuestos(sesion, r);
  if (!s.activo) return { grupos: [], html: "" };
  // Rows flagged _bloq are not listed as registered, neither in the groups nor in the table.
  const registrados = s.filas.filter(fila => !fila._bloq);
  // Codes go through clave here and in the two lookups below; a raw code in one of them could miss
  // its set.
  const ids = new Map<string, Set<string>>(registrados.map(({ cod }) => [clave(cod), new Set()]));
  // A partida whose subp is not registered finds no set and is skipped. Rows of any tipo are
  // collected, headings included if they carry a subp.
  for (const { id, subp } of sesion.db.listado("partidas")) ids.get(clave(subp))?.add(id);
  // The lookup cannot fail, because the map was built from these same rows.
  const grupos = registrados.map(({ cod, desc, cd }) => ({ cod, desc, cd, ids: ids.get(clave(cod))! }));

  // Decides whether the four columns GG, Utilidad, IGV and Total exist. Headings, rows and
  // colspans all depend on it and must change together to stay aligned.
  const conPie = s.pie !== undefined;
  const celdasPie = (pie: Partial<PieImportes> | undefined) =>
    conPie ? [pie?.gg, pie?.ut, pie?.igv, pie?.tot].map(v => celda(monto(v))).join("") : "";
  const filas = registrados.map(fila => {
    const esp = texto(fila.esp);
    const nota = esp && ` <span class="nota">(${esc(esp)})</span>`;
    return `<tr><td>${esc(fila.cod)}</td><td>${esc(fila.desc)}${nota}</td><td class="c">${esc(fila.formula)}</td>${celda(monto(fila.cd))}${celda(porcentaje(fila.pct))}${celdasPie(fila)}</tr>`;
  });
  // The first cell spans code, name and formula. The last one spans % CD plus the four pie
  // columns, 5 in all, or just % CD when there is no pie.
  if (s.sinSubp.n > 0)
    filas.push(
      `<tr><td colspan="3">Partidas sin subpresupuesto (${s.sinSubp.n})</td>${celda(monto(s.sinSubp.cd))}<td colspan="${conPie ? 5 : 1}"></td></tr>`,
    );
  const titulos = ["Código", "Subpresupuesto", "Fórmula", `Costo directo (${moneda})`, "% CD"];
  // The first sentence says how the pie was obtained: worked out by the engine and added up,
  // worked out by the engine with own rates, or shared out by direct cost. The warning is
  // independent of it and opens with a space because the two are joined without a separator.
  const nota = [
    conPie ? (s.pieMotor ? (s.sumaPies ? SUMA_PIES : PIE_PROPIO) : PIE_GENERAL) : "",
    !s.cuadra || s.sinSubp.n > 0 ? NO_CUADRA : "",
  ];
  // The total comes from the summary and is not the sum of the printed rows. With 001 registered
  // at 600.00 and another partida under an unregistered 009, the table lists 600.00 and the total
  // reads 1,000.00.
  const html = `<table class="resumen">${cabecera(conPie ? [...titulos, "GG", "Utilidad", "IGV", "Total"] : titulos, 3)}<tbody>${filas.join("")}
<tr class="tot"><td colspan="3">Total</td>${celda(monto(s.sumaCd))}<td></td>${celdasPie(s.pie)}</tr></tbody></table><p class="nota">${nota.join("")}</p>`;
  return { grupos, html };
}

// ——— Fórmula polinómica ———

interface Formula extends HojaPolinomica {
  /**
   * Name of the formula, compared in comprendidas with the one each subpresupuesto points to.
   */
  formula: string;
  /** Ausente cuando la fórmula es una sola. */
  partidas?: readonly string[];
}

/**
 * Prints one block per formula: heading, grouping, table with K and, if there are several, what
 * each one covers. The second and later blocks carry the salto class.
 */
export function pdfPolinomica(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const varias = r.polinomicas ?? [];
  // The list of formulas wins when it has entries; otherwise the single sheet is wrapped under the
  // contract's formula name, so the rest handles one shape.
  const formulas: readonly Formula[] =
    varias.length > 0 ? varias : [{ ...r.polinomica, formula: FORMULA_CONTRATO }];
  // Counts formulas and not their source: a list with one entry is also titled "Única" and goes
  // without the list of partidas.
  const unica = formulas.length === 1;
  return formulas
    .map((f, i) => {
      const bloque = `${cabezaFormula(proyecto, unica ? "Única" : f.formula)}${agrupamiento(f)}${tablaFormula(f)}`;
      const alcance = unica ? "" : comprendidas(sesion, f);
      return `<div${i > 0 ? ' class="salto"' : ""}>${bloque}${alcance}</div>`;
    })
    .join("");
}

function cabezaFormula(proyecto: Proyecto, nombre: string): string {
  // One setting picks both the area field and the index base text, so they cannot disagree. Any
  // value other than "2025" falls back to the July 1992 base.
  const base2025 = proyecto.base_io === "2025";
  const area = texto(base2025 ? proyecto.area_iu25 : proyecto.area_iu);
  const par = (rotulo: string, valor: string) =>
    `<td class="etq" style="width:150pt">${rotulo}</td><td>${esc(valor)}</td>`;
  return `<table class="pares"><tbody>
<tr>${par("Fórmula", nombre)}${par("Fecha base (Costo al)", fechaPe(proyecto.fecha_ppto) || "—")}</tr>
<tr>${par("Área geográfica", area || "—")}${par("Base de los índices", base2025 ? "Diciembre 2025 = 100 (R.J. 016-2026-INEI)" : "Julio 1992 = 100")}</tr></tbody></table>`;
}

const incidencia = (v: unknown): string => (numero(v) === null ? "—" : porcentaje(numero(v), 3));

/** Qué índices reúne cada monomio, de mayor a menor. */
function agrupamiento({ filas, monomios }: Formula): string {
  const cuerpo = monomios
    .filter(({ iu }) => iu !== "")
    .flatMap(m => {
      // Leaves out indices with null or zero incidence. Filter returns a new array, so sorting it
      // does not reorder the engine's rows.
      const suyos = filas
        .filter(({ mono, inc }) => mono === m.num && numero(inc) !== null && inc !== 0)
        .sort((a, b) => Number(b.inc) - Number(a.inc));
      // The monomio number goes on its first row and the subtotal on its last; with a single index
      // both share the row. A monomio without indices prints nothing.
      return suyos.map(
        (f, i) =>
          `<tr><td class="c">${i === 0 ? m.num : ""}</td><td class="c">${esc(f.iu)}</td><td>${esc(f.desc)}</td>${celda(incidencia(f.inc))}${celda(i === suyos.length - 1 ? incidencia(m.inc) : "")}</tr>`,
      );
    });
  // Adds the incidence of the monomios themselves, with null as 0, and not the rows printed above.
  const total = monomios.reduce((suma, { inc }) => suma + (numero(inc) ?? 0), 0);
  return `<h2>Agrupamiento preliminar</h2><table><thead><tr><th class="c">Monomio</th><th class="c">IU</th><th>Descripción</th><th class="n">Incidencia</th><th class="n">Subtotal del monomio</th></tr></thead>
<tbody>${cuerpo.join("")}<tr class="tot"><td colspan="3">Total</td><td></td>${celda(incidencia(total))}</tr></tbody></table>`;
}

type Indices = MonomioFormula["indice"]["ius"];

/**
 * A monomio without a list of indices becomes a list with its own iu, so the table and K go
 * through the same path. Its null weight does no harm: with one index the table shows the full
 * share and the term omits the weight.
 */
const indicesDe = ({ iu, desc, indice }: MonomioFormula): Indices =>
  indice.ius.length > 0 ? indice.ius : [{ iu, desc, w: null }];

/**
 * Writes one term of K. A single index gives "1.000 × (21r / 21o)". With several it is a quotient
 * of weighted sums, not a sum of quotients: 0.250 with 21 at 0.6 and 47 at 0.4 gives 0.250 ×
 * (0.6000·21r + 0.4000·47r) / (0.6000·21o + 0.4000·47o).
 */
function termino(coef: string, indices: Indices): string {
  const [primero, ...otros] = indices;
  if (otros.length === 0) return `${coef} × (${esc(primero!.iu)}r / ${esc(primero!.iu)}o)`;
  const suma = (letra: string) => indices.map(({ w, iu }) => `${n4(w, 4)}·${esc(iu)}${letra}`).join(" + ");
  return `${coef} × (${suma("r")}) / (${suma("o")})`;
}

const NOTA_K =
  "Cada término se redondea al milésimo; la fracción de 0.0005 o más sube (D.S. 011-79-VC, art. 2). Los gastos generales y la utilidad van en un solo monomio con el IPC (IU 39).";

function tablaFormula({ monomios, suma, estado }: Formula): string {
  // Monomios with no index or with a null or zero coefficient drop out of both table and K. The
  // coefficient is turned into text once, so both show the same three decimals.
  const vigentes = monomios
    .filter(({ iu, coef }) => iu !== "" && coef !== null && coef !== 0)
    .map(m => ({ m, coef: n4(m.coef, 3), indices: indicesDe(m) }));
  const filas = vigentes.flatMap(({ m, coef, indices }) => {
    const { obs } = m.indice;
    return indices.map(({ iu, desc, w }, i) => {
      // Number, factor and symbol go on the first index of the monomio; repeating the factor would
      // make it look as if it counted once per index.
      const [num, factor, simbolo] = i === 0 ? [String(m.num), coef, `M${m.num}`] : ["", "", ""];
      return `<tr><td class="c">${num}</td>${celda(factor)}<td class="c">${esc(iu)}</td>${celda(porcentaje(indices.length > 1 ? w : 1))}<td class="c">${simbolo}</td><td>${esc(desc)}${obs && ` <span class="nota">${esc(obs)}</span>`}</td></tr>`;
    });
  });
  const terminos = vigentes.map(({ coef, indices }) => termino(coef, indices));
  // Without terms there is no K line, though the table and its status still print. The
  // inline-block lets a line break fall between terms before it splits one.
  const k =
    terminos.length > 0
      ? `<p style="margin-top:8pt"><b>K =</b> ${terminos.map(t => `<span style="display:inline-block">${t}</span>`).join(" + ")}</p><p class="nota">${NOTA_K}</p>`
      : "";
  // The sum and the status are the engine's; a missing sum prints a dash.
  return `<h2>Fórmula polinómica</h2><table><thead><tr><th class="c">Monomio</th><th class="n">Factor</th><th class="c">Índice</th><th class="n">% dentro del monomio</th><th class="c">Símbolo</th><th>Descripción</th></tr></thead>
<tbody>${filas.join("")}<tr class="tot"><td>Suma</td>${celda(numero(suma) === null ? "—" : n4(suma, 3))}<td colspan="4">Estado: ${esc(estado)}</td></tr></tbody></table>${k}`;
}

/** Los subpresupuestos y las partidas de una fórmula, cuando hay varias. */
function comprendidas(sesion: SesionLectura, { formula, partidas = [] }: Formula): string {
  // The two lists have different sources: subpresupuestos are found through the formula assigned
  // to them, partidas through the codes the engine put in this formula.
  const subps = listaSubpresupuestos(sesion)
    .filter(s => formulaDe(s) === formula)
    .map(s => esc(`${texto(s.cod)} ${texto(s.desc)}`.trim()));
  const codigos = new Set(partidas.map(clave));
  // Headings are excluded by tipo. Matching is by code, so a code used in several subpresupuestos
  // gives a row for each.
  const filas = sesion.db
    .listado("partidas")
    .filter(p => p.tipo === "Partida" && codigos.has(clave(p.cod)))
    .map(
      p =>
        `<tr><td>${esc(p.subp)}</td><td>${esc(p.item)}</td><td>${esc(p.cod)}</td><td>${esc(p.desc)}</td></tr>`,
    );
  return `<h2>Subpresupuestos y partidas comprendidas en ${esc(formula)}</h2><p style="break-after:avoid">${subps.join("; ") || "—"}</p>
<table>${cabecera(["Subpresupuesto", "Ítem", "Código", "Descripción"], 4)}<tbody>${filas.join("")}</tbody></table>`;
}
