// Quién emite un libro y cómo se identifica cada una de sus hojas.
import { type IdentidadReporte, pieExcel } from "@marevia/shared/texto/membrete";
import type { Hoja, Libro } from "./documento";
import { altoDe, BORDE, LETRA, largoVisible, lineasDe, RELLENO } from "./estilos";
import { leerLogo } from "./logo";

const SEPARADOR = "   ·   ";

export function fijarIdentidadLibro(libro: Libro, identidad: Partial<IdentidadReporte>): string {
  libro.ocultarMarca = Boolean(identidad.ocultarMarcaSoftware);
  libro.company = identidad.membrete?.trim() || (libro.ocultarMarca ? "EXPEDIENTE TÉCNICO" : "Marevia");
  libro.empresaSub = identidad.empresaSub?.trim() ?? "";
  libro.logo = leerLogo(identidad.logoDataUri ?? "");
  return libro.company;
}

/** El nombre de un consorcio taparía el número de página; de más de 255 caracteres, un pie daña el libro. */
function pieDePagina({ workbook: { company, ocultarMarca }, pagina }: Hoja): string {
  const caben = pagina.horizontal ? 95 : 65;
  let nombre = company;
  for (let largo = company.length - 1; largoVisible(nombre) > caben; largo--)
    nombre = `${company.slice(0, largo).trimEnd()}…`;
  return pieExcel(nombre, ocultarMarca);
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
  hoja.pie = pieDePagina(hoja);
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
    fila.height = 21;
    for (let c = 1; c <= ancho; c++)
      fila.getCell(c).style = {
        font: letras[i],
        fill: RELLENO.banda,
        border: bordes[i],
        alignment: { vertical: "middle", wrapText: i !== 1 },
      };
    if (i === 1) fila.getCell(1).value = texto;
    else escribirParrafo(hoja, i + 1, 1, ancho, texto);
  });
  if (libro.logo) hoja.logoEn = Math.max(1.8, ancho - 1.45);
}
