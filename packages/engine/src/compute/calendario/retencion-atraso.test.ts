/*
 * Checks how reajuste is withheld when an addendum with its own formula falls behind while the
 * works as a whole keep to the programme. The obra helper builds a three-month case and lets each
 * test override tables or formulas. The first test runs the whole calendario; the others ask
 * costosPorFormula about a month that is already closed.
 */
import { describe, expect, it, test } from "vitest";
import type { CalcAvance, CalcPrograma, FormulaAdicional } from "../../tipos";
import { calendario } from ".";
import { costosPorFormula } from "./costos-por-formula";
import { calDePrueba, datosDePrueba, type Meses, reajusteDePrueba } from "./obra-de-tres-meses";

/** La partida X es del adicional AD-01: debía hacerse en el primer mes y se hizo en el segundo. */
const AVANCES: readonly [par: string, per: number, cd: number][] = [
  ["A", 1, 40_000],
  ["X", 2, 10_000],
  ["A", 2, 20_000],
  ["A", 3, 30_000],
];
const programado = (...p: number[]) => ({ mvig: 0, est: "OK", mprog: 0, ini: 1, p }) as CalcPrograma;

/**
 * Its programmed base falls in month 1 and its executed base in month 2, which is the delay
 * itself. The contract table writes ad-01 and x in lower case, so matching has to ignore case.
 */
const ADICIONAL: FormulaAdicional = {
  key: "AD-01",
  rj: reajusteDePrueba([1, 1.1, 1.1], 36),
  base: n => (n === 2 ? 11_500 : 0),
  progBase: n => (n === 1 ? 11_500 : 0),
};

const obra = (m: Meses = {}): Meses => ({
  k: [1, 1, 1],
  ...m,
  proyecto: { reaj_atraso: null, ad_dir: 0, ad_mat: 0 },
  tablas: {
    contrato: [{ cod: "A" }, { cod: "x", origen: "Adicional", doc: "ad-01" }],
    programa: [{ par: "A" }, { par: "X" }],
    avances: AVANCES.map(([par]) => ({ par })),
    ...m.tablas,
  },
  d: {
    prgC: [programado(30_000, 30_000, 30_000), programado(10_000, 0, 0)],
    avRows: Object.assign(
      AVANCES.map(([, per, cd]) => ({ per, cd }) as CalcAvance),
      { alDia: [] },
    ),
    formulasAd: [ADICIONAL],
    ...m.d,
  },
});

test("el atraso se juzga fórmula por fórmula, aunque la obra entera vaya al día", () => {
  const retenido = (m: Meses) => {
    const { ctx, d } = datosDePrueba(obra(m));
    return calendario(ctx, d)
      .slice(0, 3)
      .map(f => f.dr);
  };
  // In month 2 the addendum earns 11,500 × 0.1 = 1,150 with nothing programmed, so all of it is
  // withheld. The cumulative amount is still 1,150 in month 3, hence a dr of 0.
  expect(retenido({})).toEqual([0, 1150, 0]);
  expect(retenido({ d: { formulasAd: [] } })).toEqual([0, 0, 0]);
});

describe("un cierre con otro programa", () => {
  const cerrada = (bases: object, tablas: Meses["tablas"] = {}) =>
    costosPorFormula(
      calDePrueba(
        obra({
          tablas: {
            cierres: [{ per: 1, estado: "Cerrado", cdprog: 20_000, bases_fad: JSON.stringify(bases) }],
            ...tablas,
          },
        }),
      ),
    );

  // The saved bases assign 4,600 / 23,000 of the stored 20,000, which is 4,000; without them
  // today's programme assigns 10,000 / 40,000, which is 5,000.
  it.each([
    ["reparte lo programado como lo guardó", { "~prog": { v: 23_000, ad: { "ad-01": 4600 } } }, 4000],
    ["o en proporción al programa de hoy", {}, 5000],
  ])("%s", (_, bases, esperado) => expect(cerrada(bases).programado(1, ADICIONAL)).toBe(esperado));

  it("lee lo ejecutado de su detalle o, si no lo tiene, de su reparto por documento", () => {
    const partes = { "~partes": [{ clave: "AD:AD-01", lineas: [{ cod: "X", monto: 70 }] }] };
    const cierreDetalle = [
      { per: 1, cod: "X", mper: 80 },
      { per: 1, cod: "A", mper: 9 },
    ];
    expect(cerrada(partes, { cierreDetalle }).ejecutado(1, ADICIONAL)).toBe(80);
    expect(cerrada(partes).ejecutado(1, ADICIONAL)).toBe(70);
  });
});
