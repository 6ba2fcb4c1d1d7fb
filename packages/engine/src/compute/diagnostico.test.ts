/*
 * Checks what the diagnosis says about a calendar period with errors. Each case hands over partial
 * calendar rows with NAE planted in chosen cells, asks about one period and compares the causes or
 * the whole sentence. The planted cell decides whether there is something to explain, while the
 * project fields, advances, programme or indices passed beside it supply the reason to be found.
 * Rows count from period 1, so a leading empty object stands for an earlier period with no planted
 * error.
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial, FilaCal, FormulaAdicional } from "../tipos";
import { NAE } from "../util/xl";
import { avance, OBRA, obraValorizada, partida } from "./control/obra-de-prueba";
import { diagnosticoPeriodo } from "./diagnostico";
import { type Campos, proyecto, tabla } from "./obra-de-prueba";

/**
 * `campos` is spread after `OBRA`, so a case overrides only the project fields it names; `otros`
 * adds the remaining tables.
 */
function diagnosticar(filas: Partial<FilaCal>[], n: number, campos: Campos = {}, otros: EntradaParcial = {}) {
  const { ctx, obra } = obraValorizada({ proyecto: proyecto({ ...OBRA, ...campos }), ...otros }, filas, n);
  return diagnosticoPeriodo(ctx, obra, n);
}
const REAJUSTE: Campos = { reaj: "Sí", reaj_base: "Valorización", ded_ad: "Sí" };
/**
 * Both coefficients are positive, so `sinIndice` treats both monomials as in use and expects an
 * index for each.
 */
const MONOMIOS = tabla([
  { num: 1, elem: "MO", iu: "47", coef: 0.6, io: 100 },
  { num: 2, elem: "AC", iu: "03", coef: 0.4, io: 100 },
]);

