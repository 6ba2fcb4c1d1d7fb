/*
 * Checks the polynomial formula from the printed K down to the engine's figures. The sample work
 * is altered through its stored tables and recalculated, which covers one formula, several
 * subpresupuestos under one formula, and two formulas. The last cases look at the calculation
 * directly and not at the HTML.
 */
import { expect, it } from "vitest";
import { calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { pdfPolinomica } from "./polinomica";

it("la fórmula escribe un término de K por monomio", () => {
  // With no general expenses or profit, index 21 carries everything, hence the coefficient 1.000.
  const sesion = obraDeMil({ gg: 0, ut: 0 });
  escribir(sesion, "polinomica", { iu: "21", mono: 1 });
  const html = pdfPolinomica(sesion, calcular(sesion));
  expect(html.replace(/<[^>]+>/g, "")).toContain("K = 1.000 × (21r / 21o)");
  expect(html).toContain("Única");
  // The list of included partidas is for works with several formulas.
  expect(html).not.toContain("comprendidas en");
});

it("la fórmula lleva los gastos generales y la utilidad del presupuesto, también con tasas por subpresupuesto", () => {
  const sesion = obraDeMil({ version_calculo: "2", pie_modo: "Pie por subpresupuesto", gg: 0.3 });
  escribir(sesion, "iu", { cod: "21", desc: "Cemento" }, { cod: "39", desc: "IPC" });
  escribir(
    sesion,
    "subpresupuestos",
    { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.1, ut_pct: 0.05 },
    { cod: "002", desc: "Arquitectura", formula: "F1", gg_pct: 0.2, ut_pct: 0.05 },
  );
  // C-1 goes to 001 and the other partidas to 002; rows without a code are skipped.
  for (const { id, cod } of sesion.db.listado("partidas"))
    if (cod) escribir(sesion, "partidas", { id, subp: cod === "C-1" ? "001" : "002" });
  // Recalculates on every call, so it can be used before and after changing the formulas. Falling
  // back to `[polinomica]` lets one and several formulas be read alike.
  const incidenciaDel39 = () => {
    const { polinomica, polinomicas, presupuesto } = calcular(sesion);
    const { gg, ut, sub } = presupuesto.estimado;
    const formulas = polinomicas ?? [polinomica];
    const general = formulas.map(({ filas }) => filas.find(({ iu }) => iu === "39")!);
    return { general, delPresupuesto: (Number(gg) + Number(ut)) / Number(sub) };
  };
  const { general, delPresupuesto } = incidenciaDel39();
  // Both subpresupuestos share F1, so index 39 must weigh what the budget's general expenses and
  // profit weigh in its subtotal, not the 0.3 of the project.
  expect(general[0]!.inc).toBeCloseTo(delPresupuesto, 9);

  const [, arquitectura] = sesion.db.listado("subpresupuestos");
  escribir(sesion, "subpresupuestos", { id: arquitectura!.id, formula: "F2" });
  const costos = incidenciaDel39().general.map(({ costo }) => Number(costo).toFixed(2));
  // Now each formula takes its own rates: 0.10 + 0.05 over 600 gives 90.00, and 0.20 + 0.05 over
  // 400 gives 100.00.
  expect(costos).toEqual(["90.00", "100.00"]);
});

it("Revisión suma el costo sin índice de todas las fórmulas", () => {
  const sesion = obraDeMil();
  escribir(sesion, "subpresupuestos", { cod: "001", formula: "F1" }, { cod: "002", formula: "F2" });
  for (const { id, cod } of sesion.db.listado("partidas"))
    if (cod) escribir(sesion, "partidas", { id, subp: cod === "C-1" ? "001" : "002" });
  const arquitectura = sesion.db.listado("recursos").find(({ cod }) => cod === "R-A-1")!;
  // Without an index, the cost of this resource has to surface in the check.
  escribir(sesion, "recursos", { id: arquitectura.id, iu: null });
  const sinIndice = calcular(sesion).revision.checks.find(
    ({ comprobacion }) => comprobacion === "Costo de recursos sin IU",
  );
  expect(sinIndice?.resultado).toBe(400);
});
