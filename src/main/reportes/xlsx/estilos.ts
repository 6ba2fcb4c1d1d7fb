// Letras, rellenos y formatos de los libros.
import type { Border, Fill, Font } from "exceljs";
import type { Celda, Estilo, Hoja } from "./documento";

/** Texto de los documentos y de sus filas de títulos. */
const TINTA = "FF0F172A";
const AZUL = "FF0E1A3A";
const PIZARRA = "FF1E293B";
const GRIS = "FF334155";

/** Formato de los números por tipo de columna; el cero se ve como una raya. */
export const FMT = {
  num: '#,##0.00;-#,##0.00;"–"',
  num3: "0.000",
  num4: "#,##0.0000",
  pct: "0.00%",
  int: "0",
  fecha: "dd/mm/yyyy",
} as const;
/** Importe de un pie: el cero se escribe. */
export const FMT_PIE = "#,##0.00";

const letra = (size: number, argb?: string, bold = false): Partial<Font> => ({
  name: "Calibri",
  size,
  bold,
  ...(argb && { color: { argb } }),
});
const relleno = (argb: string): Fill => ({ type: "pattern", pattern: "solid", fgColor: { argb } });
const linea = (style: Border["style"]): Partial<Border> => ({ style, color: { argb: PIZARRA } });

export const LETRA = {
  membrete: letra(9.5, TINTA, true),
  titulo: letra(12.5, TINTA, true),
  ident: letra(8.5, GRIS),
  columnas: letra(9, TINTA, true),
  dato: letra(9),
  total: letra(9, undefined, true),
  nota: { ...letra(9), italic: true },
  rotulo: letra(9, AZUL, true),
  bloque: letra(10, AZUL, true),
  letras: letra(8.5, TINTA, true),
  ficha: letra(8.5),
  fichaTotal: letra(8.5, undefined, true),
  fichaGrupo: { ...letra(8.5, undefined, true), italic: true },
  fichaNota: { ...letra(8), italic: true },
} as const;

export const RELLENO = {
  banda: relleno("FFF8FAFC"),
  columnas: relleno("FFEAEFF7"),
  cabecera: relleno("FFDCE4F2"),
  titulo: relleno("FFE3E9F4"),
  subtitulo: relleno("FFEEF2F8"),
} as const;

export const BORDE = {
  encima: { top: linea("thin") },
  debajo: { bottom: linea("thin") },
  ambos: { top: linea("thin"), bottom: linea("thin") },
  cierre: { top: linea("thin"), bottom: linea("medium") },
} as const;

/** En letras minúsculas: las mayúsculas, con que se escriben muchos presupuestos, ocupan un tercio más. */
export const largoVisible = (texto: string): number =>
  texto.length + 0.35 * (texto.match(/\p{Lu}/gu)?.length ?? 0);

/** Las líneas que ocupa un texto en una columna, contando lo que se pierde al no partir palabras. */
export function lineasDe(texto: string, ancho: number): number {
  const caben = Math.max(4, ancho * 1.5 - 4);
  return texto.length * 1.35 <= caben ? 1 : Math.ceil(largoVisible(texto) / caben);
}
/** En puntos. Más de 409 no se admiten. */
export const altoDe = (lineas: number): number => Math.min(409, 5 + 12 * lineas);

/** Cambia solo lo indicado del estilo de una celda. */
export function estilar(celda: Celda, cambios: Estilo): void {
  const alignment = { ...celda.style.alignment, ...cambios.alignment };
  celda.style = { ...celda.style, ...cambios, alignment };
}

/** Las celdas con valor de una fila. */
export function estilarFila(hoja: Hoja, n: number, cambios: Estilo): void {
  const fila = hoja.getRow(n);
  fila.valores.forEach((valor, c) => {
    if (valor !== null) estilar(fila.getCell(c + 1), cambios);
  });
}
