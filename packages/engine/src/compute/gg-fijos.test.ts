/*
 * Checks where the fixed overheads come from, how charging them in one period changes the rate of
 * the rest, and the incentive for finishing early. Every case builds a project from a few fields
 * and passes its context to the function under test.
 */
import { describe, expect, it, test } from "vitest";
import { NAE } from "../util/xl";
import { ggFijoEnPeriodo, ggFijosContrato, incentivoCulminacion } from "./gg-fijos";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";

const obra = (campos: Campos) => preparar({ proyecto: proyecto(campos) }).ctx;

test("los gastos fijos son los de la oferta o la parte fija del desagregado", () => {
  // With an offer its own 2500 is taken; without one, the fixed share of the breakdown: 10 000 ×
  // 2000 ÷ 8000 = 2500.
  const desagregado = { total: 8000, fijos: 2000 } as Parameters<typeof ggFijosContrato>[3];
  const oferta = { gg: 0.1, ut: 0.05, cd: 100_000 };
  const ctx = obra({ gg_modo: "Desagregado", oferta_ggf: 2500 });
  expect(ggFijosContrato(ctx, 10_000, oferta, desagregado)).toBe(2500);
  expect(ggFijosContrato(ctx, 10_000, null, desagregado)).toBe(2500);
  expect(ggFijosContrato(obra({}), 10_000, null, null)).toBeNull();
});

test("los gastos fijos que van en una valorización dejan a las demás la tasa de los variables", () => {
  const campos = { ggf_val: "En la valorización N°", ggf_val_per: 2 };
  // The variable part is spread over the direct cost: (10 000 − 4000) ÷ 100 000 = 0.06. Period 99
  // is beyond the last one, so nothing is grouped.
  expect(ggFijoEnPeriodo(obra(campos), 4000, 10_000, 100_000)).toEqual({ per: 2, ggf: 4000, tasaV: 0.06 });
  expect(ggFijoEnPeriodo(obra({ ...campos, ggf_val_per: 99 }), 4000, 10_000, 100_000)).toBeNull();
});

describe("incentivo por culminar antes, con S/ 9,000 de gastos variables en 90 días", () => {
  // Both ends count: 1 January to 21 March is 80 days, so 10 of the 90 are gained and 9000 ÷ 90 ×
  // 10 = 1000.
  const ley = { regimen: "Ley 32069", inicio: "2025-01-01", plazo: 90, fecha_culminacion: "2025-03-21" };
  it.each<[string, Campos, number | null, unknown]>([
    ["diez días antes", ley, 9000, 1000],
    ["en el plazo", { ...ley, fecha_culminacion: "2025-03-31" }, 9000, 0],
    ["en otro régimen", { ...ley, regimen: "Ley 30225" }, 9000, 0],
    ["sin conocer los gastos variables", ley, null, NAE],
  ])("%s", (_, campos, variable, esperado) =>
    expect(incentivoCulminacion(obra(campos), variable)).toBe(esperado),
  );

  it("no lo hay si se siguió valorizando después", () => {
    // The progress is dated four days after the completion of 21 March. Approved, it cancels the
    // incentive; as a draft it is ignored.
    const avances = (estado: string) => tabla([{ fecha: "2025-03-25", par: "A", cant: 1, estado }]);
    const incentivo = (estado: string) =>
      incentivoCulminacion(preparar({ proyecto: proyecto(ley), avances: avances(estado) }).ctx, 9000);
    expect([incentivo("Aprobado"), incentivo("Borrador")]).toEqual([0, 1000]);
  });
});
