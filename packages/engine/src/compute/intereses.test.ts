import { expect, it, test } from "vitest";
import { interesesLegalesDetalle } from "./intereses";

const COBRO = {
  ref: "C1",
  per: 2,
  concepto: "Valorización",
  estado: "Confirmado",
  importe: 10_000,
  vence: "2025-03-01",
  fecha: "2025-04-30",
};
const TEA = { tasa_interes: 0.06 };
const FACTORES = {
  int_metodo: "Factores acumulados",
  int_factores: "2025-03-01 = 8; 2025-04-30=8.08\n2025-05-02 = x",
};

it.each([
  // 10,000 × (1.06 ^ (60 ÷ 360) − 1)
  ["con la tasa anual", TEA, {}, { dias: 60, interes: 97.59, metodo: "TEA referencial" }],
  ["con factores acumulados", FACTORES, {}, { factor: 1.01, interes: 100, metodo: "Factores acumulados" }],
  [
    "sin el factor de una fecha, con la tasa",
    { ...FACTORES, ...TEA },
    { fecha: "2025-05-02" },
    { dias: 62, metodo: "TEA referencial" },
  ],
  ["sin tasa ni factores no hay monto", {}, {}, { factor: null, interes: null }],
])("%s", (_, proyecto, cobro, esperado) =>
  expect(interesesLegalesDetalle(proyecto, [{ ...COBRO, ...cobro }])).toMatchObject([esperado]),
);

test("solo cuentan los cobros confirmados, con interés y pagados tarde", () => {
  const cobros = [
    { concepto: "Adelanto directo" },
    { estado: "Borrador" },
    { fecha: "2025-03-01" },
    { vence: null },
  ];
  expect(
    interesesLegalesDetalle(
      TEA,
      cobros.map(c => ({ ...COBRO, ...c })),
    ),
  ).toEqual([]);
});
