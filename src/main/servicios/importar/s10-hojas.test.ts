/*
 * Builds small workbooks as arrays of rows and checks what the S10 reading makes of them. `leer`
 * turns the rows into sheets and runs the `interpretarLibroS10` generator to its end; the
 * assertions then look at the resulting rows, preview and warnings. The first tests also pass the
 * reading through the calculation engine, so that the imported total and the engine's total are
 * held together. Row helpers such as `TABLA` and `bloque` stand below some of their uses, which
 * works because the test callbacks run after the module has loaded.
 */
import { describe, expect, it } from "vitest";
import { deCorrido } from "../../db/filas/en-tramos";
import { type CeldaDePrueba, hojaDePrueba } from "../libro-de-prueba";
import { calcular, escribir, obraVacia } from "../presupuesto-de-prueba";
import { type LibroDePrueba, libroS10 } from "./s10-de-prueba";
import { interpretarLibroS10, type LecturaS10 } from "./s10-hojas";

/**
 * Sheets keep the order of the object's keys, which matters where the reading falls back on the
 * first sheet. The path is not opened: its base name goes into the preview and, when the book
 * gives no name, supplies the name of the work.
 */
const leer = (libro: LibroDePrueba, ruta = "/x/Presupuesto_Colegio.xlsx"): LecturaS10 =>
  deCorrido(
    interpretarLibroS10(
      Object.entries(libro).map(([nombre, filas]) => hojaDePrueba(nombre, filas)),
      ruta,
    ),
  );

/**
 * Writes the reading into an empty work and lets the engine calculate it, as a second opinion on
 * the total worked out by the import. The `apu` rows refer to a partida and a resource by
 * identifier (`par`, `rec`), and both are already written when they go in.
 */
function presupuestoDelMotor({ proyectoPatch, recursos, partidas, apu }: LecturaS10) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", proyectoPatch);
  // The default applies where the reading leaves `cat_mo` undefined, so the written row carries an
  // explicit null.
  escribir(sesion, "recursos", ...recursos.map(({ cat_mo = null, ...recurso }) => ({ ...recurso, cat_mo })));
  escribir(sesion, "partidas", ...partidas.map(partida => ({ ...partida })));
  escribir(sesion, "apu", ...apu);
  const { presupuesto, partidas: calculadas } = calcular(sesion);
  // The set folds the states of the partidas together. Comparing it with `OK` alone fails if one
  // partida ends in another state, and also if there are no partidas.
  return { cd: presupuesto.estimado.cd, estados: new Set(calculadas.map(({ est }) => est)) };
}

it.each([
  { partidas: 60 },
  { partidas: 200, semilla: 7, subpartidas: 12 },
  { partidas: 60, semilla: 3, subpartidas: 5, sinResultados: true },
])("el motor da al céntimo el costo directo de la lectura: %j", opciones => {
  const lectura = leer(libroS10(opciones));
  const { cd, diferenciaCd } = lectura.previa.totalesCalculados;
  // Exact equality, with no tolerance: a difference of one céntimo between import and engine
  // breaks the test.
  expect(presupuestoDelMotor(lectura)).toEqual({ cd, estados: new Set(["OK"]) });
  expect(diferenciaCd).toBe(0);
  expect(lectura.previa.conteo.partidas).toBe(opciones.partidas);
});

it("también cuando un parcial grande termina en medio céntimo", () => {
  // 713.5 × 29419.01 is 20990463.635, exactly half a céntimo, and must go up to .64. A binary
  // product can fall just under the half and round down, so both calculations are checked against
  // the same literal.
  const { previa, ...filas } = leer({
    Presupuesto: [TABLA, TITULO, [null, "01.01", "X", "m3", 713.5, 29419.01]],
  });
  expect(presupuestoDelMotor({ previa, ...filas }).cd).toBe(20990463.64);
  expect(previa.totalesCalculados.cd).toBe(20990463.64);
});

// ——— Hoja de presupuesto ———

type Fila = CeldaDePrueba[];
/**
 * The leading null leaves column A empty, so the table occupies columns B to G and the item sits
 * in B.
 */
