// La planilla de acero: cada elemento con la longitud de sus barras, una columna por diámetro.
import { numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { DIAM_OTRO, etiquetaDiam, ordenDiametro } from "@marevia/shared/metrados/metrados-acero";
import { esResta, type FilaVistaPlanilla } from "../../../servicios/metrados/metrados-vista";
import { esc, n4 } from "../../pagina";
import { celda, num, textos } from "../../piezas";
import { esDeAcero, type PartidaConPlanilla, planillasDeAcero, usaMetd } from "./metrados-modelo";
import {
  aclarar,
  type CuerpoPlanilla,
  encabezar,
  firmasMetrados,
  METRADO_DIRECTO,
  nombrada,
  veces,
} from "./metrados-piezas";
import { planoImpreso } from "./metrados-plano";

/**
 * With no steel items a message takes the place of the sheets, and the signatures are left out
 * too; the heading is printed in both cases.
 */
export const pdfAcero: CuerpoPlanilla = (modelo, esp) => {
  const partidas = planillasDeAcero(modelo, esp);
  const cuerpo =
    partidas.length === 0
      ? "<p>No hay partidas con planilla de acero (unidad kg o plantilla Acero).</p>"
      : partidas.map(planilla).join("") + firmasMetrados(modelo, esp);
  return encabezar(modelo, esp) + cuerpo;
};

/** La distribución de estribos, como la escribe la pantalla. */
const distribucion = ({ dist }: FilaVistaPlanilla): string =>
  vacio(dist) ? "" : aclarar(texto(dist).replace("|", "·"));

/** El peso de lo que no son barras; nulo si algo está por revisar. */
function pesoDirecto({ nodo, vista }: PartidaConPlanilla): { hay: boolean; peso: number | null } {
  // Groups are left out because they are headings, and steel rows because their weight is counted
  // by diameter.
  const directas = vista.filas.filter(fila => fila.tipo !== "Grupo" && !esDeAcero(fila));
  const conMetd = usaMetd(vista, nodo);
  // The quantity entered directly on the item is the starting value of the sum. The non-null
  // assertion relies on usaMetd having confirmed it.
  const suma = directas.reduce((total, { _parcial }) => total + (_parcial ?? 0), conMetd ? nodo.metd! : 0);
  // One row with an error cancels the whole weight: a partial sum would pass for a complete one.
  const mal = directas.some(({ _error }) => _error !== null);
  return { hay: directas.length > 0 || conMetd, peso: mal ? null : r2(suma) };
}

/**
 * Draws the table of one item. Every row must cover the same width: five fixed columns, one per
 * diameter, the total and the drawing.
 */
function planilla(partida: PartidaConPlanilla): string {
  const { nodo, vista } = partida;
  const und = nodo.und ?? "kg";
  // Los diámetros fuera de la tabla comparten columna.
  const diametros = [...new Set(vista.diametros.map(({ diam }) => diam))].sort((a, b) => orden(a) - orden(b));
  // Walks the diameters in the order of the heading, so rows and footers line up under their
  // column.
  const porDiametro = (dato: (diam: string) => string) => diametros.map(diam => celda(dato(diam))).join("");
  // Returns a list because several entries can share a diameter label.
  const resumenDe = (diam: string) => vista.diametros.filter(d => d.diam === diam);

  const plano = planoImpreso(vista.filas);
  const fila = (f: FilaVistaPlanilla): string => {
    const sangria = f._nivel === 2 ? ' class="s1"' : "";
    if (f.tipo === "Grupo") {
      // The multiplier is shown when it changes something; null and 1 are omitted.
      const grupo = f._mult === null || f._mult === 1 ? "" : ` × ${veces(f._mult)}`;
      const longitudes = porDiametro(diam => n4(f._longDiam?.[diam]));
      return `<tr class="grp"><td colspan="5">${esc(f.elem)}${grupo}</td>${longitudes}<td></td>${plano.celda(f)}</tr>`;
    }
    if (!esDeAcero(f)) {
      // "Revisar" replaces the weight when there is an error and no partial figure. With neither,
      // the row carries no note at all.
      const peso = f._parcial === null && f._error !== null ? "Revisar" : `${n4(f._parcial)} ${und}`;
      const nota =
        f._parcial === null && f._error === null
          ? ""
          : aclarar(`${f._directa ? "peso directo" : "otra fila"}: ${peso}`);
      // Takes up everything except the drawing: with three diameters, 6 + 3 columns plus one make
      // the ten of the table.
      return `<tr><td${sangria} colspan="${6 + diametros.length}">${esc(f.elem)}${nota}</td>${plano.celda(f)}</tr>`;
    }
    const barra = f.tipo === "Barra";
    // A bar shows its calculated piece length; the other steel rows show the length entered.
    const pieza = barra ? f._longPieza : f.largo;
    return `<tr${esResta(f) ? ' class="des"' : ""}><td${sangria}>${nombrada(f)}${distribucion(f)}</td>${textos(
      etiquetaDiam(f._diam ?? (barra ? f.diam : DIAM_OTRO), f._kgm ?? f.peso),
    )}${celda(veces(numero(f.veces) ?? 1))}${celda(barra ? veces(numero(f.np) ?? 1) : "")}${
      f._error === null ? num(pieza) : celda('<span class="rev">Revisar</span>')
    }${porDiametro(diam => ((f._diam ?? DIAM_OTRO) === diam ? n4(f._longitud) : ""))}<td></td>${plano.celda(f)}</tr>`;
  };

  const directo = pesoDirecto(partida);
  const pesos = vista.diametros.map(({ peso }) => peso);
  // null marks a weight that could not be obtained, and a single one leaves the bars without a
  // total. The same rule then reaches the item's total through deBarras.
  const deBarras = pesos.includes(null) ? null : r2(pesos.reduce<number>((suma, peso) => suma + peso!, 0));
  // Bars and direct weight are each rounded to two decimals before being added, so the total
  // matches the two figures printed above it: 120.35 + 4.50 = 124.85.
  const total = deBarras === null || directo.peso === null ? null : r2(deBarras + directo.peso);
  const pie = (clase: string, rotulo: string, celdas: string, suma: string) =>
    `<tr class="${clase}"><td colspan="5">${esc(rotulo)}</td>${celdas}${celda(suma)}<td></td></tr>`;
  const vacias = porDiametro(() => "");
  // Adds the entries that share the column. If any lacks a weight the cell stays blank, while the
  // other diameters still show theirs.
  const pesoDe = (diam: string) => {
    const suyos = resumenDe(diam).map(({ peso }) => peso);
    return suyos.includes(null) ? "" : n4(r2(suyos.reduce<number>((suma, peso) => suma + peso!, 0)));
  };
  const totalPartida = pie("par", `Total partida (${und})`, vacias, n4(total));
  // The direct weight and the item total are added when there is something besides bars; otherwise
  // the weight by diameter already ends with the item's total.
  const deDiametros = [
    pie(
      "par",
      "Longitud total por diámetro (m)",
      porDiametro(diam => n4(r2(resumenDe(diam).reduce((suma, { longitud }) => suma + longitud, 0)))),
      "",
    ),
    pie(
      "",
      "Peso nominal (kg/m)",
      porDiametro(diam => pesoNominal(resumenDe(diam))),
      "",
    ),
    pie("par", `Peso por diámetro (${und})`, porDiametro(pesoDe), n4(deBarras)),
    ...(directo.hay
      ? [pie("", `Peso directo / vínculos (${und})`, vacias, n4(directo.peso)), totalPartida]
      : []),
  ];
  // Without diameters the length and weight rows would have no columns to fill, so the total is
  // left alone.
  const pies = diametros.length > 0 ? deDiametros : [totalPartida];
  const cabeza = [
    "<th>Elemento</th>",
    '<th style="width:78pt">Ø</th>',
    ...["N° elem.", "N° piezas", "Long. pieza (m)"].map(t => `<th class="n" style="width:40pt">${t}</th>`),
    ...diametros.map(diam => `<th class="n" style="width:46pt">Ø ${esc(etiquetaDiam(diam))} (m)</th>`),
    `<th class="n" style="width:50pt">Total (${esc(und)})</th>`,
    '<th style="width:52pt">Plano</th>',
  ].join("");
  // Spans the full width, drawing column included, since the quantity belongs to the item and not
  // to a row.
  const metd = usaMetd(vista, nodo)
    ? `<tr><td colspan="${7 + diametros.length}">${METRADO_DIRECTO}${aclarar(`${n4(nodo.metd)} ${und}`)}</td></tr>`
    : "";
  const nota = vista.diametros.some(({ legado }) => legado)
    ? `<div class="nota">Incluye filas de una versión anterior: su peso se calcula fila por fila.</div>`
    : "";
  const deUnPlano = plano.comun && `<div class="met-meta"><b>Plano:</b> ${esc(plano.comun)}</div>`;
  // Entera en una hoja si es corta: su total solo en la siguiente no dice de qué es.
  const caja = vista.filas.length <= FILAS_JUNTAS ? ' class="bloque"' : "";
  return `<section${caja}><h3>${esc(`${nodo.item} ${nodo.desc}`)} (${esc(und)})</h3>${deUnPlano}<table class="pl"><thead><tr>${cabeza}</tr></thead><tbody>${metd}${vista.filas.map(fila).join("")}${pies.join("")}</tbody></table>${nota}</section>`;
}

/**
 * The limit counts every row of the view, groups included: with 10 the sheet is kept together and
 * with 11 it may split.
 */
const FILAS_JUNTAS = 10;

/**
 * The catch-all label is given −1 here instead of being passed to ordenDiametro.
 */
const orden = (diam: string): number => (diam === DIAM_OTRO ? -1 : ordenDiametro(diam));

/** Con varios pesos propios en la misma columna no hay uno que mostrar. */
const pesoNominal = (suyos: readonly { readonly kgm: number }[]): string =>
  suyos.length === 1 ? n4(suyos[0]!.kgm, 3) : "varios";
