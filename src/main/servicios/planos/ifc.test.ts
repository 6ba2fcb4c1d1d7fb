/*
 * Runs the STEP reader and leerIfc on small models written by hand as numbered records. The first
 * group checks how text is cut into records and decoded; the second follows elements through
 * types, levels, units and quantities; the last cases expect a rejection. Helpers build the linked
 * records, so the ids in one model must not collide. Many records sit in a deliberate order or
 * carry figures chosen so that a wrong rule gives a different number.
 */
import { describe, expect, it } from "vitest";
import { leerIfc } from "./ifc";
import { enTrozos, modelo } from "./planos-de-prueba";
import { argumentos, registrosStep, textoStep } from "./step";

const leer = (...registros: string[]) => leerIfc(enTrozos(modelo(...registros)));
/**
 * Only the length unit is declared. Lengths are divided by 1000, while areas and volumes keep
 * factor 1, so an area written 10. is read as 10 square metres.
 */
const EN_MILIMETROS = [
  "#1=IFCPROJECT('p',$,$,$,$,$,$,$,#2)",
  "#2=IFCUNITASSIGNMENT((#3))",
  "#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.)",
];
/** Cantidades o propiedades de un elemento, desde el registro dado. */
const definir = (elemento: number, desde: number, conjunto: string, valores: readonly string[]): string[] => {
  // The relation takes the id desde and the set desde + 1, so values start at desde + 2: three
  // values from 40 are #42, #43 and #44.
  const refs = valores.map((_, i) => `#${desde + 2 + i}`).join();
  // A quantity set carries its list in argument 5 and a property set in argument 4, counted from
  // zero; the extra $ makes up the difference, matching what ModeloIfc.anotar reads.
  const lista = conjunto === "IFCELEMENTQUANTITY" ? `$,(${refs})` : `(${refs})`;
  return [
    `#${desde}=IFCRELDEFINESBYPROPERTIES('r',$,$,$,(#${elemento}),#${desde + 1})`,
    `#${desde + 1}=${conjunto}('s',$,'Conjunto',$,${lista})`,
    ...valores.map((valor, i) => `#${desde + 2 + i}=${valor}`),
  ];
};
/**
 * Occupies desde + 1 plus as many ids as there are values; the caller must leave them free.
 */
const cantidades = (elemento: number, desde: number, ...valores: string[]) =>
  definir(elemento, desde, "IFCELEMENTQUANTITY", valores);
/**
 * Each value brings name, description and typed value; the $ added at the end leaves the unit
 * empty, so the project's applies.
 */
const propiedades = (elemento: number, desde: number, ...valores: string[]) =>
  definir(
    elemento,
    desde,
    "IFCPROPERTYSET",
    valores.map(valor => `IFCPROPERTYSINGLEVALUE(${valor},$)`),
  );

describe("el texto", () => {
  const registros = async (texto: string, largo?: number) => {
    const leidos: string[] = [];
    for await (const deUnTrozo of registrosStep(enTrozos(texto, largo))) leidos.push(...deUnTrozo);
    return leidos;
  };
  // With pieces of one character, every comment mark and doubled quote is split between pieces.
  // Semicolons inside a comment or a quoted text must not cut a record, and the final "fin" comes
  // out without its semicolon.
  it.each([undefined, 1, 3])("se parte en registros aunque llegue en trozos de %s", async largo => {
    const texto = "/* uno; dos */ISO;\n#1=A('x;''y/*');#2=B(/**/2/* ' */./3);fin";
    expect(await registros(texto, largo)).toEqual(["ISO", "#1=A('x;''y/*')", "#2=B(2./3)", "fin"]);
  });

  it.each([
    ["It''s", "It's"],
    ["\\X2\\00C1\\X0\\rea", "Área"],
    ["caf\\X\\E9 caf\\S\\i", "café café"],
    ["\\PA\\a\\\\b\\c", "a\\b\\c"],
    ["\\X4\\0001F3D7\\X0\\ \\X4\\FFFFFFFF\\X0\\", "🏗 \uFFFD"],
  ])("descifra %j", (crudo, texto) => expect(textoStep(crudo)).toBe(texto));

  it("lee cada forma de valor", () =>
    expect(argumentos("$, * ,'a,b',#12,.T.,(1.,-2.5E1,()),IfcLabel('x'),\"0F\"")).toEqual([
      ...[null, "*", "a,b", { ref: 12 }, { enumeracion: "T" }, [1, -25, []]],
      ...[{ tipo: "IFCLABEL", valor: "x" }, "0F"],
    ]));
});

