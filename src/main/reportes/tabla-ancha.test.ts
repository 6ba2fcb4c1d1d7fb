/*
 * Checks how a wide table is measured, split into blocks of columns and printed. One synthetic
 * table of n periods feeds both the plan, with its inclusive column ranges and font size, and the
 * HTML built from that plan. The expected figures rest on letter widths in em, so changing those
 * widths, the padding or the font limits can move them.
 */
import { expect, it } from "vitest";
import { emCelda, emDe, planBloques, rotuloBloques, type TablaPorBloques, tablaAncha } from "./tabla-ancha";

const periodos = (n: number, filas = 3): TablaPorBloques => {
  const nombres = Array.from({ length: n }, (_, i) => `P${i + 1}`);
  return {
    fijas: [{ th: "<th>Partida</th>", em: emDe("Concreto en zapatas") }],
    cols: nombres.map(p => ({ th: `<th class="n">${p}</th>` })),
    finales: [{ th: "<th>Total</th>" }],
    filas: Array.from({ length: filas }, () => ({
      fijas: "<td>Concreto en zapatas</td>",
      cols: nombres.map(() => '<td class="n">1,234,567.89</td>'),
      finales: ["<td>9,999,999.99</td>"],
    })),
    rotulo: rotuloBloques(nombres),
  };
};

it("mide la línea más ancha de una celda o, si se parte, su palabra más ancha", () => {
  expect(emDe("Ítem 12")).toBeCloseTo(3.87);
  const cabecera = (clase: string) => emCelda(`<th class="${clase}">Costo directo<br>12 &amp; 3</th>`);
  expect(cabecera("n")).toBeCloseTo(emDe("Costo directo") * 1.02);
  expect(cabecera("n env")).toBeCloseTo(emDe("directo") * 1.02);
});

it("lo que cabe va en un bloque, sin rótulo y al tamaño mayor", () => {
  const tabla = periodos(3);
  // The 9.74 em fixed column and four figures of 6.69 em add up to 36.5 em. With 42.5 pt of
  // padding they would allow about 19.5 pt, so the 8.4 cap decides.
  expect(planBloques(tabla)).toEqual({ bloques: [[0, 2]], fuente: 8.4 });
  expect(tablaAncha(tabla)).not.toContain("rotulo-tabla");
});

it("sesenta períodos se reparten en los menos bloques legibles", () => {
  const tabla = periodos(60);
  const { bloques, fuente } = planBloques(tabla);
  expect(fuente).toBeGreaterThanOrEqual(7);
  expect(bloques.flatMap(([d, h]) => Array.from({ length: h - d + 1 }, (_, i) => d + i))).toHaveLength(60);
  // One block fewer would need this many columns in each: 6 blocks give ceil(60 / 5) = 12, and 12
  // beside the total column no longer fit at 7 points.
  const porBloque = Math.ceil(60 / (bloques.length - 1));
  expect(planBloques({ ...tabla, cols: tabla.cols.slice(0, porBloque) }).bloques.length).toBeGreaterThan(1);

  const tablas = tablaAncha(tabla).split('<div class="rotulo-tabla">').slice(1);
  expect(tablas).toHaveLength(bloques.length);
  expect(tablas[0]).toMatch(new RegExp(`^Períodos P1 a P\\d+ \\(parte 1 de ${bloques.length}\\)`));
  expect(tablas.every(html => html.includes("<th>Partida</th>"))).toBe(true);
  expect(tablas.map(html => html.includes("<th>Total</th>"))).toEqual(
    bloques.map((_, i) => i === bloques.length - 1),
  );
});

it("una tabla corta no se parte entre hojas", () => {
  const junta = (filas: number) => tablaAncha(periodos(2, filas)).includes("break-inside:avoid");
  expect([junta(16), junta(17)]).toEqual([true, false]);
});