describe("diagnóstico de un período", () => {
  // `cde` and `v` are not among the cells in `CELDAS_DIAGNOSTICO`, so their errors alone give
  // null.
  it("sin celdas con error no hay nada que explicar", () => {
    expect(diagnosticar([{ cde: NAE, v: NAE }], 1)).toBeNull();
  });

  // The error in `cde` would normally add a cause about advances, but an incomplete configuration
  // returns before any other check.
  it("una configuración incompleta es la única causa", () => {
    expect(diagnosticar([{ cde: NAE, sub: NAE }], 1, { codigo: null })?.texto).toBe(
      "Período 1: la configuración del proyecto está incompleta (Falta: código) → Proyecto (con error: subtotal)",
    );
  });

  // Five observed advances against a limit of three leave "y 2 más". `k` is in error too, yet its
  // label is dropped because the project has no adjustment.
  it("nombra los primeros avances observados; sin reajuste no menciona K", () => {
    const observado = (ref: string | null) => avance("2024-01-10", "A", 1, { ref, doc: null });
    const otros = {
      contrato: tabla([partida("A", 50, 100)]),
      avances: tabla([
        observado("V-1"),
        observado(null),
        observado("V-3"),
        observado("V-4"),
        observado("V-5"),
      ]),
    };
    const falta = "falta documento de sustento";
    expect(diagnosticar([{ cde: NAE, k: NAE, neto: NAE }], 1, {}, otros)?.texto).toBe(
      `Período 1: 5 avances aprobados del período con observaciones: V-1 (A): ${falta}; sin referencia (A): ${falta}; V-3 (A): ${falta} y 2 más → Avances (con error: neto)`,
    );
  });

  // Only A is named, since B has no observation. The second check has a numeric `cdp` of 0: the
  // error in `rprog` is enough to bring out the same cause.
  it("nombra la partida que deja al período sin programa", () => {
    const otros = {
      contrato: tabla([partida("A", 50, 100), partida("B", 10, 10)]),
      programa: tabla([
        { par: "A", ini: 1, dur: 1, pct: 2 },
        { par: "B", ini: 1, dur: 1 },
      ]),
    };
    const causa = "el costo directo programado del período tiene error (A: porcentaje) → Programa";
    expect(diagnosticar([{ cdp: NAE, neto: NAE }], 1, {}, otros)?.causas).toEqual([causa]);
    expect(diagnosticar([{ cdp: 0, rprog: NAE }], 1, REAJUSTE, otros)?.causas).toContain(causa);
  });

  // Monomial 1 has its index for period 2, so only monomial 2 is missing.
  it("dice qué índice falta y de qué mes: el del pago en la versión 2", () => {
    const otros = { reajusteMonomios: MONOMIOS, reajusteIndices: tabla([{ num: 1, per: 2, valor: 101 }]) };
    const filas = [{}, { k: NAE, reaj: NAE }];
    expect(diagnosticar(filas, 2, REAJUSTE, otros)?.texto).toBe(
      "Período 2: falta el índice de Mar-24 (mes de pago) del monomio 2 → Reajuste (con error: K, reajuste)",
    );
    expect(diagnosticar(filas, 2, { ...REAJUSTE, version_calculo: "1" }, otros)?.causas).toEqual([
      "falta el índice de Feb-24 del monomio 2 → Reajuste",
    ]);
  });

  // Both monomials have their index for period 1, which keeps the main formula quiet and leaves
  // the additional one as the sole cause.
  it("nombra la fórmula propia que tiene observaciones", () => {
    const indices = tabla([1, 2].map(num => ({ num, per: 1, valor: 101 })));
    const entrada = { proyecto: proyecto({ ...OBRA, ...REAJUSTE }), reajusteMonomios: MONOMIOS };
    const { ctx, obra } = obraValorizada({ ...entrada, reajusteIndices: indices }, [{ reaj: NAE }]);
    const propia = { key: "AD-01", rj: { ...obra.reajuste, estado: "Revisar monomios" } } as FormulaAdicional;
    expect(diagnosticoPeriodo(ctx, { ...obra, formulasAd: [propia] }, 1)?.causas).toEqual([
      "la fórmula del adicional AD-01 tiene observaciones (Revisar monomios) → Reajuste",
    ]);
  });

  // The two payments add up to the 200 of `ad_mat`, which turns on `matMulti`. Neither has an
  // index, but the January one matches `fecha_ad_mat` and is skipped: the date decides, not the
  // position in the table.
  it("nombra el adelanto para materiales que no tiene su índice, aunque se registre antes que el primero", () => {
    const pago = (fecha: string, iam: number | null) => ({
      tipo: "Materiales",
      monto: 100,
      mono: 1,
      fecha,
      iam,
    });
    const otros = { adelantos: tabla([pago("2024-02-15", null), pago("2024-01-10", null)]) };
    const campos = { ad_mat: 200, fecha_ad_mat: "2024-01-10", mono_mat: 1 };
    expect(diagnosticar([{ amat: NAE, sub: NAE }], 1, campos, otros)?.causas).toEqual([
      "falta el índice a la fecha de pago (Ima) del adelanto para materiales de Feb-24 → Garantías y oferta",
    ]);
  });

  // Period 2 fails through `rprog` and period 3 through `cde`; either is enough to be listed.
  it("la retención por atraso señala los períodos anteriores con error", () => {
    const filas = [{}, { rprog: NAE }, { cde: NAE }, { dr: NAE }];
    expect(diagnosticar(filas, 4)?.causas).toEqual([
      "la retención de reajuste por atraso suma los períodos anteriores y los períodos 2 y 3 tienen datos con error (vea sus filas) → Calendario",
    ]);
  });

  // `sub` must be in error in both checks, because `adir` by itself does not start a diagnosis.
  it("sin causa conocida remite al calendario", () => {
    expect(diagnosticar([{ adir: NAE, sub: NAE }], 1, { ad_dir: 10 })?.causas[0]).toContain(
      "→ Proyecto y Reajuste",
    );
    expect(diagnosticar([{ sub: NAE }], 1)?.causas).toEqual(["revise los datos del período → Calendario"]);
  });
});
