/*
 * Exports workbooks from small sample works and checks what comes back out of them. The cases
 * build an ObraSesion, some change its rows with escribir, and bytesDe then calculates the result
 * and gets the file bytes from libroXlsx. From there the bytes go to abrirLibro, for cell checks
 * and for recalcular, which compares formulas with the stored figures, or to leerLibro, for a
 * round trip through the offer reader. Changes to the work have to come before the export, since
 * the calculation runs inside it.
 */
import { ACUMULADO_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { fuenteDeLibro, lineasDeOferta } from "../../servicios/contrato/oferta-lectura";
import { leerLibro } from "../../servicios/leer-libro";
import { calcular, escribir } from "../../servicios/presupuesto-de-prueba";
import type { TipoLibro } from "../claves";
import { libroXlsx } from "./libro";
import { obraConDecimales, obraDeTresFormulas, obraEnMarcha } from "./obra-de-prueba";
import { abrirLibro, recalcular } from "./recalculo-de-prueba";

const bytesDe = (s: ObraSesion, vista: TipoLibro) =>
  libroXlsx(vista, calcular(s), {
    ident: "Obra: Escuela",
    np: 5,
    // libroXlsx turns to filasTabla only when there is no sesion, so here the rows are read from
    // the session itself.
    filasTabla: tabla => s.db.listado(tabla),
    tipos: new Map(s.db.listado("partidas").map(({ id, tipo }) => [id, tipo ?? ""])),
    sesion: s,
  });
/**
 * Reopens the written bytes instead of looking at the Libro in memory, so the checks also cover
 * how it was serialized.
 */
const exportar = async (s: ObraSesion, vista: TipoLibro) => abrirLibro(await bytesDe(s, vista));

/**
 * Each one sets a single rate and leaves the other out, so the cases with PROPIO cover both a rate
 * that is present and one that is absent.
 */
const SUBPS: Parameters<typeof obraConDecimales>[1] = [
  { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.0913 },
  { cod: "002", desc: "Arquitectura", formula: "F2", ut_pct: 0.05 },
];
const PROPIO = { pie_modo: "Pie por subpresupuesto" };
const SUMA = { ...PROPIO, pie_redondeo: "Suma de los pies de cada subpresupuesto" };
const DESAGREGADO = { gg_modo: "Desagregado", igv_detalle: "Sí" };
/**
 * oferta_ut is a fraction, 0.0425 for 4.25 %, while the other three are amounts.
 */
const OFERTA = { oferta_ggf: 3210.55, oferta_ggv: 8765.43, oferta_ut: 0.0425, oferta_monto: 150_000 };

function conCapituloRepetido(): ObraSesion {
  const s = obraConDecimales();
  // replace changes just the first match, so an item 02.02 becomes 01.02 and not 01.01: the
  // chapter number repeats but the rest of the item stays.
  for (const { id, item } of s.db.listado("partidas"))
    if (item?.startsWith("02")) escribir(s, "partidas", { id, item: item.replace("02", "01") });
  return s;
}
function conPartidasSinSubpresupuesto(): ObraSesion {
  const s = obraConDecimales({}, SUBPS);
  // Skips the first row and needs at least two more: one is left with no subpresupuesto and the
  // other points to 009, which SUBPS does not register.
  const [, primera, segunda] = s.db.listado("partidas");
  escribir(s, "partidas", { id: primera!.id, subp: null }, { id: segunda!.id, subp: "009" });
  return s;
}

function conGastosPorSubpresupuesto(): ObraSesion {
  const s = obraConDecimales(PROPIO, SUBPS);
  // Alternates the lines: index 0 goes to 002, index 1 to 001, and so on, so two lines are enough
  // for both to have expenses.
  for (const [i, { id }] of s.db.listado("gg_desagregado").entries())
    escribir(s, "gg_desagregado", { id, pres: i % 2 ? "001" : "002" });
  return s;
}

/** El contrato aplica la tasa del subpresupuesto, no los gastos de la oferta. */
function conContratoPorSubpresupuesto(): ObraSesion {
  const s = obraEnMarcha({ ...OFERTA, ...SUMA });
  escribir(s, "subpresupuestos", { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.0913 });
  // Budget rows and contract rows each carry their own subp, so both tables have to be moved to
  // 001.
  for (const tabla of ["partidas", "contrato"])
    for (const { id } of s.db.listar(tabla)) escribir(s, tabla, { id, subp: "001" });
  return s;
}

function conAdicional(): ObraSesion {
  const s = obraEnMarcha();
  escribir(s, "subpresupuestos", ...["001", "002"].map(cod => ({ cod, desc: cod, formula: "F1" })));
  // The first three rows go to 001 and the rest to 002, so the work needs more than three for both
  // to have content.
  for (const [i, { id }] of s.db.listado("partidas").entries())
    escribir(s, "partidas", { id, subp: i < 3 ? "001" : "002" });
  // Shared by the contract row and the modification, so that both name the same document, date and
  // state.
  const aprobado = { doc: "AD-01", fecha: "2025-02-01", estado: "Aprobado" };
  const nueva = { item: "09.01", cod: "N1", desc: "Cerco", und: "m", cbase: 0, pu: 77.77 };
  // The additional is spread over four tables that must agree: N1 links the contract row, the
  // quantity of 33.33 and the programme through par, and AD-01 links the document with the formula
  // of its monomial.
  escribir(s, "contrato", { ...nueva, ...aprobado, origen: "Adicional" });
  escribir(s, "modificaciones", { num: "1", tipo: "Adicional", par: "N1", cant: 33.33, ...aprobado });
  escribir(s, "programa", { par: "N1", ini: 2, dur: 3 });
  escribir(s, "reajuste_monomio", { num: 1, formula: "AD-01", elem: "M1", iu: "47", coef: 1, io: 480.9 });
  return s;
}

/**
 * Book, words that complete the test title, builder of the work and least number of formulas
 * expected. The builder is a function, called inside the test, so a case does not receive a
 * session that another one has already changed. A minimum of 0 leaves only the comparison of
 * figures.
 */
const LIBROS: readonly (readonly [TipoLibro, string, () => ObraSesion, number])[] = [
  ["presupuesto", "sin subpresupuestos", obraConDecimales, 20],
  ["presupuesto", "con dos capítulos del mismo número", conCapituloRepetido, 15],
  ["presupuesto", "con partidas sueltas y un código sin registrar", conPartidasSinSubpresupuesto, 40],
  ["presupuesto", "con gastos desagregados", () => obraConDecimales(DESAGREGADO, SUBPS), 60],
  ["presupuesto", "con tasas propias y un redondeo", () => obraConDecimales(PROPIO, SUBPS), 45],
  ["presupuesto", "que suma los pies", () => obraConDecimales({ ...SUMA, ...DESAGREGADO }, SUBPS), 60],
  ["presupuesto", "frente al contrato", obraEnMarcha, 30],
  ["gastos", "con líneas sobre el subtotal y el total", obraConDecimales, 12],
  ["gastos", "de cada subpresupuesto", conGastosPorSubpresupuesto, 20],
  ["polinomica", "de una fórmula", obraEnMarcha, 60],
  ["polinomica", "de dos fórmulas", () => obraConDecimales(DESAGREGADO, SUBPS), 100],
  ["polinomica", "con un promedio ponderado en el contrato", obraDeTresFormulas, 100],
  ["oferta", "antes del contrato, con sus gastos registrados", () => obraConDecimales(OFERTA), 8],
  ["oferta", "del contrato", obraEnMarcha, 8],
  ["oferta", "del contrato con tasas por subpresupuesto", conContratoPorSubpresupuesto, 6],
  ["apu", "de todas las partidas", obraConDecimales, 20],
  ["insumos", "por tipo", obraConDecimales, 4],
  ["cotizaciones", "de un recurso", obraConDecimales, 3],
  ["valorizacion", "del segundo mes", obraEnMarcha, 8],
  ["calendario", "con un mes cerrado", obraEnMarcha, 25],
  ["metrados", "sin planillas", obraEnMarcha, 0],
  ["cierres", "con un mes cerrado", obraEnMarcha, 0],
  ["liquidacion", "a medio camino", obraEnMarcha, 0],
  ["registro", "de lo escrito hasta hoy", obraEnMarcha, 0],
  ["revision", "del segundo mes", obraEnMarcha, 0],
  ["caov", "con un subpresupuesto", obraEnMarcha, 60],
  ["caov", "con dos subpresupuestos y un adicional con su fórmula", conAdicional, 200],
  ["presupuesto", "sin la tasa del impuesto", () => obraConDecimales({ ...PROPIO, igv: null }, SUBPS), 20],
  ["adquisicion", "de una obra sin adelantos", obraEnMarcha, 1],
  ["garantias", "sin garantías", obraEnMarcha, 0],
  ["penalidades", "con mora", () => obraEnMarcha({ dias_atraso: 5, pen_modo: "En la liquidación" }), 2],
];
it.each(LIBROS)("recalcular el libro %s %s da las cifras guardadas", async (vista, _, obra, minimo) => {
  const libro = await exportar(obra(), vista);
  // A1 may join the letterhead with a subtitle, hence toContain and not equality.
  expect(libro.worksheets[0]?.getCell("A1").value).toContain("Consorcio Mantaro");
  const { formulas, distintas } = recalcular(libro);
  expect(distintas).toEqual([]);
  // Without this floor, a book written with plain values would pass, as there would be no formula
  // to disagree.
  expect(formulas).toBeGreaterThanOrEqual(minimo);
});

it("el libro del presupuesto trae una hoja por subpresupuesto, aunque su código no sirva de nombre", async () => {
  // Excel does not allow a slash in a sheet name and ignores case when comparing names, so the
  // first code becomes A-B and the second, which clashes with Resumen, gets a number.
  const cods = ["A/B", "resumen"];
  const s = obraConDecimales(
    DESAGREGADO,
    cods.map(cod => ({ cod, desc: cod, formula: "F1" })),
  );
  // Moves the rows to the new codes: those of 001 go to A/B and all others to resumen. Otherwise
  // they would keep codes that this work does not register.
  for (const { id, subp } of s.db.listado("partidas"))
    escribir(s, "partidas", { id, subp: cods[subp === "001" ? 0 : 1]! });
  const libro = await exportar(s, "presupuesto");
  const nombres = libro.worksheets.map(({ name }) => name);
  expect(nombres).toEqual(["Resumen", "Presupuesto", "Gastos generales", "A-B", "resumen (2)"]);
  expect(recalcular(libro).distintas).toEqual([]);
});

it("mientras a un subpresupuesto le falte un precio, el libro no suma los demás como si fueran todo", async () => {
  const s = obraConDecimales({}, SUBPS);
  // The resource is reached from an analysis line, through rec, so the price removed is one that
  // the budget does use.
  const [linea] = s.db.listado("apu");
  const recurso = s.db.listado("recursos").find(({ cod }) => cod === linea!.rec)!;
  escribir(s, "recursos", { id: recurso.id, precio: null });
  const resumen = (await exportar(s, "presupuesto")).getWorksheet("Resumen")!;
  // Row arrays count columns from 1, so slice(1, 3) takes A and B; the gaps left by empty rows are
  // dropped.
  const filas = resumen.getSheetValues().flatMap(fila => (Array.isArray(fila) ? [fila.slice(1, 3)] : []));
  expect(filas).toContainEqual(["Total", "Revisar"]);
});

it.each([
  ["antes del contrato", () => obraConDecimales({}, SUBPS)],
  ["del contrato", obraEnMarcha],
])("el libro de la oferta %s vuelve con sus precios", async (_, obra) => {
  const libro = await leerLibro(await bytesDe(obra(), "oferta"));
  // Both works hold the same three lines, so one expectation serves. toEqual also rules out extra
  // lines, such as a chapter or a total read as an item.
  expect(lineasDeOferta(fuenteDeLibro(libro))).toEqual([
    { cod: "E1", cant: 87.456, pu: 294.29 },
    { cod: "E2", cant: 4378.92, pu: 5.96 },
    { cod: "A1", cant: 518.66, pu: 36.24 },
  ]);
});

it("los análisis y los gastos generales exportados vuelven con la oferta", async () => {
  // Each book comes from its own new work, and flat joins what was read in the order requested, so
  // the offer reader gets a single source.
  const leidos = async (...vistas: TipoLibro[]) => {
    const libros = await Promise.all(
      vistas.map(async vista => leerLibro(await bytesDe(obraConDecimales(), vista))),
    );
    return lineasDeOferta(fuenteDeLibro(libros.flat()));
  };
  const precios = [{ pu: 294.29 }, { pu: 5.96 }, { pu: 36.24 }];
  expect(await leidos("apu")).toMatchObject(precios);
  // The offer and the analyses both bring the same three prices, yet they must come back once:
  // toMatchObject also compares the array length, five here.
  expect(await leidos("oferta", "apu", "gastos")).toMatchObject([
    ...precios,
    { gg: "Fijo", monto: 2762.2 },
    { gg: "Variable", monto: 42249.99 },
  ]);
});

/** Lo escrito en una hoja, celda por celda y sin fórmulas. */
const cifraDe = (hoja: Awaited<ReturnType<typeof exportar>>["worksheets"][number], rotulo: string) => {
  const valores: unknown[] = [];
  hoja.eachRow(fila => {
    // A formula cell keeps its figure in result and a plain one in value, so both are tried in
    // that order.
    if (fila.getCell("B").value === rotulo) valores.push(fila.getCell("F").result ?? fila.getCell("F").value);
  });
  // The first row with that label wins; undefined if there is none, which Number turns into NaN.
  return valores[0];
};

it("el calendario valorizado de cada subpresupuesto y adicional lleva sus tasas", async () => {
  const s = obraDeTresFormulas(PROPIO);
  const adicional = s.db.listado("contrato").find(({ cod }) => cod === "N1")!;
  escribir(s, "contrato", { id: adicional.id, gg_ad: 0.07 });
  // La obra pudo empezar por su contrato, sin presupuesto.
  for (const { id } of s.db.listado("partidas").filter(({ cod }) => cod === "A1"))
    s.db.borrar("partidas", id);
  const { worksheets } = await exportar(s, "caov");
  // Four decimals are compared because the rate is a quotient of amounts and may carry a longer
  // tail.
  const tasas = worksheets.map(hoja => [hoja.name, Number(cifraDe(hoja, "GG ÷ CD")).toFixed(4)]);
  expect(tasas.slice(1)).toEqual([
    ["CAOV 001", "0.0913"],
    ["CAOV 002", "0.1200"],
    ["CAOV AD-01", "0.0700"],
  ]);
});

it.each(["calendario", "caov"] as const)(
  "tras reprogramar la obra, el libro «%s» dice por qué lo programado acumulado no suma los meses",
  async vista => {
    const s = obraEnMarcha();
    // Exports again on each call, so the answer reflects the session at that moment. Asking before
    // and after the new version proves that the notice depends on it and is not a fixed text.
    const loDice = async () => {
      const [hoja] = (await exportar(s, vista)).worksheets;
      const textos: string[] = [];
      hoja!.eachRow(fila => fila.eachCell(({ value }) => void textos.push(String(value))));
      return textos.some(texto => texto.includes(ACUMULADO_REPROGRAMADO));
    };
    expect(await loDice()).toBe(false);
    escribir(s, "programa_version", { tipo: "Actualizado por ampliación", estado: "Aprobada", desde: 2 });
    expect(await loDice()).toBe(true);
  },
);

it("la oferta del contrato lleva sus capítulos", async () => {
  const [hoja] = (await exportar(obraEnMarcha(), "oferta")).worksheets;
  expect(cifraDe(hoja!, "Título 01")).toBeGreaterThan(0);
});
