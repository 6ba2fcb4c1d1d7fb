/*
 * Checks two layers: single cell conversions through a bare `Conv`, and whole readings of a
 * workbook built in memory. `libro050` turns cells given by address into sheets, and
 * `readWorkbook050` returns the written input, the calculated values, the warnings and the sheet
 * rows. Expected results therefore depend on the addresses in the layout: moving a column there
 * means moving cells here.
 */
import { describe, expect, it } from "vitest";
import { type Celda050, Conv } from "./grid";
import { esLibro050, readWorkbook050 } from "./index";
import { type Celdas050, libro050 } from "./libro-de-prueba";

/**
 * With a fixed id, whole rows can be compared with `toEqual`, as the calendar case does.
 */
const leer = (celdas: Celdas050) => readWorkbook050(libro050(celdas), { newId: () => "id" });

// The same noon gives two different days: as a number, serial 45356.5 rounds up to 45357, while as
// a date the hour is cut and 5 March stays. A numeric serial is truncated instead, so 45356.9 is
// also 5 March.
it.each<[keyof Pick<Conv, "text" | "num" | "date">, Celda050, unknown, string?]>([
  ["text", 101, "101", "x: número 101 leído como texto"],
  ["text", 0.1 + 0.2, "0.3", "x: número 0.30000000000000004 leído como texto"],
  ["text", true, "VERDADERO"],
  ["text", new Date("2024-03-05T12:00:00Z"), "2024-03-05T12:00:00"],
  ["num", " 12.5 ", 12.5, 'x: texto " 12.5 " leído como número'],
  ["num", "12,5", null, 'x: texto "12,5" en un campo numérico, se deja vacío'],
  ["num", "#N/A", null, "x: celda con error, se deja vacía"],
  ["num", new Date("2024-03-05T12:00:00Z"), 45357],
  ["date", "5/3/2024", "2024-03-05"],
  ["date", 45356.9, "2024-03-05"],
  ["date", new Date("2024-03-05T12:00:00Z"), "2024-03-05"],
  ["date", "marzo", null, 'x: fecha no reconocida "marzo", se deja vacía'],
  ["date", 1e12, null, 'x: fecha no reconocida "1000000000000", se deja vacía'],
])("%s de %j", (conversion, valor, esperado, aviso) => {
  // Warnings pile up inside the instance, so each case needs its own.
  const conv = new Conv();
  expect(conv[conversion](valor, "x")).toBe(esperado);
  // Cases without a fourth value also require that the conversion gave no warning.
  expect(conv.avisos).toEqual(aviso ? [aviso] : []);
});

