/*
 * Checks the path from pasted spreadsheet text to classified partidas and their match in an
 * existing obra. Literal lines go through leerTexto, detectarEncabezado finds the columns,
 * clasificar builds títulos, partidas and omitted rows, and emparejar then fills in each destino
 * on that same result. Number reading and decimal style are also tested alone, since every figure
 * depends on them. Most cases build their rows with `leer`, which puts the template header on top,
 * so the tabs in a row must follow its column order.
 */
import { describe, expect, it } from "vitest";
import { clasificar, detectarEncabezado, leerTexto } from "./metrados-importar";
import { emparejar, normalizarDesc } from "./metrados-importar-destinos";
import { estiloDecimal, leerNumero } from "./metrados-importar-numeros";
import type { FilaPartida } from "./metrados-planilla";

describe("números", () => {
  // A lone separator followed by three digits is the ambiguous case: "1,250" is 1250 under "punto"
  // and 1.25 under "coma" or no style. "0,125" escapes the doubt because a thousands group cannot
  // start with 0, and for the same reason "0.123,4" is null. "1.23.4" repeats a dot without groups
  // of three.
  it.each([
    ["1.234,56", null, 1234.56],
    ["1,234.56", null, 1234.56],
    ["1 234.5", null, 1234.5],
    ["1.234.567", null, 1234567],
    ["12,5", "punto", 12.5],
    ["0,125", "punto", 0.125],
    ["1,250", "punto", 1250],
    ["1,250", "coma", 1.25],
    ["1.250", "coma", 1250],
    ["1.250", null, 1.25],
    ["(3,5)", null, -3.5],
    ["−2", null, -2],
    [".5", null, 0.5],
    ["1.23.4", null, null],
    ["1e3", null, null],
    ["0.123,4", null, null],
    ["S/ 5", null, null],
    ["", null, null],
  ] as const)("%s con estilo %s es %s", (escrito, estilo, numero) => {
    // An unreadable or empty text must give null and not 0, because later steps treat null as a
    // missing figure.
    expect(leerNumero(escrito, estilo)).toBe(numero);
  });

  // Clear texts weigh 1 and doubtful ones 0.5, commas adding and points subtracting: 0.5 − 1 − 1 =
  // −1.5 gives "punto", and 0.5 − 0.5 = 0 is a tie. Cells that are already numbers do not vote.
  it.each([
    [["1,250", "2.5", "3.75"], "punto"],
    [["1,250", "2,5", "3,75"], "coma"],
    [["1,250"], "coma"],
    [["1,250", "1.250"], null],
    [[12.5, null], null],
  ])("%j se escriben con %s", (celdas, estilo) => {
    expect(estiloDecimal(celdas)).toBe(estilo);
  });
});

/**
 * Positions 0 to 8 in this order; a row reaches PARCIAL with seven tabs before the figure and
 * TOTAL with eight.
 */
const PLANTILLA = "ITEM\tDESCRIPCIÓN\tUND\tN° VECES\tLARGO\tANCHO\tALTO\tPARCIAL\tTOTAL";

