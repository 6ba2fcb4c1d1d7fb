// El informe y el panel fotográfico en Word, para quien deba corregirlos o completarlos.
import { base64Decode, utf8 } from "@marevia/shared/base/codec";
import type { FotosPorPagina } from "@marevia/shared/programa/galeria";
import {
  AlignmentType,
  Bookmark,
  BorderStyle,
  Document,
  Footer,
  Header,
  HeadingLevel,
  type IBorderOptions,
  ImageRun,
  InternalHyperlink,
  type IParagraphOptions,
  type IRunOptions,
  type ISpacingProperties,
  type ITableCellOptions,
  LineRuleType,
  Packer,
  PageNumber,
  Paragraph,
  ShadingType,
  Table,
  TableCell,
  TableLayoutType,
  TableRow,
  TextRun,
  VerticalAlign,
  WidthType,
} from "docx";
import { leerAparte } from "../../db/archivo/leer-aparte";
import type { Escritorio } from "../../escritorio/contrato";
import type {
  BloqueInforme,
  ColumnaBloque,
  Firma,
  ModeloInforme,
  Par,
  TablaInforme,
} from "../../puente/informe-residente/bloques";
import type { FotoPanel } from "../../servicios/galeria/reportes";
import { limpio, MARCADA } from "../marcas";
import { celdasTotal, esDeFotos, textoMarca } from "./documento";
import { fotosDe, svgAPng, type Taller } from "./pdf";

// ——— Medidas: largos en vigésimos de punto; letras, en medios puntos; imágenes, en píxeles ———

const PAGINA = { width: 11906, height: 16838 };
const MARGEN = { top: 1134, bottom: 1077, left: 1021, right: 1021, header: 567, footer: 567 };
/**
 * 11906 - 1021 - 1021 = 9864. Column widths are worked out against this figure, so a change of
 * margin carries through to the tables.
 */
const ANCHO_UTIL = PAGINA.width - MARGEN.left - MARGEN.right;

/**
 * docx takes colours as six hex digits without the leading #, unlike the CSS.
 */
const AZUL = "1F56C9";
const MARINO = "0E1A3A";
const GRIS = "5B6478";
const TINTA = "3D4659";
const ROTULO = "E1E6EE";

const NINGUNO: IBorderOptions = { style: BorderStyle.NONE, size: 0, color: "auto" };
const FINO: IBorderOptions = { style: BorderStyle.SINGLE, size: 4, color: "C9D1DF" };
/**
 * The sides can be overridden one by one after spreading: firmas keeps just the top line that way,
 * and pares the horizontal ones.
 */
const lados = (borde: IBorderOptions) => ({ top: borde, bottom: borde, left: borde, right: borde });
/** Antes y después de un párrafo, y entre sus líneas: 240 es una. */
const espacio = (before: number, after: number, line = 276): ISpacingProperties => ({
  before,
  after,
  line,
  lineRule: LineRuleType.AUTO,
});
const SIN_BORDES = { ...lados(NINGUNO), insideHorizontal: NINGUNO, insideVertical: NINGUNO };

/** El mayor tamaño con su forma que cabe en la caja. */
export function encajar(ancho: number, alto: number, caja: readonly [number, number]) {
  // The floor of 1 avoids dividing by zero when an image has no known size. The smaller of the two
  // ratios decides, so nothing sticks out of the box: 1600 × 1200 in [300, 280] gives 0.1875 and
  // ends at 300 × 225. Small images are enlarged too: 60 × 20 in [135, 44] becomes 132 × 44.
  const [w, h] = [Math.max(1, ancho), Math.max(1, alto)];
  const escala = Math.min(caja[0] / w, caja[1] / h);
  return { width: Math.max(1, Math.round(w * escala)), height: Math.max(1, Math.round(h * escala)) };
}

