import { expect, it } from "vitest";
import { repartirAncho } from "./anchos";

const COLUMNAS = [
  { campo: "item", ancho: 80, minimo: 48, crece: false },
  { campo: "desc", ancho: 300, minimo: 200, crece: true },
  { campo: "obs", ancho: 260, minimo: 200, crece: true },
];

it.each([
  ["las que crecen se reparten lo que sobra", 914, {}, [80, 400, 400]],
  ["sin lugar para todas, cada una toma su ancho preferido", 500, {}, [80, 300, 260]],
  ["el ancho que puso el usuario no cambia", 914, { desc: 120 }, [80, 120, 680]],
  ["y tampoco cuando todas lo tienen", 914, { desc: 120, obs: 150 }, [80, 120, 150]],
])("%s", (_, disponible, ajustados, anchos) => {
  expect(repartirAncho(COLUMNAS, disponible, new Map(Object.entries(ajustados)))).toEqual(anchos);
});
