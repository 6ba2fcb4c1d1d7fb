// Lo que comparten las planillas impresas: su estilo, sus firmas y las filas de una partida.
import { numero, vacio } from "@marevia/shared/base/leer";
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import {
  esResta,
  type FilaVistaPlanilla,
  type PlanillaPartida,
} from "../../../servicios/metrados/metrados-vista";
import { firmasRoles } from "../../firmas";
import { Franja, filaFranja } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, textos } from "../../piezas";
import { esDeAcero, type ModeloMetrados, usaMetd } from "./metrados-modelo";
import { type PlanoImpreso, planoImpreso } from "./metrados-plano";

/** Las tablas de planilla siguen a las del presupuesto (`s10-ppto`) y añaden sus filas. */
export const CSS_PLANILLA = `<style>
table.pl { table-layout: fixed; font-size: 7.8pt; }
table.pl :is(th, td) { padding-inline: 3pt; }
table.pl td { overflow-wrap: anywhere; }
table.pl td.n, table.pl td:first-child { overflow-wrap: normal; }
table.pl tr.par > td { border-top: .65pt solid #1e293b; background: #f8fafc; font-weight: 600; }
/* Sus celdas siguientes están vacías: en la hoja vertical cabe en una línea. */
table.pl tr.directo > td { white-space: nowrap; }
table.pl tr.par:not(:last-child) { break-after: avoid; }
table.pl tr.esp { break-after: avoid; }
table.pl tr.esp > td { background: #1e293b; color: #fff; font-weight: 700; }
table.pl tr.grp > td { color: #334155; font-weight: 600; font-style: italic; }
table.pl tr.des > td { color: #b42318; }
table.pl tr.nota > td { color: #526075; font-size: 7.2pt; font-style: italic; }
table.pl tr > td.plano { font-size: 7pt; font-weight: 400; }
table.pl td.s1 { padding-left: 12pt; }
table.pl td.s2 { padding-left: 22pt; }
table.pl small { color: #526075; font-size: inherit; }
h2.esp { color: #1e3a6e; text-transform: uppercase; }
.met-meta { margin-bottom: 5pt; font-size: 8pt; }
.met-firmas { margin-top: 14pt; }
</style>`;

const meta = (esp: string | null, fecha: string): string =>
  `<div class="met-meta"><b>Especialidad:</b> ${esc(esp ?? "Todas")} &nbsp;·&nbsp; <b>Fecha:</b> ${esc(fecha)}</div>`;

export const firmasMetrados = ({ firmas }: ModeloMetrados, esp: string | null): string => {
  const de = (quien: string) => (Object.hasOwn(firmas, quien) ? firmas[quien]!.trim() : "");
  const conNombre = esp !== null && esp !== SIN_ESPECIALIDAD ? ` · ${esp}` : "";
  return firmasRoles(
    [
      { nombre: (esp === null ? "" : de(esp)) || de("General"), rol: `Elaborado por${conNombre}` },
      { nombre: de("Revisado"), rol: "Revisado por" },
    ],
    { clase: "met-firmas" },
  );
};

export const POR_REVISAR = `<span class="rev">Revisar</span>`;
/** Un metrado; lo que el motor no pudo calcular se dice. */
export const metrado = (valor: unknown): string => celda(numero(valor) === null ? POR_REVISAR : n4(valor));

/** Un conteo: sin decimales cuando es entero. */
export const veces = (valor: unknown): string => {
  const n = numero(valor);
  return n === null ? "" : Number.isInteger(n) ? String(n) : n4(n);
};
export const aclarar = (texto: string): string => ` <small>(${esc(texto)})</small>`;
export const nombrada = (fila: FilaVistaPlanilla): string =>
  (esResta(fila) ? "Descuento: " : "") + esc(fila.elem);
export const METRADO_DIRECTO = "Metrado directo (registrado en Partidas y APU)";

const sangria = ({ _nivel }: FilaVistaPlanilla): string => (_nivel === 2 ? "s2" : "s1");

