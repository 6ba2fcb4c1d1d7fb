/*
 * Checks the K coefficient of a price adjustment formula, both from monomials with their indices
 * and from monthly factors. Small builders make the input tables, calcular prepares a context with
 * a project and a cut-off period and runs reajuste on it, and the cases compare K per period, per
 * month and for the direct advance. A missing value reads as NAE up to the cut-off and as
 * "Pendiente" after it, and a period past the end of the works is "".
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial } from "../tipos";
import { NAE } from "../util/xl";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";
import { mesDeTexto, reajuste } from "./reajuste";

const monomio = (num: number, iu: string, coef: number, io: number | null, campos: Campos = {}): Campos => ({
  num,
  elem: `Elemento ${iu}`,
  iu,
  coef,
  io,
  ...campos,
});
/** Índices de un monomio desde el período 1. */
const indices = (num: number, valores: (number | null)[], campos: Campos = {}): Campos[] =>
  valores.map((valor, i) => ({ num, per: i + 1, valor, ...campos }));

/**
 * 120 days from 5 March reach 2 July, so the works span five monthly periods and the sixth entry
 * of kP is blank.
 */
const OBRA = { inicio: "2024-03-05", plazo: 120 };
/**
 * The entry is spread after the default project, so a case that passes its own proyecto replaces
 * OBRA whole and must repeat its dates. A null formula means the contract's.
 */
const calcular = (entrada: EntradaParcial, corte = 2, formula: string | null = null) =>
  reajuste(preparar({ proyecto: proyecto(OBRA), ...entrada }, corte).ctx, formula);

/**
 * Coefficients add up to 1.000. Number 3 is skipped on purpose: its slot must yield 0 and not
 * shift monomial 4.
 */
const FORMULA = [monomio(1, "47", 0.4, 200), monomio(2, "21", 0.35, 100), monomio(4, "39", 0.25, 400)];

