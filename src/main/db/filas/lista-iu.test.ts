import { expect, it } from "vitest";
import { completarCatalogoIu, estadoIu, filasCatalogoIu } from "./lista-iu";

const fila = (cod: string, resto = {}) => ({
  id: cod,
  ord: 1,
  cod,
  desc: "mía",
  base: null,
  reagrupa: null,
  ...resto,
});

it("completa la lista sin tocar lo que ya tiene", () => {
  const de1992 = completarCatalogoIu([], "1992");
  expect([de1992.length, de1992.filter(f => f.reagrupa).length]).toEqual([69, 7]);
  const nueva = filasCatalogoIu("2025").map((f, i) => ({ ...f, id: f.cod, ord: i }));
  expect(completarCatalogoIu(nueva, "2025")).toEqual([]);
  expect(completarCatalogoIu(nueva, "1992").map(f => "cod" in f && f.cod)).toEqual([
    "22",
    "23",
    "45",
    "64",
    "69",
    "70",
    "73",
  ]);
  const parcial = completarCatalogoIu([fila(" 21 "), fila("22", { base: "1992" }), fila("X")], "1992");
  expect(parcial.filter(f => "id" in f)).toEqual([
    { id: " 21 ", base: "1992" },
    { id: "22", reagrupa: "21" },
  ]);
});

it.each([
  ["22", null, "2025", "Reagrupado → 21 (base dic. 2025): use 21 en recursos y fórmula"],
  ["22", null, "1992", "Desde enero de 2026 se publica como 21"],
  ["81", null, "2025", ""],
  ["81", null, null, "Solo en la base dic. 2025"],
  ["99", null, "2025", "Fuera del catálogo del INEI"],
  ["99", "21", "1992", "Reagrupado → 21"],
  ["21", "39", "2025", "Reagrupado → 39 (base dic. 2025): use 39 en recursos y fórmula"],
  [" ", "39", "2025", ""],
])("el índice %j reagrupado en %j, en base %s: %j", (cod, reagrupa, base, estado) => {
  expect(estadoIu({ cod, reagrupa }, base)).toBe(estado);
});
