// La fórmula polinómica propuesta: qué índices reúne cada monomio y con qué coeficiente.

import type { HojaPolinomica, MonomioFormula, ResultadoMotor } from "@marevia/engine/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { formulaDe } from "@marevia/shared/cierres/partidas";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto, esModoInternacional } from "@marevia/shared/texto/internacional";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { partidasEnOrden } from "../../../servicios/presupuesto/orden-impreso";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { CENTRADO, columnas, Franja, lista, TEXTO, total, vacia } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, textos } from "../../piezas";

/**
 * Adds to the engine's sheet the name of the formula and, when there are several, the codes of the
 * partidas it covers.
 */
export interface FormulaPropuesta extends HojaPolinomica {
  formula: string;
  /** Ausente cuando la fórmula es una sola. */
  partidas?: readonly string[];
}

/**
 * Gives a list in both cases, so the rest of the report does not need to tell them apart. A single
 * formula is wrapped under the contract's name.
 */
export const formulasPropuestas = ({
  polinomica,
  polinomicas,
}: ResultadoMotor): readonly FormulaPropuesta[] =>
  polinomicas ?? [{ ...polinomica, formula: FORMULA_CONTRATO }];

export function pdfPolinomica(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const formulas = formulasPropuestas(r);
  // A single formula is titled "Única" and skips the list of what it covers, which would be the
  // whole budget. From the second formula on, each block carries the "salto" class.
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
  // The base decides both the area field that is read and the legend. Any value other than "2025",
  // including none, is shown as July 1992.
  const base2025 = proyecto.base_io === "2025";
  const area = texto(base2025 ? proyecto.area_iu25 : proyecto.area_iu);
  const par = (rotulo: string, valor: string) =>
    `<td class="etq" style="width:150pt">${rotulo}</td><td>${esc(valor)}</td>`;
  // In international mode the row disappears whole, since area and base belong to the Peruvian
  // indices.
  const indicesDelPeru = esModoInternacional()
    ? ""
    : `<tr>${par("Área geográfica", area || "—")}${par("Base de los índices", base2025 ? "Diciembre 2025 = 100 (R.J. 016-2026-INEI)" : "Julio 1992 = 100")}</tr>`;
  return `<table class="pares"><tbody>
<tr>${par("Fórmula", nombre)}${par("Fecha base (Costo al)", fechaPe(proyecto.fecha_ppto) || "—")}</tr>
${indicesDelPeru}</tbody></table>`;
}

/**
 * A dash means there is no figure; a real 0 is still printed as a percentage.
 */
const incidencia = (v: unknown): string => (numero(v) === null ? "—" : porcentaje(numero(v), 3));

interface Agrupado {
  monomio: unknown;
  iu: unknown;
  desc: unknown;
  inc: unknown;
  /** Solo en el último del monomio. */
  subtotal: string;
}

const AGRUPADOS = columnas<Agrupado>(
  ["Monomio", f => f.monomio, CENTRADO],
  ["IU", f => f.iu, CENTRADO],
  ["Descripción", f => f.desc, TEXTO],
  ["Incidencia", f => f.inc, incidencia],
  ["Subtotal del monomio", f => f.subtotal, String],
);

/** Qué índices reúne cada monomio, de mayor a menor. */
function agrupamiento({ filas, monomios }: FormulaPropuesta): string {
  // Monomials without an index are skipped here, though the total below still adds their
  // incidence.
  const agrupados = monomios
    .filter(({ iu }) => iu !== "")
    .flatMap(m => {
      // `filter` returns a new array, so sorting it leaves the engine's rows in their order.
      // Indices without incidence, or with 0, are not listed.
      const suyos = filas
        .filter(({ mono, inc }) => mono === m.num && numero(inc) !== null && inc !== 0)
        .sort((a, b) => Number(b.inc) - Number(a.inc));
      // The number goes on the first row and the subtotal on the last; with a single index both
      // fall on the same row. The subtotal is the monomial's own incidence, not a sum of the rows.
      return suyos.map(({ iu, desc, inc }, i) => ({
        ...{ iu, desc, inc, monomio: i === 0 ? m.num : "" },
        subtotal: i === suyos.length - 1 ? incidencia(m.inc) : "",
      }));
    });
  const suma = monomios.reduce((parcial, { inc }) => parcial + (numero(inc) ?? 0), 0);
  return `<h2>Agrupamiento preliminar</h2>${lista(AGRUPADOS, [...agrupados, total("Total", vacia(), celda(incidencia(suma)))])}`;
}

type Indices = MonomioFormula["indice"]["ius"];

/**
 * A monomial without a breakdown is treated as made of its own index, with no weight. The list is
 * therefore never empty, which `termino` depends on to read the first one.
 */
const indicesDe = ({ iu, desc, indice }: MonomioFormula): Indices =>
  indice.ius.length > 0 ? indice.ius : [{ iu, desc, w: null }];

