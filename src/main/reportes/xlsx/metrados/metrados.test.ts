/*
 * Checks the exported metrados workbooks in two ways. The first tests export a small project,
 * recalculate the formulas and compare cells with the program's own figures, so a formula that
 * drifts from the program shows up in distintas. The later ones make the round trip through traer:
 * export, write to disk, read, apply, and compare the quantities before and after. Each test
 * builds its own project in memory, because applying an import changes the project it is given.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { cargarSql } from "../../../db/filas/sqlite";
import type { ObraSesion } from "../../../db/sesion";
import { aplicar, leer } from "../../../servicios/metrados/importar-metrados";
import { calcular, escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { modeloDe, obraConPlanillas } from "../../metrados-de-prueba";
import type { DatosLibro } from "../contexto";
import { libroXlsx } from "../libro";
import { abrirLibro, recalcular } from "../recalculo-de-prueba";

const datosDe = (obra: ObraSesion): DatosLibro => ({
  ident: "Obra: Escuela",
  np: 1,
  filasTabla: tabla => obra.db.listado(tabla),
  tipos: new Map(),
  sesion: obra,
  // A function, so the model is rebuilt from the project's current rows at the moment of the
  // export.
  metrados: () => modeloDe(obra),
});

it("recalculado da las cifras del programa, y lo que está por revisar lo dice", async () => {
  const obra = obraConPlanillas();
  const libro = await abrirLibro(await libroXlsx("metrados", calcular(obra), datosDe(obra)));
  expect(libro.worksheets.map(({ name }) => name)).toEqual(["Planilla", "Acero", "Resumen"]);
  const { formulas, distintas } = recalcular(libro);
  expect(distintas).toEqual([]);
  // Without a floor on the count, an export that had lost its formulas would also give an empty
  // distintas and pass.
  expect(formulas).toBeGreaterThan(25);

  // Totals from column L by description, taken from rows with something in column A. Rows under a
  // partida carry no item, so their group subtotals in the same column stay out.
  const totales = new Map<unknown, unknown>();
  libro.getWorksheet("Planilla")!.eachRow(fila => {
    // A formula cell gives its result; a plain figure or the text "Revisar" has none and gives its
    // value.
    const celda = fila.getCell("L");
    if (fila.getCell("A").value) totales.set(fila.getCell("B").value, celda.result ?? celda.value);
  });
  const esperados = modeloDe(obra).nodos.filter(({ tipo }) => tipo === "Partida");
  // A partida whose met is not a number must show the text in its total, not a 0 that would pass
  // for a real quantity.
  expect(esperados.map(({ desc }) => totales.get(desc))).toEqual(
    esperados.map(({ met }) => (typeof met === "number" ? met : "Revisar")),
  );
  expect(totales.get("MAL")).toBe("Revisar");
  // El vínculo sigue a la partida que copia, aunque esté más abajo.
  expect(libro.getWorksheet("Planilla")!.getCell("H8").formula).toMatch(/^L\d+$/);
});

it("el acero por revisar no deja fórmulas que dependan de sí mismas ni de un texto", async () => {
  const obra = obraVacia();
  escribir(obra, "partidas", { tipo: "Partida", item: "01", cod: "ACE", desc: "Acero", und: "kg" });
  // Two steel rows that cannot be worked out: one has a length but no weight, the other is a
  // deduction with no bars to take it from.
  escribir(
    obra,
    "metrados",
    { par: "ACE", metodo: "Acero", largo: 9, elem: "Sin kg/m" },
    { par: "ACE", tipo: "Barra", diam: "1/2", largo: 5, oper: "Resta", elem: "Más descuento que barras" },
  );
  const libro = await abrirLibro(await libroXlsx("metrados", calcular(obra), datosDe(obra)));
  expect(recalcular(libro)).toEqual({ formulas: 4, distintas: [] });
});

it("las barras de la planilla anterior tienen su longitud, por fino que sea su peso", async () => {
  const obra = obraVacia();
  escribir(obra, "partidas", { tipo: "Partida", item: "01", cod: "ACE", desc: "Acero", und: "kg" });
  escribir(obra, "metrados", { par: "ACE", metodo: "Acero", veces: 2, largo: 9, peso: 1.23456 });
  const libro = await abrirLibro(await libroXlsx("metrados", calcular(obra), datosDe(obra)));
  const hoja = libro.getWorksheet("Acero")!;
  // 2 times 9 m gives 18 m, and 18 × 1.23456 = 22.22208, which the total shows as 22.22. The
  // length is checked apart from the weight, so the long decimals of the one cannot disturb the
  // other.
  expect(hoja.getCell("F7").result).toBe(18);
  expect(["H5", "H10"].map(celda => hoja.getCell(celda).result ?? hoja.getCell(celda).value)).toEqual([
    "Total (kg)",
    22.22,
  ]);
});

it("cada subpresupuesto se nombra también en el resumen, donde sus ítems vuelven a empezar", async () => {
  const obra = obraVacia();
  // Both partidas share item 01 and quantity 5; just their subpresupuesto and description tell
  // them apart.
  const partida = { tipo: "Partida", item: "01", und: "m2", metd: 5 };
  escribir(obra, "subpresupuestos", { cod: "001", desc: "Losas" }, { cod: "002", desc: "Muros" });
  escribir(
    obra,
    "partidas",
    { ...partida, cod: "A", desc: "Losa", subp: "001" },
    { ...partida, cod: "B", desc: "Muro", subp: "002" },
  );
  const libro = await abrirLibro(await libroXlsx("metrados", calcular(obra), datosDe(obra)));
  const resumen = libro.getWorksheet("Resumen")!;
  expect([6, 7, 8, 9].map(n => resumen.getCell(`B${n}`).value)).toEqual([
    "Subpresupuesto 001 · Losas",
    "Losa",
    "Subpresupuesto 002 · Muros",
    "Muro",
  ]);
});

/** Exporta un libro de una obra y lo trae a otra, o a la misma. */
async function traer(
  vista: "metrados" | "plantilla_metrados",
  de: ObraSesion,
  a: ObraSesion,
  pedido: object = {},
  entretanto = () => {},
) {
  const bytes = await libroXlsx(vista, calcular(de), datosDe(de));
  // Runs once the bytes are fixed and before they are read, so a test can change the project
  // between export and import.
  entretanto();
  // leer takes a path, so the workbook goes through a temporary folder. It can be removed before
  // aplicar, which works from the token that leer returned.
  const carpeta = mkdtempSync(join(tmpdir(), "planilla-"));
  const ruta = join(carpeta, "Metrados.xlsx");
  writeFileSync(ruta, bytes);
  const leida = await leer(a, await cargarSql(), { ruta });
  rmSync(carpeta, { recursive: true });
  if (leida.tipo !== "planilla") throw new Error("Se esperaba una planilla.");
  const { token, hoja, encabezado } = leida;
  const { fila: filaEncabezado, mapeo } = encabezado!;
  // pedido is spread last, so a test can add options or override what the reading proposed.
  await aplicar(a, { token, hoja, filaEncabezado, mapeo, ...pedido });
  return bytes;
}
const metrados = (obra: ObraSesion) =>
  modeloDe(obra).nodos.map(({ item, subp, desc, met }) => [subp, item, desc, met]);

