/*
 * Exercises the import channels from end to end: each test writes a real workbook to disk, calls
 * the channels as the page would, and checks the replies, the database and the files. The S10
 * tests go in two steps, first a preview that yields a token and then an import that spends it.
 * The tests of the previous edition call a single channel with a path. All of them share prueba,
 * which is rebuilt before each test and closed after it, so no session or preview passes from one
 * to the next.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { AvisoVentana } from "@marevia/shared/programa/ipc";
import {
  CIERRES,
  COLUMNA_PROYECTO,
  FILA_TIPOS_INDICE,
  PARAMETROS,
  REAJUSTE,
  TABLAS,
  type Tabla050,
} from "@marevia/xlsx050/layout";
import { libro050 } from "@marevia/xlsx050/libro-de-prueba";
import ExcelJS from "exceljs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { obraEnMarcha } from "../reportes/xlsx/obra-de-prueba";
import type { LibroDePrueba } from "../servicios/importar/s10-de-prueba";

let prueba: CanalesDePrueba;
// The void keeps the hook from returning the assigned value, since Vitest treats a function
// returned from beforeEach as a cleanup.
beforeEach(async () => void (prueba = await canalesDePrueba({ test: true })));
afterEach(async () => {
  // Goes first, so that a test that fails with a fake date neither closes the app under it nor
  // leaves it to the next test.
  vi.useRealTimers();
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

/**
 * Writing the same name again replaces the file. Some tests rely on this to change a workbook that
 * has already been previewed.
 */
async function escribirLibro(nombre: string, hojas: LibroDePrueba): Promise<string> {
  const libro = new ExcelJS.Workbook();
  for (const [hoja, filas] of Object.entries(hojas)) {
    libro.addWorksheet(hoja).addRows(filas as ExcelJS.CellValue[][]);
  }
  const ruta = join(prueba.escritorio.raiz, nombre);
  writeFileSync(ruta, new Uint8Array(await libro.xlsx.writeBuffer()));
  return ruta;
}
/**
 * One title and one partida of 10 × 100 = 1000. Hence the two counts seen below: two rows in the
 * partidas table, but one real partida with a cd of 1000.
 */
const PRESUPUESTO = [
  ["Ítem", "Descripción", "Und.", "Metrado", "Precio", "Parcial"],
  ["01", "ESTRUCTURAS"],
  ["01.01", "CONCRETO", "m3", 10, 100, 1000],
];
/** Todos sus códigos admiten dos lecturas. */
const AMBIGUO: LibroDePrueba = {
  Presupuesto: PRESUPUESTO,
  APU: [
    [null, "01.01", "CONCRETO"],
    [null, "Rendimiento"],
    [null, "Código"],
    [null, "0221010001", "CEMENTO", null, "bls", null, 1, 100],
  ],
};

interface Previa {
  token: string;
  previa: object;
}
/**
 * Always passes a path, so the file dialog is not involved.
 */
const previa = (ruta: string) => prueba.pedir<Previa>("s10:previa", { ruta });

it("de la vista previa sale una obra nueva, guardada y abierta", async () => {
  const ruta = await escribirLibro("Presupuesto_Colegio.xlsx", { Presupuesto: PRESUPUESTO });
  const { token, previa: vista } = await previa(ruta);
  // The page may know the name of the file, but not the folder it lives in.
  expect(JSON.stringify(vista)).not.toContain(prueba.escritorio.raiz);
  const estado = await prueba.pedir("s10:importarNueva", { token, nombre: " Mi colegio " });
  expect(estado).toMatchObject({ abierta: true, nombre: "Mi colegio", sucio: false });
  expect(existsSync(join(prueba.app.ent.carpetaObras, "Mi colegio.vantrel"))).toBe(true);
  // The first import spent the token, so a repeated request is told that the preview expired and
  // creates no second obra.
  expect(await prueba.invocar("s10:importarNueva", { token })).toMatchObject({
    error: "La vista previa expiró. Vuelva a elegir el archivo Excel de S10.",
  });
});