/**
 * One index gives "1.000 × (21r / 21o)" with no weight. Two, with weights 0.6 and 0.4 and
 * coefficient 0.250, give 0.250 × (0.6000·21r + 0.4000·39r) / (0.6000·21o + 0.4000·39o): the
 * weights repeat above and below.
 */
function termino(coef: string, indices: Indices): string {
  const [primero, ...otros] = indices;
  if (otros.length === 0) return `${coef} × (${esc(primero!.iu)}r / ${esc(primero!.iu)}o)`;
  const suma = (letra: string) => indices.map(({ w, iu }) => `${n4(w, 4)}·${esc(iu)}${letra}`).join(" + ");
  return `${coef} × (${suma("r")}) / (${suma("o")})`;
}

const NOTA_K =
  "Cada término se redondea al milésimo; la fracción de 0.0005 o más sube (D.S. 011-79-VC, art. 2). Los gastos generales y la utilidad van en un solo monomio con el IPC (IU 39).";

/**
 * Returns the complete cell, with the observation after the description only if there is one. Both
 * texts are escaped here.
 */
const conObservacion = ({ desc, obs }: { readonly desc: unknown; readonly obs: string }): string =>
  `<td>${esc(desc)}${obs && ` <span class="nota">${esc(obs)}</span>`}</td>`;

function tablaFormula({ monomios, suma, estado }: FormulaPropuesta): string {
  // The table and the K expression both start from this list, so they show the same monomials and
  // the same rounded coefficients. A null or zero coefficient leaves the monomial out of both.
  const vigentes = monomios
    .filter(({ iu, coef }) => iu !== "" && coef !== null && coef !== 0)
    .map(m => ({ m, coef: n4(m.coef, 3), indices: indicesDe(m) }));
  const filas = vigentes.flatMap(({ m, coef, indices }) => {
    const { obs } = m.indice;
    // One row per index. Number, factor and symbol go on the first, so a coefficient is not read
    // twice. A lone index is shown as the whole monomial, because its weight may be null.
    return indices.map(({ iu, desc, w }, i) => {
      const [num, factor, simbolo] = i === 0 ? [String(m.num), coef, `M${m.num}`] : ["", "", ""];
      return { num, factor, simbolo, iu, desc, obs, parte: indices.length > 1 ? w : 1 };
    });
  });
  const titulos = columnas<(typeof filas)[number]>(
    ["Monomio", f => f.num, CENTRADO],
    ["Factor", f => f.factor, String],
    ["Índice", f => f.iu, CENTRADO],
    ["% dentro del monomio", f => porcentaje(f.parte), String],
    ["Símbolo", f => f.simbolo, CENTRADO],
    ["Descripción", f => f, { celda: f => conObservacion(f as (typeof filas)[number]) }],
  );
  // The sum is the one the engine reports, next to its state, and is not recomputed from the
  // factors printed above.
  const sumados = new Franja({
    antes: [textos("Suma"), celda(numero(suma) === null ? "—" : n4(suma, 3))],
    rotulo: `Estado: ${esc(estado)}`,
    clase: "tot",
  });
  const terminos = vigentes.map(({ coef, indices }) => termino(coef, indices));
  // With no monomials in force there is no expression to write. Each term is an inline block, so a
  // line break tends to fall between terms and not inside one.
  const k =
    terminos.length > 0
      ? `<p style="margin-top:8pt"><b>K =</b> ${terminos.map(t => `<span style="display:inline-block">${t}</span>`).join(" + ")}</p><p class="nota">${conImpuesto(NOTA_K)}</p>`
      : "";
  return `<h2>Fórmula polinómica</h2>${lista(titulos, [...filas, sumados])}${k}`;
}

/** Los subpresupuestos y las partidas de una fórmula, cuando hay varias. */
function comprendidas(sesion: SesionLectura, { formula, partidas = [] }: FormulaPropuesta): string {
  const subps = listaSubpresupuestos(sesion)
    .filter(s => formulaDe(s) === formula)
    .map(s => esc(`${texto(s.cod)} ${texto(s.desc)}`.trim()));
  // Codes pass through `clave` on both sides, so the comparison uses the same normal form. The
  // rows come from `partidasEnOrden` and keep that order, whatever the order of `partidas`.
  const codigos = new Set(partidas.map(clave));
  const filas = partidasEnOrden(sesion).filter(p => p.tipo === "Partida" && codigos.has(clave(p.cod)));
  const titulos = columnas<(typeof filas)[number]>(
    ["Subpresupuesto", p => p.subp, TEXTO],
    ["Ítem", p => p.item, TEXTO],
    ["Código", p => p.cod, TEXTO],
    ["Descripción", p => p.desc, TEXTO],
  );
  return `<h2>Subpresupuestos y partidas comprendidas en ${esc(formula)}</h2><p style="break-after:avoid">${subps.join("; ") || "—"}</p>
${lista(titulos, filas)}`;
}
