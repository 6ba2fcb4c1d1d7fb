// El costo de la hora-hombre de cada categoría, con sus componentes y sus fuentes.
import { f2, porcentaje } from "../../../../common/formato-num";
import { esModoInternacional } from "../../../../common/internacional";
import { enDolares } from "../../../../common/moneda";
import type { SesionLectura } from "../../../db/lectura";
import { numero, proyectoDe, type Registro, texto } from "../../../servicios/filas";
import { AVISO_MONEDA_HH, requiereRevisionMoneda } from "../../../servicios/presupuesto/mano-obra-avisos";
import {
  type ComparacionHh,
  type CostoCategoria,
  calcularManoObra,
  compararHH2026,
} from "../../../servicios/presupuesto/mano-obra-calculo";
import { BASE_POR_DIA } from "../../../servicios/presupuesto/mano-obra-tablas";
import { esc } from "../../pagina";
import { cabecera, celda, textos } from "../../piezas";

export function pdfManoObra(sesion: SesionLectura): string {
  const categorias = sesion.db.listado("mo_categorias");
  const componentes = sesion.db.listado("mo_componentes");
  const costos = calcularManoObra(categorias, componentes);
  if (costos.length === 0) return "<p>La obra no tiene categorías de mano de obra.</p>";
  const proyecto = proyectoDe(sesion);
  const comparables = esModoInternacional() || enDolares(proyecto) ? [] : compararHH2026(categorias, costos);
  return [
    tablaCostos(costos),
    tablaComponentes(componentes),
    notaJornales(categorias),
    requiereRevisionMoneda(proyecto, categorias) ? `<p>${AVISO_MONEDA_HH}</p>` : "",
    comparables.length > 0 ? comparacion(comparables) : "",
  ].join("");
}

function tablaCostos(costos: readonly CostoCategoria[]): string {
  const fila = (rotulo: string, valorDe: (costo: CostoCategoria) => string, total = false) =>
    `<tr${total ? ' class="tot"' : ""}><td>${esc(rotulo)}</td>${costos.map(costo => celda(valorDe(costo))).join("")}</tr>`;
  const componentes = costos[0]!.componentes.map(({ comp }) =>
    fila(comp, costo => f2(costo.componentes.find(otro => otro.comp === comp)?.monto)),
  );
  return `<table>${cabecera(["Concepto", ...costos.map(({ cat }) => cat)], 1)}<tbody>${[
    fila("Jornal básico", ({ jornal }) => f2(jornal)),
    fila("BUC", ({ buc }) => f2(buc)),
    ...componentes,
    fila("Movilidad (por día trabajado)", ({ movilidad }) => f2(movilidad)),
    fila("Costo por día", ({ dia }) => f2(dia), true),
    fila("Jornada (horas)", ({ jornada }) => String(jornada)),
    fila("Costo por hora-hombre", ({ hh }) => f2(hh), true),
  ].join("")}</tbody></table>`;
}

function tablaComponentes(componentes: readonly Registro[]): string {
  const valorDe = ({ base, valor }: Registro) => {
    const v = numero(valor);
    if (v === null) return "sin valor";
    return texto(base) === BASE_POR_DIA ? f2(v) : porcentaje(v);
  };
  const filas = componentes.map(
    c => `<tr>${textos(c.comp, c.base)}${celda(valorDe(c))}${textos(c.aplica, c.fuente)}</tr>`,
  );
  return `<h2>Componentes y fuentes</h2><table class="compacta"><thead><tr><th>Componente</th><th>Se aplica sobre</th><th class="n">Valor</th><th>Categorías</th><th>Fuente</th></tr></thead><tbody>${filas.join("")}</tbody></table>`;
}

function notaJornales(categorias: readonly Registro[]): string {
  const jornales = categorias.map(
    ({ cat, fuente, vigencia }) => `${texto(cat)} ${texto(fuente)} (${texto(vigencia)})`,
  );
  return `<p class="nota">Jornales: ${esc(jornales.join("; "))}. Costo por día = jornal básico + BUC + componentes + movilidad; hh = costo por día ÷ jornada, redondeado al céntimo tras redondear cada componente diario. La plantilla de referencia supone tres hijos para escolaridad y excluye la BAE en categorías básicas. Ajuste los supuestos de su obra. Los componentes sin valor no se suman: regístrelos con su fuente.</p>`;
}

function comparacion(filas: readonly ComparacionHh[]): string {
  const titulos = [
    "Categoría",
    "Día de la obra",
    "Día del ejemplo",
    "HH de la obra",
    "HH del ejemplo",
    "Diferencia por HH",
  ];
  const cuerpo = filas.map(
    f =>
      `<tr><td>${esc(f.cat)}</td>${[f.dia, f.diario, f.hh, f.referencia, f.diferencia].map(v => celda(f2(v))).join("")}</tr>`,
  );
  return `<div class="bloque"><h2>Comparación de la hora-hombre · 2026</h2>
<p>Suplemento Técnico, junio de 2026, p. 50. Ejemplo de edificación con jornada de ocho horas. El costo de la obra conserva sus propios componentes, seguros y redondeo.</p>
<table>${cabecera(titulos, 1)}<tbody>${cuerpo.join("")}</tbody></table>
<p>Contraste Vida Ley, SCTR, escolaridad, overoles y las bases de los aportes con los documentos de la obra. Los valores de ejemplo solo sirven para comparar.</p></div>`;
}
