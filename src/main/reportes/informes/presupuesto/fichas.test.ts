/*
 * Checks the HTML of the unit price sheets from hand-made data, with no session or engine. The
 * small builders bloque and ficha set just the amounts that matter to each case, and textos
 * reduces the HTML to its visible text. The cases deal with rounding differences of one cent and
 * with the length up to which a sheet keeps its bloque class.
 */
import type { BloqueFicha, DatosFichaApu } from "@marevia/engine/sheets/ficha-apu";
import { expect, it } from "vitest";
import { fichas } from "./fichas";

/**
 * Tags become bars, and the split swallows bars and surrounding spaces together, so neighbouring
 * cells come out as separate, trimmed strings.
 */
const textos = (html: string) => html.replace(/<[^>]+>/g, "|").split(/[|\s]*\|[|\s]*/);

const bloque = (titulo: string, parciales: number[], subtotal: number | null): BloqueFicha => ({
  tipo: "",
  titulo,
  lineas: parciales.map(parcial => ({
    rec: "R",
    desc: "",
    und: "",
    cuad: null,
    aporte: 1,
    precio: 1,
    parcial,
  })),
  subtotal,
});
const ficha = (bloques: BloqueFicha[], total: number): DatosFichaApu => ({
  ...{ cod: "P1", item: "01", desc: "Muro", und: "m2", rend: 20, jore: 8, met: 3, undPor: "m2" },
  ...{ cu: total, total, bloques, control: "" },
});
/**
 * 140 differs from the 20 in ficha, so the check on MO. and EQ. shows that each yield comes from
 * its own source.
 */
const EXTRAS = { rendEq: new Map([["P1", 140]]), redondeo: "Exacto" };

it("la ficha explica el céntimo que separa lo impreso de su total", () => {
  // Three partials of 10.004 print as 10.00 and add 30.00, one cent below the subtotal of 30.01.
  // That subtotal is in turn one cent below the cost of 30.02, so both adjustment rows appear.
  // EQUIPOS has no lines and a zero subtotal, so it must not print.
  const bloques = [bloque("MATERIALES", [10.004, 10.004, 10.004], 30.01), bloque("EQUIPOS", [], 0)];
  const html = fichas([ficha(bloques, 30.02)], "S/", EXTRAS);
  expect(textos(html).join(" ")).toContain(
    "Ajuste por presentación al céntimo 0.01 Subtotal MATERIALES 30.01",
  );
  expect(textos(html).join(" ")).toContain("entre subtotales y costo unitario 0.01");
  // 0.915 en binario queda un pelo por debajo.
  expect(
    textos(fichas([ficha([bloque("MATERIALES", [0.15 * 6.1], 0.92)], 0.92)], "S/", EXTRAS)).join(" "),
  ).toContain("0.92 Subtotal MATERIALES 0.92");
  expect(html).not.toContain("EQUIPOS");
  expect(html).toContain("MO. 20.00&ensp;EQ. 140.00&ensp;(8.0 h)");
});

it("solo una ficha larga puede partirse entre dos hojas", () => {
  const conLineas = (n: number) =>
    fichas([ficha([bloque("MATERIALES", Array(n).fill(1), n)], n)], "S/", EXTRAS);
  // Heading and subtotal count as two more lines: 22 makes 24, the limit, and 23 makes 25.
  expect([22, 23].map(n => conLineas(n).includes('class="apu-s10 bloque"'))).toEqual([true, false]);
});