const TABLA: Fila = [null, "Item", "Descripción", "Und.", "Metrado", "Precio S/", "Parcial S/"];
const TITULO: Fila = [null, "01", "ESTRUCTURAS"];
/**
 * 10 × 100 = 1000, a round direct cost that turns the amounts of the foot below into easy rates.
 */
const PARTIDA: Fila = [null, "01.01", "CONCRETO", "m3", 10, 100, 1000];
/**
 * Has no Parcial cell, so its cost has to come from 1 × 7.
 */
const OTRA: Fila = [null, "01.02", "OTRA", "m3", 1, 7];

/** Un presupuesto de S/ 1,000 con ese pie. */
const conPie = (...pie: Fila[]) => leer({ Presupuesto: [TABLA, TITULO, PARTIDA, ...pie] }).previa;
/**
 * Puts the label under Descripción, the rate under Precio and the amount under Parcial, the
 * columns that `TABLA` gives them.
 */
const pie = (rotulo: string, tasa: CeldaDePrueba, monto: CeldaDePrueba): Fila => [
  ...[null, null, rotulo, null, null],
  ...[tasa, monto],
];
const CD = pie("COSTO DIRECTO", null, 1000);

describe("el pie", () => {
  // With a direct cost of 1000, the amount decides over the written rate: "125,00" gives 0.125
  // although its label says 10%, and 0.95 beside an amount of 9.5 means 0.95 %, so 9.5 + 70 gives
  // 0.0795. Without an amount, 0.1 and 10 both mean 10 %, but a percentage that appears just in
  // the label gives null. Where a general line is followed by its fixed and variable parts, the
  // parts are not added again: 0.08, not 0.16.
  it.each<[Fila[], number | null]>([
    [[pie("GASTOS GENERALES", 0.1, null)], 0.1],
    [[pie("G.G.", 10, null)], 0.1],
    [[pie("Gastos generales 10%", null, "125,00")], 0.125],
    [[pie("Gastos generales 10%", null, null)], null],
    [[pie("Gastos generales fijos", 0.95, 9.5), pie("Gastos generales variables", 7, 70)], 0.0795],
    [[pie("GASTOS GENERALES", 8, 80), pie("Gastos fijos", 1, 10), pie("Gastos variables", 7, 70)], 0.08],
  ])("gastos generales de %j: %d", (filas, gg) => {
    expect(conPie(CD, ...filas).totalesS10.ggPct).toBe(gg);
  });

  it("una tasa que solo dice su monto no arrastra el redondeo de él", () => {
    // 86.42 / 1234.57 is about 0.07000008, because the amount was already rounded to céntimos. The
    // label's 7.00% agrees with it and gives the clean rate.
    const [cd, gg] = [pie("COSTO DIRECTO", null, 1234.57), pie("GASTOS GENERALES (7.00%)", null, 86.42)];
    expect(conPie(cd, gg).totalesS10.ggPct).toBe(0.07);
  });

  it("una comparación debajo del total no es otro total", () => {
    // A later line that also begins with "Total" must not replace 1180 with its 1.
    const { totalesS10 } = conPie(CD, pie("Total", null, 1180), pie("Total ÷ cuantía", null, 1));
    expect(totalesS10.total).toBe(1180);
  });

  it("puede empezar por el total del costo directo y escribirse junto a sus montos", () => {
    // Here the label stands in the Precio column, right beside its amount, instead of under
    // Descripción.
    const junto = (rotulo: string, monto: number): Fila => [null, null, null, null, null, rotulo, monto];
    const { totalesS10 } = conPie(junto("Total costo directo", 1000), junto("Gastos generales (10%)", 100));
    expect(totalesS10).toMatchObject({ cd: 1000, ggPct: 0.1 });
  });

  // Null means that the foot says nothing about the tax, while 0 is a statement: an exempt line,
  // or a total that matches the direct cost to within a céntimo (1000.01 against 1000). An amount
  // of 180.4 is taken as the usual 18 %, but 181 is far enough away to stay 0.181. Unlike general
  // expenses, the tax accepts a rate found in the label alone.
  it.each<[Fila[], number | null]>([
    [[pie("IGV (18%)", null, null)], 0.18],
    [[pie("I.G.V.", null, 180.4)], 0.18],
    [[pie("IGV", null, 181)], 0.181],
    [[pie("IGV EXONERADO", null, 0)], 0],
    [[pie("TOTAL PRESUPUESTO", null, 1000.01)], 0],
    [[], null],
  ])("impuesto de %j: %d", (filas, igv) => {
    expect(conPie(CD, ...filas).totalesS10.igvPct).toBe(igv);
  });

  it("sin impuesto en la Amazonía, la obra lleva su motivo", () => {
    // No tax line is present: the 0 follows from a total equal to the direct cost, and the reason
    // from the place.
    const lugar: Fila = [null, "Lugar", "LORETO - MAYNAS"];
    const { previa, proyectoPatch } = leer({
      Presupuesto: [lugar, TABLA, PARTIDA, CD, pie("TOTAL", null, 1000)],
    });
    expect(proyectoPatch).toMatchObject({
      igv: 0,
      igv_motivo: "Exonerado (Ley 27037)",
      ubic: "LORETO - MAYNAS",
    });
    expect(previa.avisos).toContain(
      "Presupuesto con IGV 0 % detectado en el pie de S10 (Exonerado (Ley 27037)). Verifique el motivo y sustento en Proyecto.",
    );
  });

  it("dice cuántas partidas quedan debajo del pie y en otras hojas", () => {
    // The first budget ends at its direct cost in row 3, so the two partidas from row 5 on are
    // left out. "Presupuesto 2" repeats the imported partida but is no smaller than the main
    // sheet, so it counts as another budget. The summary and "Metrados" have no complete price
    // table and are not mentioned.
    const { avisos, conteo } = leer({
      Presupuesto: [TABLA, PARTIDA, CD, TITULO, PARTIDA, PARTIDA, CD],
      "Presupuesto 2": [TABLA, PARTIDA],
      "Resumen del presupuesto": [["nada"]],
      ARQUITECTURA: [TABLA, PARTIDA, PARTIDA],
      Metrados: [["Ítem", "Descripción", "Und.", "N° veces", "Largo", "Parcial"], PARTIDA],
    }).previa;
    expect(conteo.partidas).toBe(1);
    expect(avisos.filter(aviso => aviso.startsWith("No se import"))).toEqual([
      expect.stringMatching(/^No se importaron 2 partidas desde la fila 5 de la hoja Presupuesto/),
      expect.stringMatching(/^No se importó 1 partida de la hoja Presupuesto 2: es/),
      expect.stringMatching(/^No se importaron 2 partidas de la hoja ARQUITECTURA: son/),
    ]);
    // The heading that S10 prints above a table; the subpresupuesto name is what tells one from
    // the next.
    const subpresupuesto = (nombre: string): Fila[] => [
      [null, "Presupuesto", "0102003 - COLEGIO"],
      [null, "Subpresupuesto", nombre],
      [null, "Cliente", "MUNICIPALIDAD"],
    ];
    const [uno, dos] = [subpresupuesto("001 ESTRUCTURAS"), subpresupuesto("002 ARQUITECTURA")];
    // `uno` heads rows 1 and 7, and that repetition does not cut the budget. `dos` starts at row
    // 12, and its partida is in row 16, the row named by the warning.
    const seguidos = leer({
      // El primero ocupa dos páginas y repite su encabezado.
      Presupuesto: [...uno, TABLA, TITULO, PARTIDA, ...uno, TABLA, OTRA, ...dos, TABLA, PARTIDA, CD],
      APU: [...uno, ...bloque("01.01", 1), ...uno, ...bloque("01.02", 1), ...dos, ...bloque("01.01", 9)],
    });
    expect(seguidos.partidas.map(({ item }) => item)).toEqual(["01", "01.01", "01.02"]);
    // Item 01.01 has an analysis in both subpresupuestos. A single price of 1 shows that the one
    // with price 9, which belongs to `dos`, was not used.
    expect(seguidos.recursos.map(({ cod, precio }) => [cod, precio])).toEqual([["210101", 1]]);
    expect(seguidos.previa.avisos[0]).toMatch(
      /^No se importó 1 partida desde la fila 16 de la hoja Presupuesto, donde sigue el subpresupuesto «002 ARQ/,
    );
    // The subpresupuesto changes here too, but its item 01.02 continues the numbering instead of
    // starting again, so both partidas enter.
    const numerados = leer({ Presupuesto: [...uno, TABLA, TITULO, PARTIDA, ...dos, TABLA, OTRA] });
    expect(numerados.previa.conteo.partidas).toBe(2);
    // "Estructuras" holds fewer partidas than the main sheet and they are already in it, so it is
    // a repeated part and gives no warning.
    const repetida = leer({ Presupuesto: [TABLA, PARTIDA, OTRA], Estructuras: [TABLA, PARTIDA] });
    expect(repetida.previa.avisos).not.toContainEqual(expect.stringMatching(/^No se import/));
  });
});

