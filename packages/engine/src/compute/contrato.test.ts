/*
 * Runs small made-up works through the modifications, the contract and the programme, and checks
 * the status text and amounts that each row gets. The row builders start from valid data, so a
 * case states only the field it breaks. One helper chains the three calculations in the order they
 * depend on each other: modifications feed the contract, and the contract feeds the programme. The
 * programme cases then reduce each row to its status and its first three periods, which makes
 * rounding and error cells easy to compare.
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial } from "../tipos";
import { NAE } from "../util/xl";
import { contrato, modificaciones, programa } from "./contrato";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";

/**
 * The overrides are spread last, so a case can also blank a field by passing null.
 */
const partida = (campos: Campos): Campos => ({
  item: "01.01",
  cod: "C-1",
  desc: "Concreto",
  und: "m3",
  cbase: 10,
  pu: 12.34,
  origen: "Base",
  doc: "Contrato 015",
  fecha: "2024-01-10",
  estado: "Aprobado",
  ...campos,
});
const cambio = (campos: Campos): Campos => ({
  num: "1",
  tipo: "Deductivo",
  par: "C-1",
  cant: 4,
  doc: "RD-01",
  fecha: "2024-02-01",
  estado: "Aprobado",
  ...campos,
});

/**
 * Sixty days from 20 January 2024 end on 19 March, which gives three periods of 12, 29 and 19
 * days.
 */
const PLAZO = proyecto({ inicio: "2024-01-20", plazo: 60 });

/**
 * Entries are spread after the default project, so a case may replace it. The modifications have
 * to be calculated before the contract, which takes their signed quantities.
 */
function calcular(entrada: EntradaParcial) {
  const { ctx, filas } = preparar({ proyecto: PLAZO, ...entrada });
  const mods = modificaciones(ctx, filas("modificaciones"), filas("contrato"));
  const calculado = contrato(
    ctx,
    filas("contrato"),
    filas("modificaciones"),
    mods.filas,
    ctx.input.cierreDetalle,
  );
  return {
    mods,
    contrato: calculado,
    programa: programa(ctx, filas("programa"), filas("contrato"), calculado),
  };
}

describe("contrato y modificaciones", () => {
  it("las modificaciones aprobadas cambian la cantidad; las autorizadas solo lo que se puede valorizar", () => {
    const { mods, contrato } = calcular({
      contrato: tabla([partida({}), partida({ item: "01.02", cod: "C-2", estado: "Borrador" })]),
      modificaciones: tabla([
        cambio({ cant: 5 }),
        cambio({ num: "2", tipo: "Mayor metrado", cant: 2 }),
        cambio({ num: "3", tipo: "Mayor metrado", cant: 3, estado: "Autorizado" }),
        cambio({ num: "4", tipo: "Adicional", cant: 100, estado: "Borrador" }),
      ]),
    });
    // Every valid row is priced at 12.34 whatever its state, so the draft one shows 1234. The
    // totals count only the approved rows: 24.68 − 61.70 = −37.02.
    expect(mods.filas.map(m => m.monto)).toEqual([-61.7, 24.68, 37.02, 1234]);
    expect(mods).toMatchObject({ adic: 24.68, ded: -61.7, neto: -37.02 });
    // The approved changes give −5 + 2 = −3, so 7 units are in force, worth 86.38. The 3
    // authorised units raise only cpres, to 10.
    expect(contrato[0]).toMatchObject({ cmod: -3, cvig: 7, cpres: 10, mbase: 123.4, mvig: 86.38, idxap: 1 });
    // A valid draft is worth 0 and takes a place among the coded rows, but not among the approved
    // ones.
    expect(contrato[1]).toMatchObject({ val: "OK", mvig: 0, idx: 2, idxap: "" });
  });

  it("una partida a medio escribir no deja sin monto al contrato", () => {
    const { contrato } = calcular({ contrato: tabla([partida({}), { cod: "C-9", origen: "Adicional" }]) });
    // The second row has no state yet, so its amount is blank rather than an error that would
    // spread to a total.
    expect(contrato.map(c => [c.val, c.mvig])).toEqual([
      ["OK", 123.4],
      ["Revisar: código, descripción o unidad", ""],
    ]);
  });

  // The closed periods add up to 7 units. A deduction of 4 leaves 10 − 4 = 6 and is rejected, but
  // one more authorised unit brings the limit back to 7 and the row passes.
  it.each<[string, Campos, Campos[]]>([
    ["Revisar: código, descripción o unidad", { und: null }, []],
    ["Revisar: cantidad o precio", { pu: -1 }, []],
    ["Revisar: una partida adicional tiene cantidad base 0", { origen: "Adicional" }, []],
    ["Revisar: fecha", { fecha: "1999-12-31" }, []],
    ["Revisar: estado", { estado: "Autorizado" }, []],
    ["Revisar: modificaciones con observaciones", {}, [cambio({ doc: null })]],
    ["Revisar: cantidad vigente negativa", {}, [cambio({ cant: 10.5 })]],
    [
      "Revisar: la cantidad vigente es menor que lo valorizado en períodos cerrados",
      {},
      [cambio({ cant: 4 })],
    ],
    [
      "OK",
      {},
      [cambio({ cant: 4 }), cambio({ num: "2", tipo: "Mayor metrado", cant: 1, estado: "Autorizado" })],
    ],
  ])("%s", (val, campos, modificaciones) => {
    const { contrato } = calcular({
      contrato: tabla([partida(campos)]),
      modificaciones: tabla(modificaciones),
      cierreDetalle: tabla([
        { per: 1, cod: "C-1", cper: 3 },
        { per: 2, cod: "C-1", cper: 4 },
      ]),
    });
    expect(contrato[0]!.val).toBe(val);
    // No case here is a draft or has a blank state, so every rejected row must carry the error in
    // its amount.
    expect(contrato[0]!.mvig === NAE).toBe(val !== "OK");
  });

  it("un código repetido observa sus dos partidas, también después de la fila 600", () => {
    // The extra row "p650" differs from "P650" only in case and sits at index 700, so this also
    // checks that codes match regardless of case.
    const filas = Array.from({ length: 700 }, (_, i) => partida({ item: `01.${i}`, cod: `P${i}` }));
    const { contrato } = calcular({ contrato: tabla([...filas, partida({ cod: "p650" })]) });
    const observadas = contrato.flatMap((c, i) => (c.val === "OK" ? [] : [i]));
    expect(observadas).toEqual([650, 700]);
    expect(contrato[699]!.idxap).toBe(700);
  });
});