/** Las columnas sin ancho se reparten lo que queda; si no caben, se achican todas. */
export function anchos(columnas: readonly ColumnaBloque[], total = ANCHO_UTIL): number[] {
  const cifras = columnas.filter(({ num, ancho }) => num && !ancho).length;
  // An explicit ancho is in points, hence the 20. Numeric columns without one get 1250, or 950
  // once there are more than four of them. The 0 marks a text column still to be sized.
  const fijos = columnas.map(({ num, ancho }) => (ancho ? ancho * 20 : num ? (cifras > 4 ? 950 : 1250) : 0));
  const ocupado = fijos.reduce((suma, ancho) => suma + ancho, 0);
  // No text column goes below 1800 at this step, even if the sum then exceeds the total. When no
  // column is left to size, the division has a zero divisor, but its result is never used, because
  // each fijo is already above 0.
  const libre = Math.max(1800, (total - ocupado) / fijos.filter(ancho => ancho === 0).length);
  const todos = fijos.map(ancho => ancho || libre);
  const suma = todos.reduce((s, ancho) => s + ancho, 0);
  // Nine numeric columns and one text column: 9 × 950 leaves 1314, raised to 1800, so the sum is
  // 10350. Shrinking to 9864 turns 950 into 905 and 1800 into 1715. Rounding can leave the sum a
  // few units off. A sum below the total is not stretched.
  return todos.map(ancho => Math.round(suma > total ? (ancho * total) / suma : ancho));
}

// ——— Textos ———

type Formato = Pick<IRunOptions, "bold" | "italics" | "color"> & { pt?: number };

/**
 * Splits the text into lines and each line into plain and marked pieces, one TextRun per piece.
 * Word ignores a newline inside a run, so line breaks travel as the break property. pt is in
 * points and doubled for docx: 9.5 becomes 19.
 */
function runs(texto: string, { pt = 10, ...formato }: Formato = {}): TextRun[] {
  return limpio(texto)
    .split("\n")
    .flatMap((linea, i) =>
      // Los trozos impares son los que iban entre marcas.
      linea.split(MARCADA).flatMap((trozo, j) => {
        // The break belongs to the first piece of each line after the first. That piece is kept
        // even when empty, as happens on a blank line or one that opens with a mark; otherwise the
        // line break would be lost. "a\n\nb" gives "a", an empty run with a break, and "b" with
        // another.
        const salto = i > 0 && j === 0 ? 1 : undefined;
        if (!trozo && !salto) return [];
        const shading = j % 2 ? { type: ShadingType.CLEAR, fill: "FDF1D6" } : undefined;
        return new TextRun({ text: trozo, size: pt * 2, break: salto, shading, ...formato });
      }),
    );
}

type Opciones = Omit<IParagraphOptions, "children" | "text">;

const parrafo = (texto: string, formato?: Formato, opciones?: Opciones): Paragraph =>
  new Paragraph({ ...opciones, children: runs(texto, formato) });
/**
 * An empty paragraph used as a gap. It also keeps two consecutive tables apart, which Word would
 * otherwise join into one.
 */
const aire = (after: number): Paragraph => new Paragraph({ spacing: espacio(0, after, 240) });
/**
 * keepNext holds the title on the same page as what follows it.
 */
const titulo = (texto: string, pt: number, before: number, after: number): Paragraph =>
  parrafo(texto, { pt, bold: true, color: MARINO }, { spacing: espacio(before, after), keepNext: true });

// ——— Tablas ———

const PEGADO: Opciones = { spacing: espacio(0, 0, 240) };

function celda(
  texto: string,
  ancho: number,
  { num, ...formato }: Formato & { num?: boolean } = {},
  opciones: Partial<ITableCellOptions> = {},
): TableCell {
  // num is taken out of the format before it reaches runs, since it decides alignment and not
  // lettering. The options spread after width may replace it, but the content stays the one built
  // here.
  const alignment = num ? AlignmentType.RIGHT : AlignmentType.LEFT;
  return new TableCell({
    width: { size: ancho, type: WidthType.DXA },
    ...opciones,
    children: [parrafo(texto, formato, { ...PEGADO, alignment })],
  });
}

/**
 * cantSplit moves a row whole to the next page instead of cutting it. tableHeader makes Word
 * repeat the row at the top of each page the table reaches.
 */
const fila = (children: readonly TableCell[], tableHeader = false): TableRow =>
  new TableRow({ children, tableHeader, cantSplit: true });

/**
 * With the FIXED layout Word respects the given widths instead of fitting them to the content. The
 * cells have to be built with these same widths, and the width of the table is their sum.
 */
const tablaFija = (
  columnWidths: number[],
  rows: TableRow[],
  borders: ConstructorParameters<typeof Table>[0]["borders"],
): Table =>
  new Table({
    columnWidths,
    rows,
    borders,
    layout: TableLayoutType.FIXED,
    width: { size: columnWidths.reduce((suma, ancho) => suma + ancho, 0), type: WidthType.DXA },
    margins: { top: 30, bottom: 30, left: 70, right: 70 },
  });

