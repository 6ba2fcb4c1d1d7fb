/*
 * Renders the budget and its summary by subpresupuesto as HTML and reads titles and table rows
 * back out of it, so the checks are on what gets printed. Each test starts from obraDeMil, edits
 * its rows where the case needs it and then calls calcular, because a result taken before a write
 * doesn't reflect it. Amounts are compared as formatted text, and a cost that can't be given must
 * appear as "Revisar" in each of the reports that shows it.
 */
import { expect, it } from "vitest";
import { insumosPorSubp, redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { operarSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-operar";
import { agregarPartida, calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { insumos } from "./insumos";
import { presupuesto } from "./presupuesto";
import { subpresupuestosReporte } from "./subpresupuestos";

/**
 * Tags become bars, and a run of bars and spaces counts as one separator, so neighbouring cells
 * come out as consecutive texts. Spaces inside a cell survive because a separator needs at least
 * one bar.
 */
const textos = (html: string) => html.replace(/<[^>]+>/g, "|").split(/[|\s]*\|[|\s]*/);

/**
 * Fills the parameters from tipos to firmas, in that order. The const tuple is what lets it be
 * spread into fixed parameters.
 */
const PIEZAS = [new Map(), "<p>resumen</p>", "", ""] as const;

it("con subpresupuestos, cada uno lleva su detalle y nada queda sin imprimir", () => {
  const sesion = obraDeMil();
  const r = calcular(sesion);
  const [a, b] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  // Only the first partida belongs to the group, so the second has to turn up in the table of
  // those without one.
  const grupos = [{ cod: "001", desc: "Obra", cd: 600, ids: new Set([a!.id]) }];
  const html = presupuesto(r, ...PIEZAS, grupos, "<p>general</p>");
  expect(titulosDe(html)).toEqual([
    "Hoja resumen general",
    "Hoja resumen",
    "Presupuesto · Subpresupuesto 001 Obra",
    "Presupuesto · Sin subpresupuesto",
  ]);
  // The two summaries put their class on the div, so the split yields three pieces: both
  // summaries, group 001, and the loose partidas.
  const [, suyo, sueltas] = html.split('<h2 class="salto">');
  expect([suyo!.includes(a!.cod!), suyo!.includes(b!.cod!), sueltas!.includes(b!.cod!)]).toEqual([
    true,
    false,
    true,
  ]);
});

it("mientras a una partida le falte un precio, su subpresupuesto no da por costo la suma de las demás", () => {
  const sesion = obraDeMil();
  operarSubpresupuestos(sesion, { op: "dividir" }, calcular(sesion));
  agregarPartida(sesion, { item: "01.02", cod: "C-2", subp: "001" }, 5, 20);
  const recurso = sesion.db.listado("recursos").find(({ cod }) => cod === "R-C-2")!;
  // Without this price 001 has no complete cost, even though its other partidas still have theirs;
  // 002 keeps its 400.00.
  escribir(sesion, "recursos", { id: recurso.id, precio: null });
  const r = calcular(sesion);
  const { grupos, html } = subpresupuestosReporte(sesion, r, "S/");
  const deInsumos = (cod: string) =>
    filasDe(insumos({ insumos: insumosPorSubp(sesion, r, cod) }, redondeoInsumos(sesion, r, cod))).at(-1);
  expect(filasDe(html).map(celdas => celdas.slice(0, 4))).toEqual([
    ["Código", "Subpresupuesto", "Fórmula", "Costo directo (S/)"],
    ["001", "Estructuras (Estructuras)", "F1", "Revisar"],
    ["002", "Arquitectura (Arquitectura)", "F1", "400.00"],
    ["Total", "Revisar", ""],
  ]);
  expect(filasDe(presupuesto(r, ...PIEZAS, grupos))).toEqual(
    expect.arrayContaining([
      ["Costo directo del subpresupuesto 001", "Revisar"],
      ["Costo directo del subpresupuesto 002", "400.00"],
    ]),
  );
  expect([deInsumos("001"), deInsumos("002")]).toEqual([
    ["Total", "Revisar", ""],
    ["Total", "400.00", ""],
  ]);
  expect(() => operarSubpresupuestos(sesion, { op: "tasasDesagregado" }, r)).toThrow(
    "001 todavía no tiene costo directo",
  );
});

it("se compara con el contrato solo cuando lo hay", () => {
  const sesion = obraDeMil({ inicio: "2026-01-01" });
  expect(titulosDe(presupuesto(calcular(sesion), ...PIEZAS))).toEqual(["Hoja resumen", "Presupuesto"]);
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
  // The contract is 6 × 90 = 540.00 and the estimate 1,000.00, so current minus estimated gives
  // -460.00.
  expect(textos(html).join(" ")).toContain("Costo directo 1,000.00 540.00 540.00 -460.00");
});

it("las filas del resumen por subpresupuesto suman su total, también lo de uno que se borró con partidas y lo que no tiene", () => {
  const sesion = obraDeMil({ gg: 0.1 });
  expect(subpresupuestosReporte(sesion, calcular(sesion), "S/")).toEqual({ grupos: [], html: "" });
  operarSubpresupuestos(sesion, { op: "dividir" }, calcular(sesion));
  // The row goes but its partidas keep the code 002, which is why the summary still lists it as
  // not registered.
  sesion.borrarFilas("subpresupuestos", [sesion.db.listado("subpresupuestos")[1]!.id]);
  agregarPartida(sesion, { item: "03", cod: "S-1" }, 1, 500);
  const { grupos, html } = subpresupuestosReporte(sesion, calcular(sesion), "S/");
  // For 002: 400 of 1,500 is 26.67 %, plus 40 and 20, and 18 % of 460 is 82.80, which makes
  // 542.80. Row 001, left out by the slice, supplies the remaining 814.20 of the total.
  expect(filasDe(html).slice(2)).toEqual([
    ["002", "(no registrado)", "", "400.00", "26.67 %", "40.00", "20.00", "82.80", "542.80"],
    ["Partidas sin subpresupuesto (1)", "500.00", "", "50.00", "25.00", "103.50", "678.50"],
    ["Total", "1,500.00", "", "150.00", "75.00", "310.50", "2,035.50"],
  ]);
  // Partida 03 has no code and falls in no group, though its 500.00 is in the total.
  expect(grupos.map(({ cod, cd, ids }) => [cod, cd, ids.size])).toEqual([
    ["001", 600, 2],
    ["002", 400, 2],
  ]);
});
