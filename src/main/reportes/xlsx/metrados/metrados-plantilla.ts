// La plantilla para importar metrados: los encabezados que se reconocen, con un ejemplo resuelto.
import { r2 } from "@marevia/shared/base/round";
import { filaCab, fx, rotular } from "../basico";
import type { Libro, ValorCelda } from "../documento";
import { FMT, LETRA } from "../estilos";
import { EscritorFilas } from "./metrados-celdas";

const COLUMNAS = [
  ["ITEM", 10],
  ["DESCRIPCIÓN", 50],
  ["UND", 7],
  ["N° VECES", 9],
  ["LARGO", 9],
  ["ANCHO", 9],
  ["ALTO", 9],
  ["PARCIAL", 11],
  ["TOTAL", 12],
] as const;
const CABEZA = 4;

/**
 * Null stands for a dimension the work is not measured by, such as the width of a wall in m2.
 */
type Medidas = readonly [n: number, largo: number, ancho: number | null, alto: number | null];
const EJEMPLO: readonly (readonly [
  item: string | null,
  desc: string,
  und?: string | null,
  medidas?: Medidas,
])[] = [
  ["02", "MOVIMIENTO DE TIERRAS"],
  ["02.01", "Excavación de zanjas para cimientos", "m3"],
  [null, "Cimiento corrido"],
  [null, "Ejes 1 y 4", null, [2, 9, 0.6, 1]],
  [null, "Ejes A y C", null, [2, 7.8, 0.6, 1]],
  ["05", "MUROS Y TABIQUES"],
  ["05.01", "Muro de ladrillo KK de soga", "m2"],
  [null, "Eje 1", null, [1, 9, null, 2.4]],
  [null, "Puerta P-1 (descuento)", null, [-2, 0.9, null, 2.1]],
];

/**
 * A null measure counts as 1 and a row without measures gives 0, so [-2, 0.9, null, 2.1] gives
 * -3.78.
 */
const parcialDe = (medidas: Medidas | undefined): number =>
  medidas ? r2(medidas.reduce<number>((p, medida) => p * (medida ?? 1), 1)) : 0;

export function libroPlantilla(libro: Libro): void {
  const h = libro.addWorksheet(
    "Metrados",
    COLUMNAS.map(([, ancho]) => ancho),
  );
  rotular(h, 1, "Plantilla de metrados para importar en Marevia", LETRA.titulo);
  rotular(
    h,
    2,
    "Ítem con unidad = partida; ítem sin unidad = título; fila solo con texto = grupo (piso, eje); valores negativos = descuento. El Parcial y el Total son de control: el programa recalcula.",
    LETRA.nota,
  );
  filaCab(
    h,
    CABEZA,
    COLUMNAS.map(([titulo]) => titulo),
    [0, 1, 2],
  );
  const texto = [undefined, undefined, undefined];
  const escritor = new EscritorFilas(h, [...texto, ...Array(4).fill("General"), FMT.num, FMT.num], 1);
  EJEMPLO.forEach(([item, desc, und = null, medidas], i) => {
    const n = CABEZA + 1 + i;
    const valores: ValorCelda[] = [item, desc, und, ...(medidas ?? [])];
    if (medidas) {
      // Null measures stay out of the formula, in step with parcialDe: row 12 becomes
      // ROUND(D12*E12*G12,2) = 21.6. An empty cell inside the product would turn it into 0.
      const celdas = [..."DEFG"].filter((_, k) => medidas[k] !== null).map(letra => letra + n);
      valores[7] = fx(`ROUND(${celdas.join("*")},2)`, parcialDe(medidas));
    }
    if (und) {
      // A partida owns the rows up to the next one with an item, or up to the end when findIndex
      // gives -1. For 02.01, at i = 1, siguiente is 5: suyas holds three rows and the total is
      // SUM(H7:H9) = 10.8 + 9.36 = 20.16. The group row among them adds 0.
      const siguiente = EJEMPLO.findIndex(([otro], k) => k > i && otro !== null);
      const suyas = EJEMPLO.slice(i + 1, siguiente < 0 ? undefined : siguiente);
      const total = r2(suyas.reduce((suma, [, , , suyas]) => suma + parcialDe(suyas), 0));
      valores[8] = fx(`SUM(H${n + 1}:H${n + suyas.length})`, total);
    }
    // Slots 7 and 8 are set by index, so valores can be short or have holes; the row is padded
    // with null to its nine columns.
    escritor.escribir(
      n,
      item === null ? "dato" : "partida",
      Array.from({ length: 9 }, (_, c) => valores[c] ?? null),
    );
  });
}