describe("encabezado", () => {
  // "Partida N°" first takes desc, then gives that column to item when "Especificaciones" appears.
  // The last case is null because a header must name more than two columns.
  it.each([
    [PLANTILLA, { item: 0, desc: 1, und: 2, n: 3, l: 4, a: 5, h: 6, parcial: 7, total: 8 }],
    ["Descripción\tN° de elementos\tLongitud\tÁrea", { desc: 0, n: 1, l: 2, parcial: 3 }],
    ["N° de elementos\tDescripción\tLargo\tAncho", { desc: 0, l: 2, a: 3 }],
    ["Partida N°\tEspecificaciones\tUnd\tLargo", { item: 0, desc: 1, und: 2, l: 3 }],
    ["Descripción\tUnd", null],
  ])("%s", (linea, mapeo) => {
    // The extra row names no column, so the header has to be found at position 1 and not simply at
    // the top.
    const tabla = [["OBRA: Colegio"], ...leerTexto(linea)];
    expect(detectarEncabezado(tabla)).toEqual(mapeo && { fila: 1, mapeo });
  });

  it("las columnas bajo un título combinado se nombran en la fila siguiente", () => {
    const tabla = leerTexto(
      "ITEM\tPARTIDA\tUND\tMETRADO\t\t\t\n\t\t\tLARGO\tANCHO\tALTO\tPARCIAL\n01\tMuro\tm2",
    );
    // METRADO is first read as parcial in column 3; the row below claims that column for LARGO and
    // moves parcial to 6.
    const mapeo = { item: 0, desc: 1, und: 2, l: 3, a: 4, h: 5, parcial: 6 };
    expect(detectarEncabezado(tabla)).toEqual({ fila: 0, mapeo });
    // The subtitle row yields no data but still counts, so Muro keeps row 3 of the sheet.
    expect(clasificar(tabla, 0, mapeo).partidas).toMatchObject([{ fila: 3, desc: "Muro" }]);
  });

  it("un rango sin encabezado no pierde su primera fila", () => {
    const tabla = leerTexto("01\tMuro\tm2\n\tEje 1\t\t3\t4");
    // Position 0 is passed as the header, but its "01" looks like an item number, so the row is
    // read as data. The total is 3 × 4 = 12.
    const { partidas } = clasificar(tabla, 0, { item: 0, desc: 1, und: 2, l: 3, h: 4 });
    expect(partidas).toMatchObject([{ fila: 1, desc: "Muro", totalCalc: 12 }]);
  });
});

/** Las filas bajo el encabezado de la plantilla. */
function leer(...filas: string[]) {
  // The header takes row 1, so the first line passed to `leer` is row 2; the keys t2, g5 and the
  // like come from that count.
  const tabla = leerTexto([PLANTILLA, ...filas].join("\n"));
  return clasificar(tabla, 0, detectarEncabezado(tabla)!.mapeo);
}