describe("K de la fórmula polinómica", () => {
  it("cada término se redondea a tres decimales antes de sumar; los monomios que no existen valen 0", () => {
    const rj = calcular({
      reajusteMonomios: tabla(FORMULA),
      reajusteIndices: tabla([
        ...indices(1, [210, 215.5, 220]),
        ...indices(2, [104, null, 108]),
        ...indices(4, [405, 410]),
      ]),
    });
    expect(rj.estado).toBe("OK");
    // 0.4 × 210/200 = 0.420; 0.35 × 104/100 = 0.364; 0.25 × 405/400 = 0.253125.
    expect(rj.terms.map(t => t.p[0])).toEqual([0.42, 0.364, 0, 0.253, 0, 0, 0, 0]);
    // Period 2 lacks the index of monomial 2 and is not after the cut-off, hence NAE. Period 3
    // lacks only that of monomial 4 but comes later, so it is still pending.
    expect(rj.kP.slice(0, 6)).toEqual([1.037, NAE, "Pendiente", "Pendiente", "Pendiente", ""]);
    // The monthly K ignores cut-off and term, so a month with a missing index is simply null.
    expect(rj.kMes.slice(0, 4)).toEqual([1.037, null, null, null]);
  });

  it("la base 1992 se enlaza con el índice del período: el del pago en la versión 2, el propio en la 1", () => {
    // The version 2 list starts one month later, so 102, the first index in the new base, falls in
    // period 2 instead of period 3.
    const k = (version: string, enlace: number | null) =>
      calcular(
        {
          proyecto: proyecto({ inicio: "2025-11-10", plazo: 90, version_calculo: version }),
          reajusteMonomios: tabla([monomio(1, "47", 1, 200, { iu_dic25: enlace })]),
          reajusteIndices: tabla(version === "2" ? indices(1, [250, 102]) : indices(1, [244, 250, 102])),
        },
        1,
      ).kP.slice(0, 3);
    // Io = 200 en base 1992 son 200 × 100 ÷ 250 = 80 en base 2025.
    expect(k("2", 250)).toEqual([1.25, 1.275, "Pendiente"]);
    // With the link, 102 ÷ 80 = 1.275 in both versions, one period apart.
    expect(k("1", 250)).toEqual([1.22, 1.25, 1.275]);
    // Sin enlace, la versión 2 no calcula aunque el período esté después del corte.
    expect(k("2", null)).toEqual([1.25, NAE, NAE]);
    // Version 1 without a link leaves Io as it is: 102 ÷ 200 = 0.51.
    expect(k("1", null)).toEqual([1.22, 1.25, 0.51]);
  });

  it("un monomio ponderado compara los promedios de sus índices", () => {
    // iad and iad2 are the indices of the direct advance, weighted like those of the periods.
    const ponderado = { iu2: "03", w1: 60, w2: 40, io2: 300, iad: 210, iad2: 330 };
    const rj = calcular({
      reajusteMonomios: tabla([monomio(1, "47", 1, 200, ponderado)]),
      reajusteIndices: tabla(indices(1, [220, 200], { valor2: 330 })),
    });
    // (60 × 220 + 40 × 330) ÷ (60 × 200 + 40 × 300) = 26 400 ÷ 24 000.
    expect(rj.kP.slice(0, 2)).toEqual([1.1, 1.05]);
    // (60 × 210 + 40 × 330) ÷ 24 000 = 25 800 ÷ 24 000.
    expect(rj.kIad).toBe(1.075);
  });

  // Weights multiply both the current and the base indices, so their scale cancels out. In the
  // last case 11 073.06 ÷ 9 999.9 = 1.1073, and a sum of 99.999 must still pass as OK.
  it.each<[string, number[], number]>([
    ["en porcentaje", [30.128, 69.872], 1.07],
    ["sobre 1", [0.30128, 0.69872], 1.07],
    ["redondeados por separado: suman 99.999", [36.585, 19.512, 43.902], 1.107],
  ])("los pesos del expediente se aplican como están, %s", (_, [w1 = null, w2 = null, w3 = null], k) => {
    // With two weights w3 is null, and spreading null adds no third index.
    const otros = { iu2: "03", io2: 100, ...(w3 && { iu3: "21", io3: 100 }) };
    for (const version_calculo of ["1", "2"]) {
      const rj = calcular({
        proyecto: proyecto({ ...OBRA, version_calculo }),
        reajusteMonomios: tabla([monomio(1, "47", 1, 100, { ...otros, w1, w2, w3 })]),
        reajusteIndices: tabla(indices(1, [100], { valor2: 110, valor3: 120 })),
      });
      expect([rj.estado, rj.kP[0]]).toEqual(["OK", k]);
    }
  });

  it("la fórmula de un adicional no usa los índices de los adelantos", () => {
    // The row without a formula name belongs to the contract. Its Io of 100 must stay out: 220 ÷
    // 200 gives the expected 1.1.
    const fila = { formula: "AD-01", iad: 210 };
    const entrada = {
      reajusteMonomios: tabla([monomio(1, "47", 1, 200, fila), monomio(1, "47", 1, 100)]),
      reajusteIndices: tabla(indices(1, [220], { formula: "AD-01" })),
    };
    const rj = calcular(entrada, 1, "AD-01");
    expect([rj.kP[0], rj.kIad]).toEqual([1.1, NAE]);
    // Once the same name is the formula of a contractual subpresupuesto, the advance index counts
    // again: 210 ÷ 200 = 1.05.
    const deSubp = tabla([{ cod: "S2", formula: "AD-01", tipo: "Contractual" }]);
    expect(calcular({ ...entrada, subpresupuestos: deSubp }, 1, "AD-01").kIad).toBe(1.05);
  });

  // Each row alters the first monomial of FORMULA and expects its own state and that of the whole
  // formula. IU 21 and 39 are already used by monomials 2 and 4. Weights adding up to 99.9 are
  // rejected, unlike 99.999. With 0.399 the monomial is fine by itself, but the sum is 0.999.
  it.each<[string, Campos, Campos[], string]>([
    ["Revisar: coeficiente (0.050 a 1.000, tres decimales)", { coef: 0.2345 }, [], "Revisar monomios"],
    ["Revisar: IU repetido", { iu: "21" }, [], "Revisar monomios"],
    ["Revisar: índice base", { io: 0 }, [], "Revisar monomios"],
    ["Revisar: índices", { iam: -1 }, [], "Revisar monomios"],
    ["Revisar: índices", {}, indices(1, [0]), "Revisar monomios"],
    [
      "Revisar: los pesos del promedio ponderado deben sumar 1.00 (100 %)",
      { iu2: "03", io2: 1, w1: 60, w2: 39.9 },
      [],
      "Revisar monomios",
    ],
    [
      "Revisar: IU repetido o vacío en el promedio ponderado",
      { iu2: "39", io2: 1, w1: 0.6, w2: 0.4 },
      [],
      "Revisar monomios",
    ],
    ["OK", { coef: 0.399 }, [], "Revisar: la suma debe ser 1.000"],
    // 0.4 con el ruido que deja repartir el resto de la fórmula.
    ["OK", { coef: 0.3999999999999999 }, [], "OK"],
  ])("%s", (est, campos, filas, estado) => {
    const rj = calcular({
      reajusteMonomios: tabla([{ ...FORMULA[0]!, ...campos }, ...FORMULA.slice(1)]),
      reajusteIndices: tabla(filas),
    });
    expect([rj.est[0], rj.estado]).toEqual([est, estado]);
  });
});

