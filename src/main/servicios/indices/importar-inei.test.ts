/*
 * Checks the path of the INEI factors from a text, CSV, workbook or PDF to the rows stored in the
 * obra. The reading half goes from single months and numbers up to whole files, which are written
 * under the root folder of one shared context and deleted with it at the end. The applying half
 * opens a new session on that context before each test, with January 2026 already stored. Its
 * cases then cover new, equal, replaced and protected months.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { FilaObra } from "@marevia/shared/base/tipos";
import ExcelJS from "exceljs";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { leerAparte } from "../../db/archivo/leer-aparte";
import { concederPermiso } from "../../db/edicion/permisos";
import { ObraSesion } from "../../db/sesion";
import { aplicarFactoresInei, leerFactoresInei } from "./importar-inei";
import { type FactorInei, mesInei, numeroInei } from "./inei-factores";
import { parsearRjInei } from "./inei-resolucion";
import { filasDeTexto, leerTablaFactores } from "./inei-tabla";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

const PROYECTO = {
  id: "proyecto",
  ord: 1,
  inei_tipo: "Edificación de 1 y 2 pisos (casco)",
  inei_area: 2,
} satisfies FilaObra;

/**
 * Twelve factors that reveal their own column: numeros(2000) runs from 1,2000 to 1,2011, so a
 * wrong row or column shows up in the value read.
 */
const numeros = (desde: number) => Array.from({ length: 12 }, (_, i) => `1,${desde + i}`).join("  ");
/**
 * Holds several traps: the first line cites another resolution, area 2 appears twice, the area 3
 * row has thirteen numbers and the area 4 row only two. The number and the period sit in running
 * text, with spaces around the hyphens.
 */
const RESOLUCION = [
  "Vista la Resolución Jefatural N° 001-2020-INEI",
  "Aprobar los Factores de",
  "reajuste de la Resolución Nº 17 - 2026 - INEI, producidas en el período del 1 al 31 de Enero de 2026:",
  `1 ${numeros(1000)}`,
  `2 ${numeros(2000)}`,
  `2 ${numeros(3000)}`,
  `3 ${numeros(4000)} 1,5000`,
  "4 1,000 1,0000",
].join("\r\n");

