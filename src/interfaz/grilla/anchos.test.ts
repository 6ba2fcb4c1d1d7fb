import { expect, it, vi } from "vitest";
import { repartirAncho } from "./anchos";
import { columnaDibujada } from "./columna-dibujada";
import type { ColumnaGrilla } from "./tipos";

const COLUMNAS = [
  { campo: "item", justo: 60, entero: 60, ancho: 80, crece: false },
  { campo: "desc", justo: 200, entero: 300, ancho: 300, crece: true },
  { campo: "und", justo: 40, entero: 45, ancho: 60, crece: false },
];
const NUMERO = 34;

it.each([
  ["si no caben, la hoja se desplaza y solo se cortan los textos largos", 200, {}, [60, 200, 45]],
  ["si por poco no caben, cede la descripción", 250, {}, [60, 150, 40]],
  ["primero se leen enteros los datos cortados, y antes los que por poco no caben", 350, {}, [60, 245, 45]],
  ["después dejan de estar apretadas las demás", 421, {}, [68, 300, 53]],
  ["y lo que queda es de la descripción", 600, {}, [80, 460, 60]],
  ["el ancho que puso el usuario no cambia", 600, { desc: 120 }, [80, 120, 60]],
])("%s", (_, disponible, ajustados, anchos) => {
  expect(repartirAncho(COLUMNAS, NUMERO + disponible, new Map(Object.entries(ajustados)))).toEqual(anchos);
});

vi.stubGlobal("document", {
  createElement: () => ({ getContext: () => ({ measureText: (t: string) => ({ width: t.length * 60 }) }) }),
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
