/*
 * Checks the printed table of resources as plain text, with its tags stripped: the grouping by
 * type, the two-decimal amounts and the total.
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
  expect(texto).toMatch(
    /Equipos y herramientas 2\.00 50\.00% B .* Sin tipo \(revise el recurso\) 1\.01 50\.00% A/,
  );
  // 2.00 + 1.01 = 3.01: the 99 of the row without a code is not counted.
  expect(texto).toContain("Total 3.01");
});
