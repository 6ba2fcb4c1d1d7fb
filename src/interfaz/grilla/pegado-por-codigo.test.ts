/*
 * Checks pasting a table whose first column names the rows by item code. Each case goes through
 * pegadoPorCodigo and, if no code is in doubt, on to planPegado, which gives the values per row.
 */
import { leerTabla } from "@marevia/shared/texto/leer-tabla";
import { expect, it } from "vitest";
import { campoDeColumna } from "./campos";
import { lectorDeColumna } from "./celda";
import { planPegado } from "./pegado";
import { pegadoPorCodigo } from "./pegado-por-codigo";
import type { ColumnaGrilla } from "./tipos";

const columnas: ColumnaGrilla[] = [
  { campo: "item", titulo: "Ítem", tipo: "codigo" },
  { campo: "cant", titulo: "Este período", tipo: "num", entrada: true },
  { campo: "saldo", titulo: "Saldo", tipo: "num" },
];
/**
 * Two-character codes become locked titles. 02.01 names both f4 and f5, so it cannot point to one
 * row.
 */
const filas = ["01", "01.01", "01.02", "02", "02.01", "02.01"].map((item, i) => ({
  ...{ id: `f${i}`, item },
  ...(item.length === 2 && { _bloq: true, _tipo: "titulo" }),
}));

/**
 * The expected value is an object of quantities by row id, a list of doubtful codes, or null when
 * the first column is not item codes. Repeating 01.01 in the text is not doubtful, since it names
 * one row.
 */
const CASOS: readonly (readonly [caso: string, texto: string, desde: number, pegado: unknown])[] = [
  ["en otro orden, con su título", "01\t\n01.02\t5\n01.01\t7", 0, { f2: 5, f1: 7 }],
  ["una sola, desde su cantidad", "01.01\t7", 1, { f1: 7 }],
  [
    "uno que no está y uno repetido",
    "01.01\t7\n01.02\t7\n01.01\t1\n09.01\t3\n02.01\t4",
    0,
    ["09.01", "02.01"],
  ],
  ["cifras que no son ítems", "3.5\t7\n4\t8", 1, null],
];

it.each(CASOS)("%s", (_, texto, izquierda, pegado) => {
  // The selection sits on f4, yet the values land on f1 and f2.
  const hallado = pegadoPorCodigo({
    ...{ celdas: leerTabla(texto), filas, columnas, nuevas: null, copiadas: null, sinTitulos: false },
    rango: { arriba: 4, abajo: 4, izquierda, derecha: izquierda },
    lector: columna => lectorDeColumna(campoDeColumna("avances", columna), undefined, ""),
    titulo: ({ titulo }) => titulo,
  });
  if (!hallado || hallado.dudosos.length > 0) return expect(hallado ? hallado.dudosos : null).toEqual(pegado);
  const plan = planPegado(hallado.pedido, hallado.reparto);
  expect(Object.fromEntries(plan.filas.map(({ id, cant }) => [id, cant]))).toEqual(pegado);
});
