// Quién emite un libro y cómo se identifica cada una de sus hojas.
import { type IdentidadReporte, pieExcel } from "../../../common/membrete";
import type { Hoja, Libro } from "./documento";
import { altoDe, BORDE, LETRA, lineasDe, RELLENO } from "./estilos";
import { leerLogo } from "./logo";

const SEPARADOR = "   ·   ";

export function fijarIdentidadLibro(libro: Libro, identidad: Partial<IdentidadReporte>): string {
  libro.ocultarMarca = Boolean(identidad.ocultarMarcaSoftware);
  libro.company = identidad.membrete?.trim() || (libro.ocultarMarca ? "EXPEDIENTE TÉCNICO" : "Marevia");
  libro.empresaSub = identidad.empresaSub?.trim() ?? "";
  libro.logo = leerLogo(identidad.logoDataUri ?? "");
  return libro.company;
}

const MAX_PIE = 255;

/** Un pie más largo daña el libro: se acorta el nombre, que en un consorcio puede ser muy largo. */
function pieDePagina({ company, ocultarMarca }: Libro): string {
  let pie = pieExcel(company, ocultarMarca);
  for (let largo = company.length - 1; pie.length > MAX_PIE; largo--)
    pie = pieExcel(`${company.slice(0, largo).trimEnd()}…`, ocultarMarca);
  return pie;
}

/**
 * Un texto largo a lo ancho de varias columnas, con la altura que necesita: las celdas combinadas no se
 * ajustan solas. Si se saliera de la tabla, agrandaría el área de impresión y achicaría toda la hoja.
 */
export function escribirParrafo(hoja: Hoja, fila: number, desde: number, hasta: number, texto: string): void {
  let ancho = 0;
  for (let c = desde; c <= hasta; c++) ancho += hoja.anchoDe(c);
  const destino = hoja.getRow(fila);
  destino.height = altoDe(lineasDe(texto, ancho));
  destino.getCell(desde).value = texto;
  destino.combinadas = [desde, hasta];
}

/** Las tres filas que identifican la hoja. */
export function decorarCabeceraHoja(hoja: Hoja, titulo: string, ident: string, columnas: number): void {
  const { workbook: libro } = hoja;
  hoja.pie = pieDePagina(libro);
  const ancho = Math.max(4, columnas);
  const textos = [
    [libro.company, libro.empresaSub].filter(Boolean).join(SEPARADOR),
    titulo,
    ident.replace(/\r?\n/g, SEPARADOR),
  ];
  const letras = [LETRA.membrete, LETRA.titulo, LETRA.ident];
  const bordes = [BORDE.encima, {}, BORDE.debajo];
  textos.forEach((texto, i) => {
    const fila = hoja.getRow(i + 1);
    fila.height = [17, 21, 17][i]!;
    for (let c = 1; c <= ancho; c++)
      fila.getCell(c).style = {
        font: letras[i],
        fill: RELLENO.banda,
        border: bordes[i],
        alignment: { vertical: "middle", wrapText: i === 2 },
      };
    fila.getCell(1).value = texto;
  });
  escribirParrafo(hoja, 3, 1, ancho, textos[2]!);
  if (libro.logo) hoja.logoEn = Math.max(1.8, ancho - 1.45);
}
