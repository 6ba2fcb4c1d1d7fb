/*
 * Checks the resident's report in its two outputs, HTML and Word, built from the same block model,
 * along with the S curve drawing. `modelo` wraps the given blocks in a minimal report with one
 * section, and `TEXTO` goes through both outputs. For Word, `xmlDe` opens the generated file and
 * returns its main XML, so the checks look at what was really written.
 */
import { inflateRawSync } from "node:zlib";
import { expect, it } from "vitest";
import { EscritorioFalso } from "../../escritorio/falso";
import type { BloqueInforme, ModeloInforme } from "../../puente/informe-residente/bloques";
import { curvaS } from "../../puente/informe-residente/grafico";
import { bloqueHtml, celdasTotal, cuerpoInforme } from "./documento";
import { anchos, encajar, informeWord } from "./word";

const identidad = { membrete: "Andina", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true };
const modelo = (...bloques: BloqueInforme[]): ModeloInforme => ({
  per: 3,
  titulo: "Informe N° 03",
  subtitulo: "Marzo",
  obra: "Puente",
  portada: [["Obra", "Puente"]],
  indice: true,
  secciones: [{ clave: "trabajos", num: 1, titulo: "Trabajos", bloques }],
});

/**
 * Gathers the awkward cases: characters that HTML must escape, brackets that turn into a
 * highlight, a vertical tab that becomes a line break and a control character that has to vanish.
 */
const TEXTO = "Vigas < 3 m al ⟦60 %⟧\vpor lluvia\u0007 & viento";

it("un texto pegado se lee igual en la página, con sus cifras por revisar marcadas", () => {
  const leido = 'Vigas &lt; 3 m al <mark title="Cifra por revisar">60 %</mark>\npor lluvia &amp; viento';
  expect(bloqueHtml({ tipo: "parrafos", textos: [TEXTO] })).toBe(`<p>${leido}</p>`);
  const foto = { id: "gu-1", n: 1, leyenda: TEXTO, pie: "", ancho: 4, alto: 3, bytes: null };
  expect(bloqueHtml({ tipo: "fotos", porPagina: 4, fotos: [foto] })).toContain(`<b>Foto 1.</b> ${leido}`);
});

it("el índice guarda el lugar de los números hasta conocerlos", () => {
  const cuerpo = (paginas?: Map<string, number>) => cuerpoInforme(modelo(), { identidad, paginas });
  // A figure space is as wide as a digit, so the two of them hold the room that the page number
  // will take.
  expect(cuerpo()).toContain("<b>\u2007\u2007</b></a>");
  expect(cuerpo(new Map([["sec-trabajos", 7]]))).toContain(
    'href="#sec-trabajos"><span>1. Trabajos</span><i></i><b>7</b>',
  );
});

it("el rótulo de un total ocupa las columnas de texto vacías", () => {
  const columnas = [{ t: "Ítem" }, { t: "Descripción" }, { t: "Und." }, { t: "Monto", num: true }];
  // "Total" covers its own column and the two empty text ones, 1 + 2 = 3, and stops at the numeric
  // column.
  expect(celdasTotal(["Total", "", "", "5.00"], columnas)).toEqual([
    { texto: "Total", num: false, abarca: 3 },
    { texto: "5.00", num: true, abarca: 1 },
  ]);
});

/** El XML principal de un documento de Word, que es un ZIP. */
function xmlDe(docx: Uint8Array): string {
  const zip = Buffer.from(docx);
  // Walks the central directory of the ZIP, where the sizes and the position of an entry are found
  // even if its local header left the sizes blank.
  for (let i = zip.indexOf("PK\x01\x02"); i >= 0; i = zip.indexOf("PK\x01\x02", i + 4)) {
    const nombre = zip.toString("utf8", i + 46, i + 46 + zip.readUInt16LE(i + 28));
    if (nombre !== "word/document.xml") continue;
    const local = zip.readUInt32LE(i + 42);
    // The local header has its own name and extra lengths, which may differ from those of the
    // directory, so they are read again to find where the data begins.
    const datos = local + 30 + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
    return inflateRawSync(zip.subarray(datos, datos + zip.readUInt32LE(i + 20))).toString();
  }
  // An empty result makes the `toContain` checks fail, though the check for forbidden characters
  // would pass on it.
  return "";
}

