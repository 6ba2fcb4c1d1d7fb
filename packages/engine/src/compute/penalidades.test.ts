/*
 * Checks the delay factor on its own, then complete penalty results under both public regimes and
 * for private works, and finally registered fines and an agreed penalty with no value. Each case
 * builds a small project context and passes the contract amount as a callback, so no contract rows
 * are needed.
 */
import { describe, expect, it, test } from "vitest";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";
import { factorPenalidad, penalidades, reglaPenalidad } from "./penalidades";

/**
 * The start date and the 90-day term can be overridden by `campos`.
 */
const obra = (campos: Campos, multas: readonly Campos[] = []) =>
  preparar({ proyecto: proyecto({ inicio: "2025-01-01", plazo: 90, ...campos }), penalidades: tabla(multas) })
    .ctx;

test("el factor F depende del régimen y del plazo", () => {
  // 60 and 120 are the last terms inside their brackets, and 121 falls just outside.
  const factores = (regimen: string) => [60, 90, 120, 121].map(plazo => factorPenalidad(regimen, plazo));
  expect([factores("Ley 32069"), factores("Ley 30225")]).toEqual([
    [0.4, 0.25, 0.25, 0.15],
    [0.4, 0.15, 0.15, 0.15],
  ]);
});

describe("penalidades de la obra, sobre un contrato de S/ 100,000", () => {
  const privada = { regimen: "Privado", dias_atraso: 10 };
  // Only the listed fields are compared. Under Ley 30225 the delay, 740.74 × 30, is cut to 10,000
  // and the other 5,000 fits under its own cap, giving 15,000. In the private daily case 3,000 is
  // cut to 2 % of 100,000. In the last case, 90 days counted from January 1 end on March 31, so
  // April 5 is 5 days late.
  it.each<[string, Campos, object]>([
    // 10,000 ÷ (0.25 × 90) por día; la mora y las otras comparten el tope de 10 %.
    [
      "Ley 32069",
      { regimen: "Ley 32069", dias_atraso: 30, otras_pen: 5000 },
      { diaria: 444.44, mora: 13_333.2, otras: 5000, aplicadas: 10_000, tope: 10_000, topeOtras: null },
    ],
    [
      "Ley 30225: un tope por clase",
      { regimen: "Ley 30225", dias_atraso: 30, otras_pen: 5000 },
      { diaria: 740.74, aplicadas: 15_000, topeOtras: 10_000 },
    ],
    [
      "sin mora ni multas no hay tope que mostrar",
      { regimen: "Ley 32069" },
      { dias: 0, aplicadas: 0, tope: null },
    ],
    [
      "privada, un monto por día con su tope",
      { ...privada, pen_priv_tipo: "S/ por día", pen_priv_valor: 300, pen_priv_tope: 0.02 },
      { diaria: 300, mora: 3000, aplicadas: 2000 },
    ],
    [
      "privada, por mil del monto",
      { ...privada, pen_priv_tipo: "Por mil del monto por día", pen_priv_valor: 2 },
      { diaria: 200, aplicadas: 2000 },
    ],
    [
      "obra atrasada: los días salen de sus fechas",
      { regimen: "Ley 32069", obra_atrasada: "Sí", fecha_culminacion: "2025-04-05" },
      { dias: 5 },
    ],
  ])("%s", (_, campos, esperado) => expect(penalidades(obra(campos), () => 100_000)).toMatchObject(esperado));
});

test("las multas registradas se suman a las de la obra", () => {
  // The fine with a null amount adds nothing: 100 + 50.5.
  const ctx = obra({ otras_pen: 100 }, [{ monto: 50.5 }, { monto: null }]);
  expect(penalidades(ctx, () => 100_000).otras).toBe(150.5);
});

test("una penalidad pactada sin valor no se puede calcular", () => {
  const regla = reglaPenalidad(obra({ regimen: "Privado", pen_priv_tipo: "S/ por día" }));
  expect(regla).toMatchObject({ tipo: "S/ por día", topePrograma: true, valor: null });
  // Building the rule does not fail; the error appears only when the daily amount is requested.
  expect(() => regla.diaria(1000)).toThrow();
});