it("una vista previa es de su ventana y dura hasta que otra la encuentra vieja", async () => {
  // Only Date is faked. Timers keep running for real, so file access and waits still finish while
  // the clock jumps.
  vi.useFakeTimers({ toFake: ["Date"] });
  const ruta = await escribirLibro("s10.xlsx", { Presupuesto: PRESUPUESTO });
  const { token } = await previa(ruta);
  await prueba.abrirObra();
  const otra = prueba.abrirVentana();
  // The second window needs an obra of its own; otherwise the refusal could come from having
  // nothing to import into, and not from the token belonging to the first window.
  await prueba.app.nuevaObra(otra.ventana, { nombre: "Otra" });
  const deOtra = await prueba.escritorio.invocar(otra.nativa, "s10:importarEnObra", { token });
  expect(deOtra).toMatchObject({ ok: false, error: expect.stringContaining("expiró") });

  // Forty minutes pass and the token still works, because no other preview has been made in
  // between.
  vi.setSystemTime(Date.now() + 40 * 60_000);
  expect(await prueba.invocar("s10:importarEnObra", { token })).toMatchObject({ ok: true });
  const segunda = await previa(ruta);
  // The second token ages the same forty minutes, but now another preview follows. That one clears
  // out the old entry, and the token is refused.
  vi.setSystemTime(Date.now() + 40 * 60_000);
  await previa(ruta);
  expect(await prueba.invocar("s10:importarEnObra", { token: segunda.token })).toMatchObject({ ok: false });
});

it("dos pedidos a la vez importan una sola vez", async () => {
  const ruta = await escribirLibro("s10.xlsx", { Presupuesto: PRESUPUESTO });
  const sesion = await prueba.abrirObra();
  const { token } = await previa(ruta);
  // Neither request is awaited before the other starts, so both carry a token that has not been
  // spent yet. With reemplazar false, a second import would add to the first and not replace it,
  // and the count below would show it.
  const pedidos = [1, 2].map(() => prueba.invocar("s10:importarEnObra", { token, reemplazar: false }));
  const respuestas = await Promise.all(pedidos);
  // Promise.all keeps the order of the requests, so this also fixes which one wins: the first.
  expect(respuestas.map(({ ok }) => ok)).toEqual([true, false]);
  expect(sesion.db.contar("partidas")).toBe(2);
  // La vez siguiente se dice lo que la obra ya tiene.
  expect(await previa(ruta)).toMatchObject({ presupuestoDeObra: { partidas: 1, metrados: 0, cd: 1000 } });
});

it("una versión nueva con precios de otra fecha lo dice: la de la obra no se pisa", async () => {
  const sesion = await prueba.abrirObra();
  // Each call rewrites the same workbook with another date in its heading, imports it, and returns
  // the texts the page has received so far with type "aviso".
  const importar = async (dia: string) => {
    const cabecera = ["Cliente", "REGIÓN", null, "Costo al", new Date(dia)];
    const ruta = await escribirLibro("s10.xlsx", { Presupuesto: [cabecera, ...PRESUPUESTO] });
    await prueba.pedir("s10:importarEnObra", { token: (await previa(ruta)).token });
    const avisos = prueba.nativa.pagina.recibidos<AvisoVentana>("aviso");
    return avisos.flatMap(({ tipo, texto }) => (tipo === "aviso" ? texto : []));
  };
  // The first import raises no warning and leaves its date in the obra. The second brings
  // 30/04/2026 against the stored 31/01/2026, so its prices come in, the warning appears and the
  // date stays.
  expect(await importar("2026-01-31")).toEqual([]);
  expect(await importar("2026-04-30")).toEqual([
    expect.stringContaining("son al 30/04/2026 y la obra dice «Costo al» 31/01/2026"),
  ]);
  expect(sesion.db.obtener("proyecto", "proyecto")!.fecha_ppto).toBe("2026-01-31");
});

