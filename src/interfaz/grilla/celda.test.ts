/*
 * Checks both directions of a grid cell: the text and state class a stored value is shown with,
 * and the value that typed text is turned back into. It also covers when a cell may be edited.
 * Reading goes through a column's catalogue field, so those cases depend on the shared catalogue's
 * definitions.
 */
import { describe, expect, it } from "vitest";
import { campoDeColumna, columnaDeCampo } from "./campos";
import { celdaEditable, escribirCelda, lectorDeColumna, textoEdicion } from "./celda";
import type { ColumnaGrilla, FilaGrilla, TipoColumna } from "./tipos";

const columna = (tipo: TipoColumna, extra: Partial<ColumnaGrilla> = {}): ColumnaGrilla => ({
  campo: "v",
  titulo: "Valor",
  tipo,
  ...extra,
});
const escribir = (col: ColumnaGrilla, v: unknown, resto: Partial<FilaGrilla> = {}) =>
  escribirCelda(col, { id: "f", v, ...resto }, "Ley 30225");

describe("escribirCelda", () => {
  // The fifth item is the class; where it is left out, `toEqual` accepts an undefined `clase`. A
  // column's own class wins over the one its type would give, and an engine error must still be
  // recognised after `formato` has put spaces before it.
  it.each<[string, ColumnaGrilla, unknown, string, string?]>([
    ["número", columna("num", { dec: 4 }), 1234.5, "1,234.5000"],
    ["entero negativo", columna("int"), -3, "-3", "neg"],
    ["porcentaje", columna("pct"), 0.125, "12.50%"],
    ["mixto con texto", columna("mix", { dec: 0 }), "Todos", "Todos"],
    ["fecha", columna("fecha"), "2026-03-07", "07/03/2026"],
    ["opción citada por el régimen", columna("lista"), "Acelerado (R 207)", "Acelerado (RLCE 203)"],
    ["error del motor", columna("num"), "#N/A", "Revisar", "est-rev"],
    ["estado", columna("estado"), "OK", "OK", "est-ok"],
    ["estado con error", columna("estado"), "#N/A", "Revisar", "est-rev"],
    ["clase propia", columna("lista", { clase: () => "est-rev" }), "Borrador", "Borrador", "est-rev"],
    ["error tras un formato", columna("texto", { formato: v => `  ${v}` }), "#DIV/0!", "Revisar", "est-rev"],
    ["vacío", columna("num"), null, ""],
  ])("%s", (_, col, valor, texto, clase) => expect(escribir(col, valor)).toEqual({ texto, clase }));

  it("sin coeficiente de reajuste, el motivo es el índice que falta", () => {
    // The same "#N/A" reads "Revisar" in the table above; here the row's `k` supplies a more
    // precise reason.
    expect(escribir(columna("num"), "#N/A", { k: "#N/A" }).texto).toBe("Falta índice");
  });
});

it("una columna condicionada se abre en la fila nueva y se cierra con su fila", () => {
  const col = columna("num", { editableEn: () => false });
  // Without `_idReal` the new row is not created yet, so `editableEn` is not consulted; once it
  // has one, the condition applies.
  expect(celdaEditable(col, { id: "__nueva__" })).toBe(true);
  expect(celdaEditable(col, { id: "__nueva__", _idReal: "f" })).toBe(false);
  expect(celdaEditable(columna("num"), { id: "f", _bloq: true })).toBe(false);
});

it("lo que muestra el editor se vuelve a leer igual", () => {
  const pct = columnaDeCampo("gg_desagregado", "part");
  const lector = lectorDeColumna(campoDeColumna("gg_desagregado", pct), undefined, "");
  // In floating point 0.07 * 100 gives 7.000000000000001, so the editor text has to be rounded to
  // read "7".
  expect(textoEdicion(0.07, lector.campo, "")).toBe("7");
  expect(lector.leer("7")).toMatchObject({ ok: true, valor: 0.07 });
});

it("una opción se guarda con su texto del catálogo aunque se lea con la cita del régimen", () => {
  const tipo = columnaDeCampo("programa_version", "tipo");
  const lector = lectorDeColumna(campoDeColumna("programa_version", tipo), undefined, "Ley 30225");
  expect(lector.leer("Acelerado (RLCE 203)")).toMatchObject({ ok: true, valor: "Acelerado (R 207)" });
});

it("un código se reconoce aunque cambien las mayúsculas o las tildes o pierda su cero o el comienzo que le puso la importación, si es uno solo", () => {
  const campo = campoDeColumna("apu", columnaDeCampo("apu", "rec"));
  const { leer } = lectorDeColumna(campo, { recursos: ["MT-CEM", "PIÑA", "PINA", "03", "P-01.01"] }, "");
  expect(leer(" mt-cém ")).toEqual({ ok: true, valor: "MT-CEM" });
  expect(leer("3")).toEqual({ ok: true, valor: "03" });
  // Neither "01.01" nor "001.01" is in the list, so the match comes from the third attempt,
  // "p-01.01".
  expect(leer("01.01")).toEqual({ ok: true, valor: "P-01.01" });
  expect(leer("PINA")).toEqual({ ok: true, valor: "PINA" });
  // "PIÑA" and "PINA" become equal once normalised, so neither is chosen and "pina" fails as
  // typed; "PINA" passes because exact codes are tried first.
  expect(leer("pina").ok).toBe(false);
});
