/*
 * Checks the pieces of the printed expediente one at a time: pie, comparison with the viable
 * investment, identification, gastos generales, subpresupuestos and polynomial formula. Each test
 * builds its own obra and calculates it, so nothing carries over between them. With its default
 * settings that obra has a direct cost of 1,000.00 and a total of 1,357.00, the figures behind
 * most expected values.
 */
import { expect, it } from "vitest";
import type { Proyecto } from "../servicios/filas";
import { hojaResumen } from "../servicios/hoja-resumen";
import { calcular, escribir, obraDeMil } from "../servicios/presupuesto-de-prueba";
import { comparativoViable, htmlPie, identMetrados, identPresupuesto, rotuloIgv } from "./expediente";
import { pdfGastosGenerales, pdfPolinomica, subpresupuestosReporte } from "./expediente-detalle";
import { filasDe } from "./html-de-prueba";

it("el pie omite el costo directo y escribe el total en letras", () => {
  const sesion = obraDeMil();
  const html = htmlPie(hojaResumen(sesion, calcular(sesion)), "S/");
  // Gastos generales being the first row is what proves that the direct cost was left out.
  expect(filasDe(html)[0]).toEqual(["Gastos generales (10.00 %)", "100.00"]);
  expect(html).toContain("SON : MIL TRESCIENTOS CINCUENTA Y SIETE Y 00/100 SOLES");
});

it("el total se compara con la inversión viable", () => {
  const sesion = obraDeMil();
  const hoja = hojaResumen(sesion, calcular(sesion));
  const comparar = (monto_viable: number) => comparativoViable({ monto_viable } as Proyecto, hoja, "S/");
  expect(comparar(0)).toContain("Sin monto de inversión viable registrado");
  // Half a céntimo below the total still counts as within, because 1356.995 rounds to 1,357.00.
  expect(comparar(1356.995)).toContain("está dentro del monto");
  const html = comparar(1000);
  // The excess is 1,357 − 1,000 = 357, measured against the viable amount: 35.70 %.
  expect(html).toContain("supera el monto de inversión viable en 357.00 (35.70 %)");
  expect(filasDe(html)[2]).toEqual(["Total (con IGV)", "1,357.00", "135.70 %", "357.00"]);
});

it("el rótulo del impuesto usa el reparto del año en que empieza el período", () => {
  // The period starts in 2028, which gives 14.5 + 3.5; the two parts still add up to 18.
  const r = calcular(obraDeMil({ inicio: "2028-02-01", igv_detalle: "Sí" }));
  const proyecto = { igv: 0.18, igv_detalle: "Sí" } as Proyecto;
  expect(rotuloIgv(proyecto, r)).toBe("IGV (18 %: IGV 14.5 % + IPM 3.5 %)");
  expect(rotuloIgv({ ...proyecto, igv_detalle: "No" }, r)).toBe("IGV (18 %)");
});

it("la identificación dice qué falta con una raya", () => {
  const sesion = obraDeMil({ codigo: "25", nombre: "Puente", dpto: "Cusco", ubic: "Km 4", moneda: "USD" });
  expect(identPresupuesto(sesion).split("\n")).toEqual([
    "Presupuesto: 25 Puente",
    "Cliente: —     ·     Lugar: Cusco · Km 4",
    "Costo al: —     ·     Moneda: Dólares (US$)",
  ]);
  expect(identMetrados(obraDeMil()).split("\n")[0]).toBe("Proyecto: Sin nombre");
});

it("los gastos generales se listan por tipo; una línea en % muestra su tasa y su base", () => {
  const sesion = obraDeMil();
  escribir(sesion, "gg_desagregado", {
    tipo: "Variable",
    desc: "Residente",
    und: "mes",
    tiempo: 3,
    part: 0.5,
    pu: 40,
  });
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "Seguro",
    und: "%",
    tasa: 0.015,
    base: "Costo directo",
  });
  // This line belongs to pres 050, so it must not be listed and its 9 must not enter the fixed
  // total, which stays at 15.00.
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "De un adicional",
    und: "glb",
    pu: 9,
    pres: "050",
  });
  const html = pdfGastosGenerales(sesion, calcular(sesion));
  expect(html).toContain("Este desagregado es una vista previa");
  // Skips the first heading; the wildcard stands for the heading of the second block. Seguro is
  // 0.015 × 1,000 = 15.00 and Residente 1 × 3 × 0.5 × 40 = 60.00.
  expect(filasDe(html).slice(1, 6)).toEqual([
    ["", "Seguro", "%", "", "", "", "1.5 % Costo directo", "15.00"],
    ["Total de gastos generales fijos", "15.00"],
    expect.anything(),
    ["", "Residente", "mes", "1.00", "3.00", "50 %", "40.00", "60.00"],
    ["Total de gastos generales variables", "60.00"],
  ]);
});

it("el resumen por subpresupuesto suma también lo que no está registrado", () => {
  const sesion = obraDeMil();
  expect(subpresupuestosReporte(sesion, calcular(sesion), "S/")).toEqual({ grupos: [], html: "" });
  const [a, b] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  sesion.db.escribir("partidas", { id: a!.id, subp: "001" });
  // Code 009 is never registered: it gets no group or row, yet its cost stays in the total.
  sesion.db.escribir("partidas", { id: b!.id, subp: "009" });
  escribir(sesion, "subpresupuestos", { cod: "001", desc: "Obra", formula: "F1" });
  const { grupos, html } = subpresupuestosReporte(sesion, calcular(sesion), "S/");
  expect(grupos).toEqual([{ cod: "001", desc: "Obra", cd: 600, ids: new Set([a!.id]) }]);
  // The Total label spans three columns, so its next cells are cost, an empty percentage and the
  // GG of 100.00.
  expect(filasDe(html).map(celdas => celdas.slice(0, 4))).toEqual([
    ["Código", "Subpresupuesto", "Fórmula", "Costo directo (S/)"],
    ["001", "Obra", "F1", "600.00"],
    ["Total", "1,000.00", "", "100.00"],
  ]);
  expect(html).toContain("Pie general:");
});

it("la fórmula escribe un término de K por monomio", () => {
  // With no gastos generales or utility, the single monomio takes the whole coefficient, 1.000.
  const sesion = obraDeMil({ gg: 0, ut: 0 });
  escribir(sesion, "polinomica", { iu: "21", mono: 1 });
  const html = pdfPolinomica(sesion, calcular(sesion));
  // Tags are removed first because K wraps its terms in markup that would split the text.
  expect(html.replace(/<[^>]+>/g, "")).toContain("K = 1.000 × (21r / 21o)");
  expect(html).toContain("Única");
  expect(html).not.toContain("comprendidas en");
});