describe("leer", () => {
  // Numbers, dates and written months must all end as AAAA-MM. Null is expected for month 13, a
  // two-digit year and a word that merely starts like a month.
  it.each([
    [202609, "2026-09"],
    ["2026-09-15", "2026-09"],
    ["9/2026", "2026-09"],
    ["Set. 2026", "2026-09"],
    ["septiembre de 2026", "2026-09"],
    [new Date("2026-09-01"), "2026-09"],
    ["13/2026", null],
    ["set 26", null],
    ["setiempre 2026", null],
    [null, null],
  ])("el mes %j: %j", (valor, mes) => {
    expect(mesInei(valor)).toBe(mes);
  });

  it("un número con signo o con separadores de millares no se lee", () => {
    expect(["1,0037", " 1.0037 ", 1.0037].map(numeroInei)).toEqual([1.0037, 1.0037, 1.0037]);
    // An unreadable number gives NaN, and the empty text does too instead of becoming 0. toEqual
    // treats NaN as equal to NaN, so the lists can be compared directly.
    expect(["-1", "1,000.5", "", "x"].map(numeroInei)).toEqual([
      Number.NaN,
      Number.NaN,
      Number.NaN,
      Number.NaN,
    ]);
  });

  it("de una resolución, el factor del tipo y del área de la obra", async () => {
    const leido = await leerFactoresInei({ texto: RESOLUCION }, PROYECTO);
    // Area 2 takes its first row, numeros(2000): the total is the sixth number, 1.2005, and M.O.
    // the fourth, 1.2003. The number 17 is padded to 017.
    expect(leido).toEqual({
      factores: [{ mes: "2026-01", factor: 1.2005, factor_mo: 1.2003, rj: "R.J. N° 017-2026-INEI" }],
      origen: "resolución",
      detalle:
        "R.J. N° 017-2026-INEI, factores del mes 2026-01 (Edificación de 1 y 2 pisos (casco), área 2): total 1.2005 y M.O. 1.2003",
    });
    // The repeated area 2 counts once, and the rows for areas 3 and 4 are left out because they do
    // not have twelve numbers.
    expect([...parsearRjInei(RESOLUCION)!.areas.keys()]).toEqual([1, 2]);
  });

  // Each case breaks one thing. With the number removed, the resolution cited in the first line
  // must not take its place; area 3 fails because its row was discarded for its extra number.
  it.each([
    [RESOLUCION, { ...PROYECTO, inei_tipo: null }, "Indique en Proyecto el tipo de edificación"],
    [RESOLUCION, { ...PROYECTO, inei_area: null }, "Indique en Proyecto el área geográfica"],
    [RESOLUCION, { ...PROYECTO, inei_area: 3 }, "no trae la fila del área geográfica 3"],
    [RESOLUCION.replace("17 - 2026", ""), PROYECTO, "no trae el número de la resolución"],
    [RESOLUCION.replace("Enero", "Brumario"), PROYECTO, "La resolución 17-2026-INEI no dice el período"],
  ])("una resolución incompleta o una obra sin datos (%#)", async (texto, proyecto, mensaje) => {
    await expect(leerFactoresInei({ texto }, proyecto)).rejects.toMatchObject({
      codigo: "inei",
      message: expect.stringContaining(mensaje),
    });
  });

  // The second element holds only what differs from the common result. With a header, columns are
  // found by name, as M.O. comes before the total in the third case; without one the order is
  // month, factor, M.O. and R.J. A leading BOM must not spoil the first month.
  it.each<[string, Partial<FactorInei>]>([
    ["Mes;Factor\n2026-09;1,0037", {}],
    ['2026-09,"1,0037"', {}],
    [
      '"Mes",Factor de M.O.,"Factor, total",R.J.\n2026-09,"1,0021","1,0037",9',
      { factor_mo: 1.0021, rj: "9" },
    ],
    ["\uFEFF2026-09\t1.0037\t\tR.J. N° 9", { rj: "R.J. N° 9" }],
  ])("de una tabla: %j", (texto, resto) => {
    expect(leerTablaFactores(filasDeTexto(texto))).toEqual([
      { mes: "2026-09", factor: 1.0037, factor_mo: null, rj: null, ...resto },
    ]);
  });

  it("con una fila mala no se importa ninguna, y se dicen todas", () => {
    // Row numbers in the message count the header, so 26-02 is row 3. Six rows are bad: five are
    // spelled out and the last is summed up as «y 1 más».
    const filas = [
      "Mes;Factor;M.O.",
      "2026-01;1",
      "26-02;1",
      "2026-03;100.37",
      "2026-04;1;x",
      "2026-01;1",
      "a;1",
      "b;1",
    ];
    expect(() => leerTablaFactores(filasDeTexto(filas.join("\n")))).toThrow(
      "No se importó ningún factor: fila 3: mes «26-02» no válido (escriba AAAA-MM, por ejemplo 2026-09); fila 4 (2026-03): factor «100.37» no válido (un número entre 0.5 y 2, como 1.0037); fila 5 (2026-04): factor de M.O. «x» no válido; fila 6: el mes 2026-01 está repetido; fila 7: mes «a» no válido (escriba AAAA-MM, por ejemplo 2026-09); y 1 más.",
    );
    expect(() => leerTablaFactores([["Mes", "Valor"]])).toThrow("El encabezado debe tener las columnas");
    expect(() => leerTablaFactores([["", null]])).toThrow("El archivo no tiene filas de factores");
    // An endless source of rows proves that the reader stops by itself at its limit; collecting
    // all rows first would never finish.
    const sinFin = function* () {
      for (;;) yield ["x"];
    };
    expect(() => leerTablaFactores(sinFin())).toThrow("demasiadas filas");
  });

  it("de un libro, lo que muestran las celdas", async () => {
    const libro = new ExcelJS.Workbook();
    const hoja = libro.addWorksheet("Factores");
    hoja.addRow(["Mes", "Factor"]);
    hoja.addRow([]);
    // A date-only string is midnight UTC, so taking the month in a time zone west of Greenwich
    // would give August. The formula cell must yield its result, not its expression.
    hoja.addRow([new Date("2026-09-01"), { formula: "1+0.0037", result: 1.0037 }]);
    hoja.addRow([{ richText: [{ text: "oct. " }, { text: "2026" }] }, 1.0041]);
    const ruta = join(ctx.raiz, "factores.xlsx");
    await libro.xlsx.writeFile(ruta);
    const { factores, detalle } = await leerFactoresInei({ ruta }, PROYECTO);
    expect([factores.map(f => [f.mes, f.factor]), detalle]).toEqual([
      [
        ["2026-09", 1.0037],
        ["2026-10", 1.0041],
      ],
      "2 meses (2026-09 a 2026-10)",
    ]);
  });

  it("un libro hecho para no terminar de leerse no detiene el programa", async () => {
    const libro = new ExcelJS.Workbook();
    const hoja = libro.addWorksheet("Factores");
    hoja.addRow(["2026-09", 1.0037]);
    const validaciones = Object.assign(hoja, { dataValidations: { model: {} } }).dataValidations;
    // The range spans a full sheet, 16384 columns by 1048576 rows, over 17 thousand million cells.
    // Walking it cell by cell would never end in practice, yet the single factor must still be
    // read.
    validaciones.model = { "A1:XFD1048576": { type: "whole", formulae: [1] } };
    const ruta = join(ctx.raiz, "trampa.xlsx");
    await libro.xlsx.writeFile(ruta);
    expect((await leerFactoresInei({ ruta }, PROYECTO)).factores).toHaveLength(1);
    const sinFin = async () => {
      // This loop never yields, so no timer on its own thread could fire. The rejection can only
      // arrive if the function runs outside the thread of the test.
      for (;;);
    };
    await expect(leerAparte(sinFin, null, 300)).rejects.toThrow();
    // Lo que se descomprime no cuenta para el límite del hilo.
    const desborda = async () => {
      // Every 1 MiB buffer stays referenced in the array, so none can be collected and memory
      // grows until the run is cut off. The setImmediate lets the event loop turn between
      // allocations.
      for (const todo: Buffer[] = []; ; todo.push(Buffer.alloc(2 ** 20, 1))) await new Promise(setImmediate);
    };
    await expect(leerAparte(desborda, null, 60_000, 50)).rejects.toThrow("aborted");
    // The extension still says workbook but the content is plain text, so the failure comes from
    // parsing and must reach the user as an «inei» error.
    writeFileSync(ruta, "no es un libro");
    await expect(leerFactoresInei({ ruta }, PROYECTO)).rejects.toMatchObject({
      message: expect.stringContaining("No se pudo leer el archivo"),
      codigo: "inei",
    });
  });

  it("de un PDF, las líneas como se ven en la página", async () => {
    const ruta = join(ctx.raiz, "resolucion.pdf");
    writeFileSync(ruta, pdfDe(RESOLUCION.split("\r\n")));
    expect((await leerFactoresInei({ ruta }, PROYECTO)).factores[0]!.factor).toBe(1.2005);
    // The text would be a valid table in a CSV, but a PDF is accepted only as a resolution.
    writeFileSync(ruta, pdfDe(["Mes;Factor", "2026-09;1"]));
    await expect(leerFactoresInei({ ruta }, PROYECTO)).rejects.toThrow(
      "El PDF no es una resolución jefatural",
    );
    // No such file is created: the extension has to be refused before anything is read.
    await expect(leerFactoresInei({ ruta: "factores.docx" }, PROYECTO)).rejects.toThrow(
      "Elija la resolución",
    );
  });
});

