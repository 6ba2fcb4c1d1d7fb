/*
 * Migrates one sample work to calculation version 2, applies the returned rows and checks the
 * resulting tables. The data mixes series of different lengths and formulas, so the one-month
 * shift can be seen for each series apart. Closures, log entry and a second run are checked on the
 * same result.
 */
import { expect, it } from "vitest";
import { aplicar, proyecto, tabla } from "../compute/obra-de-prueba";
import { migrarAVersion2 } from "./migracion";

const args = { fecha: "2026-01-15T09:30:00-05:00", usuario: "Ana" };

it("cada período toma el índice del mes siguiente, el del pago", () => {
  const obra = {
    proyecto: proyecto({ version_calculo: "1", regimen: "Ley 30225" }),
    reajusteIndices: tabla([
      ...[101, 102, 103].map((valor, i) => ({ num: 1, per: i + 1, valor, valor2: valor * 2, formula: null })),
      { num: 1, per: 3, valor: 50, formula: "AD-01" },
      { num: 2, per: 5, valor: 200 },
    ]),
    reajusteTipos: tabla([
      { per: 2, tipo: "Provisional" },
      { per: 3, tipo: "Definitivo" },
    ]),
    cierres: tabla([
      { per: 1, estado: "Cerrado", neto: 100 },
      { per: 2, estado: "Cerrado", neto: 200 },
    ]),
  };
  const operacion = migrarAVersion2(obra, args);
  const migrada = aplicar(obra, operacion);
  const serie = (num: number, formula: string | null) =>
    migrada
      .reajusteIndices!.filter(f => f.num === num && (f.formula ?? null) === formula)
      .map(f => [f.per, f.valor])
      .sort();
  // 101, 102, 103 become 102, 103 and null: period 1 takes the value of period 2, and the last has
  // no successor.
  expect(serie(1, null)).toEqual([
    [1, 102],
    [2, 103],
    [3, null],
  ]);
  expect(serie(1, "AD-01")).toEqual([
    [2, 50],
    [3, null],
  ]);
  // The only row was period 5, so its value lands in a newly created period 4.
  expect(serie(2, null)).toEqual([
    [4, 200],
    [5, null],
  ]);
  expect(migrada.reajusteTipos!.map(f => [f.per, f.tipo]).sort()).toEqual([
    [1, "Provisional"],
    [2, "Definitivo"],
    [3, null],
  ]);
  expect(migrada.cierres!.map(f => [f.ver_calc, f.neto])).toEqual([
    ["1", 100],
    ["1", 200],
  ]);
  expect(migrada.registro![0]).toMatchObject({
    per: 2,
    detalle:
      "Índices corridos al mes de pago (RLCE 38.3); 2 cierres conservados con su regularización pendiente",
  });
  // A second run must be refused, otherwise the indices would move another month.
  expect(migrarAVersion2(migrada, args)).toMatchObject({ ok: false, detalle: "Versión 2" });
});