it("unos códigos de dos lecturas piden elegir una, sobre el mismo archivo", async () => {
  const ruta = await escribirLibro("s10.xlsx", AMBIGUO);
  const sesion = await prueba.abrirObra();
  const { token, previa: vista } = await previa(ruta);
  expect(vista).toMatchObject({ esquemaAmbiguo: true });
  const importar = (esquema?: string) => prueba.invocar("s10:importarEnObra", { token, esquema });
  // Being refused for lack of a scheme does not spend the token: the next line imports with the
  // same one.
  expect(await importar()).toMatchObject({ error: expect.stringContaining("Confirme el esquema") });
  expect(await importar("prefijado")).toMatchObject({ ok: true });
  // Under "prefijado", the code 0221010001 gives index 21, its third and fourth digits.
  expect(sesion.db.listado("recursos")).toMatchObject([{ iu: "21" }]);

  const otra = await previa(ruta);
  // Same path, one more sheet. The token is still valid, so what fails is the comparison of the
  // file with the one previewed.
  await escribirLibro("s10.xlsx", { ...AMBIGUO, Insumos: [["otra cosa"]] });
  expect(await prueba.invocar("s10:importarEnObra", { token: otra.token, esquema: "clasico" })).toMatchObject(
    { error: "El archivo cambió. Vuelva a abrir la vista previa." },
  );
});

it("la biblioteca guarda las partidas sin pisar las de otro presupuesto, y si no puede se dice", async () => {
  const { biblioteca } = prueba.app.servicios;
  await prueba.abrirObra();
  const importar = async (desc: string) => {
    const partida = ["01.01", desc, "m3", 1, 50];
    // Keeps the header and the title and swaps the partida, so the three budgets use the same code
    // 01.01 with different descriptions.
    const ruta = await escribirLibro(`${desc}.xlsx`, { Presupuesto: [...PRESUPUESTO.slice(0, 2), partida] });
    const { token } = await previa(ruta);
    return prueba.pedir<{ mensaje: string; avisos: string[] }>("s10:importarEnObra", {
      token,
      guardarEnBiblioteca: true,
    });
  };
  // EXCAVACION takes P-01.01. COLUMNAS has the same code but another description, so it becomes
  // P-01.01-2, and importing it again finds its own entry and adds no third one.
  for (const desc of ["EXCAVACION", "COLUMNAS", "COLUMNAS"]) await importar(desc);
  expect(biblioteca.buscar("P-01").partidas.map(({ cod, desc, pu }) => [cod, desc, pu])).toEqual([
    ["P-01.01", "EXCAVACION", 50],
    ["P-01.01-2", "COLUMNAS", 50],
  ]);

  // Only the saving in the library fails. The import into the obra has already finished by then,
  // so the message must still open with its success and add the failure after it.
  vi.spyOn(biblioteca, "guardarLoteEnTramos").mockImplementation(() => {
    throw new Error("ENOSPC: no space left on device");
  });
  const { mensaje, avisos } = await importar("LOSAS");
  const falta = "Su Biblioteca no se actualizó: El disco está lleno: libere espacio y vuelva a intentar.";
  expect(mensaje).toMatch(/^Presupuesto S10 importado: 1 partidas/);
  expect(mensaje).toContain(falta);
  expect(avisos[0]).toBe(falta);
});