describe("filas de una planilla", () => {
  it("títulos, partidas, grupos y descuentos, con el encabezado repetido en cada página", () => {
    const { titulos, partidas, omitidas } = leer(
      "05\tMUROS",
      "\tAntes de la partida\t\t1\t1",
      "05.01\tMuro de soga\tm2\t\t\t\t\t\t17,82",
      "\tPrimer piso",
      "\tEje 1\t\t1\t9\t\t2,4\t21,60",
      PLANTILLA,
      "\tPuerta P-1\t\t-2\t0,9\t\t2,1\t-3,78",
      "\tSub-Total\t\t\t\t\t\t17,82",
      "06\tTOTAL OBRA",
    );
    // "TOTAL OBRA" becomes a título and is not omitted, because its item "06" numbers it and that
    // outranks the total wording.
    expect(titulos.map(({ clave, padre }) => [clave, padre])).toEqual([
      ["t2", null],
      ["t10", null],
    ]);
    const [muro] = partidas;
    expect(muro).toMatchObject({ item: "05.01", titulo: "t2", totalExcel: 17.82, totalCalc: 17.82 });
    // The door gives 2 × 0.9 × 2.1 = 3.78 and its sign comes from the −2; measures are stored
    // without sign. The repeated header between both rows does not close group g5.
    expect(muro!.filas).toMatchObject([
      { largo: 9, alto: 2.4, ancho: null, calc: 21.6, cuadra: true, grupo: "g5", descuento: false },
      { largo: 0.9, alto: 2.1, calc: -3.78, cuadra: true, grupo: "g5", descuento: true },
    ]);
    expect(omitidas).toEqual([
      { fila: 3, desc: "Antes de la partida", motivo: "antes de cualquier partida" },
      { fila: 9, desc: "Sub-Total", motivo: "fila de total" },
    ]);
  });

  it("una cantidad escrita sin medidas vale por sus veces y las de su grupo", () => {
    const tabla = leerTexto(
      [
        "ÍTEM\tDESCRIPCIÓN\tUND\tN° VECES\tLARGO\tCANTIDAD\tPARCIAL",
        "01\tMuro\tm2",
        "\tPabellón\t\t2",
        "\tEje A\t\t\t\t15",
        "\tEje B\t\t3\t\t5\t30",
        "\tEje C\t\t3\t\t-5",
      ].join("\n"),
    );
    const { partidas } = clasificar(tabla, 0, detectarEncabezado(tabla)!.mapeo);
    // Pabellón counts twice. Eje A is 15 × 2; Eje B takes its parcial of 30, which already
    // includes the group, so it is divided by 2 and multiplied back; Eje C is 3 × −5 × 2.
    expect(partidas[0]!.filas.map(({ calc }) => calc)).toEqual([30, 30, -30]);
  });

  it("una partida con la cantidad en su propia fila lo avisa", () => {
    const { partidas } = leer("01\tExcavación\tm3\t\t\t\t\t12.5", "02\tRelleno\tm3", "\tZanja\t\t1\t2\t3\t4");
    // With no rows below, the total stays null and is not taken from the 12.5.
    expect(partidas.map(({ aviso, totalCalc }) => [aviso?.slice(0, 11), totalCalc])).toEqual([
      ["Su cantidad", null],
      [undefined, 24],
    ]);
  });

  it("de la planilla exportada, una cantidad pierde su rótulo y el acero avisa que viene sin sus barras", () => {
    const { partidas } = leer(
      "01\tCartel\tund",
      "\tMetrado directo (registrado en Partidas y APU)\t\t\t\t\t\t1",
      "02\tAcero\tkg",
      '\tBarras Ø 3/8": longitud total × kg/m (detalle en la hoja Acero)\t\t\t\t\t\t5.6',
    );
    expect(partidas[0]).toMatchObject({ filas: [{ desc: "Metrado directo" }] });
    expect(partidas.map(({ aviso }) => aviso)).toEqual([
      undefined,
      expect.stringContaining("sin sus barras"),
    ]);
  });

  it("una fila con solo sus veces multiplica a las de debajo; sin medidas debajo, es una cantidad", () => {
    const { partidas } = leer(
      "01\tMuro\tm2",
      "\tBloque típico\t\t3",
      "\tEje 1\t\t2\t4\t\t2.5\t60",
      "\tEje 2\t\t\t\t\t\t12",
      "02\tPuertas\tund",
      "\tP-1\t\t4",
      "\tP-2\t\t3",
    );
    // Rows are scanned from the bottom up: Bloque típico has measures below it and becomes a
    // group, while P-1 and P-2 have none and count as 4 + 3.
    expect(partidas.map(({ subtitulos, totalCalc }) => [subtitulos, totalCalc])).toEqual([
      [[{ clave: "g3", fila: 3, desc: "Bloque típico", veces: 3 }], 72],
      [[], 7],
    ]);
    // Eje 1 is 2 × 4 × 2.5 × 3 = 60. Eje 2 keeps its parcial of 12 as 4 for one time, so that the
    // group's 3 does not count twice.
    expect(partidas[0]!.filas).toMatchObject([
      { calc: 60, cuadra: true },
      { cdir: 4, calc: 12 },
    ]);
  });

  // Codes with letters open a partida here because no partida is numbered with digits alone, or
  // because the measure row leaves its unit blank.
  it.each([
    ["OE.3.1", "OE.3.2"],
    ["A-1", "A-2"],
    ["EST-01", "ARQ-01"],
    ["01.01", "PN-01"],
    ["1.1.a", "1.1.b"],
    ["OE 3.1", "OE 3.2"],
    ["1)", "2)"],
  ])("la cantidad en la fila de una partida no se suma a la de encima: %s y %s", (una, otra) => {
    const { partidas } = leer(`${una}\tMuro\tm2`, "\tEje\t\t1\t2\t\t3\t6", `${otra}\tPiso\tm2\t\t\t\t\t50`);
    expect(partidas.map(({ desc, totalCalc }) => [desc, totalCalc])).toEqual([
      ["Muro", 6],
      ["Piso", null],
    ]);
  });

  // Here the opposite holds: the partida has a numeric item and no measure row lacks an item, so
  // C-1 and C-2 are measured as rows, 6 + 3 = 9.
  it.each(["01.01", "OE.2.3"])("las marcas de los elementos de %s no son partidas", numero => {
    const { partidas } = leer(
      `${numero}\tConcreto\tm3`,
      "C-1\tColumna\tm3\t2\t1\t1\t3\t6",
      "C-2\t\tm3\t1\t1\t1\t3\t3",
    );
    expect(partidas.map(({ item, totalCalc }) => [item, totalCalc])).toEqual([[numero, 9]]);
    expect(partidas[0]!.filas.map(({ desc }) => desc)).toEqual(["Columna", "C-2"]);
  });

  // In m2 with three measures, the pair that reproduces the parcial wins: 9 × 2.4 = 21.6 leaves
  // out 0.15. The last case stays at 2, since reading it as a distance and two areas, 2 × (1 + 1)
  // / 2, does not reach 5 either.
  it.each([
    ["m2", "\t\t\t1\t9\t0.15\t2.4\t21.6", { calc: 21.6, ancho: null, nota: "no se usa el ancho (0.15)" }],
    [
      "m2",
      "\t\t\t2\t3\t\t\t6",
      { calc: 6, directa: true, nota: "una sola medida: se toma el parcial del Excel" },
    ],
    ["m", "\t\t\t2\t3\t1\t\t", { calc: 6, ancho: null, nota: "se usa solo el largo" }],
    ["m3", "\t\t\t4", { calc: null, error: "sin medidas ni parcial" }],
    ["und", "\t\t\t4", { calc: 4, cdir: 4, directa: true }],
    ["kg", "\t\t\t4\t9", { calc: null, error: "sin parcial" }],
    ["m3", "\t\t\t1\t2\t1\t1\t5", { calc: 2, cuadra: false }],
  ])("en %s, %j", (und, medidas, esperada) => {
    // Three leading tabs leave item, description and unit blank, so the first figure falls under
    // N° VECES.
    const { partidas } = leer(`01\tPartida\t${und}`, medidas);
    expect(partidas[0]!.filas).toMatchObject([esperada]);
  });
});

