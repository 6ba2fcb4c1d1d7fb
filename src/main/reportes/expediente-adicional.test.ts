/*
 * Checks the adicional's expediente, in print and as a workbook, along with related reports and
 * the programme export, against the demo obra. The setup hook opens one session, fills it with the
 * demo and puts an engine on top; the tests then read that shared state through armar, libroDe or
 * the app channels. Because the session is shared, a test that edits rows calls deshacer so that
 * later figures such as 6,855.25 still hold. The last test leaves its rows in place, so a test
 * added after it would see MM-5 and RD-1.
 */
import { readFileSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { PuenteMotor } from "../puente/puente";
import { armarDemo } from "../semillas/demo";
import { proyectoDe } from "../servicios/filas";
import type { ClaveCuerpo } from "./claves";
import { CONSTRUCTORES } from "./constructores";
import type { Cuerpo } from "./contexto";
import { filasDe, titulosDe } from "./html-de-prueba";
import { libroXlsx } from "./xlsx/libro";
import { abrirLibro, recalcular } from "./xlsx/recalculo-de-prueba";

/**
 * The engine and the reports take the same fixed day, so expected periods and amounts do not move
 * with the calendar.
 */
const HOY = "2026-06-02";
let programa: CanalesDePrueba;
let sesion: ObraSesion;
let motor: PuenteMotor;
beforeAll(async () => {
  programa = await canalesDePrueba({ test: true });
  sesion = await programa.abrirObra("Aulas");
  armarDemo(sesion);
  motor = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
});
afterAll(async () => {
  await programa.app.cerrarTodo();
  programa.escritorio.limpiar();
});

/**
 * Calls the constructor registered under the key and hands itself over as construir, so a report
 * can build another one with this same context.
 */
async function armar(clave: ClaveCuerpo, opciones = {}): Promise<Cuerpo> {
  const cuerpo = await CONSTRUCTORES[clave]({
    ...{
      sesion,
      motor,
      opciones,
      fotos: [],
      np: 5,
      moneda: "S/",
      hoy: HOY,
      proyecto: proyectoDe(sesion) ?? {},
    },
    // Passed as a function, so the engine is asked while the report is being built and rows edited
    // just before the call count.
    resultado: () => motor.resultado(),
    construir: armar,
  });
  // A constructor may return bare HTML or an object with extras such as subtitulo; wrapping the
  // string lets the tests read cuerpo in both cases.
  return typeof cuerpo === "string" ? { cuerpo } : cuerpo;
}
/**
 * Generates the workbook from the current engine result and opens it again for reading. Without an
 * argument doc stays undefined, and the book still comes out with its full set of sheets.
 */
const libroDe = async (doc?: string) =>
  abrirLibro(
    await libroXlsx("expediente_adicional", motor.resultado(), {
      ...{ ident: "Obra", np: 5, tipos: new Map(), sesion, hoy: HOY, opciones: { doc } },
      filasTabla: tabla => sesion.db.listado(tabla),
    }),
  );

it("el expediente trae sus nueve secciones, la hoja de la Contraloría y su total", async () => {
  const { cuerpo } = await armar("expediente_adicional", { doc: "AD-01" });
  // Cutting at the first full stop reduces a numbered title to its number, so the wording of a
  // section can change without breaking this check, but its order cannot.
  expect(titulosDe(cuerpo).map(titulo => titulo.split(".")[0])).toEqual([
    ...["Índice", "1", "2", "3", "4", "5", "6", "7", "8", "9"],
    expect.stringContaining("Hoja de verificación"),
  ]);
  // Guards against an error value or a missing field reaching the page as text.
  expect(cuerpo).not.toMatch(/#N\/A|undefined|NaN|null/);
  expect(filasDe(cuerpo)).toContainEqual(["Total del adicional", "6,855.25"]);
  // A document that does not exist is answered with a message in the body; the build does not
  // fail.
  expect((await armar("expediente_adicional", { doc: "AD-7" })).cuerpo).toContain(
    "AD-7 no está en Modificaciones",
  );
});

it("su libro se recalcula igual y tiene cada hoja", async () => {
  const libro = await libroDe();
  expect(libro.worksheets.map(({ name }) => name)).toEqual([
    ...["Resumen del adicional", "Resumen", "Presupuesto", "Gastos generales", "Agrupamiento", "Fórmula"],
    ...["Fórmula registrada", "APU", "Metrados", "Duración", "Verificación CGR"],
  ]);
  // The total has to be a live formula over the two cells above it, rounded to céntimos, and not a
  // pasted number.
  expect(libro.getWorksheet("Resumen del adicional")!.getCell("B13").formula).toBe("ROUND(B11+B12,2)");
  for (const hoja of ["Resumen", "Presupuesto"])
    expect(JSON.stringify(libro.getWorksheet(hoja)!.getSheetValues())).toContain(
      "Total del presupuesto adicional",
    );
  // The formulas are evaluated again and compared with the stored results. The count matters too:
  // a book without formulas would also give an empty list of differences.
  const { formulas, distintas } = recalcular(libro);
  expect(distintas).toEqual([]);
  expect(formulas).toBeGreaterThan(30);
  expect((await libroDe("AD-9")).worksheets.map(({ name }) => name)).toEqual(["Expediente del adicional"]);
});

it("si su presupuesto cambió después de aprobarse, el papel y el libro lo dicen", async () => {
  const dicho = "cambió después de aprobarlo";
  // Returns a pair, paper first and workbook second, rebuilt from the current rows at each call.
  const dicen = async () => [
    (await armar("expediente_adicional", { doc: "AD-01" })).cuerpo.includes(dicho),
    JSON.stringify((await libroDe("AD-01")).getWorksheet("Resumen del adicional")!.getSheetValues()).includes(
      dicho,
    ),
  ];
  // Both start without the notice, which shows that the edit below is what brings it out.
  expect(await dicen()).toEqual([false, false]);
  const partida = sesion.db.listado("partidas").find(({ cod }) => cod === "AD1-01")!;
  sesion.guardarFilas("partidas", [{ id: partida.id, rend: partida.rend! / 2 }]);
  expect(await dicen()).toEqual([true, true]);
  sesion.deshacer();
});

it("anulado con sus partidas en el contrato, no dice que está en trámite, y el cuadro suma", async () => {
  const { id } = sesion.db.listado("modif_docs").find(({ cod }) => cod === "AD-01")!;
  sesion.guardarFilas("modif_docs", [{ id, estado: "Anulado", motivo_anula: "Laudo" }]);
  const { cuerpo } = await armar("expediente_adicional", { doc: "AD-01" });
  // Undone before the assertions, so a failure further down does not leave AD-01 annulled for the
  // tests that follow.
  sesion.deshacer();
  expect(cuerpo).not.toContain("si se aprobara");
  const filas = filasDe(cuerpo);
  const desde = filas.findIndex(([rotulo]) => rotulo === "Contrato original (con IGV)");
  const hasta = filas.findIndex(([rotulo]) => rotulo?.startsWith("Contrato vigente"));
  // The table runs from the original contract up to, but not including, the current one. Rows
  // marked as outside the total are shown for information and must not enter the sum.
  const cuadro = filas.slice(desde, hasta).filter(([rotulo]) => !rotulo!.includes("fuera del total"));
  // Works in whole céntimos so the sum is exact: "6,855.25" becomes 685525. The typographic minus
  // is changed to a hyphen because Number cannot read it, and an empty cell counts as 0.
  const monto = (texto = "") => Math.round(Number(texto.replaceAll(",", "").replace("−", "-")) * 100);
  expect(cuadro).toContainEqual(["AD-01, anulado: sigue en el contrato", "6,855.25"]);
  expect(cuadro.reduce((suma, [, importe]) => suma + monto(importe), 0)).toBe(monto(filas[hasta]![1]));
});

it("el programa con el adicional se abre en MS Project", async () => {
  const { ruta } = await programa.pedir<{ ruta: string }>("obra:exportarProgramaAdicional", { doc: "AD-01" });
  expect(ruta).toMatch(/Programa con el adicional AD-01\.xml$/);
  // Takes the text that follows each opening Name tag, enough to find a task without parsing the
  // XML.
  const nombres = readFileSync(ruta, "utf8").match(/(?<=<Name>)[^<]+/g);
  expect(nombres).toContainEqual(expect.stringMatching(/Filtro de piedra mediana para subdren$/));
  expect(await programa.invocar("obra:exportarProgramaAdicional", {})).toMatchObject({
    error: "Elija el documento del adicional en Modificaciones.",
  });
});

it("los sustentos dicen de qué planilla sale cada cantidad", async () => {
  const { cuerpo, subtitulo } = await armar("sustento_avances");
  expect(subtitulo).toBe("Valorización N° 2 · May-26 · del 01/05/2026 al 31/05/2026 · Abierto");
  // Blank cells are dropped, so the expected rows list just what is filled in. Here 16 × 3.95 ×
  // 0.25 × 0.30 = 4.74, followed by its planilla.
  const filas = filasDe(cuerpo).map(fila => fila.filter(Boolean));
  expect(filas).toContainEqual(["Ejes A y B", "16", "3.95", "0.25", "0.30", "4.74", "E-01"]);
  // Quien cita su planilla en papel no lee que le falta.
  const falta = "Cantidad registrada sin planilla de metrado ejecutado";
  expect(filas.flat()).not.toContain(falta);
  const { id } = sesion.db.listado("avances").find(({ ref }) => ref === "AV-035")!;
  // With its document emptied, AV-035 no longer cites a planilla and the notice has to appear.
  sesion.guardarFilas("avances", [{ id, doc: "" }]);
  expect(filasDe((await armar("sustento_avances")).cuerpo).flat()).toContain(falta);
  sesion.deshacer();
  const modificaciones = await armar("sustento_modif", { doc: "AD-01" });
  expect(filasDe(modificaciones.cuerpo).map(fila => fila.filter(Boolean))).toContainEqual([
    "Descarga al canal",
    "1",
    "9.00",
    "9.00",
    "AD-01",
  ]);
  expect((await armar("sustento_modif", { doc: "X" })).cuerpo).toBe(
    "<p>No hay modificaciones que imprimir.</p>",
  );
});

it("los controles de calidad son los del período", async () => {
  const { cuerpo } = await armar("calidad");
  // The heading row is skipped; the two rows left agree with the count in the sentence checked
  // below.
  expect(
    filasDe(cuerpo)
      .slice(1)
      .map(([fecha, partida]) => [fecha, partida]),
  ).toEqual([
    ["14/05/2026", "02.03.01"],
    ["28/05/2026", "02.03.06"],
  ]);
  expect(cuerpo).toContain("2 controles en el período. Adjunte los certificados");
});

it("el análisis de una partida del adicional se imprime con sus insumos y su precio", async () => {
  const { cuerpo } = await armar("fichas", { cod: "AD1-01" });
  expect(cuerpo).toContain("Peón");
});

it("un mayor metrado no es un adicional heredado", async () => {
  const par = sesion.db.listado("contrato").find(({ origen, cod }) => origen === "Base" && cod)!.cod;
  const mayor = { num: "MM-5", doc: "MM-5", tipo: "Mayor metrado", par, cant: 2, estado: "Aprobado" };
  sesion.guardarFilas("modificaciones", [{ ...mayor, fecha: "2026-05-20" }]);
  const { cuerpo } = await armar("expediente_adicional", { doc: "MM-5" });
  expect(cuerpo).not.toMatch(/heredado/i);
  expect(cuerpo).toContain("Partidas del contrato, a sus precios unitarios.");
  // The same line with another number and tipo Deductivo: par, quantity and status stay equal, so
  // the new label of the total comes from the type.
  sesion.guardarFilas("modificaciones", [
    { ...mayor, num: "RD-1", doc: "RD-1", tipo: "Deductivo", fecha: "2026-05-20" },
  ]);
  expect((await armar("expediente_adicional", { doc: "RD-1" })).cuerpo).toContain("Total de la reducción");
});
