/*
 * Checks how values become report text and how the page header and margins are assembled. The
 * first tests feed numbers, error strings, dates and empty values straight to the formatters. The
 * header tests build a whole document from a shared base and keep only the HTML placed before the
 * body. The last one looks at the stylesheet text, where the name of a work must stay inside its
 * quoted string.
 */
import { expect, it } from "vitest";
import { cls, type DocumentoReporte, documento, esc, fecha2, marcoDeHoja, n4, pct3 } from "./pagina";

// An undefined argument takes the default, so a missing decimales means two. Minus zero loses its
// sign because n4 swaps any zero for 0, while -0.001 is not zero and keeps it after rounding.
it.each([
  [1234.5, undefined, undefined, "1,234.50"],
  [1234.5, 0, undefined, "1,235"],
  [1.005, 2, undefined, "1.01"],
  [-0, 2, undefined, "0.00"],
  [-0.001, 2, undefined, "-0.00"],
  [Number.POSITIVE_INFINITY, 2, undefined, ""],
  ["", 2, undefined, ""],
  ["#DIV/0!", 2, undefined, "Revisar"],
  ["Revisar", 2, "Falta índice", "Falta índice"],
  ["a<b", 2, undefined, "a&lt;b"],
])("la cifra %s con %s decimales y motivo %s se lee «%s»", (valor, decimales, motivo, texto) => {
  expect(n4(valor, decimales, motivo)).toBe(texto);
});

it("textos, porcentajes y fechas", () => {
  expect([esc(0), esc(Number.NaN), esc(" #N/A "), esc(null), esc('<a href="x">&')]).toEqual([
    "0",
    "Revisar",
    "Revisar",
    "",
    "&lt;a href=&quot;x&quot;&gt;&amp;",
  ]);
  expect([pct3(0.1234), pct3(null), pct3("#N/A")]).toEqual(["12.34%", "", "Revisar"]);
  expect(["2025-03-07T10:00", "31/12/2024", null].map(fecha2)).toEqual(["07/03/2025", "31/12/2024", ""]);
  // Only numbers below zero get the class: -0 is not less than zero, and "-5" is a string.
  expect([-0.01, -0, "-5"].map(cls)).toEqual([' class="neg"', "", ""]);
});

const DOC: DocumentoReporte = {
  titulo: "Presupuesto <1>",
  cuerpo: "<p>cuerpo</p>",
  horizontal: false,
  obra: "Puente",
  membrete: " ",
  empresaSub: "",
  logoDataUri: null,
  ocultarMarcaSoftware: true,
};
/**
 * Cutting between the body tag and the content leaves out the head, where the title also appears,
 * so a match really comes from the header block.
 */
const cajetin = (doc: Partial<DocumentoReporte>) =>
  documento({ ...DOC, ...doc }, {})
    .split("<body>")[1]!
    .split("<p>cuerpo</p>")[0]!;

it("el cajetín nombra al emisor e identifica la obra", () => {
  expect(cajetin({})).toContain("EXPEDIENTE TÉCNICO");
  expect(cajetin({ ocultarMarcaSoftware: false })).toContain("Marevia");
  expect(cajetin({})).toContain("Presupuesto &lt;1&gt;");
  expect(cajetin({ identificacion: " \n " })).not.toContain('class="ident"');

  // Its colon is at position 45, beyond the limit of 31, so the text is kept whole instead of
  // being split into name and value.
  const largo = "Un texto con sus dos puntos bastante más allá: no es un campo";
  const html = cajetin({
    identificacion: `Obra: Puente     ·     Código: 12\nEntidad: A  ·  Lugar: B  ·  ${largo}`,
  });
  // The 13 characters sliced off are the matched prefix, from class to the closing angle bracket.
  expect(html.match(/class="id-k">[^<]+/g)!.map(k => k.slice(13))).toEqual([
    "Obra",
    "Código",
    "Entidad",
    "Lugar",
  ]);
  expect(html).toContain('class="id-par"');
  expect(html).toContain(`&nbsp;·&nbsp;${largo}`);
});

it("el encabezado no deja que el nombre de una obra cambie la hoja de estilos", () => {
  // Each escape ends with a space that closes the hex code, which is why two spaces follow the
  // second quote: one from the escape and one from the name.
  const marco = marcoDeHoja('Puente "X" </style>\n\\', "Presupuesto", "", {});
  expect(marco).toContain('@top-left { content: "Puente \\22 X\\22  \\3c /style>\\a \\5c "');
  // With no separator to cut back to, 149 letters plus the ellipsis give exactly 150 characters.
  expect(marcoDeHoja("a".repeat(400), "", "", {})).toContain(`"${"a".repeat(149)}…"`);
});
