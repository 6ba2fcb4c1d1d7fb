/*
 * Checks how the quantities and direct cost of a contract item are split among the documents that
 * pay for it: main work, additionals and greater quantities. Test projects come from
 * `obraPorDocumentos`, pass through `valorizadoPorFila` and `particionContrato`, and are compared
 * as short tuples. The cases go from the limits of each document to monthly splits, closed periods
 * and the final table that must match the calendar.
 */
import { describe, expect, it, test } from "vitest";
import type { FilaCal } from "../tipos";
import { NAE } from "../util/xl";
import { cuadroPartes, particionContrato, valorizadoPorFila } from "./particion";
import { type Documentos, obraPorDocumentos } from "./particion/obra-por-documentos";

/**
 * Values the whole project first, then splits only period `n`. An error raised by the split
 * reaches the test, which the closed-period cases rely on.
 */
function partesDe(o: Documentos, n: number) {
  const { ctx, contratado, ejecutado } = obraPorDocumentos(o);
  const { contrato, calcContrato } = contratado;
  const valorizado = valorizadoPorFila(ctx, contrato, calcContrato, ejecutado.avances, ejecutado.calcAvances);
  return particionContrato(ctx, contratado).periodo(n, valorizado(n));
}
const resumen = (lineas: ReturnType<typeof partesDe>) => lineas.map(l => [l.clave, l.cant, l.cd]);

describe("los documentos que pagan una partida", () => {
  // Looks at the first contract item only, giving each document's key, quantity limit and overhead
  // rate.
  const tramos = (o: Documentos) => {
    const { ctx, contratado } = obraPorDocumentos(o);
    return particionContrato(ctx, contratado).segmentos[0]!.map(s => [s.clave, s.limite, s.tg]);
  };
  const partida = { cod: "A", cbase: 10, pu: 100 };

  // In the first case the deduction of 12 uses up the 10 of the main work and takes the other 2
  // from AD-B, leaving 3 − 2 = 1. In the second, the overhead rate is 60 / (5 × 100) = 0.12, and
  // the lowercase codes still match.
  it.each<[string, Documentos, unknown[]]>([
    [
      "lo que un deductivo quita de más sale del último adicional",
      {
        contrato: [partida],
        modificaciones: [
          { par: "A", cant: 5, doc: "AD-A" },
          { par: "A", cant: 3, doc: "AD-B" },
          { par: "A", cant: 12, doc: "DV-1", tipo: "Deductivo vinculante" },
        ],
      },
      [
        ["OP", 0, 0.1],
        ["AD:AD-A", 5, 0.1],
        ["AD:AD-B", 1, 0.1],
      ],
    ],
    [
      "los gastos generales de un adicional son los de su documento; los mayores metrados van sin ellos",
      {
        contrato: [partida],
        modificaciones: [
          { par: "a", cant: 5, doc: "ad-01" },
          { par: "A", cant: 2, doc: "MM-1", tipo: "Mayor metrado" },
        ],
        tablas: { modifDocs: [{ cod: "AD-01", gg_monto: 60 }] },
      },
      [
        ["OP", 10, 0.1],
        ["AD:AD-01", 5, 0.12],
        ["MM", 2, 0],
      ],
    ],
    [
      "en una obra privada los mayores metrados pueden llevar gastos generales",
      {
        proyecto: { regimen: "Privado", gg_mm_priv: "Según contrato (CD × % GG)" },
        contrato: [partida],
        modificaciones: [{ par: "A", cant: 2, doc: "MM-1", tipo: "Mayor metrado" }],
      },
      [
        ["OP", 10, 0.1],
        ["MM", 2, 0.1],
      ],
    ],
  ])("%s", (_, o, esperado) => expect(tramos(o)).toEqual(esperado));
});

/**
 * The main work admits 10 and the additional 5. Months of 8, 5 and 1 make the second month cross
 * the limit, with 2 units on one side and 3 on the other.
 */
const COMPARTIDA: Documentos = {
  contrato: [{ cod: "A", cbase: 10, pu: 2.2243 }],
  modificaciones: [{ par: "A", cant: 5, doc: "AD-01" }],
  avances: [
    { par: "A", fecha: "2025-01-20", cant: 8 },
    { par: "A", fecha: "2025-02-20", cant: 5 },
    { par: "A", fecha: "2025-03-20", cant: 1 },
  ],
};

// In month 1 the 8 units fit in the main work, 8 × 2.2243 = 17.79, and the additional still
// appears with zeros.
test("lo valorizado llena los documentos en orden y conserva el costo directo de la partida", () => {
  expect(resumen(partesDe(COMPARTIDA, 1))).toEqual([
    ["OP", 8, 17.79],
    ["AD:AD-01", 0, 0],
  ]);
  // 13 × 2.2243 = 28.92, menos 17.79 son 11.13: a la obra principal, 4.45, le falta un céntimo.
  expect(resumen(partesDe(COMPARTIDA, 2))).toEqual([
    ["OP", 2, 4.46],
    ["AD:AD-01", 3, 6.67],
  ]);
});