describe("texto delimitado", () => {
  // A tab in the sample decides at once. Otherwise the semicolon wins if it appears at least half
  // as often as the comma: 1 against 1 in "a;b,c", but 1 against 3 in "a,b,c,d;e".
  it.each([
    ['a\t3/8"\tb', [["a", '3/8"', "b"]]],
    ["a;b,c", [["a", "b,c"]]],
    ["a,b,c,d;e", [["a", "b", "c", "d;e"]]],
    ['01;"Muro\nde ""soga""";m2\n\n', [["01", 'Muro de "soga"', "m2"]]],
    ['01\t"Muro\r\nde soga"\tm2', [["01", "Muro de soga", "m2"]]],
    [
      '"sin cerrar;x\ny;',
      [
        ['"sin cerrar', "x"],
        ["y", null],
      ],
    ],
  ])("%j", (texto, celdas) => {
    expect(leerTexto(texto)).toEqual(celdas);
  });

  it("una línea de miles de columnas no es una planilla", () => {
    expect(() => leerTexto(";".repeat(1000), 5)).toThrow("demasiadas columnas");
    expect(() => leerTexto(`a;b\n${'"'.repeat(45_000_000)}`, 5)).toThrow("una línea demasiado larga");
    expect(() => leerTexto(`a;"${"b\n".repeat(1_000_000)}"`, 5)).toThrow("una celda demasiado larga");
  });
});

