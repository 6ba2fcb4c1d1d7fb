/*
 * Checks the shared sheet at two levels: on the sheet in memory, for subtotals, formulas, cell
 * values and row heights, and on a file that is written and read back, for names, images, footer
 * and texts that exceed what a spreadsheet admits. The helpers build rows with a level and an
 * amount and return the amounts column as it was left. The logo cases go directly to `leerLogo`.
 */
import { expect, it } from "vitest";
import { fx } from "./basico";
import { Libro } from "./documento";
import { bytesDelLibro } from "./escritura";
import { type ColumnaHoja, type FilaHoja, hoja, type OpcionesHoja, valor } from "./hoja";
import { fijarIdentidadLibro } from "./identidad";
import { leerLogo } from "./logo";
import { abrirLibro } from "./recalculo-de-prueba";

const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "desc", titulo: "Descripción", ancho: 40 },
  { clave: "monto", titulo: "Monto", ancho: 12, tipo: "num" },
];
/**
 * `_nivel` decides how far the title reaches: it takes the following rows until one of the same or
 * a lower level number.
 */
const titulo = (_nivel: number, monto: unknown): FilaHoja => ({
  _tipo: "titulo",
  _bloq: true,
  _nivel,
  monto,
});
const linea = (_nivel: number, monto: unknown): FilaHoja => ({ _nivel, monto });
/**
 * Column B is `monto`. The first five rows are heading and titles, so the reading starts in row 6
 * and runs to the last one, including the total if there is one.
 */
const montos = (filas: readonly FilaHoja[], opciones: OpcionesHoja = { totales: ["monto"] }) => {
  const h = hoja(new Libro(), "Hoja", "Título", "", COLUMNAS, filas, opciones);
  return Array.from({ length: h.rowCount - 5 }, (_, i) => h.getCell(`B${6 + i}`).value);
};

it("cada título suma lo que tiene debajo y el total no cuenta dos veces", () => {
  const filas = [
    titulo(1, 15),
    linea(2, 10),
    titulo(2, 5),
    linea(3, 5),
    linea(2, "#N/A"),
    titulo(1, "Revisar"),
  ];
  // The first title is in row 6 and covers up to row 10, because row 11 is again level 1; the one
  // in row 8 covers row 9 alone. The last has nothing below and keeps its value. The total adds 10
  // and 5 and skips the subtotals, hence 15 and not 35.
  expect(montos(filas)).toEqual([
    { formula: "SUBTOTAL(9,B7:B10)", result: 15 },
    10,
    { formula: "SUBTOTAL(9,B9:B9)", result: 5 },
    5,
    "Revisar",
    "Revisar",
    { formula: "SUBTOTAL(9,B6:B11)", result: 15 },
  ]);
});

it("una fórmula sin resultado toma el de la fila, y sin ninguno no se escribe", () => {
  // NaN stands for a formula whose result could not be calculated.
  const formulaFila = () => ({ monto: fx("1/3", Number.NaN) });
  expect(montos([linea(1, 12.5), linea(1, null)], { formulaFila })).toEqual([
    { formula: "1/3", result: 12.5 },
    null,
  ]);
});

it.each([
  [0.1 + 0.2, "num", 0.3],
  ["2025-03-07 10:15", "fecha", new Date("2025-03-07T00:00:00Z")],
  ["2025-03-07", "texto", "2025-03-07"],
  ["sin fecha", "fecha", "sin fecha"],
  ["#DIV/0!", "num", "Revisar"],
  [Number.POSITIVE_INFINITY, "num", "Revisar"],
  ["", "num", null],
] as const)("el valor %j en una columna %s es %j", (dato, tipo, celda) =>
  expect(valor(dato, tipo)).toEqual(celda),
);

const imagen = (tipo: string, ...bytes: number[]) =>
  `data:image/${tipo};base64,${Buffer.from(bytes).toString("base64")}`;
const PNG = [...Array(16).fill(0), 0, 0, 1, 0, 0, 0, 0, 64];