/** Un PDF de una página, con cada palabra en su lugar y las líneas escritas de abajo hacia arriba. */
function pdfDe(lineas: string[]): Buffer {
  const trazos = lineas.flatMap((linea, i) =>
    linea.split(/ +/).map((palabra, j) => {
      // Latin-1 bytes match the WinAnsi encoding of the font for the accents used here, and
      // hexadecimal avoids escaping parentheses.
      const codigos = Buffer.from(palabra, "latin1").toString("hex");
      return `BT /F 8 Tf ${20 + j * 40} ${700 - i * 12} Td <${codigos}> Tj ET`;
    }),
  );
  // Drawing order is the opposite of reading order, so the lines come out right only if the
  // extractor sorts by position.
  const contenido = trazos.reverse().join("\n");
  // Order matters: each object gets its index plus one as its number, and references such as «4 0
  // R» depend on it.
  const objetos = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 900 800] /Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >>",
    `<< /Length ${contenido.length} >>\nstream\n${contenido}\nendstream`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>",
  ];
  const cuerpo = objetos.map((objeto, i) => `${i + 1} 0 obj\n${objeto}\nendobj\n`).join("");
  return Buffer.from(`%PDF-1.4\n${cuerpo}trailer << /Root 1 0 R /Size 6 >>\n%%EOF\n`, "latin1");
}

