/*
 * These tests fix the arithmetic of the S curve with small programmes that can be checked by hand.
 * The first block calls ritmoSemanasMensual directly; the rest go through datosCurvaS, mostly with
 * the same three rows, varying the cutoff and the base to see what is hidden, what is null and how
 * the series are arranged.
 */
import { expect, it } from "vitest";
import { datosCurvaS, ritmoSemanasMensual } from "./curva-s";

// Each case gives the programme, the period counted from 1, the valued amount and the expected
// weeks. In the first, 45 lies halfway between 30 and 60, that is at time 2.5; against period 3 it
// is half a period late, -2.14 weeks.
it.each([
  [[10, 30, 60, 100], 3, 45, -2.14],
  [[10, 30, 60, 100], 2, 45, 2.14],
  [[10, 30, 60, 100], 2, 0, -8.57],
  [[10, 30, 60, 100], 4, 100, 0],
  [[100], 1, 50, -2.14],
  // Un período sin dato no adelanta a los siguientes.
  [[10, null, 60, 100], 3, 45, -2.57],
  // Una corrección a la baja del programa no hace retroceder la curva.
  [[10, 30, 20, 100], 3, 30, -4.29],
  // Terminada la obra, el programa sin cambios cuenta como adelanto.
  [[50, 100, 100, 100], 2, 100, 8.57],
  [[0, 0], 1, 5, null],
  [[10, 20], 1, null, null],
])("con el programa %j, al período %i y con %s valorizado va %s semanas", (prog, per, valorizado, semanas) =>
  expect(ritmoSemanasMensual(prog, per - 1, valorizado)).toBe(semanas),
);

/**
 * The second row lacks a month and carries an engine error in its period amount, while its
 * accumulated figures remain good.
 */
const FILAS = [
  { per: 1, mes: "Ene-26", cdp: 100, cdpa: 100, cde: 90, cdea: 90, cra: 0 },
  { per: 2, mes: null, cdp: 300, cdpa: 400, cde: "#N/A", cdea: 500, cra: 450 },
  { per: 3, mes: "Mar-26", cdp: 600, cdpa: 1000, cde: 70, cdea: 570, cra: 600 },
];

// On a base of 2000, 400 programmed is 20 % and 500 valued is 25 %: 5 points ahead and a ratio of
// 125 %.
it("después del corte solo queda el programa", () => {
  const { resumen, filaCorte, tieneCostos } = datosCurvaS(FILAS, 2, 2000);
  expect(filaCorte).toBe(resumen[1]);
  expect(filaCorte).toMatchObject({
    etiqueta: "P2",
    progPct: 20,
    valParcial: null,
    valPct: 25,
    desvMonto: 100,
    desvPtsPct: 5,
    iaPct: 125,
  });
  expect(resumen[2]).toMatchObject({ progPct: 50, valAcum: null, costoAcum: null, ritmoSemanas: null });
  expect(tieneCostos).toBe(true);
  // With cutoff 1 the only visible cost is 0; the 450 of period 2 no longer counts.
  expect(datosCurvaS(FILAS, 1, 2000).tieneCostos).toBe(false);
});

it("sin costo directo vigente, el total programado es la base", () => {
  expect([null, 0, -5].map(cd => datosCurvaS(FILAS, 0, cd).baseCd)).toEqual([1000, 1000, 1000]);
  const sinPrograma = datosCurvaS([{ per: 1, cdpa: 0, cdea: 10 }], 1, 100);
  expect(sinPrograma.resumen[0], "nada que comparar").toMatchObject({
    progPct: null,
    valPct: 10,
    desvPtsPct: null,
    ritmoSemanas: null,
  });
});

it("un corte fuera del calendario es el último período; sin corte o sin filas no hay ninguno", () => {
  expect(datosCurvaS(FILAS, 9, null).filaCorte?.per).toBe(3);
  expect(datosCurvaS(FILAS, 0, null).filaCorte).toBeNull();
  expect(datosCurvaS([], 2, null)).toMatchObject({ filaCorte: null, resumen: [], tieneCostos: false });
});

it("las líneas van sobre las barras y cambian de escala juntas", () => {
  const { grafico } = datosCurvaS(FILAS, 2, 1000, {
    escala: "pct",
    barrasParciales: true,
    incluirCostoReal: true,
  });
  expect(grafico.series.map(({ orden, valores }) => [orden, ...valores])).toEqual([
    [3, 10, 30, 60],
    [3, 9, null, null],
    [1, 10, 40, 100],
    [1, 9, 50, null],
    [1, 0, 45, null],
  ]);
  // An options object replaces the defaults whole, so an empty one also drops the monthly bars.
  expect(datosCurvaS(FILAS, 2, 1000, {}).grafico.series).toHaveLength(2);
});
