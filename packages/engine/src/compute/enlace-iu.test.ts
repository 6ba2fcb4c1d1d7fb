/*
 * Checks how index values move between the 1992 and 2025 bases, using a bare contract that starts
 * in November 2025. The first case follows Io through periods on both sides of January 2026 in
 * both versions; the second follows the index of an advance through a weighted monomial.
 */
import { expect, it } from "vitest";
import type { FilaMonomio } from "../tipos";
import { cell, NAE } from "../util/xl";
import { completa } from "./completa";
import { Ctx } from "./ctx";
import { iamEnBasePeriodoMonomio, indiceEnBaseDelPeriodo, necesitaEnlaceV2 } from "./enlace-iu";

const contexto = (version: string, campos: Record<string, string> = {}) =>
  new Ctx(
    completa({
      proyecto: { id: "p", ord: 0, inicio: "2025-11-10", version_calculo: version, ...campos },
    }),
  );

it("lleva Io a la base 2025 desde el mes que usa cada versión", () => {
  const io = (version: string, n: number, f: number | null) =>
    cell(() => indiceEnBaseDelPeriodo(contexto(version), 500, f, n));
  // Diciembre de 2025 se reajusta con el índice de enero en la versión 2.
  expect([io("2", 1, 400), io("2", 2, 400), io("1", 2, 400), io("1", 3, 400)]).toEqual([500, 125, 500, 125]);
  // Without a link, version 2 throws NAE, which cell returns as a value, while version 1 hands Io
  // back unconverted.
  expect([io("2", 2, null), io("1", 3, null)]).toEqual([NAE, 500]);
  expect(indiceEnBaseDelPeriodo(contexto("2", { base_io: "2025" }), 500, null, 5)).toBe(500);
  expect([necesitaEnlaceV2(contexto("2"), 1), necesitaEnlaceV2(contexto("2"), 2)]).toEqual([false, true]);
});

it("el índice de un adelanto en un monomio ponderado se convierte con el promedio de sus enlaces", () => {
  const ctx = contexto("2");
  const pond = {
    w: [0.5, 0.5],
    dic: [300, 500],
    iam: [600, 1000],
    ius: [],
    io: [],
    iad: [],
    iaav: [],
    idx: [],
  };
  const r = { pond, iam: null, iu_dic25: null } as unknown as FilaMonomio;
  // This serial falls in January 2025, so the advance starts in base 1992 and period 2 needs base
  // 2025: the weighted link is 400, and 800 * 100 / 400 = 200.
  const enero = 45672;
  expect(iamEnBasePeriodoMonomio(ctx, r, 2, enero, 800, true)).toBe(200);
  expect(iamEnBasePeriodoMonomio(ctx, r, 2, enero, null, true)).toBe(200);
  expect(iamEnBasePeriodoMonomio(ctx, r, 2, enero, null, false)).toBeNull();
});
