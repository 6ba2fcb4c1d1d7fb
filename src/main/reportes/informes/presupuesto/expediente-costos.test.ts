/*
 * Checks the printed unit price analyses, the list of inputs and the full cost file by rendering
 * them to HTML and reading back their titles and rows. Each case prepares a session, wraps it with
 * ctx in the context the report functions expect, and compares the text that comes out. The cases
 * cover the order and naming of sub-budgets, the match between index and section numbers, and
 * totals that must agree across two sections.
 */
import { expect, it } from "vitest";
import { PuenteMotor } from "../../../puente/puente";
import { proyectoDe } from "../../../servicios/filas";
import { agregarPartida, escribir, obraDeMil, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import type { CtxReporte } from "../../contexto";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { cuerpoExpedienteCostos } from "./expediente-costos";
import { cuerpoFichas } from "./fichas";
import { cuerpoInsumos } from "./insumos";

type Obra = ReturnType<typeof obraVacia>;

/**
 * The date is fixed, so results don't depend on the day of the run. Both motor and resultado() use
 * the same engine over the given session. construir rejects, so a report that awaited it would
 * fail here.
 */
function ctx(sesion: Obra, opciones: CtxReporte["opciones"] = {}): CtxReporte {
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => "2026-03-01",
  );
  return {
    ...{
      sesion,
      motor,
      opciones,
      fotos: [],
      np: 1,
      moneda: "S/",
      hoy: "2026-03-01",
      proyecto: proyectoDe(sesion) ?? {},
    },
    resultado: () => motor.resultado(),
    construir: () => Promise.reject(),
  };
}

/** La partida C-1 queda sin subpresupuesto; A-1, en el 002. */
function conSubpresupuestos(): Obra {
  const sesion = obraDeMil();
  // The id is looked up because writing with it changes the existing partida instead of adding
  // another. The non-null assertion relies on obraDeMil containing A-1.
  const { id } = sesion.db.listar("partidas").find(({ cod }) => cod === "A-1")!;
  sesion.db.escribir("partidas", { id, subp: "002", rend_eq: 7 });
  escribir(sesion, "subpresupuestos", { cod: "001", desc: "Obra" }, { cod: "002", desc: "Acabados" });
  return sesion;
}

/**
 * Captures the text of the cell next to Partida up to the first ampersand. In fichas.ts that is
 * the &ensp; between item and description, so "01.01 (C-1)&ensp;…" yields "01.01 (C-1)".
 */
const partidas = (html: string) =>
  [...html.matchAll(/Partida<\/td><td[^>]*>([^&]*)/g)].map(([, item]) => item);

it("los análisis van en el orden de los subpresupuestos y los nombran", () => {
  expect(partidas(cuerpoFichas(ctx(obraDeMil())))).toEqual(["01.01 (C-1)", "02.01 (A-1)"]);
  const html = cuerpoFichas(ctx(conSubpresupuestos()));
  // A-1 moves ahead of C-1, although its item number is higher, because it belongs to a listed
  // sub-budget. C-1 has none, so its item carries no prefix.
  expect(partidas(html)).toEqual(["002 · 02.01 (A-1)", "01.01 (C-1)"]);
  expect(html).toContain("EQ. 7.00");
  expect(partidas(cuerpoFichas(ctx(obraDeMil(), { cod: "A-1" })))).toEqual(["02.01 (A-1)"]);
  expect(() => cuerpoFichas(ctx(obraVacia()))).toThrow("No hay partidas con código para imprimir fichas.");
});

it("los insumos se repiten por subpresupuesto solo cuando los hay", () => {
  // Without sub-budgets there is a single list, and it needs no title to tell it apart.
  expect(titulosDe(cuerpoInsumos(ctx(obraDeMil())))).toEqual([]);
  expect(titulosDe(cuerpoInsumos(ctx(conSubpresupuestos())))).toEqual([
    "Consolidado",
    "Subpresupuesto 001 Obra",
    "Subpresupuesto 002 Acabados",
  ]);
});

it("el expediente de costos numera sus secciones como las anuncia su índice", () => {
  const html = cuerpoExpedienteCostos(ctx(obraDeMil()));
  // The index is an ordered list whose numbers are not in the HTML, so they are added here,
  // counting from 1, to compare with the section titles.
  const indice = [...html.matchAll(/<li>(.*?)<\/li>/g)].map(([, titulo], i) => `${i + 1}. ${titulo}`);
  // Keeps the next comparison meaningful: if neither list were found, two empty arrays would be
  // equal.
  expect(indice.length).toBeGreaterThan(8);
  expect(titulosDe(html).filter(titulo => /^\d/.test(titulo))).toEqual(indice);
  // La hoja resumen ya es su primera sección.
  expect(titulosDe(html)).not.toContain("Hoja resumen");
});

it("el costo por tipo de insumo y la relación de insumos dan el mismo total", () => {
  const sesion = obraDeMil();
  // The product 1.5 × 0.33 is 0.495, which prints as 0.50. Three printed amounts add 1.50, while
  // the unrounded ones add 1.485, so the expected total shows whether rounding came before the
  // sum.
  for (const cod of ["X-1", "X-2", "X-3"])
    agregarPartida(sesion, { item: `03.0${cod.at(-1)}`, cod }, 1.5, 0.33);
  const filas = filasDe(cuerpoExpedienteCostos(ctx(sesion)));
  // The row with 100.00 % is the total of the table by type of input. The one below, with an empty
  // last cell, comes from the list of inputs.
  expect(filas).toContainEqual(["Total", "1,001.50", "100.00 %"]);
  expect(filas).toContainEqual(["Total", "1,001.50", ""]);
});
