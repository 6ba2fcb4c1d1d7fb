/*
 * Two identical operarConPermiso calls made at once send one request and the second gets null;
 * once the first has ended, the same call sends again.
 */
import { expect, it } from "vitest";
import { bien, ponerPuente } from "../nucleo/puente.doble";
import { operarConPermiso } from "./dialogos";

it("un doble clic no repite la operación; pedirla de nuevo después, sí", async () => {
  const { pedidos } = ponerPuente(() => bien({ ok: true }));
  const cargar = () => operarConPermiso("gastos:operar", { op: "plantilla" }, "Cargar rubros");
  expect(await Promise.all([cargar(), cargar()])).toEqual([{ ok: true }, null]);
  await cargar();
  expect(pedidos).toHaveLength(2);
});
