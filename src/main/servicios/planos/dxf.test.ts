/*
 * Small drawings are written as lists of code and value pairs, turned into DXF text by the helpers
 * and read back, and the checks look at what the reader measured, skipped or rejected. The first
 * group covers lengths, areas and overlapping entities; the second, what is left out and how
 * blocks are expanded. The last group works on bytes: encoding, number formats, damaged endings
 * and the identifier in the header. There, one case writes a temporary file to compare reading in
 * chunks with reading it whole.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { leerDxf } from "./dxf";
import { leerArchivoDxf } from "./dxf-archivo";
import { decodificarDxf, huellaDxf } from "./dxf-texto";
import { cuadrado, type DibujoEscrito, dibujo, type EntidadEscrita, leerTextoDxf } from "./planos-de-prueba";

/**
 * Blocks stay unexpanded unless a case asks for it, so by default an insertion counts only as
 * itself.
 */
const leer = (dado: DibujoEscrito, explotarBloques = false) =>
  leerTextoDxf(dibujo(dado), { explotarBloques });
const medirUna = (entidad: EntidadEscrita) => leer({ entidades: [entidad] }).entidades[0]!;

/** Un sombreado: cada contorno con sus marcas y sus pares. */
const sombreado = (...caminos: (string | number)[][]): EntidadEscrita => [
  "HATCH",
  91,
  caminos.length,
  ...caminos.flat(),
];
/**
 * Borrows the corners of `cuadrado` without its name and first pair, since a hatch contour
 * announces its vertices with its own 93. `x` is passed for both axes, so the square moves along
 * the diagonal.
 */
const contorno = (marcas: number, lado: number, x = 0): (string | number)[] => {
  const [, , , ...esquinas] = cuadrado(lado, x, x);
  return [92, marcas, 72, 0, 73, 1, 93, 4, ...esquinas];
};
/**
 * One straight hatch edge: type 1 under code 72, then the start in 10/20 and the end in 11/21.
 */
const recta = (...[x0, y0, x1, y1]: number[]) => [72, 1, 10, x0!, 20, y0!, 11, x1!, 21, y1!];

