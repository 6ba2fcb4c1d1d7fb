// La página A4 en que se imprime todo informe, y cómo se escriben sus cifras, textos y fechas.

import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra } from "@marevia/shared/texto/formato-num";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { escaparHtml } from "@marevia/shared/texto/html";
import { MOTIVO_REVISAR, valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import type { FotoPanel } from "../servicios/galeria/reportes";
import { estilosPagina, GRIS, REGLA_CLARA, TIPOGRAFIA } from "./estilos";

export interface DocumentoReporte {
  titulo: string;
  subtitulo?: string;
  /** HTML ya armado: entra tal cual. */
  cuerpo: string;
  /** Las que muestra el cuerpo. */
  fotos?: readonly FotoPanel[];
  horizontal: boolean;
  /** Una línea por renglón; dentro de cada una, los datos van separados por "  ·  ". */
  identificacion?: string;
  obra: string;
  membrete: string;
  empresaSub: string;
  logoDataUri: string | null;
  ocultarMarcaSoftware: boolean;
  /** Texto del pie de cada hoja, antes de la fecha. */
  pie?: string;
}

/** Direcciones `file:` de la tipografía; lo que falte se escribe con otra. */
export interface Fuentes {
  regular?: string;
  semibold?: string;
}

// ——— Valores ———

/** Texto para HTML; un error del motor se lee como su motivo. */
export const esc = (valor: unknown): string => escaparHtml(String(valorOMotivo(valor) ?? ""));

/** Una cifra con sus decimales. Redondea la forma decimal del número, no la binaria: 1.005 da 1.01. */
export function n4(valor: unknown, decimales = 2, motivo: string = MOTIVO_REVISAR): string {
  if (typeof valor === "string") return esc(valorOMotivo(valor, motivo));
  if (typeof valor !== "number" || !Number.isFinite(valor)) return "";
  return cifra(valor === 0 ? 0 : valor, decimales);
}

/** Una proporción como porcentaje. */
export const pct3 = (valor: unknown, decimales = 2): string =>
  typeof valor === "number" && Number.isFinite(valor) ? `${n4(valor * 100, decimales)}%` : esc(valor);

export const fecha2 = (valor: unknown): string => fechaPe(valor) || esc(valor);

/** Atributo que pinta de rojo la celda de un importe negativo. */
export const cls = (valor: unknown): string => (typeof valor === "number" && valor < 0 ? ' class="neg"' : "");

export const fechaHoyPe = (momento?: Date): string => fechaPe(hoyIso(momento));

// ——— La página ———

export const IDIOMA = "es-PE";

function campoIdentificacion(texto: string): string {
  const i = texto.indexOf(":");
  if (i < 1 || i > 31) return esc(texto);
  const [nombre, dato] = [texto.slice(0, i), texto.slice(i + 1)].map(parte => esc(parte.trim()));
  return `<span class="id-k">${nombre}</span> : <span class="id-v">${dato}</span>`;
}

const formatearIdentS10 = (texto?: string): string =>
  (texto ?? "")
    .split("\n")
    .map(linea =>
      linea
        .split(/\s{2,}·\s{2,}/)
        .map(parte => parte.trim())
        .filter(Boolean)
        .map(campoIdentificacion),
    )
    .filter(campos => campos.length > 0)
    .map(campos =>
      campos.length === 2
        ? `<div class="id-par"><div>${campos[0]}</div><div>${campos[1]}</div></div>`
        : `<div class="id-uno">${campos.join("&nbsp;·&nbsp;")}</div>`,
    )
    .join("");

const nombreMembrete = (membrete: string, ocultarMarcaSoftware = false): string =>
  membrete.trim() || (ocultarMarcaSoftware ? "EXPEDIENTE TÉCNICO" : "Marevia");

/** Para que el nombre y su RUC se partan entre sí antes que por dentro; el punto va solo entre dos de una línea. */
const enPartes = (nombre: string): string =>
  `<div class="emp-partes"><span>${nombre.split(" · ").join("</span><span>")}</span></div>`;

function cajetin(doc: DocumentoReporte): string {
  const { titulo, subtitulo, logoDataUri } = doc;
  const sub = doc.empresaSub.trim();
  const ident = formatearIdentS10(doc.identificacion);
  const logo = logoDataUri ? `<img class="logo-emp" alt="" src="${esc(logoDataUri)}">` : "";
  return `<div class="cajetin-s10"><div class="cajetin-top">
<div class="cajetin-emp">${logo}<div><div class="emp-nom">${enPartes(esc(nombreMembrete(doc.membrete, doc.ocultarMarcaSoftware)))}</div>${sub && `<div class="emp-sub">${esc(sub)}</div>`}</div></div>
<div class="cajetin-tit"><h1>${esc(titulo)}</h1>${subtitulo ? `<div class="sub">${esc(subtitulo)}</div>` : ""}</div>
<div class="cajetin-fec">Fecha : ${fechaHoyPe()}</div></div>${ident && `<div class="ident">${ident}</div>`}</div>`;
}

const POLITICA =
  "default-src 'none'; style-src 'unsafe-inline'; font-src file: data:; img-src data:; base-uri 'none'";

interface Pagina {
  titulo: string;
  /** Hoja de estilos y HTML: entran tal cual. */
  estilos: string;
  cuerpo: string;
}

/** Una página que solo ve sus estilos, su tipografía y las imágenes que lleva dentro. */
export function paginaHtml({ titulo, estilos, cuerpo }: Pagina, fuentes: Fuentes): string {
  const caras = [
    [400, fuentes.regular],
    [600, fuentes.semibold],
  ].flatMap(([peso, url]) =>
    url
      ? `@font-face { font-family: Inter; font-weight: ${peso}; src: url("${url}") format("woff2"); }\n`
      : [],
  );
  return `<!DOCTYPE html>
<html lang="${IDIOMA}"><head><meta charset="UTF-8">
<meta http-equiv="Content-Security-Policy" content="${POLITICA}">
<title>${esc(titulo)}</title>
<style>${caras.join("")}${estilos}</style></head>
<body>${cuerpo}</body></html>`;
}

export function documento(doc: DocumentoReporte, fuentes: Fuentes): string {
  const estilos = estilosPagina(doc.horizontal) + marcoDeHoja(doc.obra, doc.titulo, doc.membrete, doc);
  // Un «%» no empieza línea.
  const cuerpo = (cajetin(doc) + doc.cuerpo).replaceAll(" %", "\u00a0%");
  return paginaHtml({ titulo: doc.titulo, estilos, cuerpo }, fuentes);
}

// ——— Lo que se repite en cada hoja ———

interface OpcionesPie {
  ocultarMarcaSoftware?: boolean;
  /** Texto del pie, antes de la fecha. */
  pie?: string;
}

/** Texto para una hoja de estilos: nada de lo que diga puede cerrar la cadena ni la hoja. */
const cadenaCss = (texto: string): string =>
  `"${texto.replace(/["\\<\s]/g, c => (c === " " ? c : `\\${c.charCodeAt(0).toString(16)} `))}"`;

/** En el margen caben dos líneas: el nombre de una obra pública ocupa varias. */
const MAX_OBRA = 150;

/** El encabezado y el pie de cada hoja, en sus márgenes; llevan la tipografía de la página. */
export function marcoDeHoja(
  obra: string,
  titulo: string,
  membrete: string,
  { ocultarMarcaSoftware, pie }: OpcionesPie = {},
): string {
  const nombre =
    obra.length > MAX_OBRA ? `${obra.slice(0, MAX_OBRA - 1).replace(/[\s,;:.(-]+\S{0,20}$/, "")}…` : obra;
  const caja = (lugar: string, contenido: string, ancho: string, propio = "") =>
    `@${lugar} { content: ${contenido}; width: ${ancho}; color: ${GRIS}; font: 7.3pt ${TIPOGRAFIA}; ${propio} }`;
  const arriba = `vertical-align: bottom; margin-bottom: 7pt; padding-bottom: 2pt; border-bottom: .5pt solid ${REGLA_CLARA};`;
  const abajo = `vertical-align: top; margin-top: 6pt; padding-top: 2pt; border-top: .5pt solid ${REGLA_CLARA};`;
  const numeracion = `${cadenaCss(`${nombreMembrete(membrete, ocultarMarcaSoftware)} · Página `)} counter(page) " de " counter(pages)`;
  const fin = [pie, fechaHoyPe()].filter(Boolean).join("\u2003\u2003");
  return `@page {
${caja("top-left", cadenaCss(nombre), "65%", `${arriba} text-align: left; color: #1e293b; font-weight: 600;`)}
${caja("top-right", cadenaCss(titulo), "35%", `${arriba} text-align: right;`)}
${caja("bottom-left", numeracion, "62%", `${abajo} text-align: left;`)}
${caja("bottom-right", cadenaCss(fin), "38%", `${abajo} text-align: right;`)}
}`;
}