const relleno = (fill: string) => ({ shading: { type: ShadingType.CLEAR, fill } });

function tabla({ titulo: suyo, columnas, filas, destacar, total, vacio, nota }: TablaInforme) {
  const medidas = anchos(columnas);
  // Here the indexes are enough, because the rows are walked together with their position.
  const destacadas = new Set(destacar);
  const cabeza = columnas.map(({ t, num }, i) =>
    celda(
      t,
      medidas[i]!,
      { num, pt: 8, bold: true, color: MARINO },
      { ...relleno("DCE4F2"), verticalAlign: VerticalAlign.BOTTOM },
    ),
  );
  // Widths and alignment are looked up by position, so a row must not have more texts than there
  // are columns.
  const cuerpo = filas.map((textos, i) => {
    const destacada = destacadas.has(i);
    const fondo = destacada ? relleno("E3EEFB") : {};
    return fila(
      textos.map((texto, j) =>
        celda(texto, medidas[j]!, { num: columnas[j]!.num, pt: 8, bold: destacada }, fondo),
      ),
    );
  });
  if (filas.length === 0) {
    const nada = { pt: 8, italics: true, color: GRIS };
    // A single cell spans the grid, so the notice is not squeezed into the first column.
    cuerpo.push(fila([celda(vacio ?? "Sin datos.", ANCHO_UTIL, nada, { columnSpan: columnas.length })]));
  }
  if (total) {
    let desde = 0;
    const celdas = celdasTotal(total, columnas).map(({ texto, num, abarca }) => {
      // desde is the first column still uncovered. The first argument is read before the second
      // one advances it: with spans 2, 1, 1 the slices are 0–2, 2–3 and 3–4, and each merged cell
      // gets the sum of the widths it covers.
      const ancho = medidas.slice(desde, (desde += abarca)).reduce((suma, medida) => suma + medida, 0);
      return celda(texto, ancho, { num, pt: 8, bold: true }, { ...relleno("F3F5F9"), columnSpan: abarca });
    });
    cuerpo.push(fila(celdas));
  }
  const bordes = { ...lados(FINO), insideHorizontal: FINO, insideVertical: FINO };
  return [
    ...(suyo ? [titulo(suyo, 9.5, 160, 60)] : []),
    tablaFija(medidas, [fila(cabeza, true), ...cuerpo], bordes),
    ...(nota ? [parrafo(nota, { pt: 7.5, italics: true, color: GRIS })] : []),
    aire(80),
  ];
}

function pares(filas: readonly Par[], fuertes: readonly string[] = []) {
  // 4143 + 5721 = 9864, the full usable width.
  const medidas = [Math.round(ANCHO_UTIL * 0.42), Math.round(ANCHO_UTIL * 0.58)];
  const linea: IBorderOptions = { ...FINO, color: ROTULO };
  const escritas = filas.map(([rotulo, valor]) => {
    const bold = fuertes.includes(rotulo);
    return fila([
      celda(rotulo, medidas[0]!, { pt: 9, bold, color: TINTA }),
      celda(valor, medidas[1]!, { pt: 9, bold }),
    ]);
  });
  return [tablaFija(medidas, escritas, { ...SIN_BORDES, bottom: linea, insideHorizontal: linea }), aire(80)];
}

// ——— Fotos y firmas ———

const CAJAS: Readonly<Record<FotosPorPagina, readonly [number, number]>> = {
  2: [620, 335],
  4: [300, 280],
  6: [300, 200],
};

function celdaFoto(
  { id, n, leyenda, pie, ancho, alto, bytes }: FotoPanel,
  caja: readonly [number, number],
  w: number,
) {
  const nombre = `Foto ${n}`;
  const centro: Opciones = { alignment: AlignmentType.CENTER, spacing: espacio(0, 60, 240) };
  // The image gets a short placeholder instead of the photo, and ponerFotos swaps it in the
  // finished file. That works because the size comes from ancho and alto, not from the bytes. A
  // photo without bytes gets a notice in the same place.
  const imagen = bytes
    ? new Paragraph({
        ...centro,
        children: [
          new ImageRun({
            type: "jpg",
            data: lugarDe(id),
            transformation: encajar(ancho, alto, caja),
            altText: { name: nombre, title: nombre, description: limpio(leyenda) },
          }),
        ],
      })
    : parrafo(
        "Imagen no disponible (el adjunto fue quitado)",
        { pt: 8, italics: true, color: "8A5A00" },
        centro,
      );
  const textos = [...runs(`${nombre}. `, { pt: 8.5, bold: true }), ...runs(leyenda, { pt: 8.5 })];
  return new TableCell({
    width: { size: w, type: WidthType.DXA },
    borders: lados(FINO),
    margins: { top: 80, bottom: 80, left: 80, right: 80 },
    children: [
      imagen,
      new Paragraph({ ...PEGADO, children: textos }),
      ...(pie ? [parrafo(pie, { pt: 7.5, color: GRIS }, PEGADO)] : []),
    ],
  });
}

