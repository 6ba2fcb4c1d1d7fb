// El informe como página: la misma se imprime y se muestra antes de exportarla.
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import type {
  BloqueInforme,
  ColumnaBloque,
  Firma,
  ModeloInforme,
  SeccionModelo,
  TablaInforme,
} from "../../puente/informe-residente/bloques";
import { estilosPagina, GRIS, REGLA_CLARA } from "../estilos";
import { hojasFotos, type Imagenes } from "../fotos";
import { atributos, type ColumnaLista, Franja, lista } from "../lista";
import { conMarcas } from "../marcas";
import { esc } from "../pagina";

const AZUL = "#1f56c9";
/** Las tablas hasta este largo van enteras en una página. */
const FILAS_JUNTAS = 6;

/**
 * These rules follow the shared page styles, so at equal specificity they win. pre-line keeps the
 * line breaks inside a text. The section just before the signatures avoids a break after it, so
 * that they don't land alone on a page. The preview hides the index numbers, which come from
 * measuring a printed PDF.
 */
export const CSS_DOC = `${estilosPagina(false)}
.irdoc h2 { margin-top: 10pt; border-bottom-color: ${AZUL}; font-size: 11pt; }
.irdoc h2 > b { color: ${AZUL}; }
.irdoc > section:first-of-type > h2, .irdoc > .salto > h2 { margin-top: 0; }
.irdoc h3 { margin-top: 7pt; }
.irdoc p { white-space: pre-line; text-align: justify; orphans: 3; widows: 3; }
.irdoc td { overflow-wrap: break-word; white-space: pre-line; }
.irdoc td:is(.n, .clave) { white-space: nowrap; }
.irdoc tr.destaca > td { background: #f0f2f6; font-weight: 600; }
.irdoc table.pares td:first-child { width: 50%; font-weight: 400; }
.irdoc table.pares .fuerte > td { font-weight: 600; color: inherit; }
.irdoc tr.vacia > td { font-style: italic; color: ${GRIS}; }
.irdoc dl { margin: 0 0 5pt; }
.irdoc dl > div { margin-bottom: 6pt; break-inside: avoid; }
.irdoc dt { font-size: 9pt; font-weight: 600; }
.irdoc dd { margin: 1pt 0 0; font-size: 9pt; line-height: 1.45; white-space: pre-line; }
.irdoc figure.grafico { margin: 0 0 8pt; break-inside: avoid; }
.irdoc .grafico svg { display: block; width: 100%; border: .4pt solid ${REGLA_CLARA}; }
.irdoc .lugar { margin-top: 10pt; text-align: left; }
.irdoc > section:has(+ section > .bloque > .firmas) { break-after: avoid; }
.portada { break-after: page; }
.portada .marca { display: flex; align-items: center; gap: 9pt; padding-bottom: 8pt; border-bottom: .8pt solid ${AZUL};
  font-size: 8.5pt; font-weight: 600; }
.portada .marca img { max-width: 130pt; max-height: 36pt; }
.portada h1 { margin-top: 62pt; font-size: 19pt; line-height: 1.2; letter-spacing: 0; text-transform: none; }
.portada .periodo { margin: 6pt 0 30pt; font-size: 10.5pt; color: ${GRIS}; }
.portada table { font-size: 9.5pt; }
.portada table td { padding-block: 4pt; }
.indice :is(a, button) { display: flex; align-items: baseline; gap: 5pt; padding-block: 2.2pt; color: inherit; font-size: 9.5pt;
  text-decoration: none; }
.indice i { flex: 1; border-bottom: .8pt dotted ${GRIS}; }
.indice b { font-weight: 400; font-variant-numeric: tabular-nums; }
body:has(.d-previa) { display: block; }
.d-previa .indice b { display: none; }
.indice button { width: 100%; padding-inline: 0; border: 0; background: none; font-family: inherit; text-align: left; cursor: pointer; }
.d-previa > :is(.portada, .salto), .d-previa .hoja-fotos { margin-bottom: 30pt; }
`;

/**
 * paginas is keyed by the section's anchor, sec- plus its clave, and not by the clave alone. A
 * missing map or entry leaves blank room in the index.
 */
export interface OpcionesDocumento {
  identidad: IdentidadReporte;
  /** La página en que empieza cada sección, si ya se conoce. */
  paginas?: ReadonlyMap<string, number>;
  /** Por foto, la imagen que se muestra en lugar de la suya. */
  imagenes?: Imagenes;
  /** Para verlo en pantalla. */
  previa?: boolean;
}