/** Diez celdas: ítem y total quedan vacíos. */
const filaPlanilla = (
  clase: string,
  desc: string,
  medidas: readonly string[],
  parcial: string,
  plano = "<td></td>",
  nivel = "s1",
): string =>
  `<tr${clase && ` class="${clase}"`}><td></td><td class="${nivel}">${desc}</td><td></td>${medidas.map(celda).join("")}${celda(parcial)}<td></td>${plano}</tr>`;
const SIN_MEDIDAS = ["", "", "", ""];

function filaDeGrupo(fila: FilaVistaPlanilla, plano: PlanoImpreso): string {
  const { elem, sector, _mult, _subtotal } = fila;
  const titulo = esc(elem) + (vacio(sector) ? "" : ` · ${esc(sector)}`);
  const grupo = _mult === null || _mult === 1 ? "" : `× ${veces(_mult)}`;
  return filaPlanilla("grp", titulo, [grupo, "", "", ""], n4(_subtotal), plano.celda(fila));
}

function filaMedida(fila: FilaVistaPlanilla, plano: PlanoImpreso): string {
  const { tipo, vinc, factor, _directa, _parcial, _error, largo, ancho, alto } = fila;
  const vinculo = tipo === "Vínculo";
  const conFactor = numero(factor) !== null;
  const nota = vinculo
    ? aclarar(`= ${vinc ?? ""}${conFactor ? ` × ${factor}` : ""}`)
    : _directa
      ? aclarar("cantidad directa")
      : "";
  const suyas = veces(fila.veces) + (conFactor && !vinculo ? ` × ${n4(factor)}` : "");
  const medidas = vinculo || _directa ? ["", "", ""] : [largo, ancho, alto].map(medida => n4(medida));
  const parcial = _parcial === null && _error !== null ? POR_REVISAR : n4(_parcial);
  const clase = esResta(fila) ? "des" : "";
  const desc = nombrada(fila) + nota;
  return filaPlanilla(clase, desc, [suyas, ...medidas], parcial, plano.celda(fila), sangria(fila));
}

/**
 * Las filas de una partida en la tabla de diez columnas: Ítem, Descripción, Und., N° veces, Largo, Ancho, Alto,
 * Parcial, Total y Plano.
 */
export function filasPartida(vista: PlanillaPartida, nodo: { readonly metd: number | null }): string {
  const acero = vista.forma === "acero";
  const plano = planoImpreso(vista.filas);
  const filas = vista.filas.flatMap(fila => {
    if (fila.tipo === "Grupo") return acero ? [] : filaDeGrupo(fila, plano);
    return acero && esDeAcero(fila) ? [] : filaMedida(fila, plano);
  });
  if (usaMetd(vista, nodo))
    filas.unshift(filaPlanilla("directo", METRADO_DIRECTO, SIN_MEDIDAS, n4(nodo.metd)));
  if (vista.forma === "secc")
    filas.unshift(
      `<tr class="nota"><td></td><td colspan="9">Por secciones: Largo = distancia; Ancho y Alto = áreas inicial y final (m2).</td></tr>`,
    );
  const porDiametro = vista.diametros.map(({ lbl, longitud, kgm, peso, legado }) => {
    const origen = `${legado ? "incluye filas anteriores: peso fila por fila; " : ""}ver planilla de acero`;
    const desc = `Acero Ø ${esc(lbl)}: ${n4(longitud)} m × ${n4(kgm, 3)} kg/m${aclarar(origen)}`;
    return filaPlanilla("", desc, SIN_MEDIDAS, n4(peso));
  });
  return [...filas, ...porDiametro].join("");
}

interface TituloImpreso {
  readonly nivel: number;
  readonly item: string;
  readonly desc: string;
}
export const franjaTitulo = ({ nivel, item, desc }: TituloImpreso): Franja =>
  new Franja({ antes: [textos(item)], rotulo: esc(desc), clase: `tit niv${nivel > 1 ? 2 : 1}` });
/** En la tabla de diez columnas. */
export const filaTitulo = (titulo: TituloImpreso): string => filaFranja(franjaTitulo(titulo), 10);

export type CuerpoPlanilla = (modelo: ModeloMetrados, esp: string | null) => string;

export const encabezar = ({ fecha }: ModeloMetrados, esp: string | null): string =>
  CSS_PLANILLA + meta(esp, fecha);
