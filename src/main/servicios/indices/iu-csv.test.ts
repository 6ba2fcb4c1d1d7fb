/*
 * Checks `leerCsvIu` through its public result: the accepted layouts must all give the same value,
 * and bad rows must stop with a message that names their row. The cases also fix which check
 * speaks first when a row could fail more than one.
 */
import { describe, expect, it } from "vitest";
import { leerCsvIu } from "./iu-csv";

/**
 * Joins the lines with CRLF and leaves out the source, which is the same for every value.
 */
const leer = (...lineas: string[]) =>
  leerCsvIu(lineas.join("\r\n"), "Archivo x.csv").map(v => [
    v.base,
    v.area,
    v.cod,
    v.yyyymm,
    v.valor,
    v.tipo,
  ]);

describe("valores de índices de un archivo", () => {
  it.each([
    ["con encabezado", ["area;cod;yyyymm;valor;tipo", "1;39;202601;98,5;Provisional"]],
    [
      "con el encabezado que enseña el aviso",
      ["área; código; mes; valor; tipo", "1;39;202601;98,5;Provisional"],
    ],
    ["con coma decimal entre comillas", ['1,39,202601,"98,5",Provisional']],
    [
      "con columnas en otro orden",
      ["\uFEFFValor\tMes\tÁrea\tCódigo\tAAAAMM\tTipo", "98.5\tx\t1\t39\t202601\tprov."],
    ],
    ["con una base que vale para lo que sigue", ["Base: Diciembre2025", "", "1;39;202601;98,5;PROVISIONAL"]],
  ])("%s", (_, lineas) => {
    expect(leer(...lineas)).toEqual([["2025", "1", "39", "202601", 98.5, "Provisional"]]);
  });

  it("diciembre de 2025 se publicó en las dos bases", () => {
    // The second row has no base, so it takes the one of its month, 1992 for 202512. Code 5 comes
    // out as «05».
    expect(leer("base;area;cod;aaaamm;valor", "2025;13;5;202512;100", ";6;47;202512;767.67")).toEqual([
      ["2025", "13", "05", "202512", 100, "Definitivo"],
      ["1992", "6", "47", "202512", 767.67, "Definitivo"],
    ]);
  });

  // Month 202513 fails differently by context: with no declared base none can be derived, but
  // under «Base: julio 1992» the row gets as far as the month check. Blank lines count in the row
  // number.
  it.each([
    [["Base: marzo 2010"], "Base IU desconocida en la fila 1."],
    [["", "1;39;202513;98"], "Revise la base o el mes IU en la fila 2."],
    [["Base: julio 1992", "1;39;202513;98"], "Revise el código, mes y valor IU en la fila 2."],
    [["7;39;202512;98"], "Área IU inválida para la base 1992 en la fila 1."],
    [["1;39;202512;0"], "Revise el código, mes y valor IU en la fila 1."],
    [["1;39;202512;1,234.5"], "Revise el código, mes y valor IU en la fila 1."],
    [["Base: julio 1992", "1;39;202601;98"], "La base julio 1992 no corresponde al mes 202601 en la fila 2"],
    [
      ["1;22;202601;98"],
      "El código IU 22 de la fila 1 no existe en la base diciembre 2025 (se reagrupó en el 21).",
    ],
    [["1;15;202512;98"], "El código IU 15 de la fila 1 no existe en la base julio 1992."],
  ])("%j: %s", (lineas, mensaje) => {
    expect(() => leer(...lineas)).toThrow(mensaje);
  });
});