describe("factores del INEI", () => {
  // The keys mix three ways of writing a month, and all must land in their period.
  const FACTORES = { "2024-03": 1.0123, "04/2024": 1.005, "2024-05-01": 0.9987 };
  const k = (desde: string, factores: Record<string, number>) =>
    calcular({
      proyecto: proyecto({
        ...OBRA,
        reaj_tipo: "Factores INEI de edificación",
        fecha_ppto: "2024-03-20",
        inei_desde: desde,
        fecha_ad_dir: "2024-04-10",
      }),
      factoresInei: tabla(Object.entries(factores).map(([mes, factor]) => ({ mes, factor }))),
    });

  it("K es el producto de los factores hasta el mes del período", () => {
    const desdeElPresupuesto = k("Mes del presupuesto", FACTORES);
    // 1.0123 × 1.005 = 1.0173615; × 0.9987 = 1.01603893.
    expect(desdeElPresupuesto.kP.slice(0, 6)).toEqual([1.0123, 1.0174, 1.016, "Pendiente", "Pendiente", ""]);
    // The advance is dated in April, so it takes the product up to that month.
    expect(desdeElPresupuesto.kIad).toBe(1.0174);
    // Starting a month later leaves March at 1 and drops its factor: 1.005 × 0.9987 = 1.0037.
    expect(k("Mes siguiente al del presupuesto", FACTORES).kP.slice(0, 3)).toEqual([1, 1.005, 1.0037]);
  });

  it("un mes sin factor detiene los siguientes", () => {
    const { kP } = k("Mes del presupuesto", { "2024-03": 1.0123, "2024-05": 0.9987 });
    // May has its own factor, but the product cannot skip April. April is within the cut-off, so
    // it is NAE, while May only waits.
    expect(kP.slice(0, 3)).toEqual([1.0123, NAE, "Pendiente"]);
  });

  it("lee el mes como se escriba", () => {
    const escritos = [202403, "2024-03", "202403", "2024-03-15", "3/2024", "03/2024"];
    expect(escritos.map(mesDeTexto)).toEqual(Array(6).fill(202403));
    // Months 13 and 00 are rejected, as are a month's name and null.
    expect(["2024-13", 202400, "marzo", null].map(mesDeTexto)).toEqual(Array(4).fill(null));
  });
});