describe("los títulos de la tabla", () => {
  // The titles start in column A, and the sheet name does not match any known one, so it is found
  // for being the first sheet.
  const leerTabla = (titulos: string, ...filas: Fila[]) =>
    leer({ Hoja1: [titulos.split(" | "), ...filas] }).previa;
  // 10 × 137.85 = 1378.5, so swapping price and partial, or reading a neighbouring column, changes
  // the result.
  const fila = ["01.01", "CONCRETO", "m3", 10, 137.85, 1378.5];

  it.each([
    "Ítem | Descripción | Und | Metrado | Costo Unitario | Costo Parcial",
    "Item | Descripción | U.M. | Cantidad | P.UNIT. | Total",
    "ITEM | DESCRIPCIÓN | UND. | Cant. | P.U. (S/) | IMPORTE",
    "Ítem | Descripción | Unidad | Metrado | Precio unitario | Precio total",
    "Ítem | Descripción | Unid. | Metrado | P. Unitario | P. Parcial",
    "N° Ítem | Partida | Und. | Metrado | P.U. | P.T.",
    "Ítem | Descripción | Unidad de\nmedida | Metrado | Precio\nunitario | Precio\nparcial",
    "Ítem | Descripción | Und | Metrado | P.U. | Parcial | Metrado ejecutado | P.U. ejecutado | Parcial con IGV",
  ])("%s", titulos => {
    // The extra 1, 2, 2 fall under the "ejecutado" and "con IGV" columns of the last case, which
    // must not displace the contract columns.
    const { muestraPartidas, totalesS10, totalesCalculados } = leerTabla(titulos, [...fila, 1, 2, 2]);
    expect(muestraPartidas).toMatchObject([{ und: "m3", metrado: 10, puS10: 137.85, parcial: 1378.5 }]);
    expect([totalesS10.cd, totalesCalculados]).toEqual([1378.5, { cd: 1378.5, diferenciaCd: 0 }]);
  });

  it("una carátula o un resumen ceden su lugar a la hoja que tiene precios", () => {
    // In the first book no sheet is called "presupuesto" and the cover comes first; in the second
    // both names match, but the summary lacks a price table.
    const completa: Fila[] = [["Ítem", "Descripción", "Und", "Metrado", "P.U.", "Parcial"], fila];
    const resumen: Fila[] = [
      ["Ítem", "Descripción", "Total"],
      ["01", "ESTRUCTURAS", 1378.5],
    ];
    const cd = (libro: LibroDePrueba) => leer(libro).previa.totalesCalculados.cd;
    expect(cd({ Carátula: [["OBRA"]], Estructuras: completa })).toBe(1378.5);
    expect(cd({ "Resumen de presupuesto": resumen, Presupuesto: completa })).toBe(1378.5);
  });

  it("un capítulo con el costo de sus partidas no se suma a ellas, y lo que no tiene ítem se dice", () => {
    const titulos = "Ítem | Descripción | Und | Metrado | P.U. | Parcial";
    // 2757 is 2 × 1378.5, the cost of the two partidas below. Both chapters carry unit, quantity
    // and price like a partida, yet have to count as titles: adding the four rows would give 8271.
    // The partidas also write their items differently ("OE 1.1.1", "1.1.2.") and still belong to
    // OE.1.1.
    const total = ["glb", 1, 2757, 2757];
    const capitulos: Fila[] = [
      ["OE.1", "ESTRUCTURAS", ...total],
      ["OE.1.1", "ZAPATAS", ...total],
      ["OE 1.1.1", ...fila.slice(1)],
      ["1.1.2.", ...fila.slice(1)],
    ];
    const completa = leerTabla(titulos, ...capitulos);
    expect([completa.totalesCalculados.cd, completa.conteo.titulos]).toEqual([2757, 2]);
    // "A-3" is not an item number, so its 1378.5 stays in the book's cost but not in the
    // calculated one: 2757 − 4135.5 = −1378.5. With the titles in row 1, it is row 6.
    const { avisos, totalesCalculados } = leerTabla(titulos, ...capitulos, ["A-3", ...fila.slice(1)]);
    expect(totalesCalculados).toEqual({ cd: 2757, diferenciaCd: -1378.5 });
    expect(avisos).toContainEqual(expect.stringMatching(/^No se importó 1 fila .*\(fila 6\)\.$/));
  });

  it("pueden ocupar dos filas", () => {
    // The second row of titles splits "COSTO (S/)" into the price and the partial, in the fifth
    // and sixth columns.
    const debajo = [null, null, null, null, "Unitario", "Parcial"];
    const { muestraPartidas } = leerTabla("Ítem | Descripción | Und | Metrado | COSTO (S/)", debajo, fila);
    expect(muestraPartidas).toMatchObject([{ puS10: 137.85, parcial: 1378.5 }]);
  });

  it.each([
    ["Ítem | Descripción | Und | Metrado | C.U. M.O. | C.U. Eq. | C.U. Total | Parcial"],
    [
      "Ítem | Descripción | Und | Metrado | COSTO UNITARIO |  |  | COSTO TOTAL",
      [null, null, null, null, "Mano de obra", "Materiales", "Total"],
    ],
    [
      "Ítem | Descripción | Und | Metrado | COSTO UNITARIO |  |  | COSTO PARCIAL |  | ",
      [null, null, null, null, "M.O.", "Mat.", "Total", "M.O.", "Mat.", "Total"],
    ],
  ])("el precio es el total de sus partes: %s", (titulos, ...debajo: Fila[]) => {
    // Just the last layout has a title at index 7 of its second row, so it alone needs three
    // partial cells. The parts add up to their totals: 37.85 + 100 = 137.85 and 378.5 + 1000 =
    // 1378.5.
    const parciales = debajo[0]?.[7] ? [378.5, 1000, 1378.5] : [1378.5];
    const conPartes = ["01.01", "CONCRETO", "m3", 10, 37.85, 100, 137.85, ...parciales];
    const { muestraPartidas, totalesS10 } = leerTabla(titulos, ...debajo, conPartes);
    expect(muestraPartidas).toMatchObject([{ metrado: 10, puS10: 137.85 }]);
    expect(totalesS10.cd).toBe(1378.5);
  });

  it("sin el del precio o el del metrado no se importa, y sin ningún costo no hay con qué comparar", () => {
    // "Rubro" stands where the price title should be: the import stops and names the column
    // instead of guessing from the numbers.
    expect(() => leerTabla("Ítem | Descripción | Und | Metrado | Rubro | Parcial", fila)).toThrow(
      "En la tabla de la hoja Hoja1 no se encontró la columna de precio unitario.",
    );
    // A missing Parcial is tolerated, but then the book's cost is null, not 0, and a warning takes
    // the place of the comparison.
    const { totalesS10, avisos } = leerTabla("Ítem | Descripción | Und | Metrado | Precio | Nota", fila);
    expect(totalesS10.cd).toBeNull();
    expect(avisos).toContainEqual(expect.stringMatching(/^El libro no dice cuánto cuesta/));
  });
});