/**
 * Five items in groups of 2 give 2, 2 and 1; an empty list gives no groups.
 */
const enGrupos = <T>(lista: readonly T[], n: number): T[][] =>
  Array.from({ length: Math.ceil(lista.length / n) }, (_, i) => lista.slice(i * n, (i + 1) * n));

/**
 * Two photos per page go one above the other at full width; 4 or 6 go in two columns of 4932. Each
 * sheet is its own table.
 */
function fotos(todas: readonly FotoPanel[], porPagina: FotosPorPagina) {
  const columnas = porPagina === 2 ? 1 : 2;
  const w = ANCHO_UTIL / columnas;
  return enGrupos(todas, porPagina).flatMap((hoja, i) => {
    const filas = enGrupos(hoja, columnas).map(deLaFila => {
      const celdas = deLaFila.map(foto => celdaFoto(foto, CAJAS[porPagina], w));
      // An odd last row is filled with borderless cells, so that it has as many cells as the grid
      // has columns.
      while (celdas.length < columnas) celdas.push(celda("", w, {}, { borders: lados(NINGUNO) }));
      return fila(celdas);
    });
    // The break needs a paragraph to carry it, and an exact line of 20, one point, keeps that
    // paragraph from taking room from the photos. The first sheet needs none: the heading of a
    // photo section already opens a page.
    const salto = new Paragraph({
      pageBreakBefore: true,
      spacing: { after: 0, line: 20, lineRule: LineRuleType.EXACT },
    });
    return [...(i > 0 ? [salto] : []), tablaFija(Array<number>(columnas).fill(w), filas, SIN_BORDES)];
  });
}

function firmas(lugarFecha: string, quienes: readonly Firma[]) {
  const entre = 600;
  // 4632 + 600 + 4632 = 9864: two signatures with a gap between them.
  const w = ANCHO_UTIL / 2 - entre / 2;
  const centro: Opciones = { ...PEGADO, alignment: AlignmentType.CENTER };
  const raya: IBorderOptions = { style: BorderStyle.SINGLE, size: 8, color: "1B2333" };
  const celdas = quienes.map(
    ({ nombre, cargo, extra }) =>
      new TableCell({
        width: { size: w, type: WidthType.DXA },
        borders: { ...lados(NINGUNO), top: raya },
        children: [
          parrafo(nombre || " ", { pt: 9, bold: true }, centro),
          ...[cargo, extra].flatMap(linea =>
            linea ? [parrafo(linea, { pt: 8.5, color: GRIS }, centro)] : [],
          ),
        ],
      }),
  );
  // A gap cell goes before each signature but the first, so two signatures fill exactly the three
  // columns of the table below. A third would have no column.
  const conEspacio = celdas.flatMap((suya, i) =>
    i === 0 ? [suya] : [celda("", entre, {}, { borders: lados(NINGUNO) }), suya],
  );
  // The 1100 after the place and date, 55 points, is the room to sign above the line. keepNext
  // keeps that text on the page of the signatures.
  return [
    parrafo(lugarFecha, {}, { spacing: espacio(120, 1100), keepNext: true }),
    tablaFija([w, entre, w], [fila(conEspacio)], SIN_BORDES),
  ];
}

// ——— El documento ———

const JUSTO: Opciones = { alignment: AlignmentType.BOTH, spacing: espacio(0, 120, 288) };

/**
 * Keyed by the block object itself, so bloqueWord must receive the very objects that informeWord
 * walked, not copies.
 */
type Dibujos = ReadonlyMap<BloqueInforme, Uint8Array>;

/**
 * The Word counterpart of bloqueHtml. It returns a list because one block may need several
 * paragraphs and tables, which the caller flattens into the section.
 */