describe("la planilla exportada vuelve con las mismas cantidades", () => {
  /** Como la obra de siempre, con dos subpresupuestos que numeran desde 01 y repiten sus nombres. */
  function conSubpresupuestos(): ObraSesion {
    const obra = obraConPlanillas();
    escribir(obra, "subpresupuestos", { cod: "001", desc: "Bloque A" }, { cod: "002", desc: "Bloque B" });
    // Writing with an existing id updates that partida: items that start with 01 go to the first
    // block, the others to the second.
    for (const { id, item } of obra.db.listado("partidas"))
      escribir(obra, "partidas", { id, subp: item!.startsWith("01") ? "001" : "002" });
    for (const [cod, subp] of [
      ["X1", "001"],
      ["X2", "002"],
    ] as const) {
      // Both blocks get the same item, description and group name, with 3 in one and 4 in the
      // other. If the import matched by item or name alone, the quantities would cross and the
      // comparison would fail.
      escribir(obra, "partidas", { tipo: "Partida", item: "01.09", cod, desc: "Puertas", und: "und", subp });
      escribir(obra, "metrados", { id: cod, par: cod, tipo: "Grupo", elem: "Piso 1" });
      escribir(obra, "metrados", { par: cod, tipo: "Fila", grupo: cod, cdir: cod === "X1" ? 3 : 4 });
    }
    return obra;
  }

  // The table passes the builders, not built projects, so each case starts from fresh data.
  it.each([
    ["con grupos, factores, secciones y acero", obraConPlanillas],
    ["con subpresupuestos", conSubpresupuestos],
  ])("a la misma obra, %s", async (_, armar) => {
    const obra = armar();
    const antes = metrados(obra);
    await traer("metrados", obra, obra, { existentes: "reemplazar" });
    expect(metrados(obra)).toEqual(antes);
  });

  it("el acero que no cambió conserva sus barras", async () => {
    const obra = obraVacia();
    escribir(obra, "partidas", { tipo: "Partida", item: "01", cod: "ACE", desc: "Acero", und: "kg" });
    escribir(
      obra,
      "metrados",
      { id: "g", par: "ACE", tipo: "Grupo", elem: "Zapatas", veces: 2 },
      { id: "a", par: "ACE", tipo: "Barra", grupo: "g", diam: "1/2", largo: 5.25 },
      { id: "b", par: "ACE", tipo: "Barra", diam: "3/8", largo: 3 },
      { par: "ACE", tipo: "Fila", cdir: 7, elem: "Alambre" },
    );
    const antes = metrados(obra);
    await traer("metrados", obra, obra, { existentes: "reemplazar" });
    // Rows without elem are listed by id, so "a" and "b" in the result prove that the original
    // bars survived and were not replaced by a summary row.
    const quedan = () => obra.db.listado("metrados").map(({ id, elem }) => elem ?? id);
    expect([metrados(obra), quedan()]).toEqual([antes, ["Zapatas", "a", "b", "Alambre"]]);
    // De un diámetro que ya pesa otra cosa vale lo que trae el libro.
    await traer("metrados", obra, obra, { existentes: "reemplazar" }, () => {
      // Bar b grows from 3 to 4 after the export, so its diameter no longer weighs what the
      // workbook says. It gives way to one row with the workbook's weight, while bar a, unchanged,
      // stays.
      escribir(obra, "metrados", { id: "b", largo: 4 });
    });
    expect(metrados(obra)).toEqual(antes);
    expect(quedan()).toEqual(["Zapatas", "a", expect.stringContaining("Barras Ø 3/8"), "Alambre"]);
  });

  it("a otra obra", async () => {
    const [obra, otra] = [obraConPlanillas(), obraVacia()];
    // The target starts empty, so no choice about existing rows is passed.
    await traer("metrados", obra, otra);
    expect(metrados(otra)).toEqual(metrados(obra));
  });
});

it("la plantilla que se exporta se importa con las cantidades de su ejemplo", async () => {
  const obra = obraVacia();
  const bytes = await traer("plantilla_metrados", obra, obra);
  // Four partials and two totals make the 6 formulas.
  expect(recalcular(await abrirLibro(bytes))).toEqual({ formulas: 6, distintas: [] });
  // The example's items 02 and 05 come back renumbered as 01 and 02. The quantities are 10.8 +
  // 9.36 = 20.16 and 21.6 - 3.78 = 17.82, the second with its door deducted.
  expect(metrados(obra)).toEqual([
    [undefined, "01", "MOVIMIENTO DE TIERRAS", null],
    [undefined, "01.01", "Excavación de zanjas para cimientos", 20.16],
    [undefined, "02", "MUROS Y TABIQUES", null],
    [undefined, "02.01", "Muro de ladrillo KK de soga", 17.82],
  ]);
});