describe("lo escrito", () => {
  it("las filas de una tabla pueden tener huecos, y recuerdan dónde estaban", () => {
    // Rows 11 to 13 are blank and are skipped. H20 belongs to `est`, a column with no type, so row
    // 20 doesn't count as written.
    const { input, filas, cached, avisos } = leer({
      Recursos: { A9: "R1", H9: "OK", A10: "R2", A14: "R3", E14: { error: true }, H20: "sobra" },
    });
    expect(input.recursos.map(({ cod, ord }) => [cod, ord])).toEqual([
      ["R1", 1],
      ["R2", 2],
      ["R3", 3],
    ]);
    expect(filas.recursos).toEqual([9, 10, 14]);
    expect(cached.recursos.map(({ est }) => est)).toEqual(["OK", "", ""]);
    expect(avisos).toEqual(["Recursos!precio fila 14: celda con error, se deja vacía"]);
  });

  it("cada cosa sale de su celda", () => {
    // In Cierres, A9 and A11 hold a period column that is not read: row 9 yields nothing, and row
    // 11 is period 3 although it says 9. AQ is column 43, where `i36` falls, since `i1` is in
    // column 8.
    const { input, avisos } = leer({
      Proyecto: { E10: "Puente", E20: new Date("2024-03-05"), E25: 0.1, E46: 0.9 },
      Panel: { R3: "uno" },
      IU: { A9: "21", A10: "47" },
      Polinomica: { E9: 1, E11: 2 },
      Calendario: { AD11: 50 },
      Reajuste: { B9: "Cemento", H9: 102, AQ9: 110, H19: "Definitivo" },
      Cierres: { A9: 1, A11: 9, E11: 1000, Z11: "Cerrado" },
      Registro: { A9: new Date("2024-03-05T12:00:00Z"), C9: "2" },
    });
    expect(input.proyecto).toMatchObject({
      nombre: "Puente",
      inicio: "2024-03-05",
      gg: 0.1,
      spi_umbral: 0.9,
    });
    expect(input.polinomica).toMatchObject([{ iu: "21", mono: 1 }]);
    expect(input.calendarioManual).toEqual([
      { id: "id", ord: 3, per: 3, adirm: null, amatm: 50, rregm: null },
    ]);
    expect(input.reajusteMonomios).toMatchObject([{ num: 1, elem: "Cemento" }]);
    expect(input.reajusteIndices.map(({ per, valor }) => [per, valor])).toEqual([
      [1, 102],
      [36, 110],
    ]);
    expect(input.reajusteTipos).toMatchObject([{ per: 1, tipo: "Definitivo" }]);
    expect(input.cierres).toMatchObject([{ per: 3, cd: 1000, estado: "Cerrado" }]);
    expect(input.registro).toMatchObject([{ fecha: "2024-03-05T12:00:00", per: 2 }]);
    expect(avisos).toEqual([
      'Panel!R3: período de corte "uno" no es un número; se deja vacío',
      "Polinomica!E11: monomio sin IU en la fila; se omite",
    ]);
  });
});

it("lo calculado se lee donde el libro lo muestra", () => {
  const { cached } = leer({
    Proyecto: { K16: 2 },
    Partidas: { A10: "01", J10: 25.5 },
    Presupuesto: { E14: 1357, B18: "ESTRUCTURAS", D53: 10 },
    Calendario: { AH9: 0.5, AH11: 0.9 },
    Valorizacion: { A22: "01", Q22: 1, A23: "02", Q23: { error: true } },
    Liquidacion: { C33: 77 },
    FichaAPU: { C9: "P1", B37: "R1", L37: 1, H65: 12 },
  });
  expect(cached.partidas[0]).toMatchObject({ pu: 25.5 });
  expect(cached.presupuesto).toMatchObject({
    vigente: { tot: 1357 },
    capitulos: [{ desc: "ESTRUCTURAS" }],
    detalle: [{ met: 10 }],
  });
  expect(cached.panel.graficos.avance.series[0]).toEqual({ valores: [0.5, ""] });
  expect(cached.valorizacion.lineas.map(({ item }) => item)).toEqual(["01"]);
  expect(cached.liquidacion.valores.retencionPendiente).toBe(77);
  expect(cached.ficha?.bloques[1]).toMatchObject({ lineas: [{ rec: "R1" }], subtotal: 12 });
  expect(leer({}).cached.ficha).toBeUndefined();
});

it("reconoce el libro por sus hojas y dice la que falta", () => {
  const sin = (...nombres: string[]) => libro050().filter(({ nombre }) => !nombres.includes(nombre));
  expect([esLibro050(libro050()), esLibro050(sin("Cierres"))]).toEqual([true, false]);
  expect(() => readWorkbook050(sin("Cierres", "CierreDetalle"))).toThrow(
    "El archivo no es un libro Marevia 0.5.0 (faltan las hojas Cierres, CierreDetalle).",
  );
  // Panel is not among the sheets that identify the workbook, so the first check passes and the
  // error comes when the project reader asks for it.
  expect(() => readWorkbook050(sin("Panel"))).toThrow("Falta la hoja Panel");
  expect(readWorkbook050(sin("Insumos")).cached.insumos).toEqual([]);
});