describe("medir", () => {
  // Each row gives the entity, the kind of measure, the length and the area. With the island both
  // borders add up, 40 + 8 = 48, and the hole is subtracted, 100 - 4 = 96. With flags 10 the inner
  // contour is a label and is ignored, leaving 40 and 100. In the unordered edges, the last one
  // has to be walked backwards to go from (1,0) to (1,1).
  it.each<[string, EntidadEscrita, "lineal" | "superficie", number, number]>([
    ["línea", ["LINE", 11, 3, 21, 4], "lineal", 5, 0],
    ["arco que pasa por cero", ["ARC", 40, 2, 50, 350, 51, 10], "lineal", (40 * Math.PI) / 180, 0],
    ["círculo de radio negativo", ["CIRCLE", 40, -1], "superficie", 2 * Math.PI, Math.PI],
    ["polilínea cerrada", cuadrado(1), "superficie", 4, 1],
    ["la misma, cerrada a mano", [...cuadrado(1, 0, 0, 10, 0, 20, 0, 70, 0)], "superficie", 4, 1],
    ["ida y vuelta", ["LWPOLYLINE", 10, 0, 20, 0, 10, 5, 20, 0, 10, 0, 20, 0], "lineal", 10, 0],
    ["elipse", ["ELLIPSE", 11, 2, 40, 0.5], "superficie", 9.6884, 2 * Math.PI],
    ["media elipse", ["ELLIPSE", 11, 1, 40, 1, 41, 0, 42, Math.PI], "lineal", Math.PI, 0],
    ["spline por sus puntos", ["SPLINE", 11, 0, 21, 0, 11, 3, 21, 4], "lineal", 5, 0],
    ["sombreado con una isla", sombreado(contorno(2, 10), contorno(2, 2, 4)), "superficie", 48, 96],
    // El texto de un ambiente no le quita piso.
    ["sombreado con un rótulo", sombreado(contorno(2, 10), contorno(10, 2, 4)), "superficie", 40, 100],
    [
      "sombreado de un círculo",
      sombreado([92, 1, 93, 1, 72, 2, 10, 0, 20, 0, 40, 2, 50, 0, 51, 360, 73, 1]),
      "superficie",
      4 * Math.PI,
      4 * Math.PI,
    ],
    [
      "sombreado de rectas en desorden",
      sombreado([
        ...[92, 1, 93, 4],
        ...[recta(0, 0, 1, 0), recta(0, 1, 0, 0), recta(1, 1, 0, 1), recta(1, 1, 1, 0)].flat(),
      ]),
      "superficie",
      4,
      1,
    ],
  ])("%s", (_, entidad, medida, longitud, area) => {
    const medido = medirUna(entidad);
    expect(medido.medida).toBe(medida);
    // Four decimals leave room for curves that are measured through approximations.
    expect(medido.longitud).toBeCloseTo(longitud, 4);
    expect(medido.area).toBeCloseTo(area, 4);
  });

  // At this size, comparing every edge with all the others would take some 400 million visits; the
  // lookup by shared end is what joins them directly.
  it("un sombreado de miles de rectas en desorden se une en un solo borde", () => {
    const n = 20_000;
    const en = (i: number) => [Math.cos((i * 2 * Math.PI) / n), Math.sin((i * 2 * Math.PI) / n)] as const;
    // Un paso primo con n los recorre todos, salteados.
    const rectas = Array.from({ length: n }, (_, k) => {
      // 7919 shares no factor with 20,000, so k = 0, 1, 2, 3 gives 0, 7919, 15838, 3757 and no
      // edge is repeated or missed.
      const i = (k * 7919) % n;
      // Both edges at a corner compute it with the same expression, so their coordinates are
      // written identically; the modulo brings the last edge back to the first point.
      return recta(...en(i), ...en((i + 1) % n));
    });
    const { area } = medirUna(sombreado([92, 1, 93, n, ...rectas.flat()]));
    // A polygon of 20,000 sides differs from the circle by far less than the tolerance, so an
    // error here means the border was joined badly.
    expect(area).toBeCloseTo(Math.PI, 4);
  });

  // Entities without a layer fall in "0", so a match is expected as one overlap under that key.
  // Direction and starting corner must not matter, which for an arc means the bulge changes sign.
  // Two lines of no length do not count even though they coincide.
  it.each<[string, EntidadEscrita, EntidadEscrita, boolean]>([
    ["una línea al revés", ["LINE", 11, 3, 21, 4], ["LINE", 10, 3, 20, 4], true],
    [
      "un cuadrado desde otra esquina y en otro sentido",
      cuadrado(1),
      ["LWPOLYLINE", 70, 1, 10, 1, 20, 1, 10, 1, 20, 0, 10, 0, 20, 0, 10, 0, 20, 1],
      true,
    ],
    [
      "un arco al revés",
      ["LWPOLYLINE", 10, 0, 20, 0, 42, 1, 10, 2, 20, 0],
      ["LWPOLYLINE", 10, 2, 20, 0, 42, -1, 10, 0, 20, 0],
      true,
    ],
    ["el mismo cuadrado en otro lugar", cuadrado(1), cuadrado(1, 0.5), false],
    ["dos líneas sin largo", ["LINE"], ["LINE"], false],
  ])("%s: ¿está encima de la otra?", (_, una, otra, encima) =>
    expect(leer({ entidades: [una, otra] }).superpuestas).toEqual(new Map(encima ? [["0", 1]] : [])),
  );
});

