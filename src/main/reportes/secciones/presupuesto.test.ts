/*
 * Checks the HTML of the budget, the unit price sheets and the list of resources. Budget tests
 * calculate a small work whose direct cost is 1,000 and read headings, rows or plain text from the
 * result. Sheet and resource tests build their input by hand, with amounts chosen so that rounding
 * to the cent leaves a visible difference.
 */
import type { BloqueFicha, DatosFichaApu } from "@marevia/engine/sheets/ficha-apu";
import type { InsumoCalculado } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { calcular, escribir, obraDeMil } from "../../servicios/presupuesto-de-prueba";
import { filasDe, titulosDe } from "../html-de-prueba";
import { fichas, insumos, presupuesto } from "./presupuesto";

/**
 * Turns tags into separators and swallows the spaces around them, so a test can compare the
 * visible text without depending on the markup.
 */
const textos = (html: string) => html.replace(/<[^>]+>/g, "|").split(/[|\s]*\|[|\s]*/);

/**
 * The arguments between the result and the groups: row types, summary, footer and signatures. With
 * an empty map no row is styled as a title.
 */
const PIEZAS = [new Map(), "<p>resumen</p>", "", ""] as const;

it("con subpresupuestos, cada uno lleva su detalle y nada queda sin imprimir", () => {
  const sesion = obraDeMil();
  const r = calcular(sesion);
  const [a, b] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  // The group holds only the first item, which leaves the second to appear under the heading for
  // items without a subbudget.
  const grupos = [{ cod: "001", desc: "Obra", cd: 600, ids: new Set([a!.id]) }];
  const html = presupuesto(r, ...PIEZAS, grupos, "<p>general</p>");
  expect(titulosDe(html)).toEqual([
    "Hoja resumen general",
    "Hoja resumen",
    "Presupuesto · Subpresupuesto 001 Obra",
    "Presupuesto · Sin subpresupuesto",
  ]);
  // The summary opens the document without this class, so the split gives what precedes the first
  // break, then the group, then the loose items.
  const [, suyo, sueltas] = html.split('<h2 class="salto">');
  expect([suyo!.includes(a!.cod!), suyo!.includes(b!.cod!), sueltas!.includes(b!.cod!)]).toEqual([
    true,
    false,
    true,
  ]);
});

it("el subpresupuesto con una partida sin valor no da por costo la suma de las demás", () => {
  const sesion = obraDeMil();
  const { presupuesto: hoja, ...r } = calcular(sesion);
  const ids = new Set(hoja.detalle.map(({ id }) => id));
  // One row loses its numeric partial while the group still carries cd: 600. The total row must
  // show "Revisar" and not that 600.
  const detalle = hoja.detalle.map(fila => (fila.item === "02.01" ? { ...fila, parc: "Revisar" } : fila));
  const grupos = [{ cod: "001", desc: "Obra", cd: 600, ids }];
  const html = presupuesto({ ...r, presupuesto: { ...hoja, detalle } }, ...PIEZAS, grupos);
  expect(filasDe(html)).toContainEqual(["Costo directo del subpresupuesto 001", "Revisar"]);
});

it("se compara con el contrato solo cuando lo hay", () => {
  const sesion = obraDeMil({ inicio: "2026-01-01" });
  expect(titulosDe(presupuesto(calcular(sesion), ...PIEZAS))).toEqual(["Hoja resumen", "Presupuesto"]);
  // The contract row is 6 units at 90, that is 540. Against an estimate of 1,000 the difference is
  // 540 - 1,000 = -460, as expected below.
  escribir(sesion, "contrato", {
    item: "01.01",
    cod: "C-1",
    desc: "Zapatas",
    und: "und",
    cbase: 6,
    pu: 90,
    origen: "Base",
    estado: "Aprobado",
    fecha: "2026-01-01",
    doc: "C",
  });
  const html = presupuesto(calcular(sesion), ...PIEZAS);
  expect(titulosDe(html).slice(2)).toEqual(["Presupuesto estimado frente al contrato", "Capítulos"]);
  expect(textos(html).join(" ")).toContain("Costo directo 1,000.00 540.00 540.00 -460.00");
});

/**
 * Lines carry only the partial that matters to the test. The subtotal is given apart, so it can
 * differ from the sum of the printed lines.
 */
const bloque = (titulo: string, parciales: number[], subtotal: number | null): BloqueFicha => ({
  tipo: "",
  titulo,
  capacidad: 14,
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
  aviso: "",
});
const ficha = (bloques: BloqueFicha[], total: number): DatosFichaApu => ({
  ...{ cod: "P1", item: "01", desc: "Muro", und: "m2", rend: 20, jore: 8, met: 3, undPor: "m2" },
  ...{ cu: total, total, bloques, control: "" },
});
const EXTRAS = { rendEq: new Map([["P1", 140]]), redondeo: "Exacto" };

it("la ficha explica el céntimo que separa lo impreso de su total", () => {
  // Each line prints as 10.00, so the visible sum is 30.00 against a subtotal of 30.01: an
  // adjustment of 0.01 within the block. The sheet total of 30.02 leaves another 0.01 between
  // subtotals and unit cost.
  const bloques = [bloque("MATERIALES", [10.004, 10.004, 10.004], 30.01), bloque("EQUIPOS", [], 0)];
  const html = fichas([ficha(bloques, 30.02)], "S/", EXTRAS);
  expect(textos(html).join(" ")).toContain(
    "Ajuste por presentación al céntimo 0.01 Subtotal MATERIALES 30.01",
  );
  expect(textos(html).join(" ")).toContain("entre subtotales y costo unitario 0.01");
  // A block with no lines and a zero subtotal is left out entirely, heading included.
  expect(html).not.toContain("EQUIPOS");
  // Labour keeps the sheet's own rate of 20, while equipment takes 140 from the map by item code.
  expect(html).toContain("MO. 20.00&ensp;EQ. 140.00&ensp;(8.0 h)");
});

it("solo una ficha larga puede partirse entre dos hojas", () => {
  const conLineas = (n: number) =>
    fichas([ficha([bloque("MATERIALES", Array(n).fill(1), n)], n)], "S/", EXTRAS);
  // A block counts its lines plus two: 22 + 2 = 24 still fits the limit and stays together, but 23
  // + 2 = 25 does not.
  expect([22, 23].map(n => conLineas(n).includes('class="apu-s10 bloque"'))).toEqual([true, false]);
});

it("los insumos van por tipo, sin los que no tienen código", () => {
  const insumo = (cod: string, tipo: string, costo: number): InsumoCalculado => ({
    ...{ id: cod, cod, desc: cod, tipo, und: "und", iu: "21", cant: 1, precio: costo },
    ...{ costo, inc: 0.5 },
  });
  // The resource without a code costs 99, so including it by mistake would show at once in the
  // total.
  const lista = [insumo("A", "Materiales", 1.005), insumo("B", "Equipo", 2), insumo("", "Equipo", 99)];
  const texto = textos(insumos({ insumos: lista })).join(" ");
  expect(texto).toMatch(
    /Equipos y herramientas 2\.00 50\.00% B .* Sin tipo \(revise el recurso\) 1\.01 50\.00% A/,
  );
  // The total adds the printed amounts, 1.01 + 2.00 = 3.01, so a reader can check it by hand.
  expect(texto).toContain("Total 3.01");
});
