// Quién emite un libro y cómo se identifica cada una de sus hojas.
import type { Workbook, Worksheet } from "exceljs";
import { type IdentidadReporte, pieExcel } from "../../../common/membrete";
import { altoDe, BORDE, LETRA, lineasDe, RELLENO } from "./estilos";
import { agregarLogo, type Logo, ponerLogo } from "./logo";

interface Identidad {
  membrete: string;
  empresaSub: string;
  /** El del libro, que comparten sus hojas. */
  logo: Logo | null;
  ocultarMarca: boolean;
}
const identidades = new WeakMap<Workbook, Identidad>();

const SEPARADOR = "   ·   ";
const respaldo = (ocultarMarca: boolean): string => (ocultarMarca ? "EXPEDIENTE TÉCNICO" : "Marevia");

export function fijarIdentidadLibro(libro: Workbook, identidad: Partial<IdentidadReporte>): string {
  const ocultarMarca = Boolean(identidad.ocultarMarcaSoftware);
  const membrete = identidad.membrete?.trim() || respaldo(ocultarMarca);
  libro.company = membrete;
  libro.creator = membrete;
  libro.lastModifiedBy = membrete;
  identidades.set(libro, {
    membrete,
    empresaSub: identidad.empresaSub?.trim() ?? "",
    logo: agregarLogo(libro, identidad.logoDataUri?.trim() ?? ""),
    ocultarMarca,
  });
  return membrete;
}

const MAX_PIE = 255;

/** Un pie más largo daña el libro: se acorta el nombre, que en un consorcio puede ser muy largo. */
function pieDePagina({ membrete, ocultarMarca }: Identidad): string {
  let pie = pieExcel(membrete, ocultarMarca);
  for (let largo = membrete.length - 1; pie.length > MAX_PIE; largo--)
    pie = pieExcel(`${membrete.slice(0, largo).trimEnd()}…`, ocultarMarca);
  return pie;
}

/**
 * Un texto largo a lo ancho de varias columnas, con la altura que necesita: las celdas combinadas no se
 * ajustan solas. Si se saliera de la tabla, agrandaría el área de impresión y achicaría toda la hoja.
 */
export function escribirParrafo(
  hoja: Worksheet,
  fila: number,
  desde: number,
  hasta: number,
  texto: string,
): void {
  let ancho = 0;
  for (let c = desde; c <= hasta; c++) ancho += hoja.getColumn(c).width ?? 9;
  hoja.getRow(fila).height = altoDe(lineasDe(texto, ancho));
  hoja.getRow(fila).getCell(desde).value = texto;
  hoja.mergeCells(fila, desde, fila, hasta);
}

/** Las tres filas que identifican la hoja. Los anchos de columna se fijan antes: el logo depende de ellos. */
export function decorarCabeceraHoja(hoja: Worksheet, titulo: string, ident: string, columnas: number): void {
  const identidad = identidades.get(hoja.workbook) ?? {
    membrete: respaldo(false),
    empresaSub: "",
    logo: null,
    ocultarMarca: false,
  };
  hoja.headerFooter.oddFooter = pieDePagina(identidad);
  const ancho = Math.max(4, columnas);
  const textos = [
    [identidad.membrete, identidad.empresaSub].filter(Boolean).join(SEPARADOR),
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
  if (identidad.logo) ponerLogo(hoja, identidad.logo, Math.max(1.8, ancho - 1.45));
}
