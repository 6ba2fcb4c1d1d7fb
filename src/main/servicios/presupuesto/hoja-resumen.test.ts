/*
 * Checks the lines that make up the budget's summary sheet, their labels and amounts, and the
 * names read from stored signatures. Most tests start from a budget with a direct cost of 1000,
 * change the project or its sub-budgets, and recalculate before reading the sheet. The amounts are
 * linked, so a different starting cost or rate would alter figures throughout. One test changes
 * the international context, which is shared by the whole module and has to be restored after each
 * test.
 */
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { afterEach, expect, it } from "vitest";
import { agregarPartida, calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { hojaResumen, leerFirmasPresupuesto } from "./hoja-resumen";

// Without this reset, the country set in the tax test would reach the tests that follow and change
// the name of their tax.
afterEach(() => void fijarContextoInternacional());

type Obra = ReturnType<typeof obraDeMil>;
const hoja = (sesion: Obra) => hojaResumen(sesion, calcular(sesion));
/**
 * Filters by the start of the key, so "igv" brings the single tax line or both of its parts, and
 * "gg" also brings the fixed and variable notes.
 */
const lineas = (sesion: Obra, ...claves: string[]) =>
  hoja(sesion)
    .lineas.filter(({ clave }) => claves.some(c => clave.startsWith(c)))
    .map(({ concepto, monto }) => [concepto, monto]);

it("resume el presupuesto de sus partidas a su total", () => {
  expect(hoja(obraDeMil()).lineas.map(({ concepto, monto }) => [concepto, monto])).toEqual([
    ["Costo directo", 1000],
    ["Gastos generales (10.00 %)", 100],
    ["Utilidad (5.00 %)", 50],
    ["Subtotal", 1150],
    ["IGV (18.00 %)", 207],
    ["Presupuesto de obra (cuantía de la contratación)", 1357],
  ]);
});

it("el IGV y el IPM se detallan con el reparto del año del presupuesto y suman el impuesto", () => {
  // For 2026 the split is 15.5 % and 2.5 %. On a subtotal of 1150 that gives 178.25, and the IPM
  // takes the remaining 28.75 of the 207.
  const detallada = { igv_detalle: "Sí", fecha_ppto: "2026-05-01" };
  expect(lineas(obraDeMil(detallada), "igv")).toEqual([
    ["IGV (15.50 %)", 178.25],
    ["IPM (2.50 %)", 28.75],
  ]);
  // At 10 % there is no split even though the detail is requested, because the yearly shares
  // belong to the rate in force.
  expect(lineas(obraDeMil({ ...detallada, igv: 0.1 }), "igv")).toEqual([["IGV (10.00 %)", 115]]);
  expect(lineas(obraDeMil({ igv: 0, igv_motivo: "Exonerado (Ley 27037)" }), "igv")).toEqual([
    ["IGV (0.00 %) · Exonerado (Ley 27037)", 0],
  ]);
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "CO" });
  expect(lineas(obraDeMil(detallada), "igv")).toEqual([["IVA (18.00 %)", 207]]);
});

it("las tasas de un adicional no cambian cómo se lee el pie del expediente", () => {
  const sesion = obraDeMil({ version_calculo: "2", pie_modo: "Pie por subpresupuesto" });
  // Moves the item into the sub-budget 001, so that a rate of its own will have a cost to apply
  // to.
  const [partida] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  sesion.db.escribir("partidas", { id: partida!.id, subp: "001" });
  escribir(sesion, "subpresupuestos", { cod: "001", desc: "Obra", formula: "F1" });
  // This rate of 20 % belongs to an addition. If it counted, the labels of the main budget would
  // change to those of a footer by sub-budget.
  escribir(sesion, "subpresupuestos", {
    cod: "050",
    desc: "Ad",
    tipo: "Adicional",
    doc: "AD-01",
    gg_pct: 0.2,
  });
  agregarPartida(sesion, { item: "09", cod: "X-1", subp: "050" }, 1, 10);
  expect(lineas(sesion, "gg", "ut").map(([concepto]) => concepto)).toEqual([
    "Gastos generales (10.00 %)",
    "Utilidad (5.00 %)",
  ]);
  const propio = sesion.db.listar("subpresupuestos").find(({ cod }) => cod === "001")!;
  // Now a sub-budget of the main budget has its own rate, and the label changes. The 100 is 10 %
  // of 1000; the item of the addition, worth 10, stays out of it.
  sesion.db.escribir("subpresupuestos", { id: propio.id, gg_pct: 0.1 });
  expect(lineas(sesion, "gg")).toEqual([["Gastos generales (por subpresupuesto: 10.00 % del CD)", 100]]);
});