describe("los elementos", () => {
  it("llevan su tipo, su nivel y sus medidas en metros", async () => {
    const { elementos, ...resto } = await leer(
      ...EN_MILIMETROS,
      "#10=IFCBUILDINGSTOREY('n2',$,'Piso 2',$,$,$,$,$,.ELEMENT.,3000.)",
      "#11=IFCBUILDINGSTOREY('n1',$,'Piso 1',$,$,$,$,$,.ELEMENT.,0.)",
      "#20=ifcwall('muro',$,'Muro:Ladrillo:88',$,'Otro',$,$,'88')",
      "#21=IFCWALLTYPE('t',$,'Ladrillo')",
      "#22=IFCRELDEFINESBYTYPE('r',$,$,$,(#20),#21)",
      "#23=IFCRELCONTAINEDINSPATIALSTRUCTURE('r',$,$,$,(#20,#30),#10)",
      ...cantidades(
        20,
        40,
        "IFCQUANTITYAREA('NetArea',$,$,12.)",
        "IFCQUANTITYAREA('NetSideArea',$,$,10.)",
        "IFCQUANTITYLENGTH('Length',$,$,2500.)",
      ),
      "#30=IFCSTAIR('escalera',$,'Escalera',$,$,$,$,$)",
      "#31=IFCSTAIRFLIGHT('tramo',$,'Tramo',$,$,$,$,$)",
      "#32=IFCRELAGGREGATES('r',$,$,$,#30,(#31))",
      ...propiedades(
        31,
        50,
        "'Volume',$,IFCVOLUMEMEASURE(0.4)",
        "'Weight',$,IFCMASSMEASURE(900.)",
        "'area',$,IFCLABEL('12')",
      ),
      "#60=IFCCARTESIANPOINT((0.,0.,0.))",
    );
    // The file gives Piso 2 first; the order comes from the heights, 0 and 3000.
    expect(resto).toMatchObject({ esquema: "IFC4", aplicacion: "Programa", niveles: ["Piso 1", "Piso 2"] });
    expect(resto.sinCantidades).toBe(1);
    // The wall takes NetSideArea, 10, over NetArea, 12, and its 2500 mm become 2.5. The flight has
    // no container of its own: its level is found through the stair that groups it, #31 to #30 to
    // #10.
    expect(elementos).toMatchObject([
      {
        ...{ id: "muro", clase: "IFCWALL", tipo: "Ladrillo", nivel: "Piso 2", marca: "88", fuente: "base" },
        cantidades: { area: 10, longitud: 2.5 },
      },
      { id: "escalera", nivel: "Piso 2", fuente: "ninguna" },
      { id: "tramo", nivel: "Piso 2", fuente: "propiedades" },
    ]);
    // toEqual rules out extra measures: neither the weight nor the "area" written as a label may
    // appear.
    expect(elementos[2]!.cantidades).toEqual({ volumen: 0.4 });
  });

  it("un muro partido por nivel, con sus medidas enteras en cada trozo, se cuenta una vez", async () => {
    // Each wall uses the ids n to n + 3, hence the jumps of ten between walls.
    const muro = (n: number, marca: string, area: number) => [
      `#${n}=IFCWALL('m${n}',$,'Muro',$,'Ladrillo',$,$,'${marca}')`,
      ...cantidades(n, n + 1, `IFCQUANTITYAREA('NetSideArea',$,$,${area}.123456)`),
    ];
    const { elementos, repetidos } = await leer(
      "#1=IFCBUILDINGSTOREY('n1',$,'Piso 1',$,$,$,$,$,.ELEMENT.,0.)",
      "#2=IFCBUILDINGSTOREY('n2',$,'Piso 2',$,$,$,$,$,.ELEMENT.,3.)",
      "#3=IFCRELCONTAINEDINSPATIALSTRUCTURE('r',$,$,$,(#10,#30,#50,#60),#1)",
      "#4=IFCRELCONTAINEDINSPATIALSTRUCTURE('s',$,$,$,(#20,#40,#70),#2)",
      ...[...muro(10, "88", 20), ...muro(20, "88", 20), ...muro(30, "90", 20), ...muro(40, "90", 21)],
      // Tres muros que comparten una marca de tipo.
      ...[...muro(50, "M-1", 5), ...muro(60, "M-1", 5), ...muro(70, "M-1", 5)],
    );
    // Only m20 goes: it equals m10 on another level. The walls marked 90 differ in area, 20.123456
    // against 21.123456. Of the three marked M-1, two share Piso 1, so the mark does not identify
    // one wall and all stay.
    expect([repetidos, elementos.map(({ id }) => id)]).toEqual([
      1,
      ["m10", "m30", "m40", "m50", "m60", "m70"],
    ]);
  });

  it("de una cantidad repetida en el mismo conjunto vale la última", async () => {
    const { elementos } = await leer(
      ...EN_MILIMETROS,
      "#20=IFCWALL('muro',$,'Muro',$,$,$,$,'1')",
      ...cantidades(
        20,
        40,
        "IFCQUANTITYAREA('NetSideArea',$,$,12000000.)",
        "IFCQUANTITYVOLUME('NetVolume',$,$,1800000000.)",
        "IFCQUANTITYAREA('NetSideArea',$,$,10.)",
        "IFCQUANTITYVOLUME('NetVolume',$,$,1.5)",
      ),
    );
    // The first pair is the same kind of measure in millimetre-sized figures; keeping it would
    // give 12000000 instead of 10.
    expect(elementos).toMatchObject([{ cantidades: { area: 10, volumen: 1.5 } }]);
  });

  it("un juego de barras escrito como una sola pesa lo que todas", async () => {
    const { elementos } = await leer(
      ...EN_MILIMETROS,
      "#10=IFCREINFORCINGBAR('juego',$,'x',$,'x',$,#11,$,$,12.,0.,$)",
      "#11=IFCPRODUCTDEFINITIONSHAPE($,$,(#12))",
      "#12=IFCSHAPEREPRESENTATION(#9,'Body','MappedRepresentation',(#13,#14,#15,#16))",
      ...propiedades(
        10,
        20,
        "'Length',$,IFCLENGTHMEASURE(1000.)",
        "'Weight',$,IFCMASSMEASURE(0.617)",
        "'Total Weight',$,IFCMASSMEASURE(2.468)",
      ),
      "#30=IFCREINFORCINGBAR('sola',$,'x',$,'x',$,$,$,$,12.,0.,6000.)",
    );
    // The shape holds four mapped items, so four copies: 1000 mm each make 4 m, and the total of
    // 2.468 kg over 4 m gives 0.617 kg per metre. The second bar has no shape and counts as one,
    // with its length taken from its own attributes.
    expect(elementos).toMatchObject([
      { cantidades: { longitud: 4, peso: 2.468, diametro: 0.012 }, kgm: 0.617 },
      { cantidades: { longitud: 6, diametro: 0.012 }, fuente: "atributos" },
    ]);
  });

  it("una ventana no descuenta más que su hueco; una redonda conserva su área", async () => {
    const ventana = (id: number) => `#${id}=IFCWINDOW('v${id}',$,'V',$,$,$,$,$,1220.,915.)`;
    const { elementos } = await leer(
      ...EN_MILIMETROS,
      ventana(10),
      ...cantidades(10, 11, "IFCQUANTITYAREA('Area',$,$,2.277)"),
      ventana(20),
      ...cantidades(20, 21, "IFCQUANTITYAREA('Area',$,$,0.9)"),
    );
    // The opening is 1.22 × 0.915 = 1.1163, so the written 2.277 is cut down to it; 0.9 is smaller
    // and stays.
    expect(elementos[0]!.cantidades.area).toBeCloseTo(1.1163, 10);
    expect(elementos[1]!.cantidades.area).toBe(0.9);
  });

  it.each([
    ["en metros por milímetros", "11346.", 11.346],
    ["ya en metros cúbicos", "11.3", 11.3],
  ])("el volumen de una losa, %s", async (_, escrito, volumen) => {
    const { elementos } = await leer(
      ...EN_MILIMETROS,
      "#10=IFCSLAB('losa',$,'L',$,$,$,$,$)",
      ...cantidades(
        10,
        11,
        "IFCQUANTITYAREA('GrossArea',$,$,75.64)",
        "IFCQUANTITYLENGTH('Width',$,$,150.)",
        `IFCQUANTITYVOLUME('GrossVolume',$,$,${escrito})`,
      ),
    );
    // Area by thickness is 75.64 × 0.15 = 11.346. The figure 11346 is a thousand times that and
    // gets reduced; 11.3 is close enough to stay as written.
    expect(elementos[0]!.cantidades.volumen).toBeCloseTo(volumen, 10);
  });

  it("un modelo en pies da metros y metros cúbicos", async () => {
    const { elementos } = await leer(
      "#1=IFCPROJECT('p',$,$,$,$,$,$,$,#2)",
      "#2=IFCUNITASSIGNMENT((#3,#4,#5))",
      ...["LENGTH", "AREA", "VOLUME"].flatMap((magnitud, i) => [
        `#${3 + i}=IFCCONVERSIONBASEDUNIT($,.${magnitud}UNIT.,'FOOT',#${6 + i})`,
        `#${6 + i}=IFCMEASUREWITHUNIT(IFCRATIOMEASURE(${0.3048 ** (i + 1)}),#9)`,
      ]),
      "#9=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.)",
      "#10=IFCSLAB('losa',$,'L',$,$,$,$,$)",
      ...cantidades(
        10,
        11,
        "IFCQUANTITYAREA('GrossArea',$,$,100.)",
        "IFCQUANTITYLENGTH('Width',$,$,0.5)",
        "IFCQUANTITYVOLUME('GrossVolume',$,$,50.)",
      ),
    );
    // Each factor already carries its power of 0.3048, so the base metre adds only a 1. The 50
    // cubic feet, 100 × 0.5, come to about 1.416 cubic metres.
    expect(elementos[0]!.cantidades.volumen).toBeCloseTo(50 * 0.3048 ** 3, 10);
  });
});

// Three different ways to fail: a first record that is not the STEP header, no records at all, and
// parentheses nested 20,000 deep, which must end in a readable error. Pieces of 9 characters also
// split the header.
it.each([
  ["PK\u0003\u0004", "no es un IFC (STEP) válido"],
  ["", "no tiene datos"],
  [modelo(`#1=IFCWALL(${"(".repeat(20_000)})`), "dañado"],
])("rechaza %.30j", (texto, motivo) => expect(leerIfc(enTrozos(texto, 9))).rejects.toThrow(motivo));

// The source never ends, so the test finishes only if the reader gives up on its own once the open
// text grows too long.
it("un texto sin cerrar se rechaza aunque el archivo no termine", async () => {
  async function* sinCerrar() {
    yield "ISO-10303-21;DATA;#1=IFCWALL('";
    const trozo = "x".repeat(64 * 1024);
    for (;;) yield trozo;
  }
  await expect(leerIfc(sinCerrar())).rejects.toThrow("demasiado largo");
});
