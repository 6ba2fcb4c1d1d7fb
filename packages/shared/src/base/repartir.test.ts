import { expect, it } from "vitest";
import { repartirConSigno } from "./repartir";

it.each([
  [0.05, [1, 1], [0.03, 0.02]],
  [-0.05, [1, 1], [-0.02, -0.03]],
  [100, [3, -1], [150, -50]],
  // Se anulan entre sí: todo va al de mayor magnitud.
  [100, [1, -1], [100, 0]],
  [100, [1, -3, 2], [0, 100, 0]],
  [10, [], []],
])("%d entre los pesos %j da %j", (total, pesos, cuotas) =>
  expect(repartirConSigno(total, pesos)).toEqual(cuotas),
);
