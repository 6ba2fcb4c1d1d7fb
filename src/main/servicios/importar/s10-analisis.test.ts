/*
 * Rebuilds small S10 budgets and checks the resulting resources, analysis lines and unit prices.
 * Each case is written as partidas with their S10 price and lines, which `rearmar` expands into
 * the four sheets; it then runs the generator to its end and drops `par` and `ord` from the lines,
 * so that the expectations show only resource and quantity. The cement insumo is present in every
 * case and is registered before any line, which decides who keeps the plain code.
 */
import { expect, it } from "vitest";
import { deCorrido } from "../../db/filas/en-tramos";
import { rearmarPresupuesto } from "./s10-analisis";
import type { BloqueApuS10, FilaPresupuestoS10, LineaApuS10 } from "./s10-tipos";

const linea = (cod: string, und: string, campos: Partial<LineaApuS10> = {}): LineaApuS10 => ({
  ...{ seccion: "", cod, desc: cod, und },
  ...{ cuad: null, cant: null, precio: null, parcial: null },
  ...campos,
});
/**
 * A yield of 25 in a day of 8 hours makes one crew member worth 8 / 25 = 0.32 hours per unit, the
 * number the crew test relies on.
 */
const bloque = (identificador: string, lineas: LineaApuS10[]): BloqueApuS10 => ({
  ...{ identificador, lineas, filaPresupuestoRef: null, puCabecera: null },
  ...{ rendMo: 25, rendEq: null, jor: 8 },
});
const partida = (item: string, pu: number): FilaPresupuestoS10 => ({
  ...{ item, pu, tipo: "Partida", desc: item, und: "m3" },
  ...{ filaExcel: 0, metrado: 1, parcial: pu },
});

interface Caso {
  /** Por el ítem de cada partida, su precio en S10 y sus líneas. */
  partidas: Record<string, [pu: number, ...lineas: LineaApuS10[]]>;
  subpartidas?: Record<string, LineaApuS10[]>;
}
function rearmar({ partidas, subpartidas = {} }: Caso) {
  const avisos: string[] = [];
  const bloques = Object.entries(subpartidas).map(([cod, lineas]) => [cod, bloque(cod, lineas)] as const);
  const hojas = {
    insumos: [{ cod: "210101", desc: "CEMENTO", und: "bls", precio: 28.5, seccion: "Materiales" }],
    subpartidas: new Map(bloques),
    analisis: Object.entries(partidas).map(([item, [, ...lineas]]) => bloque(item, lineas)),
    presupuesto: Object.entries(partidas).map(([item, [pu]]) => partida(item, pu)),
  };
  const { apu, recursos, muestra } = deCorrido(rearmarPresupuesto(hojas, "clasico", null, avisos));
  return {
    avisos,
    recursos,
    pu: muestra.map(({ puCalc }) => puCalc),
    lineas: apu.map(({ par: _, ord, ...resto }) => resto),
  };
}

// The insumo at 28.5 already holds "210101", so the line at 29 gets the variant "210101-2"
// although it comes first, and the third partida reuses that variant. The variant keeps the unit
// "bls" of the insumo, not the "kg" of the line.
it("un mismo código a otro precio es otro recurso", () => {
  const a = (precio: number) => linea("210101", "kg", { cant: 1, precio });
  const { recursos, lineas } = rearmar({
    partidas: { "01": [0, a(29)], "02": [0, a(28.5)], "03": [0, a(29)] },
  });
  expect(lineas.map(({ rec }) => rec)).toEqual(["210101-2", "210101", "210101-2"]);
  expect(recursos[1]).toMatchObject({ desc: "CEMENTO", und: "bls", precio: 29, iu: "21" });
});

// With crew 1, 0.32 matches 1 × 8 / 25 and is stored as a crew; 0.33 does not and stays a
// quantity. In the third partida 0.32 + 0.1 = 0.42 can no longer be expressed as that crew. At a
// price of 20 they give 6.4, 6.6 and 8.4.
it("la cantidad que sale de la cuadrilla se guarda como cuadrilla, y dos líneas del mismo recurso se juntan", () => {
  const mano = (cant: number, cuad: number | null = 1) => linea("470101", "hh", { cuad, cant, precio: 20 });
  const { lineas, pu } = rearmar({
    partidas: { "01": [0, mano(0.32)], "02": [0, mano(0.33)], "03": [0, mano(0.32), mano(0.1, null)] },
  });
  expect(lineas).toEqual([
    { rec: "470101", met: "Cuadrilla", cuad: 1 },
    { rec: "470101", met: "Cantidad", cant: 0.33 },
    { rec: "470101", met: "Cantidad", cant: 0.42 },
  ]);
  expect(pu).toEqual([6.4, 6.6, 8.4]);
});

/**
 * Costs 0.5 × 28.5 = 14.25 of cement, 0.1 × 100 = 10 of labour and 3 % of that labour = 0.30:
 * 24.55 in total, the price the partidas below use.
 */
const SUB = {
  "900101": [
    linea("210101", "bls", { cant: 0.5, precio: 28.5 }),
    linea("470101", "hh", { cant: 0.1, precio: 100 }),
    linea("370101", "%MO", { cant: 3 }),
  ],
};
const usa = (cod: string, cant: number, precio: number) =>
  linea(cod, "m3", { seccion: "Subpartidas", cant, precio });

// Two units double the quantities, but the percentage stays 0.03 because it applies to the doubled
// labour: 28.5 + 20 + 0.6 = 49.1.
it("una subpartida se disuelve en sus insumos, con sus herramientas", () => {
  const { lineas, pu } = rearmar({ subpartidas: SUB, partidas: { "01": [49.1, usa("900101", 2, 24.55)] } });
  expect(lineas).toEqual([
    { rec: "210101", met: "Cantidad", cant: 1 },
    { rec: "470101", met: "Cantidad", cant: 0.2 },
    { rec: "370101", met: "% MO", pct: 0.03 },
  ]);
  expect(pu).toEqual([49.1]);
});

// The dissolved price is 49.10. A gap of 0.02 either way is closed by moving the cement quantity
// slightly, for instance to 1.0007 for 49.12. Against 55 the gap is 5.90, above the limit of 2, so
// the calculated price remains.
it("los céntimos que mueve se devuelven; una diferencia mayor se queda", () => {
  const sub = usa("900101", 2, 24.55);
  const partidas: Caso["partidas"] = { "01": [49.12, sub], "02": [49.08, sub], "03": [55, sub] };
  expect(rearmar({ subpartidas: SUB, partidas }).pu).toEqual([49.12, 49.08, 49.1]);
});

// Thirty subpartidas that each use the other 29: following every path would never finish. The one
// used stays as a resource of its own, 2 × 5 = 10, and the warnings must number fewer than the
// subpartidas.
it("las subpartidas que se usan entre sí entran enteras, sin demorar la lectura", () => {
  const codigos = Array.from({ length: 30 }, (_, i) => `9001${i + 10}`);
  const subpartidas = Object.fromEntries(
    codigos.map(cod => [cod, codigos.filter(otro => otro !== cod).map(otro => usa(otro, 1, 5))]),
  );
  const { lineas, pu, avisos } = rearmar({ subpartidas, partidas: { "01": [10, usa("900110", 2, 5)] } });
  expect(lineas).toEqual([{ rec: "900110", met: "Cantidad", cant: 2 }]);
  expect(pu).toEqual([10]);
  expect(avisos[0]).toMatch(/^Referencia circular detectada en APU_Subpartidas \(900110 → 900111 → 900110\)/);
  expect(avisos.length).toBeLessThan(codigos.length);
});
