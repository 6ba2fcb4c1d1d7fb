/*
 * Checks the text of the inputs list: grouping by type, rounding of costs, and what the total says
 * when a price is missing. The rows are built by hand, so no database or engine calculation takes
 * part.
 */
import type { InsumoCalculado } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { insumos } from "./insumos";

it("los insumos van por tipo, sin los que no tienen código", () => {
  const insumo = (cod: string, tipo: string, costo: number): InsumoCalculado => ({
    ...{ id: cod, cod, desc: cod, tipo, und: "und", iu: "21", cant: 1, precio: costo },
    ...{ costo, inc: 0.5 },
  });
  const lista = [insumo("A", "Materiales", 1.005), insumo("B", "Equipo", 2), insumo("", "Equipo", 99)];
  const texto = insumos({ insumos: lista }).replace(/(\s|<[^>]+>)+/g, " ");
  // Equipment comes first although it was entered second, and the type "Materiales" ends up under
  // "Sin tipo".
  expect(texto).toMatch(
    /Equipos y herramientas 2\.00 50\.00% B .* Sin tipo \(revise el recurso\) 1\.01 50\.00% A/,
  );
  // 2.00 + 1.01, the rounded costs; the 99 without code does not count.
  expect(texto).toContain("Total 3.01");
});

it("con un insumo sin precio no hay total que dar", () => {
  const comun = { tipo: "Materiales", und: "und", iu: "21", cant: 1 };
  const lista: InsumoCalculado[] = [
    { ...comun, id: "A", cod: "A", desc: "A", precio: 5, costo: 5, inc: "Revisar" },
    { ...comun, id: "B", cod: "B", desc: "B", precio: "Revisar", costo: "Revisar", inc: "Revisar" },
  ];
  const texto = insumos({ insumos: lista }).replace(/(\s|<[^>]+>)+/g, " ");
  // A single cost in text replaces the sum: a total of 5.00 would hide that B is still unpriced.
  expect(texto).toContain("Total Revisar");
  expect(texto).not.toContain("0.00%");
});
