/*
 * Checks how payments are set against the regularisations suggested for each period. A table of
 * cases runs imputarRegularizaciones and compares what each period still has pending, and a
 * separate test adds up the pending amounts of some calendar rows.
 */
import { expect, it, test } from "vitest";
import {
  type Imputacion,
  imputarRegularizaciones,
  regularizacionSugeridaPendiente,
} from "./regularizaciones";

type Pares = [number, number][];

it.each<[string, Pares, Pares, Imputacion[], number[]]>([
  [
    "un pago igual a la suma de dos de signo contrario",
    [
      [1, 100],
      [2, -40],
    ],
    [[3, 60]],
    [],
    [0, 0],
  ],
  [
    "un pago parcial, del más antiguo al último",
    [
      [1, 30],
      [2, 30],
    ],
    [[3, 50]],
    [],
    [0, 10],
  ],
  [
    "lo que sobra queda a favor en el último",
    [
      [1, 30],
      [2, 30],
    ],
    [[3, 70]],
    [],
    [0, -10],
  ],
  [
    "un pago no salda su propio período",
    [
      [1, 30],
      [2, 30],
    ],
    [[2, 60]],
    [],
    [-30, 30],
  ],
  [
    "lo imputado a un período deja sin efecto los pagos",
    [
      [1, 30],
      [2, 30],
    ],
    [[3, 60]],
    [{ origen: 2, monto: 25 }],
    [30, 5],
  ],
])("%s", (_, sugeridas, pagos, imputaciones, esperado) => {
  const pendientes = imputarRegularizaciones(new Map(sugeridas), new Map(pagos), imputaciones);
  // Results come out in ascending period order, so each expected list reads period 1, then period
  // 2.
  expect([...pendientes.values()]).toEqual(esperado);
});

test("la regularización pendiente suma lo que falta de cada período marcado", () => {
  // Period 1 counts its numeric rsugp, period 2 falls back to rsug because its rsugp is text, and
  // period 3 is skipped because rsugf is 0: 40.25 - 10 = 30.25.
  const filas = [
    { per: 1, rsugf: 1, rsug: 100, rsugp: 40.25 },
    { per: 2, rsugf: 1, rsug: -10, rsugp: "" },
    { per: 3, rsugf: 0, rsug: 5, rsugp: 5 },
  ];
  expect(regularizacionSugeridaPendiente(filas)).toBe(30.25);
});