/**
 * An empty part drops out together with its separator. The result is plain text: portada escapes
 * it for HTML and informeWord passes it through limpio.
 */
export const textoMarca = ({ membrete, empresaSub }: IdentidadReporte): string =>
  [membrete, empresaSub].filter(Boolean).join(" · ");

/** El destino de una sección dentro del documento. */
const anclaDe = (clave: string): string => `sec-${clave}`;

// ——— Los bloques ———

export interface CeldaTotal {
  texto: string;
  num: boolean;
  /**
   * Columns covered, from 1 up. Across a row they add up to the number of columns, and the Word
   * table relies on that to add up widths.
   */
  abarca: number;
}

/** Un rótulo ocupa también las columnas de texto vacías que lo siguen. */
export function celdasTotal(total: readonly string[], columnas: readonly ColumnaBloque[]): CeldaTotal[] {
  // With two text columns followed by two num ones, the total ["Total", "", "", "50"] gives three
  // cells: "Total" spanning 2, then an empty num cell and "50", spanning 1 each.
  const celdas: CeldaTotal[] = [];
  columnas.forEach(({ num = false }, i) => {
    // A total shorter than the columns counts as empty from there on, so the row still reaches the
    // last column.
    const texto = total[i] ?? "";
    const previa = celdas.at(-1);
    // Both cells must be text: an empty amount keeps its own cell, so the figures after it stay
    // under their headings. An empty cell absorbs nothing, having no label to stretch.
    if (previa?.texto && !previa.num && !num && !texto) previa.abarca++;
    else celdas.push({ texto, num, abarca: 1 });
  });
  return celdas;
}

function tablaHtml({ titulo, columnas, filas, destacar, total, vacio, nota }: TablaInforme): string {
  const clase = (num?: boolean) => (num ? "n" : "");
  const cuales = columnas.map(({ t, num, ancho }, j): ColumnaLista<readonly string[]> => {
    // La primera, si es angosta, identifica la fila: no se parte.
    const suya = atributos(j === 0 && ancho !== undefined ? "clave" : clase(num));
    const celda = (dato: unknown) => `<td${suya}>${conMarcas(String(dato))}</td>`;
    const forma = { clase: clase(num), estilo: ancho ? `width:${ancho}pt` : "", celda };
    return { titulo: t, dato: fila => fila[j], forma };
  });
  // The first cell is dropped because the Franja below takes total[0] as its rotulo and the
  // remaining cells ready-made. Without a total this result goes unused.
  const [, ...resto] = celdasTotal(total ?? [], columnas).map(
    ({ texto, num, abarca }) =>
      `<td${abarca > 1 ? ` colspan="${abarca}"` : ""}${atributos(clase(num))}>${esc(texto)}</td>`,
  );
  const alFinal = total ? [new Franja({ clase: "tot", rotulo: esc(total[0]), despues: resto })] : [];
  const sinFilas =
    filas.length === 0 ? [new Franja({ clase: "vacia", rotulo: esc(vacio ?? "Sin datos.") })] : [];
  // deFila receives the row and not its index, so the indexes in destacar are turned into the row
  // arrays themselves, which are then compared by identity.
  const destacadas = new Set(destacar?.map(i => filas[i]));
  const tabla = lista(cuales, [...filas, ...sinFilas, ...alFinal], {
    clase: columnas.length > 6 ? "compacta" : "",
    deFila: fila => (destacadas.has(fila) ? "destaca" : ""),
  });
  const html =
    (titulo ? `<h3>${esc(titulo)}</h3>` : "") + tabla + (nota ? `<div class="nota">${esc(nota)}</div>` : "");
  // Data rows alone are counted, without heading, notice or total: 6 rows get the wrapper, 7 go
  // out without it. Title and note stay inside the wrapper with their table.
  return filas.length <= FILAS_JUNTAS ? `<div class="bloque">${html}</div>` : html;
}

/**
 * A blank name becomes a non-breaking space, so its line keeps the height of a text. An empty
 * cargo or extra leaves no span behind.
 */
const firma = ({ nombre, cargo, extra }: Firma): string =>
  `<div class="firma"><div class="espacio"></div><div class="linea">${esc(nombre) || "&nbsp;"}${[cargo, extra]
    .map(linea => (linea ? `<span>${esc(linea)}</span>` : ""))
    .join("")}</div></div>`;

/**
 * The svg goes in as markup, since escaping it would print its source as text. imagenes matters to
 * photo blocks alone.
 */