// Tabs, line feeds and carriage returns stay allowed, since XML accepts them; the other control
// characters would keep the file from opening.
it("el documento de Word no lleva caracteres que lo hagan ilegible, y una foto perdida lo dice", async () => {
  const escritorio = new EscritorioFalso();
  const perdida = { id: "f", n: 1, leyenda: "Zapatas", pie: "", ancho: 4, alto: 3, bytes: null };
  const xml = xmlDe(
    await informeWord(
      {
        escritorio,
        dirRenderer: "",
        identidad: { ...identidad, logoDataUri: "data:image/webp;base64,AAAA" },
      },
      modelo({ tipo: "parrafos", textos: [TEXTO] }, { tipo: "fotos", porPagina: 4, fotos: [perdida] }),
    ),
  );
  escritorio.limpiar();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: son los que se buscan.
  expect(xml).not.toMatch(/[\x00-\x08\x0b\f\x0e-\x1f⟦⟧]/);
  // The index link and the bookmark must carry the same name, here with an underscore where the
  // HTML uses a hyphen, or the link would lead nowhere.
  expect(xml).toContain('w:anchor="sec_trabajos"');
  expect(xml).toContain('w:name="sec_trabajos"');
  expect(xml).toContain("Imagen no disponible");
});

it("las columnas de Word caben en la página y las imágenes conservan su forma", () => {
  const cifras = (n: number) => Array.from({ length: n }, () => ({ t: "", num: true }));
  expect(anchos([{ t: "" }, ...cifras(4)]).slice(1)).toEqual([1250, 1250, 1250, 1250]);
  expect(anchos([{ t: "" }, ...cifras(6)]).slice(1, 3)).toEqual([950, 950]);
  const apretadas = anchos([{ t: "" }, { t: "", ancho: 300 }, { t: "", ancho: 300 }]);
  // The two columns ask for more room than there is, yet the sum has to stay at 9864; the margin
  // absorbs the rounding of each width.
  expect(Math.abs(apretadas.reduce((suma, ancho) => suma + ancho, 0) - 9864)).toBeLessThan(3);
  // At the full width of 135 the height would be 45, above the 44 allowed, so the height rules: 44
  // × 3 = 132.
  expect(encajar(3000, 1000, [135, 44])).toEqual({ width: 132, height: 44 });
});

const puntos = (svg: string) =>
  [...svg.matchAll(/<circle cx="([\d.]+)" cy="([\d.]+)"/g)]
    .slice(0, -1)
    .map(([, x, y]) => [Number(x), Number(y)]);

it.each([
  ["un solo período queda al centro", ["P1"], [0.5], [[356, 124]]],
  // La escala llega a 130 %: 1.234 queda a 9.6 del techo.
  [
    "lo que pasa del 100 % cabe",
    ["P1", "P2"],
    [0, 1.234],
    [
      [46, 218],
      [666, 39.5],
    ],
  ],
  [
    "lo que falta corta la línea",
    ["P1", "P2", "P3"],
    [0, 1, null],
    [
      [46, 218],
      [356, 30],
    ],
  ],
])("curva S: %s", (_, categorias, ejecutado, esperados) => {
  // Zero sits at y 218 and the top of the scale at 30, 188 apart. With a top of 100 %, 0.5 falls
  // at 218 − 94 = 124; with 130 %, 1.234 falls at about 218 − 178.5 = 39.5. A null adds no point,
  // so three periods give two.
  const svg = curvaS({ categorias, corte: 0, programado: [], ejecutado });
  expect(puntos(svg)).toEqual(esperados);
});
