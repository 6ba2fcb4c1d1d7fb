/*
 * Checks how a month's work is split among the main contract, the additional quantities and an
 * adicional, both in the main sheet and in the scope of each block. The tests share one context,
 * and each opens its own work from it and closes one month.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarMeses } from "../../puente/obra-cerrada-de-prueba";
import { abrirObraPorTipos } from "./obra-por-tipos-de-prueba";
import { ambitoValorizacion, valorizacionPrincipal } from "./valorizaciones-independientes-ambito";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

it("la obra principal lleva solo lo suyo, también lo acumulado de los meses cerrados", () => {
  const { sesion, r } = cerrarMeses(abrirObraPorTipos(ctx), 1);
  // Calls `r()` on each use, so that the second reading reflects the new cut-off.
  const hoja = () => {
    const { bloque, lineas } = valorizacionPrincipal(sesion, r())!;
    return {
      cd: bloque.cd,
      lineas: lineas.map(l => [l.cod, l.cvig, l.cant_ant, l.cant_act, l.m_ant, l.m_act]),
    };
  };
  // De A se ejecutaron 110.5: las 10.5 que pasan de lo contratado son mayor metrado.
  expect(hoja()).toEqual({
    cd: 6110.99,
    lineas: [
      ["A", 100, 0, 100, 0, 5000],
      ["B", 200, 0, 33.333, 0, 1110.99],
    ],
  });
  // Moving the cut-off to 2 turns month 1 into the past: the 100 and 5000 of A pass from the
  // current columns to the previous ones.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
  expect(hoja()).toEqual({
    cd: 666.6,
    lineas: [
      ["A", 100, 100, 0, 5000, 0],
      ["B", 200, 33.333, 20, 1110.99, 666.6],
    ],
  });
});

it("cada valorización lleva el sustento de sus partidas", () => {
  const { sesion, r } = cerrarMeses(abrirObraPorTipos(ctx), 1);
  const paga = (bloque?: string) => {
    const ambito = ambitoValorizacion(sesion, r(), bloque);
    return ambito && ["A", "B", "N"].map(cod => ambito.deLaPartida(cod));
  };
  // The 110.5 of A splits into 100 for "OP" and 10.5 for "MM". Without a block there is no scope,
  // hence the first null.
  expect([undefined, "OP", "MM", "AD:AD-01"].map(paga)).toEqual([
    null,
    [100, 33.333, null],
    [10.5, null, null],
    [null, null, 4.01],
  ]);
});
