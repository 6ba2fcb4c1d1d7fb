/*
 * Pins how text becomes numbers, dates and field values. The first tables call the two parsers
 * alone, where null means empty and a marker, NaN or "invalida", means unreadable. Later cases
 * pass field definitions through `validarEntrada` and `validarValorTipado`, which turn those
 * markers into messages. Small builders make the field and the expected result; some cases take
 * their definition from the catalogue and so depend on its contents.
 */
import { describe, expect, it, test } from "vitest";
import type { DefCampo } from "../catalogo";
import { fieldOf } from "../catalogo";
import { parseFecha, parseNumero, validarEntrada, validarValorTipado } from "./valores";

/**
 * `toBe` compares with Object.is, so NaN matches itself, and "-0" must give plain 0 rather than
 * negative zero.
 */
const nada = Number.NaN;
// With a lone comma, groups of three mean thousands: "12,500" is 12500, but "1234,500" starts with
// four digits and becomes 1234.5. Parentheses are removed before the minus, so "(-5)" negates
// twice to 5 while "-(5)" is unreadable.
it.each([
  ["S/ 1,234.50", 1234.5],
  ["US$1234.5", 1234.5],
  ["1.234,50", 1234.5],
  ["1\u00a0234,5", 1234.5],
  ["s/ 100", 100],
  ["S/. 100", 100],
  ["S/ .50", 0.5],
  ["S/ (100)", -100],
  ["(1.234,56)", -1234.56],
  ["(-5)", 5],
  ["(S/ 100)", nada],
  ["-(5)", nada],
  ["12,500", 12500],
  ["1234,500", 1234.5],
  ["0,500", 0.5],
  ["0,500,000", nada],
  ["1,23,4", nada],
  ["1.234", 1.234],
  ["1.234.567", nada],
  ["1.234.567,89", 1234567.89],
  ["1e3", 1000],
  [".5", 0.5],
  ["5.", 5],
  ["+5", nada],
  ["()", nada],
  ["-0", 0],
  ["", null],
  ["–", null],
  ["$", null],
])("número %j", (texto, n) => expect(parseNumero(texto)).toBe(n));

test("un texto larguísimo de cifras se rechaza enseguida", () => {
  // The final x makes the match fail after 300,000 digits; a pattern that backtracked heavily
  // would stall here.
  expect(parseNumero(`${"9".repeat(300_000)}x`)).toBeNaN();
});

// Exactly five digits, with or without decimals, count as days from 1899-12-30: 45000.75 drops its
// fraction and gives 2023-03-15. Two-digit years add 2000, so 99 is 2099.
it.each([
  ["2024-1-5", "2024-01-05"],
  ["2024-01-05T10:30", "2024-01-05"],
  ["05.01.24", "2024-01-05"],
  ["5/1/2024", "2024-01-05"],
  ["1/1/99", "2099-01-01"],
  ["45000.75", "2023-03-15"],
  ["2024/01/05", "invalida"],
  ["31/02/2024", "invalida"],
  ["29/02/2023", "invalida"],
  ["29/02/2024", "2024-02-29"],
  ["0024-01-05", "invalida"],
  ["4500", "invalida"],
  ["100000", "invalida"],
  ["ayer", "invalida"],
  [" ", null],
])("fecha %j", (texto, fecha) => expect(parseFecha(texto)).toBe(fecha));

const campo = (kind: DefCampo["kind"], extra: Partial<DefCampo> = {}): DefCampo => ({
  key: "x",
  label: "X",
  kind,
  ...extra,
});
/**
 * `toEqual` ignores undefined properties, so a result without `aviso` still matches.
 */
const bien = (valor: string | number | null, aviso?: string) => ({ ok: true, valor, aviso });
const mal = (mensaje: string, detalle?: string) => ({ ok: false, mensaje, detalle });