describe("aplicar", () => {
  let obra: ObraSesion;
  const factor = (mes: string, valor: number, resto: Partial<FactorInei> = {}): FactorInei => ({
    ...{ mes, factor: valor, factor_mo: null, rj: null },
    ...resto,
  });
  const aplicar = (factores: FactorInei[], confirmado = false) =>
    aplicarFactoresInei(obra, factores, { confirmado });
  const guardados = () => obra.db.listar("factores_inei").map(f => [f.mes, f.factor, f.factor_mo]);

  beforeEach(() => {
    obra = ObraSesion.nueva(ctx);
    obra.guardarFilas("factores_inei", [{ mes: "2026-01", factor: 1.001, factor_mo: 1.002 }]);
  });

  it("agrega los nuevos en orden y la segunda vez no cambia nada", () => {
    // Given newest first to prove the sorting. January has a null M.O., which counts as no data,
    // so it is equal despite the stored 1.002.
    const nuevos = [factor("2026-03", 1.003), factor("2026-02", 1.002), factor("2026-01", 1.001)];
    expect(aplicar(nuevos)).toEqual({
      ...{ ok: true, nuevos: 2, iguales: 1, cambian: 0 },
      mensaje: "Factores del INEI: 2 meses nuevos, 1 sin cambio. Ctrl+Z deshace la importación.",
    });
    expect(guardados().map(([mes]) => mes)).toEqual(["2026-01", "2026-02", "2026-03"]);
    expect(aplicar(nuevos)).toMatchObject({
      ok: true,
      mensaje: "Los factores ya estaban registrados (3 meses): no hay cambios.",
    });
    // Undo returns the import itself, so the second run, which changed nothing, left no step of
    // its own. One undo removes both months.
    expect(obra.deshacer()).toBe("Factores del INEI desde archivo");
    expect(guardados()).toHaveLength(1);
  });

  it("reemplazar un mes pide confirmación y conserva lo que el archivo no trae", () => {
    const cambio = [factor("2026-01", 1.005), factor("2026-02", 1.002)];
    expect(aplicar(cambio)).toEqual({
      ...{ ok: false, nuevos: 1, iguales: 0, cambian: 1 },
      confirmar:
        "Un mes ya registrado tiene otro factor y se reemplaza (2026-01: 1.0010 → 1.0050). Además se agregan 1 mes. Los períodos ya cerrados conservan sus importes.",
    });
    // Without confirmation nothing is written, not even February, which was new and had no
    // conflict.
    expect(guardados()).toEqual([["2026-01", 1.001, 1.002]]);
    expect(aplicar(cambio, true).ok).toBe(true);
    expect(guardados()[0]).toEqual(["2026-01", 1.005, 1.002]);
  });

  it("un factor que ya entró en un cierre se conserva, salvo con el permiso que lo corrige", () => {
    // Closing a period that starts on 10 January 2026 with INEI adjustment is what makes the
    // January factor protected.
    obra.aplicarOperacion(
      "Cerrar período",
      {
        proyecto: [{ id: "proyecto", inicio: "2026-01-10", reaj_tipo: "Factores INEI de edificación" }],
        cierres: [{ per: 1, estado: "Cerrado" }],
      },
      {},
    );
    // Confirming is not enough to replace a protected factor.
    expect(aplicar([factor("2026-01", 1.005)], true)).toMatchObject({
      ok: false,
      mensaje: expect.stringMatching(/^No se reemplazó ningún factor\. El mes 2026-01 ya entra en el K/),
    });
    // January is kept and February is added. No confirmation is needed, since a kept month does
    // not count as a change.
    expect(aplicar([factor("2026-01", 1.005), factor("2026-02", 1.002)]).ok).toBe(true);
    concederPermiso(obra.db, "indices", { doc: "R.J. 9", motivo: "Fe de erratas" });
    expect(aplicar([factor("2026-01", 1.005)], true).ok).toBe(true);
    expect(guardados()[0]).toEqual(["2026-01", 1.005, 1.002]);
  });
});
