/*
 * Checks the month-by-month figures of a contract's program: the rows of each item, the purchasing
 * calendar and the totals below the valued calendar. Tests that need tables call obra, which
 * returns a session s and a result r whose amounts are chosen by hand and tied together by the row
 * ids that escribir returns. Those on pieCaov pass amounts, bases and tax rate directly and need
 * no session. Several figures are picked so that rounding at another point would move the result
 * by a cent.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { camAdelantos } from "./adelantos-cam";
import { calendarioAdquisicion, montoDe } from "./adquisicion";
import { filasCaov, pieCaov } from "./programa-calculo";

type Campos = Readonly<Record<string, string | number | null>>;

/** Dos partidas de 10 por unidad; la primera, en dos tramos. */
function obra() {
  const s = obraVacia();
  const de = (tabla: string, ...filas: readonly Campos[]) => escribir(s, tabla, ...filas);
  const contrato = de(
    "contrato",
    { cod: "A", pu: 10, subp: "2" },
    { cod: "B", pu: 10, subp: "1" },
    { cod: "C", pu: 0 },
  );
  // The first two rows differ only in case: both must land on item A, which is how it comes to
  // have two tranches.
  const programa = de("programa", { par: "a" }, { par: "A" }, { par: "B" }, { par: "C" });
  de(
    "recursos",
    { cod: "CE", tipo: "Material", und: "bol", precio: 5, suministro_dias: 45 },
    { cod: "MZ", tipo: "Equipo", und: "hm" },
    { cod: "HE", tipo: "Equipo", und: "%MO" },
    { cod: "PE", tipo: "Mano de obra", und: "hh" },
  );
  const lineas = ["A", "B", "C"].flatMap(par => ["CE", "MZ", "HE", "PE"].map(rec => ({ par, rec })));
  const apu = de("apu", ...lineas);
  const tramo = (id: string, ...p: number[]) => ({ id, p });
  const r = resultadoDePrueba({
    programa: [
      tramo(programa[0]!, 10, 0, 30),
      tramo(programa[1]!, 0, 20),
      tramo(programa[2]!, 10),
      tramo(programa[3]!, 10),
    ],
    contrato: contrato.map(id => ({ id, cvig: 6, mvig: 60 })),
    apu: apu.map(id => ({ id, aporte: 2 })),
  });
  return { s, r };
}

describe("el calendario de adquisición", () => {
  it("adelanta los materiales según su plazo, no mueve los equipos y deja fuera lo que no se compra", () => {
    const { s, r } = obra();
    const lineas = calendarioAdquisicion(s, r, 3).map(
      ({ cod, anticipo, meses, total, contrato, diferencia }) => ({
        cod,
        anticipo,
        meses,
        cuadro: [total, contrato, diferencia],
      }),
    );
    // Months divided by the unit price of 10 give 1, 2 and 3 units of A and 1 of B; at 2 per unit
    // that is 4, 4 and 6. The contract side is (6 + 6) × 2 = 24, so C, with price 0, adds to
    // neither. For CE, 45 days become two months ahead, and what would fall before month 1 stays
    // in it: 14.
    expect(lineas).toEqual([
      { cod: "MZ", anticipo: 0, meses: [4, 4, 6], cuadro: [14, 24, -10] },
      { cod: "CE", anticipo: 2, meses: [14, 0, 0], cuadro: [14, 24, -10] },
    ]);
    expect(calendarioAdquisicion(s, r, 1)[0]!.diferencia).toBe(-20);
  });

  it("el adelanto para materiales se compara con el total que imprime el calendario", () => {
    const { s, r } = obra();
    escribir(s, "adelantos", { tipo: "Materiales", numero: "1", monto: 50 });
    // 3.34 leaves decimals on purpose: each month needs 2.004 units, so rounding by month gives
    // 12.00 and rounding the total 12.02.
    const meses = {
      ...r,
      programa: r.programa.map(tramo => ({ ...tramo, p: Array<number>(6).fill(3.34) })),
    };
    const [material] = calendarioAdquisicion(s, meses, 6).filter(({ tipo }) => tipo === "Material");
    expect(camAdelantos(s, meses)[0]!.camSiguientes).toBe(montoDe(material!));
  });

  it("por subpresupuesto, cada uno con lo suyo", () => {
    const { s, r } = obra();
    const lineas = calendarioAdquisicion(s, r, 3, { porSubp: true });
    expect(lineas.map(({ subp, cod, total }) => [subp, cod, total])).toEqual([
      ["1", "MZ", 2],
      ["1", "CE", 2],
      ["2", "MZ", 12],
      ["2", "CE", 12],
    ]);
  });
});

it("una partida en dos tramos es una sola fila del programa", () => {
  const { s, r } = obra();
  expect(filasCaov(s, r, 3).map(({ cod, montos }) => [cod, montos])).toEqual([
    ["A", [10, 20, 30]],
    ["B", [10, 0, 0]],
    ["C", [10, 0, 0]],
  ]);
});

it("las cuotas del pie suman la de lo acumulado y los meses suman la obra", () => {
  const pie = pieCaov([{ montos: [100.05, 100.05] }], 2, { cd: 1000, gg: 100, ut: 0, igv: 198 }, 0.18);
  // 10 % of 100.05 is 10.005, shown as 10.01; the accumulated 20.01 leaves 10.00 for the second
  // month.
  expect(pie.ggM).toEqual([10.01, 10]);
  expect(pie.totM.reduce((a, b) => a + b, 0)).toBeCloseTo(pie.totalObra, 9);
  expect(pie.acumM.at(-1)).toBe(pie.totalObra);
  const sinUtilidad = pieCaov([{ montos: [41_858.7] }], 1, { cd: 54_006, gg: 0, ut: 0, igv: null }, 0.18);
  expect(sinUtilidad.igvM, "el impuesto no espera a que el contrato esté completo").toEqual([7534.57]);
  expect(pieCaov([], 1, { cd: 0, gg: 0, ut: 0, igv: 0 }, 0)).toMatchObject({ totalObra: 0, ggR: 0 });
});

it("el impuesto que suman los subpresupuestos, un céntimo menos que la tasa, es también el del calendario", () => {
  // The bases add up to 144,893.16, whose 18 % rounds to 26,080.77; the igv given is 26,080.76,
  // and that one must prevail.
  const bases = { cd: 111_267.43, gg: 24_862.2, ut: 8763.53, igv: 26_080.76 };
  expect(pieCaov([{ montos: [60_000, 51_267.43] }], 2, bases, 0.18).totalObra).toBe(170_973.92);
});

it("en una obra reprogramada el calendario acumula lo que dicen las pantallas, sin tocar lo de cada mes", () => {
  const bases = { cd: 300, gg: 30, ut: 0, igv: 59.4 };
  const pie = pieCaov([{ montos: [100, 100, 100] }], 3, bases, 0.18, [100, 150, 300]);
  expect(pie.totM).toEqual([129.8, 129.8, 129.8]);
  // The accumulated cost is 50 below the sum in month 2 and level again in month 3; 50 × 1.10 ×
  // 1.18 = 64.90.
  expect(pie.ajusteM).toEqual([0, -64.9, 64.9]);
  expect([...pie.acumM, pie.totalObra]).toEqual([129.8, 194.7, 389.4, 389.4]);
});