describe("lo escrito en un campo", () => {
  // Limits are fractions: "99,5" becomes 0.995 and exceeds 0.99, though messages show percentages.
  const pct = campo("pct", { min: 0, max: 0.99, mensaje: "Porcentaje entre 0% y 99%." });
  // This message never mentions a number, so unreadable input adds that explanation as detail.
  const monto = campo("num", { mensaje: "Ingrese un monto." });
  const int = campo("int", { min: 1, max: 8 });
  // The minimum has a tolerance of 1e-12, so -1e-13 passes and is kept unrounded.
  const num = campo("num", { min: 0 });
  const siNo = campo("list", { opciones: ["Sí", "No"] });
  const fecha = "dd/mm/aaaa, entre 01/01/2000 y 31/12/2100.";
  const tipo = fieldOf("modificaciones", "tipo")!;
  // Line text is trimmed before its length is checked, but a memo is measured and stored with its
  // outer spaces. Serial 73415 is the last admitted day, and 73416 falls just outside.
  it.each<[DefCampo, string, ReturnType<typeof bien> | ReturnType<typeof mal>]>([
    [pct, "99%", bien(0.99)],
    [pct, "18", bien(0.18)],
    [pct, "%", bien(null)],
    [pct, "99,5", mal("Porcentaje entre 0% y 99%.")],
    [pct, "abc", mal("Porcentaje entre 0% y 99%.")],
    [campo("pct", { min: 0, max: 0.99 }), "100", mal("Valor entre 0% y 99%.")],
    [monto, "abc", mal("Ingrese un monto.", "Escriba un número.")],
    [monto, "1e999", mal("Ingrese un monto.", "Escriba un número.")],
    [int, "3,5", mal("Valor entero entre 1 y 8.")],
    [int, "9", mal("Valor entero entre 1 y 8.")],
    [int, "x", mal("Escriba un número entero.")],
    [num, "-1", mal("Valor mayor o igual que 0.")],
    [num, "-0.0000000000001", bien(-1e-13)],
    [campo("num", { min: 0, minExcl: true }), "0", mal("Valor mayor que 0.")],
    [fieldOf("costos", "importe")!, "(150.20)", bien(-150.2)],
    [siNo, "SI ", bien("Sí")],
    [siNo, "Talvez", mal("Elija un valor de la lista: Sí, No.")],
    [{ ...siNo, mensaje: "Elija." }, "constructor", mal("Elija.", "Opciones: Sí, No.")],
    [tipo, "deductivo VINCULADO", bien("Deductivo vinculante")],
    [tipo, "Deductivo vinculado", bien("Deductivo vinculante")],
    [tipo, "Deductivo vinculante", bien("Deductivo vinculante")],
    [fieldOf("modificaciones", "estado")!, "aprobado para pago", bien("Aprobado")],
    [campo("date"), "31/12/1999", mal(`Fecha no válida: escriba ${fecha}`)],
    [campo("date"), "73415", bien("2100-12-31")],
    [campo("date", { mensaje: "¿Cuándo?" }), "73416", mal("¿Cuándo?", `Escriba la fecha como ${fecha}`)],
    [campo("code"), "'0101", bien("0101")],
    [campo("code"), "'", bien(null)],
    [campo("code"), "x".repeat(501), mal("Código demasiado largo: hasta 500 caracteres.")],
    [campo("text"), ` ${"x".repeat(2000)} `, bien("x".repeat(2000))],
    [{ ...campo("text"), fechas: true }, "15/08/2024; 2024-08-30", bien("2024-08-15, 2024-08-30")],
    [
      { ...campo("text"), fechas: true },
      "15/08/2024, 31/02/2024",
      mal("«31/02/2024» no es una fecha: escriba dd/mm/aaaa, y separe las fechas con comas."),
    ],
    [campo("text"), "x".repeat(2001), mal("Texto demasiado largo: hasta 2,000 caracteres.")],
    [campo("memo"), ` a\n${"x".repeat(99_997)}`, bien(` a\n${"x".repeat(99_997)}`)],
    [campo("memo"), "x".repeat(100_001), mal("Texto demasiado largo: hasta 100,000 caracteres.")],
    [campo("memo", { max: 100_002 }), "x".repeat(100_001), bien("x".repeat(100_001))],
    [campo("blob"), "x", mal("Este campo no admite texto.")],
  ])("%#", (c, texto, resultado) => expect(validarEntrada(c, texto)).toEqual(resultado));
});

test("el código que no está en su lista se rechaza o se avisa", () => {
  const par = campo("code", { fuente: "contrato" });
  const falta = '"9" no está en la lista de partidas del contrato.';
  // Both shapes of code list must behave alike, since lookup uses `has` or `includes` depending on
  // which arrives.
  for (const codigos of [["01"], new Set(["01"])]) {
    expect(validarEntrada(par, "01", codigos)).toEqual(bien("01"));
    expect(validarEntrada(par, "9", codigos)).toEqual(mal(falta));
    expect(validarEntrada({ ...par, aviso: true }, "9", codigos)).toEqual(bien("9", falta));
  }
  // Without a list there is nothing to compare against, so the code is accepted with no warning.
  expect(validarEntrada(par, "9")).toEqual(bien("9"));
});

// A numeric percentage is already a fraction and is only rounded to 12 digits; the string "0.18"
// is read as typed text and divided by 100, giving 0.0018.
it.each<[DefCampo, unknown, ReturnType<typeof bien> | ReturnType<typeof mal>]>([
  [campo("pct"), 0.18000000000000002, bien(0.18)],
  [campo("pct"), "0.18", bien(0.0018)],
  [campo("date"), 45000, mal("Fecha no válida: se espera aaaa-mm-dd.")],
  [campo("list", { opciones: ["1", "2", "3"] }), 3, bien("3")],
  [campo("code", { fuente: "iu" }), 39, mal('"39" no está en la lista de índices IU.')],
  [campo("num"), true, mal("Tipo de dato no admitido.")],
  [campo("text"), Number.NaN, mal("Tipo de dato no admitido.")],
  [campo("num"), Number.NaN, mal("Escriba un número.")],
  [campo("text"), ["a"], mal("Tipo de dato no admitido.")],
  [campo("blob"), Uint8Array.of(1), bien(null)],
  [campo("num"), "", bien(null)],
])("valor con tipo %#", (c, valor, resultado) =>
  expect(validarValorTipado(c, valor, ["47"])).toEqual(resultado),
);
