/*
 * Checks the valuation of overhead lines and the offer helpers with amounts small enough to work
 * by hand. Each case of the first group goes through desagregar, which fixes a utility rate of
 * 0.1, a tax of 0.18 and by default a direct cost of 100 000 and 135 days, so that a case states
 * only its lines. The second group feeds contract fields and rows straight to the offer functions.
 */
import { describe, expect, it } from "vitest";
import { gastosGenerales } from "./gastos-generales";
import { limitesOferta, ofertaDelContrato } from "./oferta";

type Linea = Record<string, string | number>;
/**
 * The line is spread after the defaults, so it can override them. The default desc keeps a line
 * with neither price nor quantity from being taken for a blank one, which would hide the message
 * under test.
 */
const desagregar = (lineas: Linea[], cd = 100_000, plazo: number | null = 135) =>
  gastosGenerales(
    lineas.map((l, i) => ({ id: `g${i}`, desc: "Gasto", ...l })),
    cd,
    0.1,
    0.18,
    plazo,
  );

describe("desagregado de gastos generales", () => {
  it("las líneas en porcentaje sobre el total se incluyen a sí mismas", () => {
    const d = desagregar([
      { tipo: "Variable", und: "mes", vinc: "Sí", cant: 2, part: 0.5, pu: 4000 },
      { tipo: "Fijo", und: "%", tasa: 0.01, base: "Costo directo" },
      { tipo: "Fijo", und: "%", tasa: 0.02, base: "Total con IGV" },
    ]);
    // 135 días son 4.5 meses: 18 000. Subtotal: (100 000 + 10 000 + 18 000 + 1 000) ÷ (1 − 0.02 × 1.18).
    expect(d.filas.map(f => [f.tiempo, f.parcial, f.est])).toEqual([
      [4.5, 18_000, "OK"],
      [null, 1000, "OK"],
      [null, 3117.98, "OK"],
    ]);
    // The divisor is 1 − 0.0236 = 0.9764, and 129 000 ÷ 0.9764 = 132 117.984. The base is not
    // rounded, unlike the line: 0.02 × 1.18 × 132 117.984 gives 3117.98.
    expect(d.baseSubtotal).toBeCloseTo(132_117.984, 3);
    expect(d).toMatchObject({ fijos: 4117.98, variables: 18_000, total: 22_117.98, estado: "OK" });
    expect(d.pct).toBeCloseTo(0.2211798, 10);
  });

  it("tasas que suman 100 % no valorizan nada, aunque en binario les falte un bit", () => {
    const tasas = [0.7, 0.2, 0.1].map(tasa => ({ tipo: "Fijo", und: "%", tasa, base: "Subtotal sin IGV" }));
    const d = desagregar(tasas);
    expect(d.filas.map(f => f.parcial)).toEqual([null, null, null]);
    expect(d.estado).toBe("Revisar: 3 líneas con observaciones");
  });

  it.each<[string, Linea]>([
    ["Revisar: indique si es fijo o variable", { und: "glb", pu: 1 }],
    [
      "Revisar: una línea vinculada al plazo va en meses o días",
      { tipo: "Fijo", und: "glb", vinc: "Sí", pu: 1 },
    ],
    ["Revisar: falta el tiempo", { tipo: "Variable", und: "mes", pu: 1 }],
    ["Revisar: falta el precio", { tipo: "Fijo", und: "glb" }],
    [
      "Aviso: un gasto que depende del tiempo suele ser variable",
      { tipo: "Fijo", und: "día", tiempo: 1, pu: 1 },
    ],
    ["Aviso: el tiempo supera el plazo", { tipo: "Variable", und: "mes", tiempo: 4.6, pu: 1 }],
  ])("%s", (est, linea) => {
    const d = desagregar([linea]);
    expect(d.filas[0]!.est).toBe(est);
    // A notice does not spoil the overall state: only texts starting with "Revisar" are counted.
    expect(d.estado).toBe(est.startsWith("Aviso") ? "OK" : "Revisar: una línea con observaciones");
  });
});

describe("oferta", () => {
  it("las tasas salen del costo directo contratado, y faltan si la oferta está incompleta", () => {
    const filas = [{ mbase: 80_000 }, { mbase: "" }, { mbase: 20_000 }];
    // The blank mbase adds nothing: (3000 + 9000) ÷ 100 000 = 0.12.
    expect(ofertaDelContrato({ oferta_ggf: 3000, oferta_ggv: 9000, oferta_ut: 0.07 }, filas)).toEqual({
      gg: 0.12,
      ut: 0.07,
      cd: 100_000,
    });
    expect(ofertaDelContrato({ oferta_ggv: 9000 }, filas)).toBeNull();
    expect(ofertaDelContrato({ oferta_ut: 0.07 }, filas)).toBeNull();
  });

  it("los límites quedan dentro del rango al céntimo", () => {
    // 95 % is 117 283.941 and 110 % is 135 802.458. The minimum goes up and the maximum down,
    // because rounding to the nearest cent would leave both outside the range.
    expect(limitesOferta(123_456.78, "Limitada (95 % a 110 %)")).toEqual({
      min: 117_283.95,
      max: 135_802.45,
    });
    expect(limitesOferta(123_456.78, "Fija (100 %)")).toEqual({ min: 123_456.78, max: 123_456.78 });
  });
});
