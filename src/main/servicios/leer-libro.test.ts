/*
 * Builds small workbooks in memory with ExcelJS and compares what leerLibro gives back with the
 * plain cells, formulas, errors, numbering and row limit expected. A callback fills the workbook,
 * its xlsx bytes go straight to the reader, and no file is written. The last test works on
 * damaged, disguised or oversized bytes and checks the cause carried by the rejection.
 */
import ExcelJS from "exceljs";
import { expect, it } from "vitest";
import { leerLibro } from "./leer-libro";

async function libro(preparar: (libro: ExcelJS.Workbook) => void): Promise<Uint8Array> {
  const nuevo = new ExcelJS.Workbook();
  preparar(nuevo);
  return new Uint8Array(await nuevo.xlsx.writeBuffer());
}

it("da de cada celda su valor simple, y aparte sus fórmulas y errores", async () => {
  const bytes = await libro(nuevo => {
    const hoja = nuevo.addWorksheet("Datos");
    // Row 1 is left empty, so the expected rows must open with [] for filas[0] to remain row 1.
    hoja.getRow(2).values = [
      "texto",
      1.5,
      true,
      new Date("2024-03-15"),
      { richText: [{ text: "con " }, { text: "formato" }] },
      { text: "enlace", hyperlink: "https://ejemplo.pe" },
      { formula: "B2*2", result: 3 },
      { formula: "B2*3" },
      { error: "#DIV/0!" },
      { formula: "1/0", result: { error: "#DIV/0!" } },
    ] as ExcelJS.CellValue[];
    hoja.getCell("A4").value = "ESTRUCTURAS";
    hoja.mergeCells("A4:C5");
    // A border with no value at Z9 must not stretch the sheet: trailing nulls and empty rows are
    // trimmed, so filas ends at row 4.
    hoja.getCell("Z9").border = { top: { style: "thin" } };
    nuevo.addWorksheet("Oculta", { state: "hidden" });
    nuevo.addWorksheet("Lista", { state: "veryHidden" });
  });
  const [datos, ...otras] = await leerLibro(bytes);
  expect(datos!.filas).toEqual([
    [],
    ["texto", 1.5, true, new Date("2024-03-15"), "con formato", "enlace", 3],
    [],
    ["ESTRUCTURAS"],
  ]);
  expect([...datos!.formulas]).toEqual([
    ["2,7", "B2*2"],
    ["2,8", "B2*3"],
    ["2,10", "1/0"],
  ]);
  expect([...datos!.errores]).toEqual(["2,9", "2,10"]);
  expect(otras.map(({ nombre, estado }) => [nombre, estado])).toEqual([
    ["Oculta", "oculta"],
    ["Lista", "muy oculta"],
  ]);
});

it("da la numeración de las filas con los ceros que se ven", async () => {
  const bytes = await libro(nuevo => {
    const hoja = nuevo.addWorksheet("Presupuesto");
    for (const [i, formato] of ["0.00", "00", "00.00", "General", "#,##0.00"].entries()) {
      // The null leaves column A empty, so the opening number is in B; the 2.5 after it is needed,
      // since a number with nothing behind it does not count as numbering.
      hoja.getRow(i + 1).values = [null, 1.1, 2.5];
      hoja.getCell(i + 1, 2).numFmt = formato;
      hoja.getCell(i + 1, 3).numFmt = "0.00";
    }
  });
  const [hoja] = await leerLibro(bytes, { numeracion: true });
  // Format 00.00 asks for 2 + 2 digits and a point, so 1.10 is padded to five characters. Rows 4
  // and 5 have formats that do not start with zeros and get no entry.
  expect([...hoja!.numeracion!]).toEqual([
    [1, "1.10"],
    [2, "01"],
    [3, "01.10"],
  ]);
});

it("lee hasta el límite y dice qué hoja seguía", async () => {
  const bytes = await libro(nuevo => {
    nuevo.addWorksheet("Larga").addRows([[1, 2, 3], [], [4, 5, 6]]);
    nuevo.addWorksheet("Justa").addRows([[1], [2]]);
  });
  const hojas = await leerLibro(bytes, { filas: 2, columnas: 2 });
  // The empty second row counts towards the limit. A sheet with exactly two rows is not cut.
  expect(hojas.map(({ filas, cortada }) => [filas, cortada])).toEqual([
    [[[1, 2], []], true],
    [[[1], [2]], false],
  ]);
});

/** El tamaño que declara el primer archivo del ZIP, cambiado en su directorio. */
function queDiceOcupar(bytes: Uint8Array, tamano: number): Uint8Array {
  const copia = Buffer.from(bytes);
  // In a ZIP directory entry the uncompressed size takes four little-endian bytes at offset 24
  // from its signature.
  copia.writeUInt32LE(tamano, copia.indexOf("PK\x01\x02", 0, "latin1") + 24);
  return copia;
}

it("dice por qué no puede leer un libro", async () => {
  const bueno = await libro(nuevo => void nuevo.addWorksheet("Hoja"));
  const antiguo = Buffer.concat([Buffer.from("d0cf11e0a1b11ae1", "hex"), Buffer.alloc(600)]);
  const cifrado = Buffer.concat([antiguo, Buffer.from("EncryptedPackage", "utf16le")]);
  const casos: [Uint8Array, string][] = [
    [new Uint8Array(), "dañado"],
    [Buffer.from("Ítem;Descripción\n".repeat(9)), "dañado"],
    [bueno.subarray(0, bueno.length - 300), "dañado"],
    [antiguo, "antiguo"],
    [cifrado, "contraseña"],
    [queDiceOcupar(bueno, 700 * 1024 * 1024), "grande"],
  ];
  for (const [bytes, causa] of casos) {
    await expect(leerLibro(bytes)).rejects.toMatchObject({ causa, codigo: "libro" });
  }
});
