/*
 * Checks how outside files enter the program: a 0.5.0 workbook turned into a new work, and several
 * kinds of file read as a library catalogue. Workbooks are built in memory with ExcelJS, and
 * catalogue contents are written to disk and read back through the same function the program
 * calls. The tests share one context, created before the first and whose folder is deleted after
 * the last, so they use different file names inside it.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { type Celdas050, libro050 } from "@marevia/xlsx050/libro-de-prueba";
import ExcelJS from "exceljs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba, obraEnDisco } from "../../../../pruebas/sesion-de-prueba";
import { importarLibro050, mensajeImportacion } from "./importacion";
import { leerArchivoCatalogoBiblioteca } from "./importar";

/**
 * Assigned in `beforeAll`, so it is still undefined while the tests are being registered; tables
 * of cases cannot use it.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
// `void` keeps the hook from returning the context, since Vitest treats a function returned by
// `beforeAll` as a cleanup.
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

async function bytesDe(hojas: Record<string, readonly (readonly unknown[])[]>): Promise<Uint8Array> {
  const libro = new ExcelJS.Workbook();
  for (const [nombre, filas] of Object.entries(hojas)) libro.addWorksheet(nombre).addRows(filas as never);
  return new Uint8Array(await libro.xlsx.writeBuffer());
}
const bytes050 = (celdas: Celdas050) =>
  bytesDe(Object.fromEntries(libro050(celdas).map(({ nombre, filas }) => [nombre, filas])));

const catalogo = (archivo: string, contenido: Uint8Array | string) => {
  const ruta = join(ctx.raiz, archivo);
  writeFileSync(ruta, contenido);
  return leerArchivoCatalogoBiblioteca({ ctxSesion: () => ctx }, ruta);
};

/**
 * The smallest book whose parts refer to each other: partida P1 has one analysis line, which uses
 * resource R1 at 28.5.
 */
const LIBRO_050: Celdas050 = {
  Proyecto: { E10: "Puente", E18: "Ley 30225" },
  IU: { A9: "21", B9: "Cemento" },
  Recursos: { A9: "R1", B9: "Cemento", E9: 28.5 },
  Partidas: { A9: "01.01", B9: "Partida", C9: "P1", D9: "Muro" },
  APU: { A9: "P1", B9: "R1" },
};

it("un libro de la edición anterior pasa entero a una obra nueva", async () => {
  const ruta = join(ctx.raiz, "Puente.vantrel");
  const { sesion, filas } = await importarLibro050(ctx, await bytes050(LIBRO_050), ruta);
  // Tables the book leaves empty are still reported, with 0, so the next line can count every
  // destination table; adding one to the import changes that 31.
  expect(filas).toMatchObject({ proyecto: 1, iu: 1, partidas: 1, cierres: 0, penalidades: 0 });
  expect(Object.keys(filas)).toHaveLength(31);
  // A new work starts with its own index list, which is deleted before writing; without that, more
  // codes than 21 would appear.
  expect(sesion.db.listado("iu").map(({ cod }) => cod)).toEqual(["21"]);
  // Fields the book lacks must be null rather than take a new work's defaults, while `ia_activa`
  // is set to 1 by the import itself.
  expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({
    ...{ nombre: "Puente", regimen: "Ley 30225", ia_activa: 1 },
    ...{ base_io: null, version_calculo: null },
  });
  // The elements are evaluated in order, so `sucio` is read before trying to undo. The import
  // clears history and outbox: it is the work's starting point, not an edit.
  expect([sesion.sucio, sesion.deshacer(), sesion.db.contarPendientes()]).toEqual([false, null, 0]);
  await sesion.cerrar();
});

it("reconoce cada clase de catálogo", async () => {
  // A work under an .xlsx name must still be recognised as a work. The repeated P1 counts once,
  // and the line of "otra", which has no partida, is left out: 1 and 1.
  const obra = await obraEnDisco(join(ctx.raiz, "Obra.xlsx"), {
    partidas: [
      { tipo: "Partida", cod: "P1", desc: "Muro" },
      { tipo: "Partida", cod: "P1", desc: "Muro otra vez" },
    ],
    apu: [{ par: "P1", rec: "R1" }, { par: "otra" }],
  });
  const deObra = await leerArchivoCatalogoBiblioteca({ ctxSesion: () => ctx }, obra);
  expect(deObra).toMatchObject({
    ...{ formato: "Obra Marevia (.vantrel)", nombreOrigen: "Obra" },
    conteo: { partidas: 1, lineasApu: 1, recursos: 0 },
  });
  expect(await catalogo("viejo.xlsm", await bytes050(LIBRO_050))).toMatchObject({
    ...{ formato: "Libro Excel Marevia", nombreOrigen: "Puente" },
    conteo: { partidas: 1, lineasApu: 1, recursos: 1 },
    recursos: [{ cod: "R1", precio: 28.5 }],
  });
  const tabla = [
    ["Ítem", "Descripción"],
    ["01.01", "MURO", "m2", 1, 50],
  ];
  expect(await catalogo("Presupuesto_Norte.xlsx", await bytesDe({ Presupuesto: tabla }))).toMatchObject({
    ...{ formato: "Presupuesto S10 (.xlsx)", nombreOrigen: "Norte", deS10: true },
  });
});

// The third case has the signature of a SQLite file and nothing after it, so checking the header
// alone would not be enough.
it.each([
  ["vacio.xlsx", "", "El archivo seleccionado está vacío (0 bytes)."],
  ["Copia.vantrel", "hola", '"Copia.vantrel" no es un archivo de obra válido de Marevia.'],
  ["cortada.vantrel", "SQLite format 3\0", '"cortada.vantrel" no es un archivo de obra válido de Marevia.'],
  ["viejo.xls", "hola", "El archivo está en formato antiguo .xls"],
  ["roto.xlsx", "hola", "No se pudo abrir el archivo Excel: el archivo está dañado o incompleto"],
])("%s no es un catálogo", async (archivo, contenido, mensaje) => {
  // With a string, `toThrow` looks for a fragment, which lets the table hold just the start of
  // longer messages.
  await expect(catalogo(archivo, contenido)).rejects.toThrow(mensaje);
});

it("el fallo de una biblioteca se dice en español, y lo que ya es una frase queda como está", () => {
  // The sheet message has no accents and would pass for English, so "hoja" is tested earlier. An
  // `ErrorUsuario` comes out before either test, even when it mentions "hoja".
  const casos: [Error, string][] = [
    [new Error("Unknown cell type"), "el libro no tiene el formato de Marevia 0.5.0 o está dañado."],
    [new Error("Falta la hoja Panel"), "falta la hoja Panel. ¿Es un libro de Marevia 0.5.0?"],
    [new Error("La fecha está vacía"), "La fecha está vacía"],
    [new ErrorUsuario("No hay hoja"), "No hay hoja"],
  ];
  expect(casos.map(([error]) => mensajeImportacion(error))).toEqual(casos.map(([, texto]) => texto));
});

it("un libro anterior sin partidas ni recursos se rechaza", async () => {
  await expect(catalogo("nada.xlsx", await bytes050({}))).rejects.toThrow("no tiene partidas ni recursos");
});
