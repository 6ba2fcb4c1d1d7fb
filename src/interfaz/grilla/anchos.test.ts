/*
 * Pins down how the sheet's width is shared out: the exact widths when everything fits, nearly
 * fits or must scroll, which columns stay at the right edge, and how far the sheet travels before
 * they settle. The last tests cover the widths columnaDibujada measures from titles and data,
 * which are the input of that sharing. Most cases use hand-made measurements so that the expected
 * pixels can be worked out on paper.
 */
import { expect, it, vi } from "vitest";
import { columnasDeBorde, medirBordes, repartirAncho } from "./anchos";
import { columnaDibujada } from "./columna-dibujada";
import type { ColumnaGrilla } from "./tipos";

const COLUMNAS = [
  { campo: "item", justo: 60, entero: 60, ancho: 80, crece: false, estrecha: false },
  { campo: "desc", justo: 200, entero: 300, ancho: 300, crece: true, estrecha: false },
  { campo: "und", justo: 40, entero: 45, ancho: 60, crece: false, estrecha: false },
];
/**
 * Width of the row-number strip, added to each available width so that the cases speak only of the
 * data columns.
 */
const NUMERO = 34;

// The minimum widths add up to 300. At 285 the description gives up the missing 15 and stays at
// 185. At 350 there are 50 to spare: und takes the 5 it lacks and the description the other 45. At
// 421, after those 105, the remaining 16 are split 8 and 8 between item and und.
it.each([
  ["si no caben, la hoja se desplaza y solo se cortan los textos largos", 200, {}, [60, 200, 45]],
  ["si por poco no caben, cede la descripción", 285, {}, [60, 185, 40]],
  ["primero se leen enteros los datos cortados, y antes los que por poco no caben", 350, {}, [60, 245, 45]],
  ["después dejan de estar apretadas las demás", 421, {}, [68, 300, 53]],
  ["y lo que queda es de la descripción", 600, {}, [80, 460, 60]],
  ["el ancho que puso el usuario no cambia", 600, { desc: 120 }, [80, 120, 60]],
])("%s", (_, disponible, ajustados, anchos) => {
  expect(repartirAncho(COLUMNAS, NUMERO + disponible, new Map(Object.entries(ajustados)))).toEqual(anchos);
});

it("si por poco no cabe, el estado se resume antes que la descripción", () => {
  const estado = {
    campo: "est",
    justo: 150,
    entero: 150,
    ancho: 150,
    crece: false,
    estrecha: false,
    resumido: 70,
  };
  const anchos = (visible: number) => repartirAncho([...COLUMNAS, estado], NUMERO + visible, new Map());
  // The columns need 450. With 400 the state alone gives up 50; with 360 it gives its whole 80,
  // down to 70, and the description the last 10.
  expect(anchos(400)).toEqual([60, 200, 40, 100]);
  expect(anchos(360)).toEqual([60, 190, 40, 70]);
});

it("si la hoja se desplaza, lo que se ve al abrirla termina en una columna entera", () => {
  const texto = (campo: string, justo: number, entero = justo, estrecha = false) => ({
    campo,
    justo,
    entero,
    ancho: entero,
    crece: false,
    estrecha,
  });
  const columnas = [
    texto("num", 60),
    texto("aprueba", 130, 250),
    texto("doc", 120),
    texto("fecha", 90),
    texto("nota", 130, 260),
    texto("estado", 100),
  ];
  const anchos = (alBorde: number[], visible = 480, de = columnas) =>
    repartirAncho(de, NUMERO + visible, new Map(), alBorde);
  // La fecha no cabe entera: su lugar es de quien aprueba.
  expect(anchos([5])).toEqual([60, 200, 120, 90, 260, 100]);
  // With nothing held at the edge, the first four columns take 400 of 480, and the 80 left, too
  // little for nota, go to aprueba: 130 + 80 = 210.
  expect(anchos([])).toEqual([60, 210, 120, 90, 260, 100]);
  // Nada está cortado, y aun así no asoma media fecha.
  expect(anchos([], 300, columnas.slice(2))).toEqual([165, 135, 260, 100]);
  // Una columna vacía deja su lugar al texto que se cortaría.
  const vacia = texto("asiento", 60, 60, true);
  // Thirty pixels are left and aprueba lacks 120, so the empty column is pushed out of view and
  // its 60 are added: 130 + 90 = 220.
  expect(anchos([], 400, columnas.toSpliced(3, 0, vacia))).toEqual([60, 220, 120, 60, 90, 260, 100]);
});

// Replaces canvas measuring with a width proportional to text length, so results do not depend on
// installed fonts.
vi.stubGlobal("document", {
  createElement: () => ({ getContext: () => ({ measureText: (t: string) => ({ width: t.length * 60 }) }) }),
});
it("a la vista queda lo que la pantalla pide, o si no el estado y los últimos totales", () => {
  const columna = { total: false, aLaVista: undefined };
  const totales = [1, 2, 3, 4].map(() => ({ ...columna, total: true }));
  const estado = { ...columna, resumido: 70 };
  expect(columnasDeBorde(totales)).toEqual([2, 3]);
  expect(columnasDeBorde([...totales.slice(1), { total: true, aLaVista: false }])).toEqual([1, 2]);
  expect(columnasDeBorde([...totales, estado, columna])).toEqual([3, 4]);
  expect(columnasDeBorde([columna, estado, ...totales])).toEqual([1, 5]);
  expect(columnasDeBorde([columna, { ...columna, aLaVista: true }, ...totales, estado])).toEqual([1]);
});

// At 450 the two edge columns add up to 180, exactly the 40 % allowed. The first would end at 500
// and has 80 to its right, so the sheet scrolls 500 + 80 - 450 = 130 before it settles.
it("una columna espera en el borde derecho hasta que la hoja llega a su lugar", () => {
  const anchos = [66, 300, 100, 80, 60];
  const recorridos = (visible: number) =>
    medirBordes(anchos, [2, 3], visible).map(({ salto, derecha, recorrido }) => [salto, derecha, recorrido]);
  expect(recorridos(450)).toEqual([
    [300, 80, 130],
    [0, 0, 130],
  ]);
  expect(recorridos(640).map(([, , recorrido]) => recorrido)).toEqual([0, 0]);
  // Taparían casi toda la hoja: se desplazan como las demás.
  expect(recorridos(300).map(([, , recorrido]) => recorrido)).toEqual([0, 0]);
});

const ancho = (columna: Partial<ColumnaGrilla>, ...valores: string[]) =>
  columnaDibujada(
    { campo: "c", titulo: "C", tipo: "texto", ...columna },
    true,
    "C",
    valores.map((c, i) => ({ id: String(i), c })),
    13,
  ).justo;

it("la descripción toma lo que sus datos piden, y una lista cabe entera desde la primera fila", () => {
  const corta = ancho({ crecer: true }, "Banco de Crédito");
  expect(corta).toBeLessThan(ancho({ crecer: true }, "Concreto f'c=210 kg/cm2 en zapatas y vigas"));
  expect(corta).toBeLessThan(ancho({ crecer: true }));
  const opciones = ["Borrador", "Conforme"];
  expect(ancho({ tipo: "lista", opciones })).toBeGreaterThanOrEqual(
    ancho({ tipo: "lista", opciones }, "Borrador"),
  );
});

it("una columna vacía mide lo que su título", () => {
  const vacia = (titulo: string) =>
    columnaDibujada({ campo: "est", titulo, tipo: "texto" }, false, titulo, [{ id: "1", est: "" }], 13).justo;
  expect(vacia("Observación")).toBeGreaterThan(vacia("Nota"));
});