it("toma los datos de la obra de lo que sigue a cada rótulo", () => {
  // The cell after "Cliente" is blank and the next text is another label, so the client must stay
  // empty instead of becoming "Costo al".
  const encabezado: Fila[] = [
    [null, "Presupuesto", "0102003 - MEJORAMIENTO DE LA PISTA"],
    [null, "Cliente", null, "Costo al", new Date("2024-03-15")],
    [null, "Subpresupuesto", "001 ESTRUCTURAS"],
  ];
  const { encabezado: leido } = leer({ Presupuesto: [...encabezado, TABLA, PARTIDA] }).previa;
  expect(leido).toEqual({
    ...{ codigo: "0102003", nombre: "MEJORAMIENTO DE LA PISTA", subpresupuesto: "001 ESTRUCTURAS" },
    ...{ cliente: "", ubicacion: "", fechaPpto: "2024-03-15" },
  });
  // With neither name nor subpresupuesto, the name comes from `Presupuesto_Colegio.xlsx` without
  // its prefix and extension.
  expect(leer({ Datos: [TABLA, PARTIDA] }).previa.encabezado.nombre).toBe("Colegio");
  // The code has a hyphen of its own; the cut has to fall on the second one.
  const conGuion: Fila = [null, "Obra", "CUI-2345678 - PISTA NORTE"];
  expect(leer({ Presupuesto: [conGuion, TABLA, PARTIDA] }).previa.encabezado).toMatchObject({
    ...{ codigo: "CUI-2345678", nombre: "PISTA NORTE" },
  });
});