function bloqueWord(bloque: BloqueInforme, dibujos: Dibujos): (Paragraph | Table)[] {
  switch (bloque.tipo) {
    case "tabla":
      return tabla(bloque);
    case "pares":
      return pares(bloque.filas, bloque.fuerte);
    case "parrafos":
      return bloque.textos.map(texto => parrafo(texto, {}, JUSTO));
    case "nota":
      return [parrafo(bloque.texto, { pt: 8, italics: true, color: GRIS })];
    case "detalle":
      return bloque.items.flatMap(({ titulo: suyo, texto }) => [
        ...(suyo ? [titulo(suyo, 10, 0, 30)] : []),
        ...(texto ? [parrafo(texto, {}, JUSTO)] : []),
      ]);
    case "grafico": {
      const { ancho, alto } = bloque;
      // A chart that svgAPng could not draw is absent from the map; its title stays and a line
      // refers the reader to the PDF.
      const data = dibujos.get(bloque);
      const dibujo = data
        ? new Paragraph({
            alignment: AlignmentType.CENTER,
            children: [
              new ImageRun({
                type: "png",
                data,
                transformation: encajar(ancho, alto, [640, 254]),
                altText: { name: "Curva S", title: "Curva S", description: bloque.titulo },
              }),
            ],
          })
        : parrafo("(El gráfico se incluye en el PDF del informe.)", { pt: 8, italics: true, color: GRIS });
      return [titulo(bloque.titulo, 9, 120, 40), dibujo];
    }
    case "fotos":
      return fotos(bloque.fotos, bloque.porPagina);
    case "firmas":
      return firmas(bloque.lugarFecha, bloque.firmas);
  }
}

/**
 * Word bookmark names take letters, digits and underscores, so the hyphen of the HTML anchor would
 * not do here. indice and seccionWord share this function so that links and bookmarks match.
 */
const marcador = (clave: string): string => `sec_${clave}`;

function indice({ secciones }: ModeloInforme): Paragraph[] {
  return [
    titulo("Índice", 11, 480, 120),
    ...secciones.map(({ clave, num, titulo: suyo }) => {
      const children = runs(`${num}. ${suyo}`, { pt: 9.5 });
      return new Paragraph({ children: [new InternalHyperlink({ anchor: marcador(clave), children })] });
    }),
  ];
}

function seccionWord(seccion: ModeloInforme["secciones"][number], i: number, dibujos: Dibujos) {
  const { clave, num, titulo: suyo, bloques } = seccion;
  // The first section always opens a page, to leave the cover alone, and so drops the space above
  // its heading. Later ones do so only if they hold photos.
  const cabeza = new Paragraph({
    heading: HeadingLevel.HEADING_1,
    pageBreakBefore: i === 0 || esDeFotos(seccion),
    keepNext: true,
    spacing: espacio(i === 0 ? 0 : 320, 140),
    border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: AZUL, space: 2 } },
    children: [
      new Bookmark({
        id: marcador(clave),
        children: [
          ...runs(`${num}. `, { pt: 12, bold: true, color: AZUL }),
          ...runs(suyo, { pt: 12, bold: true, color: MARINO }),
        ],
      }),
    ],
  });
  return [cabeza, ...bloques.flatMap(bloque => bloqueWord(bloque, dibujos))];
}

async function logoEmpresa(uri: string | null, { tamano }: Escritorio["imagen"]): Promise<Paragraph[]> {
  // A null uri, or one that is not a base64 PNG or JPEG, does not match, and the empty array
  // leaves datos undefined; the cover then goes without a logo. The same happens if tamano gives
  // no size.
  const [, formato, datos] = /^data:image\/(png|jpe?g);base64,(.+)$/i.exec(uri ?? "") ?? [];
  const data = datos && base64Decode(datos);
  const medida = data && (await tamano(data));
  if (!data || !medida) return [];
  const logo = new ImageRun({
    type: formato!.toLowerCase() === "png" ? "png" : "jpg",
    data,
    transformation: encajar(medida.ancho, medida.alto, [135, 44]),
    altText: { name: "Logo empresa", title: "Logo empresa", description: "" },
  });
  return [new Paragraph({ children: [logo] })];
}

/**
 * Charts are drawn first, because the document tree is built without waiting for anything. It is
 * then packed with placeholders for the photos, and ponerFotos puts in the real ones.
 */