// The two months add up to 682.67, exactly 670.88 + 11.79, so the second one fills the greater
// quantity completely.
test("el mayor metrado que completa una partida vale su cantidad por su precio", () => {
  const partes = partesDe(
    {
      contrato: [{ cod: "A", cbase: 670.88, pu: 426.5 }],
      modificaciones: [{ par: "A", cant: 11.79, doc: "MM-1", tipo: "Mayor metrado" }],
      avances: [
        { par: "A", fecha: "2025-01-20", cant: 482.769 },
        { par: "A", fecha: "2025-02-20", cant: 199.901 },
      ],
    },
    2,
  );
  // 11.79 × 426.50 = 5,028.435.
  expect(resumen(partes)[1]).toEqual(["MM", 11.79, 5028.44]);
});

// The contract lists A before B and both advances share a date, so only the order of the advance
// rows can put B first.
test("las partidas van en el orden de sus avances", () => {
  const lineas = partesDe(
    {
      contrato: [
        { cod: "A", cbase: 10, pu: 5 },
        { cod: "B", cbase: 10, pu: 5 },
      ],
      avances: [
        { par: "B", fecha: "2025-01-10", cant: 1 },
        { par: "A", fecha: "2025-01-10", cant: 1 },
      ],
    },
    1,
  );
  expect(lineas.map(l => l.cod)).toEqual(["B", "A"]);
});

describe("con un período cerrado", () => {
  // The closing gave 6 to the main work and 2 to the additional, unlike the 8 and 0 that filling
  // in order would give. That tells continued history apart from a new split.
  const partes = [
    { clave: "OP", lineas: [{ cod: "A", acum: 6 }] },
    { clave: "AD:AD-01", lineas: [{ cod: "A", acum: 2 }] },
  ];
  const cerrada = (bases_fad: unknown): Documentos => ({
    ...COMPARTIDA,
    cierres: [{ per: 1, cd: 17.79, bases_fad: JSON.stringify(bases_fad) }],
    tablas: { cierreDetalle: [{ per: 1, cod: "A", cvig: 15, pu: 2.2243, cper: 8, cacum: 8, mper: 17.79 }] },
  });
  // The same 6 and 2 in the other stored form, which holds each period's quantity instead of the
  // accumulated one.
  const independientes = {
    b: [
      { c: "OP", l: [["A", 6]] },
      { c: "AD:AD-01", l: [["A", 2]] },
    ],
  };

  it.each([
    ["el reparto guardado", { "~partes": partes }],
    ["las valorizaciones presentadas por separado", { "~indep": independientes }],
  ])("el primer mes abierto continúa %s; el siguiente, sus propias cantidades", (_, bases) => {
    // Of the 5 units in month 2, 4 complete the main work from 6 to 10 and 1 goes to the
    // additional.
    expect(resumen(partesDe(cerrada(bases), 2)).map(l => l[1])).toEqual([4, 1]);
    // Month 2 is open, so month 3 starts from the 13 units already measured: the main work is full
    // and its 1 unit goes to the additional.
    expect(resumen(partesDe(cerrada(bases), 3)).map(l => l[1])).toEqual([0, 1]);
  });

  it("sin esa historia no se atribuye ningún mes abierto de una partida compartida", () => {
    // Month 3 fails too, because the missing history is looked up for the first open month, which
    // is 2 in both cases.
    for (const n of [2, 3]) {
      expect(() => partesDe(cerrada({ "~fin": "2025-01-31" }), n)).toThrow(expect.toSatisfy(e => e === NAE));
    }
  });
});

test("el cuadro por documento suma lo mismo que el calendario", () => {
  const fila: FilaCal = { per: 2, cde: 11.13, gg: 1.11, ut: 0.56, reaj: 0.64 };
  const cuadro = cuadroPartes(partesDe(COMPARTIDA, 2), fila, {
    aplica: true,
    baseCd: false,
    coeficiente: () => 1.05,
  });
  // Rounded separately, overheads give 0.45 + 0.67 = 1.12 against 1.11 in the calendar, so the
  // main work drops to 0.44. Profit gives 0.22 + 0.33 = 0.55 against 0.56, so it rises to 0.23.
  expect(cuadro.map(({ titulo, cd, gg, ut, v, reaj }) => [titulo, cd, gg, ut, v, reaj])).toEqual([
    ["Obra principal", 4.46, 0.44, 0.23, 5.13, 0.26],
    ["Adicional AD-01", 6.67, 0.67, 0.33, 7.67, 0.38],
  ]);
  // The part's only line takes the same cent corrections, and `acum` is 8 + 2 = 10.
  expect(cuadro[0]!.lineas).toMatchObject([{ cod: "A", cant: 2, acum: 10, gg: 0.44, ut: 0.23, reaj: 0.26 }]);
});