/** La obra como la guardaba la edición anterior, con el número de control que ponía aquel libro. */
async function escribirLibro050(nombre: string, { db }: ObraSesion): Promise<string> {
  const libro = new ExcelJS.Workbook();
  // Creates each sheet of the layout even if it ends up empty, because the importer refuses a
  // workbook in which sheets are missing.
  for (const { nombre } of libro050()) libro.addWorksheet(nombre);
  const escribir = (hoja: string, fila: number, columna: number, valor: unknown) => {
    // Null and undefined leave the cell empty, but a 0 is written.
    if (valor != null) libro.getWorksheet(hoja)!.getCell(fila, columna).value = valor as ExcelJS.CellValue;
  };
  const ponerFila = ({ hoja, columnas }: Tabla050, n: number, fila: FilaObra) => {
    // Columns without a type are skipped, so their cells stay blank in the workbook.
    for (const { clave, columna, tipo } of columnas) if (tipo) escribir(hoja, n, columna, fila[clave]);
  };
  const proyecto: FilaObra = db.obtener("proyecto", "proyecto")!;
  for (const { campo, fila } of PARAMETROS) escribir("Proyecto", fila, COLUMNA_PROYECTO, proyecto[campo]);
  escribir("Panel", 3, 18, 2);
  for (const [clave, tabla] of Object.entries(TABLAS)) {
    const filas = db.listado(TABLA_DE_CLAVE[clave as keyof typeof TABLAS]);
    for (const [i, fila] of filas.entries()) ponerFila(tabla, tabla.primera + i, fila);
  }
  // The row depends on the period and not on the order of the list: period 1 goes in the first row
  // and period 3 two rows below. The control number is put last so that it replaces the stored
  // one.
  for (const fila of db.listado("cierres"))
    ponerFila(CIERRES, CIERRES.primera + Number(fila.per) - 1, { ...fila, ctrl: 123.45 });
  const indices = db.listado("reajuste_indice");
  for (const fila of db.listado("reajuste_monomio")) {
    // The database keeps one row per monomial and period, while the sheet wants one row per
    // monomial. The value of period 2 becomes the key i2, which matches a column of the layout.
    const suyos = indices.filter(({ num }) => num === fila.num).map(({ per, valor }) => [`i${per}`, valor]);
    ponerFila(REAJUSTE, REAJUSTE.primera + Number(fila.num) - 1, { ...fila, ...Object.fromEntries(suyos) });
  }
  // The types go in a row of their own, aligned with the index columns: the type of period 3 sits
  // two columns to the right of i1.
  const primero = REAJUSTE.columnas.find(({ clave }) => clave === "i1")!.columna;
  for (const { per, tipo } of db.listado("reajuste_tipo"))
    escribir(REAJUSTE.hoja, FILA_TIPOS_INDICE, primero + Number(per) - 1, tipo);
  const ruta = join(prueba.escritorio.raiz, nombre);
  writeFileSync(ruta, new Uint8Array(await libro.xlsx.writeBuffer()));
  return ruta;
}

it("una obra de la edición anterior cierra su mes siguiente, salvo que su cierre esté alterado", async () => {
  const obra = obraEnMarcha({ version_calculo: null });
  const importar = async (nombre: string) =>
    prueba.pedir("obra:importar050", { ruta: await escribirLibro050(nombre, obra) });
  await importar("Escuela.xlsx");
  // This closes the period in the imported copy, not in obra, so the second workbook will differ
  // from the first only by what the test changes.
  expect(await prueba.invocar("ops:cerrarPeriodo", {})).toMatchObject({ ok: true });
  const [detalle] = obra.db.listado("cierre_detalle");
  // Alters a closed figure but leaves the control number as it was, so the two no longer agree.
  obra.db.escribir("cierre_detalle", { id: detalle!.id, mper: 1 });
  await importar("Alterada.xlsx");
  // The altered workbook is still imported, control number included. It is the next closing that
  // refuses to build on it.
  expect(prueba.ventana.sesion!.db.listado("cierres")).toMatchObject([{ ctrl: 123.45 }]);
  expect(await prueba.invocar("ops:cerrarPeriodo", {})).toMatchObject({ ok: false });
});

it("un libro que no es de la edición anterior no deja ninguna obra", async () => {
  // The importer strips this prefix from the name, so a leftover obra would be called
  // Puente.vantrel, the file looked for below.
  const ruta = await escribirLibro("Dorvani_Vantrel_Puente.xlsm", { Presupuesto: PRESUPUESTO });
  expect(await prueba.invocar("obra:importar050", { ruta })).toMatchObject({
    codigo: "importacion",
    error:
      "No se pudo importar el libro: el archivo no es un libro Marevia 0.5.0 (faltan las hojas Proyecto, Partidas, Contrato, Calendario, Cierres, CierreDetalle). ¿Es un libro de Marevia 0.5.0?",
  });
  expect(existsSync(join(prueba.app.ent.carpetaObras, "Puente.vantrel"))).toBe(false);
  // No such file was written. The extension is checked before the disk is touched, so the message
  // is about the format and not about a missing file.
  expect(await prueba.invocar("obra:importar050", { ruta: "x.xls" })).toMatchObject({
    error: "Elija un libro de Excel de Marevia 0.5.0 (.xlsm o .xlsx).",
  });
});