export async function informeWord(
  taller: Taller & { escritorio: Pick<Escritorio, "imagen"> },
  modelo: ModeloInforme,
): Promise<Uint8Array> {
  const { identidad, escritorio } = taller;
  const marca = limpio(textoMarca(identidad));
  const dibujos = new Map<BloqueInforme, Uint8Array>();
  for (const bloque of modelo.secciones.flatMap(({ bloques }) => bloques)) {
    const png = bloque.tipo === "grafico" && (await svgAPng(taller, bloque));
    if (png) dibujos.set(bloque, png);
  }
  const portada = [
    ...(await logoEmpresa(identidad.logoDataUri, escritorio.imagen)),
    parrafo(marca, { pt: 8.5, bold: true, color: MARINO }, { spacing: espacio(0, 540) }),
    parrafo(modelo.titulo, { pt: 18, bold: true, color: MARINO }, { heading: HeadingLevel.TITLE }),
    parrafo(modelo.subtitulo, { pt: 10.5, color: TINTA }, { spacing: espacio(0, 360) }),
    ...pares(modelo.portada),
    ...(modelo.indice && modelo.secciones.length > 0 ? indice(modelo) : []),
  ];
  const pie = { size: 16, color: GRIS };
  const documento = new Document({
    creator: identidad.membrete,
    title: limpio(modelo.titulo),
    description: limpio(`${modelo.titulo} · ${modelo.subtitulo}`),
    // Una línea que termina en un salto no se estira hasta el margen.
    compatibility: { version: 15, doNotExpandShiftReturn: true },
    styles: {
      default: {
        document: {
          run: { font: "Calibri", size: 20, language: { value: "es-PE" } },
          paragraph: { spacing: espacio(0, 100) },
        },
      },
    },
    sections: [
      {
        properties: { page: { size: PAGINA, margin: MARGEN } },
        headers: {
          default: new Header({
            children: [
              parrafo(
                `${modelo.obra} · ${modelo.titulo}`,
                { pt: 7.5, color: GRIS },
                { alignment: AlignmentType.RIGHT },
              ),
            ],
          }),
        },
        footers: {
          default: new Footer({
            children: [
              new Paragraph({
                alignment: AlignmentType.CENTER,
                children: [
                  new TextRun({
                    ...pie,
                    children: [`${marca} · Página `, PageNumber.CURRENT, " de ", PageNumber.TOTAL_PAGES],
                  }),
                ],
              }),
            ],
          }),
        },
        children: [
          ...portada,
          ...modelo.secciones.flatMap((suya, i) => seccionWord(suya, i, dibujos)),
          // Un documento no termina en una tabla.
          aire(0),
        ],
      },
    ],
  });
  // Photos without bytes are left out: celdaFoto wrote a notice for them, so there is no
  // placeholder to replace.
  const fotos = fotosDe(modelo).flatMap(({ id, bytes }) => (bytes ? [[lugarDe(id), bytes] as const] : []));
  return leerAparte(ponerFotos, { documento: await Packer.toBuffer(documento), fotos });
}

// ——— Las fotos: comprimirlas otra vez no las achica, y detendría el programa varios segundos ———

/** Lo que ocupa el lugar de una foto mientras se arma el documento. */
const lugarDe = (id: string): Uint8Array => utf8(`foto ${id}`);

interface PorCompletar {
  documento: Uint8Array;
  /** Cada foto con lo que está en su lugar. */
  fotos: readonly (readonly [lugar: Uint8Array, foto: Uint8Array])[];
}

async function ponerFotos({ documento, fotos }: PorCompletar, cargar: NodeJS.Require): Promise<Uint8Array> {
  const { unzipSync, zipSync }: typeof import("fflate") = cargar("fflate");
  const textoDe = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
  // Matching goes by content, so the names docx gives to the media files don't matter. The
  // placeholder is decoded to text because a Map compares byte arrays by identity and would find
  // nothing.
  const porLugar = new Map(fotos.map(([lugar, foto]) => [textoDe(lugar), foto]));
  const archivos = Object.entries(unzipSync(documento)).map(([ruta, datos]) => {
    // The logo and the charts also sit in word/media/, but their content matches no placeholder,
    // so they pass through unchanged. Level 0 stores the photo without compressing it.
    const foto = ruta.startsWith("word/media/") && porLugar.get(textoDe(datos));
    return [ruta, foto ? [foto, { level: 0 }] : datos];
  });
  return zipSync(Object.fromEntries(archivos));
}