describe("leer", () => {
  it("una spline de un grado que nadie dibuja se mide por sus puntos, y se cuenta", () => {
    const grado = 1000;
    // A spline needs as many knots as control points plus degree plus one: 1001 + 1000 + 1 = 2002.
    const nudos = Array.from({ length: 2 * grado + 2 }, (_, i) => [40, i]).flat();
    const puntos = Array.from({ length: grado + 1 }, (_, i) => [10, i, 20, 0]).flat();
    const { entidades, aproximadas } = leer({ entidades: [["SPLINE", 71, grado, ...nudos, ...puntos]] });
    // The control points lie on a line from x = 0 to x = 1000, so the path through them measures
    // exactly the degree.
    expect([entidades[0]!.longitud, aproximadas]).toEqual([grado, 1]);
  });

  it("separa lo que no se mide y lo que está en el papel", () => {
    const { entidades, omitidas, enPapel } = leer({
      entidades: [
        ["TEXT", 1, "Sala"],
        ["LINE", 11, 1],
        ["DIMENSION"],
        ["DIMENSION"],
        ["LINE", 67, 1, 11, 1],
        ["POLYLINE", 70, 64],
        ["VERTEX", 10, 5],
        ["SEQEND"],
        ["POLYLINE", 70, 0],
        ["VERTEX", 10, 0],
        ["VERTEX", 10, 5],
        ["SEQEND"],
        ["LWPOLYLINE", 10, 1],
        ["LINE", 5, "a1", 8, "Muros\\U+00D1", 11, 1],
      ],
    });
    expect(enPapel).toBe(1);
    // The mesh is told apart by its flag 64, and the LWPOLYLINE has a single vertex, so there is
    // nothing to measure between points.
    expect(Object.fromEntries(omitidas)).toEqual({
      TEXT: 1,
      DIMENSION: 2,
      "POLYLINE (malla)": 1,
      "LWPOLYLINE (sin tramos)": 1,
    });
    // Skipped entities use up no number: the first line is E1 although a text precedes it. A
    // written identifier is put in capitals, and the \U+00D1 escape in the layer becomes Ñ.
    expect(entidades.map(({ id, capa, longitud }) => [id, capa, longitud])).toEqual([
      ["E1", "0", 1],
      ["E2", "0", 5],
      ["A1", "MurosÑ", 1],
    ]);
  });

  it("una entidad con cifras imposibles no deja a su capa sin total", () => {
    // The radius itself is a finite number, but its square overflows to Infinity; a single such
    // area would spoil any sum it entered.
    const { entidades, omitidas } = leer({ entidades: [["CIRCLE", 40, "1e200"]] });
    expect(entidades).toEqual([]);
    expect([...omitidas]).toEqual([["CIRCLE (ilegible)", 1]]);
  });

  // At scale 2 the unit line gives 2 and the unit square a perimeter of 8 and an area of 4; a
  // mirrored insertion gives the same. Stretched 2 by 1, the square keeps only its area, 1 × 2 =
  // 2, with length 0, and both entities are counted as non-uniform.
  it.each([
    [{ sx: 2, sy: 2 }, [2, 8, 4], 0],
    [{ sx: -2, sy: 2 }, [2, 8, 4], 0],
    // Estirado en un sentido, solo vale el área.
    [{ sx: 2, sy: 1 }, [0, 2], 2],
  ])("el contenido de un bloque lleva la escala de su inserción: %o", ({ sx, sy }, medidas, estiradas) => {
    const lectura = leer(
      {
        bloques: { PUERTA: [["LINE", 8, "0", 11, 1], cuadrado(1, 0, 0, 5, "3f", 8, "EJES")] },
        entidades: [["INSERT", 5, "1a", 8, "VANOS", 2, "PUERTA", 41, sx, 42, sy]],
      },
      true,
    );
    const [insercion, ...dentro] = lectura.entidades;
    expect(insercion).toMatchObject({ id: "1A", medida: "bloque", cantidad: 1, bloque: "PUERTA" });
    expect(dentro.flatMap(e => (e.medida === "lineal" ? [e.longitud] : [e.longitud, e.area]))).toEqual(
      medidas,
    );
    // An inner identifier is the insertion's, a slash and its own, so two insertions of one block
    // do not clash. The square keeps its own layer.
    expect(dentro.at(-1)).toMatchObject({ id: "1A/3F", capa: "EJES", enBloque: "PUERTA" });
    // Content drawn on layer "0" takes the layer of its insertion, here VANOS.
    if (estiradas === 0) expect(dentro[0]).toMatchObject({ id: "1A/e1", capa: "VANOS" });
    expect(lectura.noUniformes).toBe(estiradas);
  });

  it("un bloque dinámico mide el estado que se ve, con el nombre del original", () => {
    // The record of *U12 points through its 1005 to handle 1f, which must match 1F despite the
    // case and leads to the name PUERTA. The line with 60 set to 1 is hidden, so only the 0.8 one
    // is measured.
    const { entidades } = leer(
      {
        tablas: [
          ["BLOCK_RECORD", 5, "1F", 2, "PUERTA"],
          ["BLOCK_RECORD", 5, "2F", 2, "*U12", 1001, "AcDbBlockRepBTag", 1070, 1, 1005, "1f"],
        ],
        bloques: {
          "*U12": [
            ["LINE", 11, 0.8],
            ["LINE", 60, 1, 11, 0.9],
          ],
        },
        entidades: [["INSERT", 2, "*U12"]],
      },
      true,
    );
    expect(entidades.map(({ bloque, enBloque, longitud }) => [bloque, enBloque, longitud])).toEqual([
      ["PUERTA", undefined, 0],
      [undefined, "PUERTA", 0.8],
    ]);
  });

  it("las matrices se repiten; las desmedidas se cuentan sin expandirlas", () => {
    const conMatriz = (columnas: number, filas: number) =>
      leer(
        {
          bloques: { SILLA: [["LINE", 11, 1]] },
          entidades: [["MINSERT", 5, "2B", 2, "SILLA", 70, columnas, 71, filas]],
        },
        true,
      );
    const { entidades } = conMatriz(3, 2);
    // 3 columns by 2 rows give six copies, numbered from 1 after a dot, besides the insertion
    // itself.
    expect(entidades.map(({ id }) => id)).toEqual(["2B", ...[1, 2, 3, 4, 5, 6].map(q => `2B.${q}/e1`)]);
    const { entidades: sola, omitidas } = conMatriz(200, 100);
    // 200 × 100 copies are still counted in `cantidad`, but the list holds the insertion alone.
    expect(sola).toMatchObject([{ cantidad: 20_000 }]);
    expect([...omitidas]).toEqual([["INSERT (demasiadas repeticiones)", 1]]);
  });

  it("matrices anidadas que llenarían la memoria se rechazan antes de expandirlas", () => {
    // Each level repeats 100 × 100 times, so three nested ones would ask for 10^12 lines, although
    // no single matrix looks that large.
    const matriz = (bloque: string): EntidadEscrita => ["INSERT", 2, bloque, 70, 100, 71, 100];
    const bloques = { A: [matriz("B")], B: [matriz("C")], C: [["LINE", 11, 1]] as EntidadEscrita[] };
    expect(() => leer({ bloques, entidades: [matriz("A")] }, true)).toThrow(
      "Desmarque «Medir también el contenido de los bloques»",
    );
    expect(leer({ bloques, entidades: [matriz("A")] }).entidades).toHaveLength(1);
  });

  it("un bloque que se inserta a sí mismo termina; uno externo se nombra y no se mide", () => {
    const propio = leer(
      {
        bloques: {
          A: [
            ["LINE", 11, 1],
            ["INSERT", 2, "A"],
          ],
        },
        entidades: [["INSERT", 2, "A"]],
      },
      true,
    );
    // The insertion plus nine entities inside it: the nesting is cut at a finite depth instead of
    // recursing forever.
    expect(propio.entidades).toHaveLength(1 + 9);
    // Flag 4 marks the block as external, so its line is not measured even though the drawing
    // contains it.
    const externo = leer(
      { bloques: { TOPO: [["LINE", 11, 1]] }, marcasBloque: 4, entidades: [["INSERT", 2, "TOPO"]] },
      true,
    );
    expect(externo.xrefs).toEqual(["TOPO"]);
    expect(externo.entidades).toHaveLength(1);
  });
});

