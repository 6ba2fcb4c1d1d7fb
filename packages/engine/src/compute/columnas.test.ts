/*
 * Runs compute on a two-item budget and checks the gg and ut that reach the estimated, original
 * and current columns. The columnas helper merges the fields under test into a base project and
 * returns one [gg, ut] pair per column, which the tests compare with fixed amounts.
 */
import { expect, it } from "vitest";
import { compute } from ".";
import { type Campos, proyecto, tabla } from "./obra-de-prueba";

const PARTIDAS = [
  { item: "01", tipo: "Partida", cod: "A", desc: "a", und: "u", metd: 10, subp: "S1" },
  { item: "02", tipo: "Partida", cod: "B", desc: "b", und: "u", metd: 5, subp: "S2" },
];

/** Presupuesto de S/ 1,500 y contrato de S/ 500. */
const columnas = (campos: Campos, subpresupuestos: Campos[] = [], conSubp = subpresupuestos.length > 0) => {
  const r = compute(
    {
      proyecto: proyecto({ regimen: "Privado", gg: 0.1, ut: 0.05, igv: 0.18, ...campos }),
      recursos: tabla([{ cod: "R", desc: "r", tipo: "Subcontrato", und: "u", precio: 100 }]),
      partidas: tabla(PARTIDAS.map(p => ({ ...p, subp: conSubp ? p.subp : null }))),
      apu: tabla(["A", "B"].map(par => ({ par, rec: "R", met: "Cantidad", cant: 1 }))),
      ggDesagregado: tabla([{ tipo: "Fijo", desc: "Oficina", und: "glb", pu: 120 }]),
      contrato: tabla([
        {
          ...{ item: "01", cod: "A", desc: "a", und: "u", cbase: 5, pu: 100, origen: "Base", subp: "S1" },
          ...{ doc: "C", fecha: "2025-01-02", estado: "Aprobado" },
        },
      ]),
      subpresupuestos: tabla(subpresupuestos),
    },
    { hoy: "2025-01-10" },
  );
  const { estimado, original, vigente } = r.presupuesto;
  return [estimado, original, vigente].map(c => [c.gg, c.ut]);
};

it("cada columna usa sus tasas: el desagregado estima y la obra o la oferta contratan", () => {
  const desagregado = { gg_modo: "Desagregado" };
  // At 10 %, gg is 150 on 1,500 and 50 on 500. The breakdown moves only the estimate, to 120,
  // unless gg is null: then its rate also gives the contract 500 × 0.08 = 40. The offer leaves the
  // estimate alone and sets the contract's gg to 20 + 10 = 30 and its ut to 500 × 0.02 = 10.
  const casos: [Campos, ReturnType<typeof columnas>][] = [
    [
      {},
      [
        [150, 75],
        [50, 25],
        [50, 25],
      ],
    ],
    // El desagregado es el 8 % del costo directo.
    [
      desagregado,
      [
        [120, 75],
        [50, 25],
        [50, 25],
      ],
    ],
    [
      { ...desagregado, gg: null },
      [
        [120, 75],
        [40, 25],
        [40, 25],
      ],
    ],
    [
      { oferta_ggf: 20, oferta_ggv: 10, oferta_ut: 0.02 },
      [
        [150, 75],
        [30, 10],
        [30, 10],
      ],
    ],
  ];
  for (const [campos, esperado] of casos) expect([campos, columnas(campos)]).toEqual([campos, esperado]);
});

it("con pie por subpresupuesto cada uno aporta con su tasa", () => {
  const pies: Campos[] = [{ cod: "s1", gg_pct: 0.2 }, { cod: "S2" }];
  // S1 costs 1,000 at 20 % and S2 costs 500 at the project's 10 %, as it has no gg_pct of its own:
  // 200 + 50 = 250. The contract holds only S1, so its gg is 500 × 0.2 = 100.
  const esperado = [
    [250, 75],
    [100, 25],
    [100, 25],
  ];
  const pie = { pie_modo: "Pie por subpresupuesto" };
  expect(columnas(pie, pies)).toEqual(esperado);
  expect(columnas({ ...pie, pie_redondeo: "Suma de los pies de cada subpresupuesto" }, pies)).toEqual(
    esperado,
  );
  // El contrato firmado conserva el suyo aunque el presupuesto deje de tener subpresupuestos.
  expect(columnas(pie, pies, false)).toEqual([[150, 75], ...esperado.slice(1)]);
});