it("cada importada encuentra la misma partida, una parecida o ninguna", () => {
  const partida = (cod: string, desc: string, und: string): FilaPartida => ({
    id: cod,
    ord: 1,
    tipo: "Partida",
    cod,
    desc,
    und,
  });
  const clasificada = leer(
    "01\tMUROS Y TABIQUES DE ALBAÑILERÍA",
    "01.01\tConcreto f'c=210 kg/cm2 en columnas\tM3",
    "01.02\tCONCRETO F'C=210 KG/CM2 COLUMNAS\tm³",
    "01.03\tConcreto en columnas\tm2",
  );
  emparejar(clasificada, [
    { id: "t", ord: 1, tipo: "Título", item: "05", desc: "Muros y tabiques" },
    partida("A", "Concreto f'c=210 kg/cm2 en columnas", "m3"),
    partida("B", "Concreto f'c=210 kg/cm2 en vigas", "m3"),
  ]);
  // A differs from the first row only in the case of its unit. The third shares words with both
  // but is measured in m2, and stays new.
  expect(clasificada.partidas.map(({ destino }) => destino)).toMatchObject([
    { tipo: "existe", cod: "A" },
    { tipo: "posible", cod: "B", puntaje: 0.71 },
    { tipo: "nueva" },
  ]);
  expect(clasificada.titulos[0]!.destino).toEqual({ id: "t", item: "05", desc: "Muros y tabiques" });
  expect(normalizarDesc("Tarrajeo de la Viga, f'c 1.5")).toBe("tarrajeo viga fc 1.5");
});

describe("varias partidas con el mismo nombre", () => {
  // A partida's code equals its item, so the codes expected below also tell which título it hangs
  // from.
  const fila = (tipo: string, item: string, desc: string): FilaPartida => ({
    ...{ id: item, ord: 1, tipo, item, desc },
    ...(tipo === "Partida" && { cod: item, und: "m2" }),
  });
  const OBRA = ["Zapatas", "Columnas", "Vigas"].flatMap((titulo, i) => [
    fila("Título", `01.0${i + 1}`, titulo),
    fila("Partida", `01.0${i + 1}.01`, "Encofrado y desencofrado"),
  ]);
  // An empty título adds no row for it, which leaves the partida without a parent.
  const destinos = (titulos: readonly string[], obra = OBRA) => {
    const clasificada = leer(
      ...titulos.flatMap((titulo, i) => [
        ...(titulo ? [`0${i + 1}\t${titulo}`] : []),
        `0${i + 1}.01\tENCOFRADO Y DESENCOFRADO\tm2`,
      ]),
    );
    emparejar(clasificada, obra);
    return clasificada.partidas.map(({ destino }) =>
      destino.tipo === "nueva" ? "nueva" : `${destino.tipo} ${destino.cod}`,
    );
  };

  it.each([
    ["cada una va a la de su título", ["VIGAS", "ZAPATAS"], ["existe 01.03.01", "existe 01.01.01"]],
    ["con otro título, se pregunta", ["Columnas", "Losas"], ["existe 01.02.01", "posible 01.01.01"]],
    ["sin título, se pregunta", [""], ["posible 01.01.01"]],
  ])("%s", (_, titulos, esperados) => expect(destinos(titulos)).toEqual(esperados));

  it("si en la obra hay una sola, dos de títulos distintos no la toman sin preguntar", () => {
    // A single candidate is accepted although its título is Zapatas; once two imported rows
    // compete for it, neither gets it outright.
    expect(destinos(["Columnas"], OBRA.slice(0, 2))).toEqual(["existe 01.01.01"]);
    expect(destinos(["Columnas", "Vigas"], OBRA.slice(0, 2))).toEqual([
      "posible 01.01.01",
      "posible 01.01.01",
    ]);
  });

  it("en módulos iguales manda también el título de encima", () => {
    const obra = ["Módulo A", "Módulo B"].flatMap((modulo, i) => [
      fila("Título", `0${i + 1}`, modulo),
      fila("Título", `0${i + 1}.01`, "Zapatas"),
      fila("Partida", `0${i + 1}.01.01`, "Encofrado"),
    ]);
    // Both modules have a Zapatas, so the nearest título cannot decide; 05.01 hangs from 05 by its
    // number, and that links it to MÓDULO B.
    const clasificada = leer("05\tMÓDULO B", "05.01\tZAPATAS", "05.01.01\tEncofrado\tm2");
    emparejar(clasificada, obra);
    expect(clasificada).toMatchObject({
      partidas: [{ destino: { tipo: "existe", cod: "02.01.01" } }],
      titulos: [{ destino: { id: "02" } }, { destino: { id: "02.01" } }],
    });
  });
});
