/*
 * Checks how an amount is split by weights, and how the engine input is stripped of what belongs
 * to own budgets. Both work on plain values, with no session or database.
 */
import { completa } from "@marevia/engine/compute";
import { expect, it } from "vitest";
import { prorratear, sinPresupuestosPropios } from "./subpresupuestos-filas";

// The shares add up to the total, which is why one third of 100 takes the extra cent. Weights that
// add up to zero send everything to the first, and an empty list gives an empty list.
it.each([
  [100, [1, 1, 1], [33.34, 33.33, 33.33]],
  [10, [0, 0], [10, 0]],
  [5, [], []],
  [0.05, [1, 2, 3], [0.01, 0.02, 0.02]],
  [-1, [1, 2], [-0.33, -0.67]],
])("%d entre los pesos %j da %j", (total, pesos, cuotas) => expect(prorratear(total, pesos)).toEqual(cuotas));

const filas = (...lista: Record<string, string>[]) =>
  lista.map((fila, i) => ({ id: `${i}`, ord: i, ...fila }));
const codigos = (lista: readonly object[], campo: string) =>
  lista.map(fila => (fila as Record<string, unknown>)[campo]);

it("el motor recibe el expediente sin lo que es de un adicional", () => {
  // 002 has a document and is an own budget; 003 has the same type but no document, so it stays
  // with the contract file. The lowercase "n1" must still be recognised as N1.
  const input = completa({
    subpresupuestos: filas(
      { cod: "001", tipo: "Expediente" },
      { cod: "002", tipo: "Adicional", doc: "AD-01" },
      { cod: "003", tipo: "Adicional" },
    ),
    partidas: filas(
      { cod: "P1", subp: "001" },
      { cod: "N1", subp: "002" },
      { cod: "P1", subp: "002" },
      { cod: "P3", subp: "003" },
    ),
    apu: filas({ par: "P1" }, { par: "n1" }, { par: "P3" }),
    metrados: filas({ par: "N1" }, { par: "P1" }),
    ggDesagregado: filas({ pres: "" }, { pres: "002" }),
  });
  const expediente = sinPresupuestosPropios(input);
  expect(codigos(expediente.subpresupuestos, "cod")).toEqual(["001", "003"]);
  expect(codigos(expediente.partidas, "cod")).toEqual(["P1", "P3"]);
  // El adicional repite por error el código P1: la partida del expediente conserva su análisis.
  expect(codigos(expediente.apu, "par")).toEqual(["P1", "P3"]);
  expect(codigos(expediente.metrados, "par")).toEqual(["P1"]);
  expect(codigos(expediente.ggDesagregado, "pres")).toEqual([""]);

  const sinAdicionales = { ...input, subpresupuestos: [] };
  // Identity, not equality: with nothing to remove, the same object comes back.
  expect(sinPresupuestosPropios(sinAdicionales)).toBe(sinAdicionales);
});
