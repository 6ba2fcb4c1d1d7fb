/*
 * Fixes the exact text that numbers, amounts, dates, paths and messages take on screen or in the
 * clipboard. The functions are pure conversions, so a test is a table of inputs and expected
 * strings. Beside ordinary values it feeds in engine errors, null and odd types, which must give a
 * readable word or an empty text.
 */
import { expect, it } from "vitest";
import {
  acortarRuta,
  fechaCorta,
  fechaDeValor,
  fechaHora,
  fechasEnTexto,
  formatoMoneda,
  formatoNumero,
  formatoPorcentaje,
  leerListaFechas,
  listaAcotada,
  mesAnio,
  partesMensaje,
  textoConteo,
  textoCopia,
  textoYClase,
} from "./formato";

// 2.675 and 1.005 are stored slightly below the half. formatoNumero passes numbers through
// sinRestoBinario before rounding, so they go up to 2.68 and 1.01.
it.each<[unknown, string]>([
  [1234.5, "1,234.50"],
  [-0, "0.00"],
  [-0.001, "0.00"],
  [2.675, "2.68"],
  [1.005, "1.01"],
  [0.15 * 6.1, "0.92"],
  ["#DIV/0!", "Revisar"],
  ["Falta", "Falta"],
  [Number.NaN, ""],
  [null, ""],
  [{}, ""],
])("escribe %j como %j", (valor, texto) => expect(formatoNumero(valor)).toBe(texto));

it.each([
  [1, "1 mes"],
  [4.5, "4.5 meses"],
  [10_000, "10,000 meses"],
])("cuenta %s como %j", (n, texto) => expect(textoConteo(n, "mes", "meses")).toBe(texto));

it("no pone símbolo ni porcentaje a lo que no es una cifra", () => {
  // The arrow keeps map from passing the index as the currency, or as the decimals in the next
  // check.
  expect([1500, "#N/A", null].map(v => formatoMoneda(v))).toEqual(["S/ 1,500.00", "Revisar", ""]);
  expect([0.125, 0.07125, "#N/A", ""].map(v => formatoPorcentaje(v))).toEqual([
    "12.50%",
    "7.13%",
    "Revisar",
    "",
  ]);
});

it("lleva las fechas al orden día, mes y año sin moverlas de día", () => {
  expect(["2025-03-07T10:00:00Z", "07/03/2025", 45000].map(fechaCorta)).toEqual([
    "07/03/2025",
    "07/03/2025",
    "",
  ]);
  expect(fechaDeValor("2025-03-07")).toBe("07/03/2025");
  expect(fechaDeValor(null)).toBe("");
  // A date and time without a zone is read as local time, so the hour stays 09:05 wherever the
  // test runs.
  expect(fechaHora("2025-03-07T09:05:00")).toBe("07/03/2025 09:05");
  expect(fechasEnTexto("Del 2025-01-02 al 2025-02-03. Visto 2025-01-02T10:00")).toBe(
    "Del 02/01/2025 al 03/02/2025. Visto 2025-01-02T10:00",
  );
  expect(mesAnio("2025-09-30")).toBe("setiembre 2025");
});

// toEqual ignores undefined properties, so the last row would also pass if clase were absent.
it.each([
  ["#N/A", "Falta índice", { texto: "Falta índice", clase: "est-rev" }],
  ["Revisar", undefined, { texto: "Revisar", clase: "est-rev" }],
  ["Revisar", "Falta índice", { texto: "Falta índice", clase: "est-rev" }],
  [-3, undefined, { texto: "-3.00", clase: "neg" }],
  ["Sí", undefined, { texto: "Sí", clase: undefined }],
])("muestra %j", (valor, motivo, esperado) => expect(textoYClase(valor, 2, motivo)).toEqual(esperado));

it("copia valores que otra hoja de cálculo puede leer", () => {
  const casos: [unknown, string][] = [
    [0.125, "pct"],
    [1234.5, "num"],
    [0.1 + 0.2, "num"],
    ["2025-03-07", "fecha"],
    ["a\tb\r\nc", "memo"],
    [null, "num"],
  ];
  // Six decimals are the maximum here, not a minimum: 0.1 + 0.2 loses its binary tail and gives
  // 0.3. "\r\n" counts as one break and leaves one space.
  expect(casos.map(([valor, tipo]) => textoCopia(valor, tipo))).toEqual([
    "12.5%",
    "1234.5",
    "0.3",
    "07/03/2025",
    "a b c",
    "",
  ]);
});

it("acorta una ruta por el principio y nunca corta el nombre del archivo", () => {
  // "2025" still enters, since 4 + 20 + 2 = 26; "Obras" would need 5 + 25 + 2 = 32, so the climb
  // stops there.
  expect(acortarRuta("C:\\Obras\\2025\\Cusco\\pistas.vantrel", 26)).toBe("…\\2025\\Cusco\\pistas.vantrel");
  const largo = `${"a".repeat(50)}`;
  expect(acortarRuta(`/obras/x/${largo}`)).toBe(`…/${largo}`);
  expect(acortarRuta("/obras/a.vantrel")).toBe("/obras/a.vantrel");
});

it("resume una lista larga y lee fechas pegadas con sus errores", () => {
  expect(listaAcotada(["a", "b", "c", "d"], 2)).toBe("a\nb\nY 2 más (4 en total).");
  // The first two entries are the same day written two ways, and the set keeps one. ISO text sorts
  // in date order.
  expect(leerListaFechas("2025-07-28; 28/07/2025 01/05/2025\nfiado")).toEqual({
    fechas: ["2025-05-01", "2025-07-28"],
    errores: ["Línea 2: fiado"],
  });
});

it("pone delante la explicación útil de una validación", () => {
  const mensaje = "El valor no coincide con las restricciones definidas para esta celda";
  expect(partesMensaje({ mensaje, detalle: "Escriba un número." })).toEqual({
    principal: "Escriba un número.",
    extra: "El valor no coincide con las restricciones definidas para este campo",
  });
  expect(partesMensaje({ mensaje: "Fecha no válida", detalle: "dd/mm/aaaa" })).toEqual({
    principal: "Fecha no válida",
  });
});