it("los gastos fijos y variables son los que los subpresupuestos desagregan, no los del general", () => {
  const sesion = obraDeMil({
    ...{ version_calculo: "2", pie_modo: "Pie por subpresupuesto", gg_modo: "Desagregado" },
  });
  const partidas = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  for (const { id } of partidas) sesion.db.escribir("partidas", { id, subp: "001" });
  escribir(sesion, "subpresupuestos", { cod: "001", desc: "Obra", formula: "F1", gg_pct: 0.12 });
  // The two lines of the sub-budget add up to 50 + 70 = 120, exactly its 12 % of 1000, and can
  // therefore be shown as parts. The 60 of the main budget must not appear.
  const linea = { und: "glb", cant: 1 };
  escribir(
    sesion,
    "gg_desagregado",
    { ...linea, tipo: "Fijo", desc: "Del expediente", pu: 60 },
    { ...linea, pres: "001", tipo: "Fijo", desc: "Fianza", pu: 50 },
    { ...linea, pres: "001", tipo: "Variable", desc: "Residente", pu: 70 },
  );
  expect(lineas(sesion, "gg")).toEqual([
    ["Gastos generales (por subpresupuesto: 12.00 % del CD)", 120],
    ["    Fijos (5.00 %)", 50],
    ["    Variables (7.00 %)", 70],
  ]);
  // Con una tasa que no sale de su desagregado, no se sabe cuánto es de cada uno.
  const { id } = sesion.db.listar("subpresupuestos").at(-1)!;
  // At 10 % the expense is 100, while the lines still add up to 120. The parts no longer explain
  // the amount, so only the main line remains.
  sesion.db.escribir("subpresupuestos", { id, gg_pct: 0.1 });
  expect(lineas(sesion, "gg")).toHaveLength(1);
});

it("los conceptos fuera de la obra suman al proyecto solo si ninguno falta", () => {
  const sesion = obraDeMil({ area_techada: 3 });
  // 5 % of 1357 is 67.85, and together they make 1424.85. The next concept has a blank
  // description, so it is left out and its 9 is not added.
  escribir(sesion, "ppto_conceptos", { desc: "Supervisión", base: "% del presupuesto de obra", valor: 0.05 });
  escribir(sesion, "ppto_conceptos", { desc: " ", base: "Monto", valor: 9 });
  expect(hoja(sesion)).toMatchObject({
    fuera: [{ concepto: "Supervisión (5.00 %)", monto: 67.85 }],
    totalProyecto: 1424.85,
    m2: { area: 3, total: 452.33, cd: 333.33 },
  });
  // A concept with a description but no value does count as missing, and leaves the project total
  // without a figure instead of showing a partial sum.
  escribir(sesion, "ppto_conceptos", { desc: "Expediente", base: "Monto" });
  expect(hoja(sesion).totalProyecto).toBeNull();
});

it.each([
  ['{"Revisado por":" Ana "}', ["", "Ana", ""]],
  ["no es JSON", ["", "", ""]],
  ["null", ["", "", ""]],
  [null, ["", "", ""]],
])("las firmas guardadas como %s", (valor, nombres) => {
  // Whatever was stored, the three positions come back in order. The text "null" is valid JSON, so
  // it tests a different path from the one that cannot be parsed.
  expect(leerFirmasPresupuesto(valor).map(({ nombre }) => nombre)).toEqual(nombres);
});
