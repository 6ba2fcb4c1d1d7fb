import { expect, it } from "vitest";
import { vinculoDeUnidad } from "./vinculo";

it.each([
  ["un global deja de ir vinculado", { und: "glb" }, "No"],
  ["también si nace con los valores de la fila nueva", { und: "%", vinc: "Sí" }, "No"],
  ["lo mensual sigue como estaba", { und: "mes", vinc: "Sí" }, "Sí"],
  ["otro dato no lo toca", { pu: 500 }, undefined],
  ["ni una unidad vacía", { und: null, vinc: "Sí" }, "Sí"],
])("vinculado al plazo: %s", (_, fila, vinc) => {
  expect(vinculoDeUnidad(fila).vinc).toBe(vinc);
});
