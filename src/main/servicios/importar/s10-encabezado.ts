// Lo que está sobre la tabla del presupuesto de S10: los datos de la obra y en qué columna va cada cosa.
import type { HojaLibro } from "../leer-libro";
import { fechaIsoDeValor } from "./s10-celdas";
import type { RevisorS10 } from "./s10-revisor";

const COLUMNAS = { item: 2, desc: 3, und: 4, metrado: 5, pu: 6, parcial: 7 };
type ColumnasS10 = typeof COLUMNAS;

const TITULOS: readonly (readonly [RegExp, keyof ColumnasS10])[] = [
  [/^[íi]tem$/, "item"],
  [/^descrip/, "desc"],
  [/^(unid|und\.?$)/, "und"],
  [/^metrad/, "metrado"],
  [/^(precio|p\.u\.$|pu$)/, "pu"],
  [/^(parcial|subtotal$)/, "parcial"],
];

interface Datos {
  nombre: string;
  subpresupuesto: string;
  ubicacion: string;
  cliente: string;
  fechaPpto: string | null;
}
export interface EncabezadoS10 extends Datos {
  /** Primera fila de la tabla. */
  desde: number;
  columnas: ColumnasS10;
}

/** Cada rótulo, el dato que lo sigue y lo que no puede ser ese dato. */
const ROTULOS: readonly (readonly [
  rotulo: RegExp,
  dato: Exclude<keyof Datos, "fechaPpto">,
  salvo?: RegExp,
])[] = [
  [/^(presupuesto|obra)$/, "nombre", /^presupuesto$/],
  [/^subpresupuesto$/, "subpresupuesto"],
  [/^(ubicaci|lugar$)/, "ubicacion"],
  [/^cliente$/, "cliente", /^costo/],
];
const ROTULO_FECHA = /^(costo al|fecha)/;

const MAX_FILAS = 30;
const MAX_COLUMNAS = 12;

interface TextoDeFila {
  columna: number;
  escrito: string;
  minusculas: string;
}

function textosDe(hoja: HojaLibro, fila: number, revisor: RevisorS10): TextoDeFila[] {
  return Array.from({ length: MAX_COLUMNAS }, (_, i) => revisor.texto(hoja, fila, i + 1)).flatMap(
    (escrito, i) => (escrito ? [{ columna: i + 1, escrito, minusculas: escrito.toLowerCase() }] : []),
  );
}

/** Null si la hoja no tiene una tabla de presupuesto. */
export function leerEncabezado(hoja: HojaLibro, revisor: RevisorS10): EncabezadoS10 | null {
  const datos: Datos = { nombre: "", subpresupuesto: "", ubicacion: "", cliente: "", fechaPpto: null };
  for (let fila = 1; fila <= Math.min(MAX_FILAS, hoja.filas.length); fila++) {
    const textos = textosDe(hoja, fila, revisor);
    const columnas = columnasDe(textos);
    if (columnas) return { ...datos, desde: fila + 1, columnas };
    for (const [i, { minusculas }] of textos.entries()) {
      const valor = textos.slice(i + 1).find(otro => otro.minusculas !== minusculas);
      if (!valor) break;
      const [, dato, salvo] = ROTULOS.find(([rotulo]) => rotulo.test(minusculas)) ?? [];
      if (dato && !salvo?.test(valor.minusculas)) datos[dato] ||= valor.escrito;
      if (ROTULO_FECHA.test(minusculas)) datos.fechaPpto ??= leerFecha(hoja, fila, valor.columna, revisor);
    }
  }
  return null;
}

function columnasDe(textos: readonly TextoDeFila[]): ColumnasS10 | null {
  const es = (titulo: RegExp) => textos.some(({ minusculas }) => titulo.test(minusculas));
  if (!es(/^[íi]tem$/) || !es(/^descrip/)) return null;
  const columnas = { ...COLUMNAS };
  for (const { columna, minusculas } of textos) {
    const [, clave] = TITULOS.find(([titulo]) => titulo.test(minusculas)) ?? [];
    if (clave) columnas[clave] = columna;
  }
  return columnas;
}

function leerFecha(hoja: HojaLibro, fila: number, columna: number, revisor: RevisorS10): string | null {
  const fecha = fechaIsoDeValor(revisor.lector.leer(hoja, fila, columna));
  return revisor.admitido(hoja, fila, "proyecto.fecha_ppto", fecha, revisor.texto(hoja, fila, columna));
}

/** La fecha que acompaña a su rótulo en lo alto de otra hoja. */
export function buscarFecha(hoja: HojaLibro, revisor: RevisorS10): string | null {
  for (let fila = 1; fila <= 10; fila++) {
    for (let columna = 1; columna <= 10; columna++) {
      if (!/fecha|costo al/i.test(revisor.texto(hoja, fila, columna))) continue;
      for (let c = columna + 1; c <= 10; c++) {
        const fecha = leerFecha(hoja, fila, c, revisor);
        if (fecha) return fecha;
      }
    }
  }
  return null;
}
