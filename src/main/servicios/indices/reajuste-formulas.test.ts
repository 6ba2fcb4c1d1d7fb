/*
 * Checks that the split of a month's adjustment among formulas survives closing the month, and
 * that rounding alone does not produce a part for the contract's formula. The first test builds a
 * work with two sub-budgets, then closes three months in order and compares partesPropias before
 * and after each closing. The second gives partesReajustadas a handmade result, with no session.
 * The session context is created once before the tests, and its folder is deleted at the end.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarMeses } from "../../puente/obra-cerrada-de-prueba";
import { abrirObra } from "../../puente/obra-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { partesPropias, partesReajustadas } from "./reajuste-formulas";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

it("cerrar el mes no cambia en un céntimo lo que reajusta cada fórmula", () => {
  const sesion = abrirObra(ctx, { proyecto: [{ reaj_momento: "En cada valorización" }] });
  sesion.guardarFilas("subpresupuestos", [
    { cod: "001", desc: "Puente", formula: "F2" },
    { cod: "002", desc: "Accesos", formula: "F1" },
  ]);
  const partida = { und: "m3", origen: "Base", doc: "Contrato 015", fecha: "2024-02-10", estado: "Aprobado" };
  sesion.guardarFilas(
    "contrato",
    ["C", "D", "E"].map((cod, i) => ({
      ...{ ...partida, item: `02.0${i}`, cod, desc: cod, cbase: 90, pu: 7.77 + i, subp: "001" },
    })),
  );
  // The three items just saved carry "001", so the rows with a null subp are the ones the sample
  // work already had; they move to "002", under F1.
  const contrato = sesion.db.listado("contrato").filter(({ subp }) => subp === null);
  sesion.guardarFilas(
    "contrato",
    contrato.map(({ id }) => ({ id, subp: "002" })),
  );
  // Both lists are read before the loop, so the F3 copies come from the original rows and not from
  // the F2 copies.
  const monomios = sesion.db.listado("reajuste_monomio");
  const indices = sesion.db.listado("reajuste_indice");
  for (const formula of ["F2", "F3"]) {
    sesion.guardarFilas(
      "reajuste_monomio",
      monomios.map(({ num, elem, iu, coef, io }) => ({ num, elem, iu, coef, io, formula })),
    );
    sesion.guardarFilas(
      "reajuste_indice",
      indices.map(({ num, per, valor }) => ({ num, per, valor, formula })),
    );
  }
  // Nine rows, three items over three months. Quantities and prices leave fractions of a cent:
  // 11.13 × 7.77 = 86.4801.
  sesion.guardarFilas(
    "avances",
    ["C", "D", "E"].flatMap((par, i) =>
      ["2024-03-21", "2024-04-21", "2024-05-21"].map((fecha, mes) => ({
        ...{ ref: `${par}${mes}`, fecha, par, cant: 11.13 + i + mes, estado: "Aprobado", doc: "Planilla" },
      })),
    ),
  );
  const obra = cerrarMeses(sesion, 0);
  for (const per of [1, 2, 3]) {
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: per }]);
    const abierto = partesPropias(obra.r(), per);
    // Without this, two empty lists would compare as equal and prove nothing.
    expect(abierto).toHaveLength(1);
    expect(obra.puente.cerrarPeriodo({ usuario: "Ana", fecha: "2024-09-02" }).ok).toBe(true);
    expect(partesPropias(obra.r(), per)).toEqual(abierto);
  }
});

it("el céntimo que deja el redondeo de las demás fórmulas no es una valorización de la del contrato", () => {
  const partesCon = (v: number) => {
    const periodos = [{ per: 1, k: 1.05, base: 4569.21, reaj: 228.46 }];
    const r = resultadoDePrueba({
      calendario: [{ per: 1, v, reaj: 228.46 }],
      reajuste: { formulasAd: [{ formula: "F2", periodos, k: { p: [1.05] } }] },
    });
    return partesReajustadas(r, r.calendario[0]!, false).map(({ nombre, base }) => [nombre, base]);
  };
  // 4569.20 − 4569.21 = −0.01, under the 0.015 tolerated for one formula, so F1 is left out.
  expect(partesCon(4569.2)).toEqual([["F2", 4569.21]]);
  // 4570.20 − 4569.21 = 0.99 exceeds that tolerance, so F1 appears, ahead of F2.
  expect(partesCon(4570.2)).toEqual([
    ["F1", 0.99],
    ["F2", 4569.21],
  ]);
});