it("un valor que la obra no admite queda vacío y se dice dónde", () => {
  // Warnings follow the reading order, heading first and then the table, and give the sheet row:
  // the titles are in row 2 and the chapter in row 3, so the partidas are rows 4 and 5.
  const { previa, partidas } = leer({
    Presupuesto: [
      [null, "Costo al", "03/25/2024"],
      ...[
        TABLA,
        TITULO,
        [null, "01.01", "MURO", "m2", -3, 50],
        [null, "01.02", "PISO", "m2", null, "a todo"],
      ],
    ],
  });
  expect(previa.encabezado.fechaPpto).toBeNull();
  expect(partidas.slice(1)).toMatchObject([{ metd: null }, { metd: null }]);
  expect(previa.avisos.slice(0, 3)).toEqual([
    expect.stringMatching(/^Presupuesto, fila 1: «03\/25\/2024» no se admite como Fecha del presupuesto/),
    expect.stringMatching(/^Presupuesto, fila 4: «-3» no se admite como Metrado directo/),
    expect.stringMatching(/^Presupuesto, fila 5: «a todo» no se admite como Precio/),
  ]);
});

it("los ceros con que se completan los números de un reporte antiguo no separan a un título de lo suyo", () => {
  // The zeros are dropped from both items, giving 01 and 01.01 as parent and child. The analysis
  // still carries the padded 01.01.00 and has to be found all the same.
  const { partidas, previa } = leer({
    Presupuesto: [TABLA, [null, "01.00.00", "ESTRUCTURAS"], [null, "01.01.00", "ZAPATAS", "m3", 2, 10]],
    APU: bloque("01.01.00", 10),
  });
  expect(partidas.map(({ item }) => item)).toEqual(["01", "01.01"]);
  expect(previa.modoDetectado).toBe("completo");
});