describe("programa", () => {
  // With a base quantity of 1 the amount to spread equals the unit price. Amounts are stored from
  // the starting period onwards, hence the subtraction; periods outside the stretch read as 0.
  const repartir = (campos: Campos, tramos: Campos[], pu: number) =>
    calcular({
      proyecto: { ...PLAZO, ...campos },
      contrato: tabla([partida({ cbase: 1, pu })]),
      programa: tabla(tramos),
    }).programa.map(f => [f.est, ...[1, 2, 3].map(per => f.p[per - f.ini] ?? 0)]);

  it("cuotas iguales: la última lleva el resto", () => {
    // Two shares of 33.33 leave 33.34 for the last. That one is compared loosely because it may
    // carry floating-point noise.
    expect(repartir({}, [{ par: "C-1", ini: 1, dur: 3 }], 100)).toEqual([
      ["OK", 33.33, 33.33, expect.closeTo(33.34, 9)],
    ]);
  });

  it("por días calendario: 12 días de enero, 29 de febrero y 19 de marzo", () => {
    const dias = { prog_reparto: "Por días calendario" };
    // 1000.01 × 12 ÷ 60 rounds to 200.00 and × 29 ÷ 60 to 483.34, which leaves 316.67.
    expect(repartir(dias, [{ par: "C-1", ini: 1, dur: 3 }], 1000.01)).toEqual([["OK", 200, 483.34, 316.67]]);
  });

  it("los tramos de una partida suman 100 %; uno en blanco es la partida entera", () => {
    const tramos = (a: number, b: number | null) => [
      { par: "C-1", ini: 1, dur: 1, pct: a },
      { par: "C-1", ini: 3, dur: 1, pct: b },
    ];
    expect(repartir({}, tramos(0.6, 0.4), 1000)).toEqual([
      ["OK", 600, 0, 0],
      ["OK", 0, 0, 400],
    ]);
    // The blank stretch counts as 100 %, so the total is 160 % and both rows are flagged, not just
    // one.
    expect(repartir({}, tramos(0.6, null), 1000).map(f => f[0])).toEqual(
      Array(2).fill("Revisar: los tramos no suman 100%"),
    );
  });

  it("los tramos de una partida suman su monto: el último se lleva el resto del redondeo", () => {
    const tramos = [0.3, 0.45, 0.25].map((pct, i) => ({ par: "C-1", ini: i + 1, dur: 1, pct }));
    // Each row has a single non-zero month, which the maximum picks out. Rounding 25 % of 7415.10
    // separately would give 1853.78 and a total one cent too high, so the last stretch gets
    // 1853.77.
    expect(repartir({}, tramos, 7415.1).map(([, ...meses]) => Math.max(...(meses as number[])))).toEqual([
      2224.53, 3336.8, 1853.77,
    ]);
  });

  it.each([
    ["pasa del plazo", 2, 3, [0, NAE, NAE]],
    ["no dice desde cuándo", Number.NaN, 1, [NAE, NAE, NAE]],
    ["no dice cuánto dura", 1, Number.NaN, [NAE, NAE, NAE]],
  ])("un tramo que %s deja el error en sus períodos", (_, ini, dur, montos) => {
    // Starting at 2 for 3 periods reaches period 4, beyond the three available: period 1 stays at
    // 0 and the other two show the error.
    const est = "Revisar: inicio o duración (dentro del plazo vigente)";
    expect(repartir({}, [{ par: "C-1", ini, dur }], 100)[0]).toEqual([est, ...montos]);
  });

  it("una partida del contrato a medio escribir no detiene el cálculo de las programadas", () => {
    const { programa } = calcular({
      contrato: tabla([{ item: "01.A", cod: "A" }]),
      programa: tabla([{ par: "A", ini: 1, dur: 1 }]),
    });
    expect(programa[0]!.est).toMatch(/^Revisar/);
  });

  it("el monto congelado solo rige con el programa congelado", () => {
    const fijo = [{ par: "C-1", ini: 1, dur: 1, monto_fijo: 80 }];
    expect(repartir({ prog_congelado: "Sí" }, fijo, 100)[0]![1]).toBe(80);
    // The same fixed amount of 80 is ignored here, and the row returns to the contract amount of
    // 100.
    expect(repartir({ prog_congelado: "No" }, fijo, 100)[0]![1]).toBe(100);
  });
});