describe("el archivo", () => {
  it.each([
    ["AutoCAD Binary DXF\r\n", "formato binario"],
    ["AC1032\0\0", "es un DWG"],
  ])("rechaza %j y dice cómo guardarlo", (inicio, motivo) =>
    expect(() => decodificarDxf(Buffer.from(inicio))).toThrow(motivo),
  );

  it.each([
    ["AC1018", "latin1"],
    ["AC1021", "utf8"],
  ] as const)("la versión %s se escribe en %s", (version, codificacion) => {
    // The ñ takes one byte in latin1 and two in UTF-8, so choosing the wrong encoding would show
    // in the layer name.
    const escrito = dibujo({ cabecera: [9, "$ACADVER", 1, version], entidades: [["LINE", 8, "Año"]] });
    expect(leerDxf(decodificarDxf(Buffer.from(escrito, codificacion)))).toMatchObject({
      version,
      entidades: [{ capa: "Año" }],
    });
  });

  // Plain decimals are read straight from the bytes. Exponents, a plus sign, a trailing space or
  // more digits than fit exactly go through `Number` instead, and what that cannot read counts as
  // 0.
  it.each([
    ["12.5 ", 12.5],
    ["-0.1", -0.1],
    ["1.2345678901234567890", 1.2345678901234567],
    ["9.87654321098765432", 9.876543210987654],
    ["2.5E+03", 2500],
    ["+7", 7],
    [".5", 0.5],
    ["-", 0],
    ["1.2.3", 0],
    ["", 0],
  ])("el número %j se lee entero", (escrito, longitud) => {
    // With CRLF endings each value is followed by a carriage return, which must not end up as part
    // of the number.
    const texto = dibujo({ entidades: [["LINE", 11, escrito]] }).replaceAll("\n", "\r\n");
    expect(leerTextoDxf(texto).entidades[0]!.longitud).toBe(Math.abs(longitud));
  });

  it("un código ilegible lo descarta; un código sin valor al final, no", () => {
    expect(() => leerTextoDxf("0\nSECTION\nabc\nHEADER\n")).toThrow("código de grupo ilegible");
    // The same "abc" is harmless here because a code with no value after it ends the reading
    // before it is interpreted.
    expect(leerTextoDxf("0\nSECTION\nabc").entidades).toEqual([]);
  });

  it("leído de a pocos da lo mismo que de una vez", async () => {
    const vertices = Array.from({ length: 40 }, (_, i): EntidadEscrita => ["VERTEX", 10, i, 20, i % 2]);
    const texto = dibujo({
      cabecera: [9, "$ACADVER", 1, "AC1021", 9, "$INSUNITS", 70, 4],
      bloques: { PUERTA: [cuadrado(1)] },
      entidades: [
        ["POLYLINE", 8, "Año"],
        ...vertices,
        ["SEQEND"],
        ["INSERT", 2, "PUERTA", 66, 1, 8, "VANOS"],
        ["ATTRIB", 2, "TIPO", 1, "Pino"],
        ["SEQEND"],
        cuadrado(3, 0, 0, ...Array.from({ length: 200 }, () => [1070, 7]).flat()),
        ["LINE", 11, 5],
      ],
    });
    const carpeta = mkdtempSync(join(tmpdir(), "marevia-"));
    const ruta = join(carpeta, "plano.dxf");
    // The byte order mark comes before the first code, so both ways of reading have to cope with
    // it.
    writeFileSync(ruta, `\uFEFF${texto}`);
    const entero = leerDxf(decodificarDxf(readFileSync(ruta)), { explotarBloques: true });
    // The polyline, the insertion, the square inside its block, the square of side 3 and the line.
    expect(entero.entidades).toHaveLength(5);
    // The 200 extra pairs take at least 1,400 bytes, so with the three smaller sizes that square
    // cannot fit in one chunk; 150 and 151 make the cuts fall at different bytes.
    for (const trozo of [150, 151, 512, 4096]) {
      expect((await leerArchivoDxf(ruta, { explotarBloques: true }, trozo)).r).toEqual(entero);
    }
    rmSync(carpeta, { recursive: true });
  });

  it("lleva su identificador dentro", () => {
    const guid = "{8fbb8ac6-64b7-4f04-900c-bd142b96f937}";
    const bytes = Buffer.from(dibujo({ cabecera: [9, "$FINGERPRINTGUID", 2, guid], entidades: [] }));
    expect(huellaDxf(bytes)).toBe(guid.toUpperCase());
    expect(huellaDxf(Buffer.from("0\nEOF\n"))).toBeNull();
  });
});