export function bloqueHtml(bloque: BloqueInforme, imagenes?: Imagenes): string {
  switch (bloque.tipo) {
    case "tabla":
      return tablaHtml(bloque);
    case "pares": {
      // Bold rows are found by their label, so two rows with the same label both turn bold.
      const fuertes = new Set(bloque.fuerte);
      const filas = bloque.filas.map(
        ([rotulo, valor]) =>
          `<tr${fuertes.has(rotulo) ? ' class="fuerte"' : ""}><td>${esc(rotulo)}</td><td>${conMarcas(valor)}</td></tr>`,
      );
      return `<table class="pares bloque"><tbody>${filas.join("")}</tbody></table>`;
    }
    case "parrafos":
      return bloque.textos.map(texto => `<p>${conMarcas(texto)}</p>`).join("");
    case "nota":
      return `<div class="nota">${conMarcas(bloque.texto)}</div>`;
    case "detalle":
      return `<dl>${bloque.items
        .map(
          ({ titulo, texto }) =>
            `<div>${titulo && `<dt>${conMarcas(titulo)}</dt>`}${texto && `<dd>${conMarcas(texto)}</dd>`}</div>`,
        )
        .join("")}</dl>`;
    case "grafico":
      return `<figure class="grafico"><h3>${esc(bloque.titulo)}</h3>${bloque.svg}</figure>`;
    case "fotos":
      return hojasFotos(bloque.fotos, bloque.porPagina, imagenes);
    case "firmas":
      return `<div class="bloque"><p class="lugar">${esc(bloque.lugarFecha)}</p><div class="firmas">${bloque.firmas.map(firma).join("")}</div></div>`;
  }
}

// ——— El documento ———

const dosCifras = "\u2007\u2007";

/** En pantalla es un botón: un enlace muestra su dirección, que ahí no dice nada. */
function indice({ secciones }: ModeloInforme, { paginas, previa }: OpcionesDocumento): string {
  // The anchor is both the link target and the key to the page number. While the number is
  // unknown, two figure spaces, each as wide as a digit, hold its place, so the measuring print in
  // pdfInforme is laid out much like the final one.
  const lineas = secciones.map(({ clave, num, titulo }) => {
    const ancla = anclaDe(clave);
    const linea = `<span>${num}. ${esc(titulo)}</span><i></i><b>${paginas?.get(ancla) ?? dosCifras}</b>`;
    return previa
      ? `<button type="button" value="${ancla}">${linea}</button>`
      : `<a href="#${ancla}">${linea}</a>`;
  });
  return `<h3>Índice</h3><nav class="indice">${lineas.join("")}</nav>`;
}

/**
 * The cover data reuse the pares block. The index needs both the model's flag and at least one
 * section, so its heading is not left over an empty list.
 */
function portada(modelo: ModeloInforme, opciones: OpcionesDocumento): string {
  const { titulo, subtitulo, portada: filas, indice: conIndice, secciones } = modelo;
  const { identidad } = opciones;
  const logo = identidad.logoDataUri ? `<img alt="" src="${esc(identidad.logoDataUri)}">` : "";
  return `<div class="portada"><div class="marca">${logo}<span>${esc(textoMarca(identidad))}</span></div>
<h1>${esc(titulo)}</h1><div class="periodo">${esc(subtitulo)}</div>${bloqueHtml({ tipo: "pares", filas })}${conIndice && secciones.length > 0 ? indice(modelo, opciones) : ""}</div>`;
}

/**
 * One photo block is enough. In HTML it gives the section the class salto; in Word, a page break
 * before its heading.
 */
export const esDeFotos = ({ bloques }: SeccionModelo): boolean =>
  bloques.some(({ tipo }) => tipo === "fotos");

/**
 * The id of each section must match what indice links to and looks up in paginas, so both sides
 * build it with anclaDe.
 */
export function cuerpoInforme(modelo: ModeloInforme, opciones: OpcionesDocumento): string {
  const secciones = modelo.secciones.map(suya => {
    const { clave, num, titulo, bloques } = suya;
    const html = bloques.map(bloque => bloqueHtml(bloque, opciones.imagenes)).join("");
    return `<section id="${anclaDe(clave)}"${esDeFotos(suya) ? ' class="salto"' : ""}><h2><b>${num}.</b> ${esc(titulo)}</h2>${html}</section>`;
  });
  return `<div class="irdoc${opciones.previa ? " d-previa" : ""}">${portada(modelo, opciones)}${secciones.join("")}</div>`;
}
