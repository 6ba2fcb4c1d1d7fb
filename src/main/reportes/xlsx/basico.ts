// Las piezas con que se arman los libros del expediente técnico. Una fórmula solo se escribe donde recalcular
// da la misma cifra del motor, que va guardada a su lado.

import { r2 } from "@marevia/shared/base/round";
import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esNumeroFinito, valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import type { Proyecto } from "../../servicios/filas";
import { numero } from "../../servicios/filas";
import type { CeldaFormula, Estilo, Hoja, Libro, OpcionesPagina } from "./documento";
import { altoDe, estilar, estilarFila, FMT, FMT_PIE, LETRA, lineasDe, RELLENO } from "./estilos";
import { doceCifras } from "./hoja";
import { decorarCabeceraHoja, escribirParrafo } from "./identidad";

// ——— Celdas ———

export const fx = (formula: string, result: unknown): CeldaFormula =>
  typeof result === "string" || esNumeroFinito(result) ? { formula, result } : { formula };

const valorCelda = (dato: unknown): string | number | null =>
  typeof dato === "number" ? numero(dato) : valorOMotivo(dato);

export function montoEn(
  hoja: Hoja,
  celda: string,
  formula: string | null,
  cifra: unknown,
  numFmt: string = FMT.num,
): void {
  const destino = hoja.getCell(celda);
  destino.value = formula !== null && esNumeroFinito(cifra) ? fx(formula, cifra) : valorCelda(cifra);
  estilar(destino, { numFmt, font: LETRA.dato });
}

/** El producto como lo redondea la hoja de cálculo, a partir de lo que muestran sus celdas. */
export const productoVisible = (...factores: readonly number[]): number =>
  r2(factores.reduce((producto, x) => producto * doceCifras(x), 1));

/** Una tasa o un coeficiente dentro de una fórmula. */
export const enFormula = (x: number): string => String(doceCifras(x));

/** Una celda de otra hoja. */
export const ref = (hoja: string, celda: string): string => `'${hoja.replaceAll("'", "''")}'!${celda}`;

/** Referencias sumadas; "0" si no hay ninguna. */
export const sumaDe = (terminos: readonly string[]): string => terminos.join("+") || "0";

// ——— Hojas ———

/** Una hoja con su identificación y sus anchos, para escribir en ella desde la fila 5. */
export function cabecera(
  libro: Libro,
  nombre: string,
  titulo: string,
  ident: string,
  anchos: readonly number[],
  pagina: OpcionesPagina = {},
): Hoja {
  const hoja = libro.addWorksheet(nombre, anchos, pagina);
  decorarCabeceraHoja(hoja, titulo, ident, anchos.length);
  return hoja;
}

/** Los textos se separan del número que pueda haber a su izquierda. */
const alineacion = (c: number, esTexto: boolean): Estilo["alignment"] =>
  c === 0 ? { horizontal: "left" } : esTexto ? { horizontal: "left", indent: 1 } : {};

/** Valores seguidos desde la columna A. */
export function escribirFila(hoja: Hoja, fila: number, valores: readonly unknown[], font = LETRA.dato): void {
  valores.forEach((dato, c) => {
    const valor = valorCelda(dato);
    if (valor === null) return;
    const celda = hoja.getRow(fila).getCell(c + 1);
    celda.value = valor;
    celda.style = { font, alignment: alineacion(c, typeof valor === "string") };
  });
}

/** `textos` son las posiciones de las columnas que no llevan números. */
export function filaCab(
  hoja: Hoja,
  fila: number,
  paraPeru: readonly string[],
  textos: readonly number[] = [0],
): void {
  const titulos = paraPeru.map(conImpuesto);
  const lineas = titulos.map((titulo, c) => lineasDe(titulo, hoja.anchoDe(c + 1)));
  hoja.getRow(fila).height = altoDe(Math.max(...lineas));
  titulos.forEach((titulo, c) => {
    const celda = hoja.getRow(fila).getCell(c + 1);
    celda.value = titulo;
    celda.style = {
      font: LETRA.rotulo,
      fill: RELLENO.cabecera,
      alignment: {
        horizontal: "right",
        ...(textos.includes(c) && alineacion(c, true)),
        vertical: "bottom",
        wrapText: true,
      },
    };
  });
}

/** Un texto suelto en la columna A, o en otra. */
export function rotular(hoja: Hoja, fila: number, texto: string, font: Estilo["font"], columna = 1): void {
  const celda = hoja.getRow(fila).getCell(columna);
  celda.value = texto;
  estilar(celda, { font });
}

export const subtitulo = (hoja: Hoja, fila: number, texto: string): void =>
  rotular(hoja, fila, conImpuesto(texto), LETRA.bloque);

/** Una aclaración a lo ancho de la tabla. */
export function nota(hoja: Hoja, fila: number, texto: string, columna = 1): void {
  hoja.getRow(fila).getCell(columna).style = {
    font: LETRA.nota,
    alignment: { wrapText: true, vertical: "top" },
  };
  escribirParrafo(hoja, fila, columna, hoja.columnCount, conImpuesto(texto));
}

// ——— Pies ———

export interface LineaPie<C extends string = string> {
  clave: C;
  rotulo: string;
  /** Recibe la celda de cada línea del pie. */
  formula: (celdas: Readonly<Record<C, string>>) => string | null;
  valor: unknown;
}

/** Una línea por fila: su rótulo en la columna B y su importe en la F. */
export function escribirPie<C extends string>(
  hoja: Hoja,
  primera: number,
  lineas: readonly LineaPie<C>[],
): Readonly<Record<C, string>> {
  const celdas = Object.fromEntries(lineas.map(({ clave }, i) => [clave, `F${primera + i}`])) as Record<
    C,
    string
  >;
  lineas.forEach(({ clave, rotulo, formula, valor }, i) => {
    hoja.getCell(`B${primera + i}`).value = rotulo;
    montoEn(hoja, celdas[clave], formula(celdas), valor, FMT_PIE);
    estilarFila(hoja, primera + i, { font: LETRA.total });
  });
  return celdas;
}

/** La línea donde se firma cuando no hay nombre. */
export const lineaFirma = (nombre: unknown): string => String(nombre ?? "").trim() || "_".repeat(22);

export function firmasHoja(
  hoja: Hoja,
  fila: number,
  obra: Proyecto | null,
  columnas: readonly [residente: string, supervisor: string] = ["B", "H"],
): void {
  const persona = (letra: string, nombre: unknown, cargo: string) => {
    for (const [n, texto] of [lineaFirma(nombre), cargo].entries()) {
      const celda = hoja.getCell(`${letra}${fila + n}`);
      celda.value = texto;
      estilar(celda, { font: LETRA.dato });
    }
  };
  persona(columnas[0], obra?.resp, "Residente de obra");
  persona(columnas[1], obra?.sup, cargoControl(obra));
}