// ——— Análisis ———

const bloque = (item: CeldaDePrueba, precio: number): Fila[] => [
  [null, item, "PARTIDA"],
  [null, "Rendimiento"],
  [null, "Código"],
  [null, null, "Materiales"],
  [null, "210101", "CEMENTO", null, "bls", null, 1, precio],
];

it("cada partida toma el análisis que apunta a su fila; las demás, el siguiente de su ítem", () => {
  // The third analysis has a formula pointing to B4, the row of 01.02, and that wins over its
  // stored value "09". The two analyses of 01.01 are handed out in order to the two rows with that
  // item. 01.03 has none and enters at its own price, 7.
  const { apu, recursos, previa } = leer({
    Presupuesto: [TABLA, PARTIDA, PARTIDA, OTRA, [null, "01.03", "SIN ANÁLISIS", "m3", 1, 7]],
    APU: [...bloque("01.01", 1), ...bloque("01.01", 2), ...bloque({ f: "Presupuesto!$B$4", v: "09" }, 3)],
  });
  // The blocks share code 210101 at prices 1, 2 and 3, so the reading must separate them into
  // resources with different codes, or this lookup would give one price for the three.
  const precioDe = new Map(recursos.map(({ cod, precio }) => [cod, precio]));
  expect(apu.map(({ par, rec }) => [par, precioDe.get(rec)])).toEqual([
    ["P-01.01", 1],
    ["P-01.01-2", 2],
    ["P-01.02", 3],
    ["P-01.03", 7],
  ]);
  expect(previa.modoDetectado).toBe("completo");
});

