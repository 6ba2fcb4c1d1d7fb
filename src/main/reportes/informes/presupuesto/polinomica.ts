// La fórmula polinómica propuesta: qué índices reúne cada monomio y con qué coeficiente.

import type { HojaPolinomica, MonomioFormula, ResultadoMotor } from "@marevia/engine/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { formulaDe } from "@marevia/shared/cierres/partidas";
import { porcentaje } from "../../../../common/formato-num";
import { conImpuesto, esModoInternacional } from "../../../../common/internacional";
import { fechaPe } from "../../../../common/plazos-habiles";
import type { SesionLectura } from "../../../db/lectura";
import { clave, numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { partidasEnOrden } from "../../../servicios/presupuesto/orden-impreso";
import { listaSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { esc, n4 } from "../../pagina";
import { cabecera, celda, textos } from "../../piezas";

export interface FormulaPropuesta extends HojaPolinomica {
  formula: string;
  /** Ausente cuando la fórmula es una sola. */
  partidas?: readonly string[];
}

export const formulasPropuestas = ({
  polinomica,
  polinomicas,
}: ResultadoMotor): readonly FormulaPropuesta[] =>
  polinomicas ?? [{ ...polinomica, formula: FORMULA_CONTRATO }];

export function pdfPolinomica(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const formulas = formulasPropuestas(r);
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
  const base2025 = proyecto.base_io === "2025";
  const area = texto(base2025 ? proyecto.area_iu25 : proyecto.area_iu);
  const par = (rotulo: string, valor: string) =>
    `<td class="etq" style="width:150pt">${rotulo}</td><td>${esc(valor)}</td>`;
  const indicesDelPeru = esModoInternacional()
    ? ""
    : `<tr>${par("Área geográfica", area || "—")}${par("Base de los índices", base2025 ? "Diciembre 2025 = 100 (R.J. 016-2026-INEI)" : "Julio 1992 = 100")}</tr>`;
  return `<table class="pares"><tbody>
<tr>${par("Fórmula", nombre)}${par("Fecha base (Costo al)", fechaPe(proyecto.fecha_ppto) || "—")}</tr>
${indicesDelPeru}</tbody></table>`;
}

const incidencia = (v: unknown): string => (numero(v) === null ? "—" : porcentaje(numero(v), 3));

/** Qué índices reúne cada monomio, de mayor a menor. */
function agrupamiento({ filas, monomios }: FormulaPropuesta): string {
  const cuerpo = monomios
    .filter(({ iu }) => iu !== "")
    .flatMap(m => {
      const suyos = filas
        .filter(({ mono, inc }) => mono === m.num && numero(inc) !== null && inc !== 0)
        .sort((a, b) => Number(b.inc) - Number(a.inc));
      return suyos.map(
        (f, i) =>
          `<tr><td class="c">${i === 0 ? m.num : ""}</td><td class="c">${esc(f.iu)}</td><td>${esc(f.desc)}</td>${celda(incidencia(f.inc))}${celda(i === suyos.length - 1 ? incidencia(m.inc) : "")}</tr>`,
      );
    });
  const total = monomios.reduce((suma, { inc }) => suma + (numero(inc) ?? 0), 0);
  return `<h2>Agrupamiento preliminar</h2><table><thead><tr><th class="c">Monomio</th><th class="c">IU</th><th>Descripción</th><th class="n">Incidencia</th><th class="n">Subtotal del monomio</th></tr></thead>
<tbody>${cuerpo.join("")}<tr class="tot"><td colspan="3">Total</td><td></td>${celda(incidencia(total))}</tr></tbody></table>`;
}

type Indices = MonomioFormula["indice"]["ius"];

const indicesDe = ({ iu, desc, indice }: MonomioFormula): Indices =>
  indice.ius.length > 0 ? indice.ius : [{ iu, desc, w: null }];

function termino(coef: string, indices: Indices): string {
  const [primero, ...otros] = indices;
  if (otros.length === 0) return `${coef} × (${esc(primero!.iu)}r / ${esc(primero!.iu)}o)`;
  const suma = (letra: string) => indices.map(({ w, iu }) => `${n4(w, 4)}·${esc(iu)}${letra}`).join(" + ");
  return `${coef} × (${suma("r")}) / (${suma("o")})`;
}

const NOTA_K =
  "Cada término se redondea al milésimo; la fracción de 0.0005 o más sube (D.S. 011-79-VC, art. 2). Los gastos generales y la utilidad van en un solo monomio con el IPC (IU 39).";

function tablaFormula({ monomios, suma, estado }: FormulaPropuesta): string {
  const vigentes = monomios
    .filter(({ iu, coef }) => iu !== "" && coef !== null && coef !== 0)
    .map(m => ({ m, coef: n4(m.coef, 3), indices: indicesDe(m) }));
  const filas = vigentes.flatMap(({ m, coef, indices }) => {
    const { obs } = m.indice;
    return indices.map(({ iu, desc, w }, i) => {
      const [num, factor, simbolo] = i === 0 ? [String(m.num), coef, `M${m.num}`] : ["", "", ""];
      return `<tr><td class="c">${num}</td>${celda(factor)}<td class="c">${esc(iu)}</td>${celda(porcentaje(indices.length > 1 ? w : 1))}<td class="c">${simbolo}</td><td>${esc(desc)}${obs && ` <span class="nota">${esc(obs)}</span>`}</td></tr>`;
    });
  });
  const terminos = vigentes.map(({ coef, indices }) => termino(coef, indices));
  const k =
    terminos.length > 0
      ? `<p style="margin-top:8pt"><b>K =</b> ${terminos.map(t => `<span style="display:inline-block">${t}</span>`).join(" + ")}</p><p class="nota">${conImpuesto(NOTA_K)}</p>`
      : "";
  return `<h2>Fórmula polinómica</h2><table><thead><tr><th class="c">Monomio</th><th class="n">Factor</th><th class="c">Índice</th><th class="n">% dentro del monomio</th><th class="c">Símbolo</th><th>Descripción</th></tr></thead>
<tbody>${filas.join("")}<tr class="tot"><td>Suma</td>${celda(numero(suma) === null ? "—" : n4(suma, 3))}<td colspan="4">Estado: ${esc(estado)}</td></tr></tbody></table>${k}`;
}

/** Los subpresupuestos y las partidas de una fórmula, cuando hay varias. */
function comprendidas(sesion: SesionLectura, { formula, partidas = [] }: FormulaPropuesta): string {
  const subps = listaSubpresupuestos(sesion)
    .filter(s => formulaDe(s) === formula)
    .map(s => esc(`${texto(s.cod)} ${texto(s.desc)}`.trim()));
  const codigos = new Set(partidas.map(clave));
  const filas = partidasEnOrden(sesion)
    .filter(p => p.tipo === "Partida" && codigos.has(clave(p.cod)))
    .map(p => `<tr>${textos(p.subp, p.item, p.cod, p.desc)}</tr>`);
  return `<h2>Subpresupuestos y partidas comprendidas en ${esc(formula)}</h2><p style="break-after:avoid">${subps.join("; ") || "—"}</p>
<table>${cabecera(["Subpresupuesto", "Ítem", "Código", "Descripción"], 4)}<tbody>${filas.join("")}</tbody></table>`;
}
