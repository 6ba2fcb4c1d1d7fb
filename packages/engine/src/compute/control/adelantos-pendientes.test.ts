/*
 * Checks what the advances and the adjustment leave for the final settlement, using calendar rows
 * written by hand. The first group covers the deduction on advances that were never fully
 * amortised, and above all which period supplies its factor. The second covers adjustments whose
 * payment was put off, where the saved closing decides whether a period was already paid and at
 * what IGV rate.
 */
import { describe, expect, it } from "vitest";
import type { FilaCal } from "../../tipos";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { reajusteAmortizacionPendiente, reajusteDiferidoPorPeriodo } from "./adelantos-pendientes";
import { OBRA, obraValorizada } from "./obra-de-prueba";

const cerrada = (f: Partial<FilaCal>): Partial<FilaCal> => ({ estado: "Cerrado", ...f });

describe("reajuste de lo que no se amortizó", () => {
  const pendientes = (campos: Campos, filas: Partial<FilaCal>[]) => {
    // Adjustment and deduction are on by default; the case's own fields come last so that it can
    // turn them off.
    const obra = { ...OBRA, reaj: "Sí", ded_ad: "Sí", ...campos };
    const v = obraValorizada({ proyecto: proyecto(obra) }, filas);
    return reajusteAmortizacionPendiente(v.ctx, v.obra.calendario);
  };

  it("usa el factor de la última valorización que amortizó el adelanto", () => {
    const filas = [
      cerrada({ adir: 30_000, ddir: 600, fdd: 0.02 }),
      cerrada({ adir: 50_000, ddir: 2500, fdd: 0.05 }),
      cerrada({ adir: 0, ddir: 0, fdd: 0.09 }),
      { estado: "Abierto", adir: 20_000, ddir: 2000, fdd: 0.1 },
    ];
    const { total, partes } = pendientes({ ad_dir: 100_000 }, filas);
    // The closed periods amortised 80,000 of 100,000, which leaves 20,000 × 0.05 = 1,000. Period 3
    // is skipped because it amortised nothing, and the open period counts neither for the balance
    // nor for the factor.
    expect(total).toBe(1000);
    expect(partes[0]).toEqual({
      adelanto: "directo",
      pendiente: 20_000,
      criterio: "amortizado",
      per: 2,
      factor: 0.05,
      monto: 1000,
    });
    // Un cierre que no trae el factor lo da por sus importes: 2,500 ÷ 50,000.
    expect(pendientes({ ad_dir: 100_000 }, [filas[0]!, cerrada({ adir: 50_000, ddir: 2500 })]).total).toBe(
      1000,
    );
  });

  // In the first case period 5 is the latest with a factor, so 10,000 × 0.04 = 400. Four closings
  // without factors reach the delivery and give "sin"; a single one falls before it and gives
  // "nada", even though it has a factor.
  it.each<[string, Partial<FilaCal>[], unknown]>([
    [
      "el de la última desde su entrega, cuando ninguna lo amortizó",
      [1, 2, 3, 4, 5, 6].map(per =>
        cerrada({ amat: 0, ...(per === 5 && { fdm: 0.04 }), ...(per === 2 && { fdm: 0.9 }) }),
      ),
      { criterio: "ultima", per: 5, monto: 400 },
    ],
    [
      "ninguno, si falta en todas",
      [1, 2, 3, 4].map(() => cerrada({ amat: 0, fdm: "" })),
      { criterio: "sin", monto: 0 },
    ],
    ["nada, si aún no se había entregado", [cerrada({ amat: 0, fdm: 0.04 })], { criterio: "nada", monto: 0 }],
  ])("%s", (_, filas, esperado) => {
    const { partes } = pendientes({ ad_mat: 10_000, fecha_ad_mat: "2024-04-10" }, filas);
    expect(partes[1]).toMatchObject({ pendiente: 10_000, ...(esperado as object) });
  });

  it("sin deducción de adelantos no se deduce nada", () => {
    const { total, partes } = pendientes({ ad_dir: 500, ded_ad: "No" }, [cerrada({ adir: 100, ddir: 5 })]);
    // The balance of 500 − 100 = 400 is still reported; only the deduction on it is dropped.
    expect([total, partes[0]?.pendiente, partes[0]?.criterio]).toEqual([0, 400, "nada"]);
  });
});

describe("reajuste que se paga en la liquidación", () => {
  const diferidos = (campos: Campos, cierres: Campos[], filas: Partial<FilaCal>[]) => {
    const entrada = { proyecto: proyecto({ ...OBRA, ...campos }), cierres: tabla(cierres) };
    const v = obraValorizada(entrada, filas);
    return reajusteDiferidoPorPeriodo(v.ctx, v.obra.calendario);
  };
  // Without a rate of its own the closing saves none, and the project's IGV applies.
  const cierre = (per: number, reaj_dif: string | null, igv?: number): Campos => ({
    per,
    estado: "Cerrado",
    reaj_dif,
    bases_fad: igv === undefined ? null : JSON.stringify({ "~par": { igv } }),
  });
  const EN_LIQUIDACION = { reaj_momento: "En la liquidación" };
  const filas = [cerrada({ reaj: 500, ddir: 40, dmat: 10, rreg: 0, rsug: 0 })];

  it("neto de sus deducciones y con el IGV del cierre", () => {
    // 500 − 40 − 10 = 450; al 18 %, 81 de IGV.
    expect(diferidos(EN_LIQUIDACION, [cierre(1, "Sí")], filas)).toEqual([
      { per: 1, pagado: false, base: 450, reg: 0, neto: 450, tasaIgv: 0.18, igv: 81, total: 531 },
    ]);
    // The rate saved in the closing wins over the project's: 450 × 0.1 = 45.
    expect(diferidos(EN_LIQUIDACION, [cierre(1, "Sí", 0.1)], filas)[0]).toMatchObject({
      igv: 45,
      total: 495,
    });
  });

  it("de lo ya pagado en su valorización solo entra lo que falta regularizar", () => {
    const pagada = [cerrada({ reaj: 500, rreg: 20, rsug: 70 })];
    // The period was already paid, so its base is 0 and only 70 − 20 = 50 remains, plus 9 of IGV.
    expect(diferidos(EN_LIQUIDACION, [cierre(1, null)], pagada)[0]).toMatchObject({
      base: 0,
      reg: 50,
      total: 59,
    });
    // With payment in each valuation, a period already paid leaves nothing to settle.
    expect(diferidos({}, [cierre(1, null)], pagada)).toEqual([]);
    // A closing marked as deferred still counts after the project setting changes: (500 + 20) ×
    // 1.18 = 613.60.
    expect(diferidos({}, [cierre(1, "Sí")], pagada)[0]).toMatchObject({ base: 500, reg: 20, total: 613.6 });
  });
});