it("el archivo se lee igual, sin nada que una hoja de cálculo dé por dañado", async () => {
  const libro = new Libro();
  const consorcio = `Consorcio ${"Ingeniería & Construcción ".repeat(20)}`;
  fijarIdentidadLibro(libro, { membrete: consorcio, logoDataUri: imagen("png", ...PNG) });
  const h = hoja(libro, "History", "Título", "Obra\nEntidad", COLUMNAS, []);
  // The two names differ only in case, which Excel treats as the same name, and "History" is a
  // name it reserves; hence both come back with a number.
  hoja(libro, "history", "Título", "", COLUMNAS, []);
  const largo = "x".repeat(40_000);
  // Makes 11,999 characters, more than the 8,192 a formula admits, so further down the cell is
  // expected to hold just its result, 7.
  const sumandos = Array(4000).fill("B1").join("+");
  const valores = [
    Number.NaN,
    largo,
    fx(sumandos, 7),
    fx(`"a"&"<"`, "a<"),
    { formula: "1/0", result: Number.POSITIVE_INFINITY },
    "=1+1",
    'a\u0000\u000b<&\uffff"b',
    new Date(0),
    0,
  ];
  valores.forEach((dato, i) => {
    h.getCell(`A${10 + i}`).value = dato;
  });

  const leido = await abrirLibro(await bytesDelLibro(libro));
  expect(leido.worksheets.map(({ name }) => name)).toEqual(["History (2)", "history (3)"]);
  expect(leido.worksheets.map(suya => suya.getImages().length)).toEqual([1, 1]);
  // Both sheets show the logo, but the image is stored once.
  expect(leido.model.media).toHaveLength(1);
  const leida = leido.worksheets[0]!;
  // Even with no records the filter reaches row 6, so its range includes one row under the titles.
  expect(leida).toMatchObject({
    autoFilter: "A5:B6",
    pageSetup: { paperSize: 9, fitToHeight: 0, printTitlesRow: "5:5" },
    views: [{ state: "frozen", ySplit: 5 }],
  });
  // 255 characters is the most a footer admits, and the page number has to fit within them.
  expect(leida.headerFooter.oddFooter!.length).toBeLessThanOrEqual(255);
  expect(leida.headerFooter.oddFooter).toMatch(/^&LConsorcio .*…&RPágina &P de &N$/);
  expect(leida.getCell("A3").value).toBe("Obra   ·   Entidad");
  const [vacia, cortado, cifra, formula, infinita, texto, limpio, fecha, cero] = valores.map((_, i) =>
    leida.getCell(`A${10 + i}`),
  );
  expect(vacia!.value).toBeNull();
  // 32,766 characters plus the ellipsis make 32,767, the limit of a cell.
  expect(cortado!.value).toBe(`${largo.slice(0, 32_766)}…`);
  expect(cifra!.value).toBe(7);
  expect(formula).toMatchObject({ formula: `"a"&"<"`, result: "a<" });
  expect(infinita!.value).toEqual({ formula: "1/0" });
  // A text that begins with "=" stays text, and the characters that XML does not admit disappear.
  // The date comes back as its serial number, 25,569 for 1 January 1970, because the cell has no
  // date format.
  expect([texto, limpio, fecha, cero].map(celda => celda!.value)).toEqual(["=1+1", 'a<&"b', 25_569, 0]);
});

it("lo escrito en mayúsculas se lee entero, y un membrete largo no tapa el número de página", () => {
  const libro = new Libro();
  fijarIdentidadLibro(libro, {
    membrete: "CONSORCIO VIAL INTEGRACIÓN DE LOS ANDES DEL SUR Y LA AMAZONÍA S.A.C.",
  });
  const texto = "Concreto f'c = 210 kg/cm2 en columnas y placas, con aditivo";
  const filas = [{ desc: texto.slice(0, 50) }, { desc: texto.slice(0, 50).toUpperCase() }];
  const h = hoja(libro, "Hoja", "Título", "", COLUMNAS, filas);
  // A width of 40 holds 56 characters. The 50 in lowercase fit on one line and the height is left
  // unset; in uppercase, 33 capitals raise the length to 61.55, which takes two lines: 5 + 12 × 2
  // = 29.
  expect([6, 7].map(n => h.getRow(n).height)).toEqual([undefined, 29]);
  expect(h.pie).toMatch(/^&LCONSORCIO VIAL .{10,35}…&RPágina &P de &N$/);
});

const JPEG = [0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 2, 0xff, 0xc2, 0, 11, 8, 0, 100, 0, 100];
// A logo that cannot be measured, or whose type is not supported, gives null instead of an error.
it.each([
  [imagen("png", ...PNG), { ancho: 118, alto: 29.5 }],
  [imagen("jpeg", ...JPEG), { ancho: 38, alto: 38 }],
  [imagen("jpg", 0xff, 0xd8), null],
  [imagen("webp", ...PNG), null],
])("el logo %s cabe sin deformarse en %j", (uri, medidas) =>
  medidas ? expect(leerLogo(uri)).toMatchObject(medidas) : expect(leerLogo(uri)).toBeNull(),
);
