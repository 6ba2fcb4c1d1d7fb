/*
 * Checks the version 2 rules on one small work whose single item mixes main contract, an
 * additional and extra quantities. obraPorDocumentos turns the documents into the context and the
 * contracted, executed and programmed data, which the cases pass to the functions under test. The
 * expected amounts follow from general rates of 10 % overheads and 5 % profit, with 60 ÷ 500 = 12
 * % overheads for the additional. The last cases call the quantity split and the tax sum with
 * plain values.
 */
import { describe, expect, it, test } from "vitest";
import { type Documentos, obraPorDocumentos } from "./particion/obra-por-documentos";
import { reajuste } from "./reajuste";
import {
  ajusteGgV2,
  ajusteGgVigenteV2,
  ajusteUtV2,
  cdMayorMetrado,
  formulasAdicionales,
  gruposPieSubp,
  presColSumaSubp,
  programadoValorizado,
  valorPrincipalV2,
} from "./reglas-v2";

/** 10 m3 de la obra principal, 5 de un adicional con 12 % de gastos generales y 2 de mayor metrado. */
const OBRA: Documentos = {
  contrato: [{ cod: "A", cbase: 10, pu: 100, subp: "02" }],
  modificaciones: [
    { par: "A", cant: 5, doc: "AD-01" },
    { par: "A", cant: 2, doc: "MM-1", tipo: "Mayor metrado" },
  ],
  avances: [
    { par: "A", fecha: "2025-01-20", cant: 10 },
    { par: "A", fecha: "2025-02-20", cant: 7 },
  ],
  programa: [{ par: "A", ini: 1, dur: 2 }],
  tablas: { modifDocs: [{ cod: "AD-01", gg_monto: 60 }], subpresupuestos: [{ cod: "02", formula: "F2" }] },
};

test("cada documento valoriza con sus propias tasas", () => {
  const { ctx, contratado, ejecutado } = obraPorDocumentos(OBRA);
  const gg = ajusteGgV2(ctx, contratado, ejecutado);
  // Febrero: 500 × (12 % − 10 %) del adicional y 200 × (0 − 10 %) del mayor metrado.
  expect([gg(1), gg(2)].map(x => x.toFixed(6))).toEqual(["0.000000", "-10.000000"]);
  // The progress covers all 17 m3, so the adjustment of the whole current contract equals the sum
  // of both periods.
  expect(ajusteGgVigenteV2(ctx, contratado)).toBeCloseTo(-10, 9);
  // January executes the 10 m3 of the main work, 1000 × 1.15, and leaves nothing of it for
  // February.
  expect(valorPrincipalV2(ctx, contratado, ejecutado)(1)).toBe(1150);
  expect(valorPrincipalV2(ctx, contratado, ejecutado)(2)).toBe(0);
  expect(ajusteUtV2(ctx, contratado, ejecutado)(2)).toBe(0);
});

test("con los gastos fijos aparte, solo cambian las partes con tasa propia", () => {
  const { ctx, contratado, ejecutado } = obraPorDocumentos(OBRA);
  // 500 × (12 % − 6 %) − 200 × 6 %.
  expect(ajusteGgV2(ctx, contratado, ejecutado, 0.06)(2)).toBeCloseTo(18, 9);
});

test("el programa paga los gastos generales de los mayores metrados", () => {
  const { ctx, contratado, programado } = obraPorDocumentos(OBRA);
  const prog = programadoValorizado(ctx, contratado, programado);
  expect(prog.propias()).toBe(true);
  // 17 m3 en dos meses: 850 de obra principal; luego 150 de ella, 500 del adicional y 200 de mayor metrado.
  expect(prog.valor(1)).toBeCloseTo(850 * 1.15, 9);
  // Extra quantities carry 1.15 here, while in the valuation they go without the 10 %.
  expect(prog.valor(2)).toBeCloseTo(150 * 1.15 + 500 * 1.17 + 200 * 1.15, 9);
});

describe("fórmulas adicionales", () => {
  const monomio = (formula: string) => ({ formula, num: 1, elem: "Acero", iu: "03", coef: 1, io: 100 });
  const conFormulas = (o: Partial<Documentos> = {}, cerrados: number[] = []) => {
    const obra = obraPorDocumentos({
      ...OBRA,
      ...o,
      tablas: {
        ...OBRA.tablas,
        ...o.tablas,
        reajusteMonomios: [monomio("F2"), monomio("AD-01"), monomio("F9")],
      },
    });
    const { ctx, contratado, ejecutado, programado } = obra;
    return formulasAdicionales(ctx, {
      contratado,
      ...ejecutado,
      ...programado,
      // Each formula is computed on the same context, as the function asks for it by name.
      reajusteDe: formula => reajuste(ctx, formula),
      cerrado: n => cerrados.includes(n),
    });
  };
  // Rounding to six decimals removes floating point noise before the exact comparison.
  const bases = (formulas: ReturnType<typeof conFormulas>, n: number) =>
    formulas.map(f => [f.key, Math.round(f.base(n) * 1e6) / 1e6]);

  it("cada una reajusta lo valorizado de su documento o subpresupuesto", () => {
    // El mayor metrado, de F2, va sin gastos generales.
    expect(bases(conFormulas(), 2)).toEqual([
      ["AD-01", 585],
      ["F2", 210],
      ["F9", 0],
    ]);
  });

  it("un período cerrado conserva la base que guardó; sin ella, sale de su detalle", () => {
    // The closing detail has one line per item, without telling documents apart, so the whole 700
    // goes to F2, the formula of its subpresupuesto.
    const detalle = [{ per: 2, cod: "A", cvig: 17, pu: 100, cper: 7, cacum: 17, mper: 700 }];
    const cerrada = (bases_fad: string | null): Partial<Documentos> => ({
      cierres: [{ per: 2, bases_fad }],
      tablas: { cierreDetalle: detalle },
    });
    // The saved name is in lower case and still matches. Formulas absent from the saved bases get
    // 0 and do not fall back to the detail.
    expect(bases(conFormulas(cerrada('{"f2":123.45,"~fin":"2025-02-28"}'), [2]), 2)).toEqual([
      ["AD-01", 0],
      ["F2", 123.45],
      ["F9", 0],
    ]);
    // 700 × 1.15 menos los gastos generales de los 2 m3 de mayor metrado.
    expect(bases(conFormulas(cerrada(null), [2]), 2)[1]).toEqual(["F2", 785]);
  });
});

// The current quantity is 12 with 2 of extra, so only what passes 10 counts: from 9 to 11 it is 1
// m3, and from 11 to 12 another one.
it.each([
  ["todo dentro de la cantidad original", 8, 5, 0],
  ["una parte por encima", 11, 9, 100],
  ["todo por encima", 12, 11, 100],
])("costo directo del mayor metrado: %s", (_, ahora, antes, cd) =>
  expect(cdMayorMetrado(ahora, antes, 12, 2, 100)).toBe(cd),
);

test("el impuesto es la suma del de cada pie: dos de 0.03 pagan 0.02 y no 0.01", () => {
  const { ctx } = obraPorDocumentos(OBRA);
  // The row with an empty amount must add nothing to the direct cost.
  const filas = [
    { subp: "01", monto: 0.03 },
    { subp: " 02 ", monto: 0.03 },
    { subp: "03", monto: "" },
  ];
  expect(presColSumaSubp(ctx, 0.06, gruposPieSubp(ctx, filas, 0, 0))).toEqual({
    cd: 0.06,
    gg: 0,
    ut: 0,
    sub: 0.06,
    igv: 0.02,
    tot: 0.08,
  });
});