it.each([
  ["OE.1.1", "OE.1.1"],
  ["1.1.", "1.1."],
  ["01.01", 1.1],
])("el análisis se encuentra aunque el ítem se escriba %s y %s", (item, enAnalisis) => {
  // `completo` is the proof of the match: if the two spellings did not meet, the only partida
  // would be without analysis and the mode would be `solo_presupuesto`.
  const { previa } = leer({
    Presupuesto: [TABLA, [null, item, "CONCRETO", "m3", 10, 5, 50]],
    APU: bloque(enAnalisis, 5),
  });
  expect(previa.modoDetectado).toBe("completo");
});

describe("el ítem 1.10 guardado como el número 1.1", () => {
  // Row i costs i + 1 both in the table and in its analysis, so neighbouring rows differ in price.
  const conItems = (items: readonly CeldaDePrueba[]) =>
    leer({
      Presupuesto: [TABLA, ...items.map((item, i): Fila => [null, item, "X", "m3", 1, i + 1, i + 1])],
      APU: items.flatMap((item, i) => bloque(item, i + 1)),
    });
  // The neighbours decide: 1.1 after 1.9 is 1.10, even as the last row, and 1.2 after 1.19 is
  // 1.20. A 1.1 that opens the list and is followed by 1.2 stays as it is.
  it.each([
    [[1.8, 1.9, 1.1, 1.11], "1.8 1.9 1.10 1.11"],
    [[1.8, 1.9, 1.1], "1.8 1.9 1.10"],
    [[1.18, 1.19, 1.2, 1.21], "1.18 1.19 1.20 1.21"],
    [[1.1, 1.2, 2.1, 2.2], "1.1 1.2 2.1 2.2"],
  ])("%j es %s", (items, esperados) => {
    const { partidas, previa } = conItems(items);
    expect(partidas.map(({ item }) => item).join(" ")).toBe(esperados);
    expect(previa.totalesCalculados.diferenciaCd).toBe(0);
    expect(previa.avisos.filter(aviso => aviso.includes("repite"))).toEqual([]);
  });

  it("si el orden no lo dice, se nombra su fila", () => {
    // Between 1.2 and 1.3 a second 1.1 fits neither reading, so it is reported by its sheet row:
    // the third item, below the titles, is row 4.
    expect(conItems([1.1, 1.2, 1.1, 1.3]).previa.avisos).toContainEqual(
      expect.stringMatching(/^La hoja Presupuesto repite ítems \(fila 4\)/),
    );
  });
});

it("lee los análisis como los imprime S10", () => {
  // The performance comes as text with a prefix, "MO." for labour and "EQ." for equipment, and has
  // to arrive as two numbers.
  const { apu, partidas } = leer({
    Presupuesto: [TABLA, PARTIDA],
    Análisis: [
      [null, "Partida", "01.01", "CONCRETO"],
      [null, "Rendimiento", "m3/DIA", "MO. 20.0000", "EQ. 25.0000"],
      [null, "Código", "Descripción"],
      [null, null, "Mano de obra"],
      [null, "470101", "OPERARIO", null, "hh", 1, 0.4, 25, 10],
    ],
  });
  expect(partidas).toMatchObject([{ rend: 20, rend_eq: 25 }]);
  expect(apu).toMatchObject([{ rec: "470101", met: "Cuadrilla", cuad: 1 }]);
});

it("si ningún análisis es de sus partidas, lo dice y entran a su precio", () => {
  // The analysis sheet exists but has only item 07.07. The partida falls back on its direct price,
  // 10 × 100 = 1000.
  const { previa } = leer({ Presupuesto: [TABLA, PARTIDA], APU: bloque("07.07", 1) });
  expect(previa).toMatchObject({ modoDetectado: "solo_presupuesto", totalesCalculados: { cd: 1000 } });
  expect(previa.avisos[0]).toMatch(/^Ningún análisis del libro corresponde/);
});

// Three failures in the order in which the reading meets them: no sheets, no row of titles, and a
// table whose sole row with a price has "2.a" as its item.
it.each([
  [{}, "no contiene hojas"],
  [{ Presupuesto: [PARTIDA] }, "No se encontró la tabla de presupuesto"],
  [{ Presupuesto: [TABLA, TITULO, [null, "2.a", "X", "m", 1, 1]] }, "No se encontraron partidas"],
])("un libro sin presupuesto (%#)", (libro, mensaje) => {
  expect(() => leer(libro)).toThrow(mensaje);
});
