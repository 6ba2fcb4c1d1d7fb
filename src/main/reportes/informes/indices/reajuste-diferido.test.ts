/*
 * Tests the report of readjustment left for the settlement by printing it to HTML and reading the
 * table cells back. One four-period calendar covers the cases: closed and unpaid, closed and
 * already collected, still open, and closed without a settlement entry. `imprimir` varies the
 * engine's total so that the same rows can agree with it, differ from it or face an error.
 */
import type { ModoPeriodo } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { sesionDeFilas } from "../../../db/filas/lectura";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { htmlReajusteDiferido } from "./reajuste-diferido";

type Calendario = NonNullable<Parameters<typeof resultadoDePrueba>[0]>["calendario"];

const SESION = sesionDeFilas(() => []);
const modo = { reajDif: true, inei: false } as ModoPeriodo;
/**
 * Without a settlement entry the net is 50 − 5 − 0 − 1 = 44, the figure expected for the open
 * period.
 */
const importes = { k: 1.05, kvig: 1.06, reaj: 50, ddir: 5, dmat: 0, dr: 1 };
const entrada = { base: 44, tasaIgv: 0.18, igv: 0, total: 0 };
const imprimir = (reajusteDiferido: number | string, calendario: Calendario = []) =>
  htmlReajusteDiferido(
    SESION,
    resultadoDePrueba({
      config: { modo },
      liquidacion: {
        valores: { reajusteDiferido },
        reajusteDiferido: [
          { ...entrada, per: 1, pagado: false, reg: 2, neto: 46 },
          { ...entrada, per: 2, pagado: true, reg: 3, neto: 3 },
        ],
      },
      calendario,
    }),
  );
/**
 * Period 4 is closed but has no entry in the settlement, so it must not appear.
 */
const PERIODOS: Calendario = [
  { ...importes, per: 1, mes: "Ene", estado: "Cerrado" },
  { ...importes, per: 2, mes: "Feb", estado: "Cerrado" },
  { ...importes, per: 3, mes: "Mar", estado: "Abierto" },
  { ...importes, per: 4, mes: "Abr", estado: "Cerrado" },
];

it("separa lo cobrado en su valorización y lo que falta cerrar", () => {
  // The total is 46 + 3 = 49; the open period's 44 stays out.
  const [, ...filas] = filasDe(imprimir(49, PERIODOS));
  expect(filas.map(fila => [fila[2], fila.at(-2), fila.at(-1)])).toEqual([
    ["Cerrado", "2.00", "46.00"],
    ["Cerrado (cobrado en su valorización)", "3.00", "3.00"],
    ["Abierto (entra en la liquidación al cerrarlo)", "", "44.00"],
    [undefined, expect.stringContaining("se paga en la liquidación"), "49.00"],
  ]);
  // These are the readjustment and its four deductions, blank because that money was already
  // collected.
  expect(filas[1]!.slice(6, 11)).toEqual(["", "", "", "", ""]);
});

it("avisa si las filas no dan lo que calcula la liquidación, o si no lo calcula", () => {
  expect(imprimir(49, PERIODOS)).not.toContain("Revisar:");
  expect(imprimir(50, PERIODOS)).toContain("Revisar: la suma de las filas (49.00) no coincide");
  expect(imprimir("#N/A", PERIODOS)).toContain("Revisar: la liquidación no calcula");
});

it("no hay nada que mostrar cuando se paga en cada valorización", () => {
  expect(filasDe(htmlReajusteDiferido(SESION, resultadoDePrueba()))).toEqual([]);
});
