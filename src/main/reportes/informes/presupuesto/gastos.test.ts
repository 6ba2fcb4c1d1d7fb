/*
 * Checks the printed breakdown of general expenses against small budgets whose results can be
 * worked out by hand. Each case writes expense lines into a test session, calculates the budget
 * and passes that result to pdfGastosGenerales together with the session. The HTML is then read by
 * rows and titles. The cases cover grouping by type, blocks by sub-budget, and when the notice
 * that the breakdown is a preview must appear.
 */
import { f2 } from "@marevia/shared/texto/formato-num";
import { expect, it } from "vitest";
import { calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { obraConDecimales } from "../../xlsx/obra-de-prueba";
import { pdfGastosGenerales } from "./gastos";

it("los gastos generales se listan por tipo; una línea en % muestra su tasa y su base", () => {
  const sesion = obraDeMil();
  // With the quantity shown as 1.00, the partial is 3 × 0.5 × 40 = 60.00. This variable line is
  // written before the fixed one, yet is expected after it, which shows that type decides the
  // order.
  escribir(sesion, "gg_desagregado", {
    tipo: "Variable",
    desc: "Residente",
    und: "mes",
    tiempo: 3,
    part: 0.5,
    pu: 40,
  });
  // A line in % leaves quantity, time and share blank and shows its rate and base instead. The
  // expected 15.00 is 0.015 of a direct cost of 1,000.
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "Seguro",
    und: "%",
    tasa: 0.015,
    base: "Costo directo",
  });
  // This line carries pres "050" and must stay out: with its 9.00 the total of fixed expenses
  // would be 24.00 and not 15.00.
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "De un adicional",
    und: "glb",
    pu: 9,
    pres: "050",
  });
  const html = pdfGastosGenerales(sesion, calcular(sesion));
  expect(html).toContain("Este desagregado es una vista previa");
  // The slice skips the first row. The fourth expected element accepts any row, because what
  // separates the two groups is not under test here.
  expect(filasDe(html).slice(1, 6)).toEqual([
    ["", "Seguro", "%", "", "", "", "1.5 % Costo directo", "15.00"],
    ["Total de gastos generales fijos", "15.00"],
    expect.anything(),
    ["", "Residente", "mes", "1.00", "3.00", "50 %", "40.00", "60.00"],
    ["Total de gastos generales variables", "60.00"],
  ]);
});

it("el desagregado de cada subpresupuesto va en su bloque, y el total es el del presupuesto", () => {
  const sesion = obraConDecimales({ pie_modo: "Pie por subpresupuesto" }, [
    { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.09 },
    { cod: "002", desc: "Arquitectura", formula: "F1", gg_pct: 0.12 },
  ]);
  // The lines the session already had are assigned to 001, so no line is left without a
  // sub-budget. This is the situation in which the preview notice must be absent.
  for (const { id } of sesion.db.listado("gg_desagregado"))
    escribir(sesion, "gg_desagregado", { id, pres: "001" });
  // A monthly line with vinc set to "Sí" and no time of its own. It is the one that could react to
  // the change of term made at the end.
  const mensual = { tipo: "Variable", und: "mes", vinc: "Sí", pu: 40, pres: "001" };
  escribir(sesion, "gg_desagregado", mensual);
  // Both terms start equal, so the later change to plazo alone tells which of the two the
  // breakdown follows.
  escribir(sesion, "proyecto", { id: "proyecto", plazo_orig: 90, plazo: 90 });
  const r = calcular(sesion);
  const html = pdfGastosGenerales(sesion, r);
  const titulos = titulosDe(html);
  expect(titulos.slice(0, 2)).toEqual([
    "I. Gastos generales fijos · 001 Estructuras",
    "II. Gastos generales variables · 001 Estructuras",
  ]);
  expect(html).not.toContain("vista previa");
  const total = filasDe(html).find(([rotulo]) => rotulo === "Total")!;
  // The last cell of the total row must match the general expenses calculated for the budget,
  // formatted with the same function.
  expect(total.at(-1)).toBe(f2(r.presupuesto.estimado.gg));
  // Una ampliación de plazo no encarece el presupuesto.
  escribir(sesion, "proyecto", { id: "proyecto", plazo: 120 });
  // The whole HTML is compared, so a change in any quantity, amount or title after the extension
  // would make this fail.
  expect(pdfGastosGenerales(sesion, calcular(sesion))).toBe(html);
});

it("con tasas por subpresupuesto y un desagregado general, se dice que no es el del presupuesto", () => {
  // Unlike the previous case, the existing expense lines are left as they come, without assigning
  // them to a sub-budget, while each sub-budget has its own rate. The notice is expected even with
  // gg_modo set to "Desagregado".
  const sesion = obraConDecimales({ pie_modo: "Pie por subpresupuesto", gg_modo: "Desagregado" }, [
    { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.09 },
    { cod: "002", desc: "Arquitectura", formula: "F1", gg_pct: 0.12 },
  ]);
  expect(pdfGastosGenerales(sesion, calcular(sesion))).toContain(
    "usa las tasas de gastos generales de cada subpresupuesto (Subpresupuestos). Este desagregado es una vista previa",
  );
});
