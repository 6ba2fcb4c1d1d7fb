/*
 * Checks how the money of a closed period is shared among contract lines, which rates and formula
 * each line carries, and what the controls, the subpresupuesto panel and the gastos generales
 * indicator draw from it. Each case writes rows into an empty session and pairs them with a test
 * engine result, because the services read stored rows from the first and calculated amounts from
 * the second. The two are joined by row id, so the session has to be written before the result can
 * be built. Amounts are small and round, so the expected shares can be worked out by hand.
 */
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { impactoCapitulos } from "../ejecucion/impacto-capitulos";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { filasContratoSubp, gruposSubp } from "./cierres-subpresupuesto";
import { controlesSubpCierres } from "./cierres-subpresupuesto-controles";
import { repartoCierres } from "./cierres-subpresupuesto-reparto";
import { kpiGastosGenerales, panelSubpresupuesto } from "./panel-subpresupuesto";

type Campos = Parameters<typeof escribir>[2];
type Partes = Parameters<typeof resultadoDePrueba>[0];

interface Obra {
  proyecto?: Campos;
  contrato?: Campos[];
  /** Lo que el motor calcula de cada partida, en el mismo orden. */
  calculado?: object[];
  tablas?: { [tabla: string]: Campos[] };
  resultado?: Partes;
}

/** A y B en 001, C en 002 con otra fórmula. */
const CONTRATO = [
  { cod: "A", subp: "001", pu: 10 },
  { cod: "B", subp: "001", pu: 10 },
  { cod: "C", subp: "002", pu: 10 },
];
/**
 * 002 points to F2, but a line follows F2 only if reajuste_monomio also holds that formula with a
 * positive coef. Cases that omit that table leave C on the main formula.
 */
const SUBPRESUPUESTOS = [
  { cod: "001", desc: "Estructuras", formula: "F1" },
  { cod: "002", desc: "Redes", formula: "F2" },
];

/**
 * Builds the session and its engine result together. calculado is matched to contrato by position,
 * and a line without an entry gets only its id, so its calculated amounts read as absent.
 * resultado is spread last: a contrato inside it would replace the rows built here and break the
 * match by id.
 */
function preparar({ proyecto, contrato = CONTRATO, calculado = [], tablas, resultado }: Obra = {}) {
  const sesion = obraVacia();
  const base = { id: "proyecto", regimen: "Ley 32069", gg: 0.1, ut: 0.05 };
  escribir(sesion, "proyecto", { ...base, ...proyecto });
  const ids = escribir(sesion, "contrato", ...contrato.map(fila => ({ estado: "Aprobado", ...fila })));
  // A subpresupuestos entry in tablas replaces the default list instead of adding to it, so an
  // empty array leaves the table with no rows.
  for (const [tabla, filas] of Object.entries({ subpresupuestos: SUBPRESUPUESTOS, ...tablas }))
    escribir(sesion, tabla, ...filas);
  const filas = ids.map((id, i) => ({ id, ...calculado[i] }));
  return { sesion, r: resultadoDePrueba({ contrato: filas, ...resultado }) };
}
/**
 * Returns just the closure with the lowest period, as repartoCierres sorts by period; the cases
 * that use it write a single closure.
 */
const repartir = (obra: Obra) => {
  const { sesion, r } = preparar(obra);
  return repartoCierres(sesion, r)[0]!;
};

describe("el reparto de un cierre", () => {
  // rad is contained in reaj: of the 9, 3 belong to lines with their own formula and the other 6
  // to the rest.
  const CIERRE = { per: 1, estado: "Cerrado", cd: 300, gg: 30.01, ut: 15, reaj: 9, rad: 3 };
  const DETALLE = [
    { per: 1, cod: "a", mper: 100 },
    { per: 1, cod: "B", mper: 100 },
    { per: 1, cod: "C", mper: 100 },
  ];

  // Each line weighs 100 × 0.1 = 10 in gg, so 30.01 splits into three tens and the spare cent
  // falls on the first. The code is returned as the detail wrote it, "a", though it finds contract
  // line A.
  it("el detalle se lleva al céntimo, con el reajuste de la fórmula propia aparte", () => {
    // p is indexed by period minus one, so period 1 reads 1.05. C is the one line with a rise to
    // weigh, so it takes the whole rad of 3, while A and B share the remaining 6 equally.
    const formulas = [{ formula: "F2", k: { p: [1.05] } }];
    const { sinDetalle, filas } = repartir({
      tablas: {
        cierres: [CIERRE],
        cierre_detalle: DETALLE,
        reajuste_monomio: [{ formula: "F2", num: 1, coef: 1 }],
      },
      resultado: { reajuste: { formulasAd: formulas } },
    });
    expect(sinDetalle).toBe(false);
    const cifras = filas.map(({ cod, subp, gg, ut, v, reaj, rad }) => [cod, subp, gg, ut, v, reaj, rad]);
    expect(cifras).toEqual([
      ["a", "001", 10.01, 5, 115.01, 3, 0],
      ["B", "001", 10, 5, 115, 3, 0],
      ["C", "002", 10, 5, 115, 3, 3],
    ]);
  });

  // Line A goes over its contracted quantity by 15 units × 10 = 150, which removes 15 of gg: 250 ×
  // 0.1 − 15 = 10. B weighs 100 × 0.1 = 10, so the 20 splits evenly. Without the deduction the
  // weights would be 25 and 10.
  it("los mayores metrados no llevan gastos generales", () => {
    // De 70 a 95 unidades: 15 pasan de las 80 contratadas.
    const { filas } = repartir({
      calculado: [{ cvig: 100 }],
      tablas: {
        modificaciones: [{ tipo: "Mayor metrado", estado: "Aprobado", par: "a", cant: 20 }],
        cierres: [{ per: 1, estado: "Cerrado", cd: 350, gg: 20, ut: 0, reaj: 0 }],
        cierre_detalle: [
          { per: 1, cod: "A", mper: 250, cper: 25, cacum: 95 },
          { per: 1, cod: "B", mper: 100 },
        ],
      },
    });
    expect(filas.map(({ gg }) => gg)).toEqual([10, 10]);
  });

  // A saved split is taken as it stands, without scaling to the closure totals: cd stays 50
  // although CIERRE has 300. The formula "ad-1" is neither blank nor F1, so the line's whole reaj
  // also counts as rad.
  it("vale el que guardó el cierre; si le faltan los gastos de una línea, el detalle", () => {
    const linea = { cod: "C", subp: "002", monto: 50, gg: 5, ut: 2, reaj: 1, formula: "ad-1" };
    const parte = (lineas: object[]) => ({ tipo: "AD", clave: "AD:AD-1", lineas });
    const cierre = (lineas: object[]) => ({
      ...CIERRE,
      bases_fad: JSON.stringify({ "~partes": [parte(lineas)] }),
    });
    const con = (lineas: object[]) =>
      repartir({ tablas: { cierres: [cierre(lineas)], cierre_detalle: DETALLE } }).filas;
    expect(con([linea])).toEqual([
      { cod: "C", doc: "AD-1", subp: "002", cd: 50, gg: 5, ut: 2, v: 57, reaj: 1, rad: 1 },
    ]);
    // A saved part with no lines still counts as a complete split, so the result is empty and the
    // detail is not used.
    expect(con([])).toEqual([]);
    // JSON.stringify drops the undefined gg, so the saved split is incomplete and the three detail
    // rows are used instead.
    expect(con([{ ...linea, gg: undefined }])).toHaveLength(3);
  });

  // The 300 of the closure is shared by mvig, here 100 : 0 : 200. The line with zero weight stays
  // in the result with cd 0.
  it("sin detalle se atribuye a todo el contrato por su monto vigente", () => {
    const { sinDetalle, filas } = repartir({
      calculado: [{ mvig: 100 }, { mvig: 0 }, { mvig: 200 }],
      tablas: { cierres: [CIERRE] },
    });
    expect(sinDetalle).toBe(true);
    expect(filas.map(({ cd }) => cd)).toEqual([100, 0, 200]);
  });
});

// A's subpresupuesto has a gg_pct of 1.5, which is rejected as a rate, so A falls back to the
// project's 0.1. N keeps its own gg of 0.2, but its ut comes from the project, 0.05, and not from
// the 0.07 of 002. Rates by subpresupuesto need calculation version 2, the matching pie_modo and
// at least one partida with a subp, hence the single row in partidas.
it("las tasas de cada partida: las suyas, las de su subpresupuesto o las del contrato", () => {
  const { sesion, r } = preparar({
    proyecto: { version_calculo: "2", pie_modo: "Pie por subpresupuesto" },
    contrato: [
      ...CONTRATO,
      { cod: "N", subp: "002", origen: "Adicional", doc: "ad-01", gg_ad: 0.2, ut_ad: 0.3 },
    ],
    tablas: {
      partidas: [{ cod: "A", tipo: "Partida", subp: "001" }],
      subpresupuestos: [
        { ...SUBPRESUPUESTOS[0]!, gg_pct: 1.5 },
        { ...SUBPRESUPUESTOS[1]!, gg_pct: 0.12, ut_pct: 0.07 },
      ],
      reajuste_monomio: [
        { formula: "F2", num: 1, coef: 1 },
        { formula: "AD-01", num: 1, coef: 1 },
      ],
    },
  });
  const filas = [...filasContratoSubp(sesion, r).values()];
  expect(filas.map(({ cod, tg, tu, formula }) => [cod, tg, tu, formula])).toEqual([
    ["A", 0.1, 0.05, null],
    ["B", 0.1, 0.05, null],
    ["C", 0.12, 0.07, "F2"],
    // En una obra pública el adicional no lleva utilidad propia.
    ["N", 0.2, 0.05, "AD-01"],
  ]);
});

describe("los subpresupuestos de los cierres", () => {
  const grupos = (sesion: ObraSesion) => gruposSubp(sesion).map(({ cod, desc }) => [cod, desc]);
  const comprobar = (tablas: Obra["tablas"]) =>
    controlesSubpCierres(preparar({ tablas }).sesion).map(
      ({ comprobacion: texto, resultado: valor, estado }) => [texto, valor, estado],
    );

  // Codes come out normalised, "9a" as "9A". The group for lines without subpresupuesto is added
  // only when another group exists; here 9A provides it.
  it("también los que solo están en el contrato", () => {
    const { sesion } = preparar({
      contrato: [{ cod: "A", subp: "9a" }, { cod: "B" }],
      tablas: { subpresupuestos: [] },
    });
    expect(grupos(sesion)).toEqual([
      ["9A", "(no registrado en Subpresupuestos)"],
      ["", "Partidas sin subpresupuesto"],
    ]);
  });

  // The detail adds up to 900 + 50.5 = 950.5 against a closed cd of 1000. A keeps the 002 saved in
  // its row although the contract now says 001, and X has neither a saved subpresupuesto nor a
  // contract line to take one from.
  it("se avisa lo que no suma, lo que no está en el contrato y lo que cambió de subpresupuesto", () => {
    const hallazgos = comprobar({
      cierres: [{ per: 1, estado: "Cerrado", cd: 1000 }],
      cierre_detalle: [
        { per: 1, cod: "A", subp: "002", mper: 900 },
        { per: 1, cod: "X", mper: 50.5 },
      ],
    });
    expect(hallazgos).toEqual([
      [expect.stringContaining("(002 900.00 + sin subpresupuesto 50.50 = 950.50) no suma"), 950.5, "Revisar"],
      [expect.stringContaining("la partida X del detalle no está en el contrato"), 1, "Revisar"],
      [
        "Una partida cerrada cambió de subpresupuesto en el contrato: A (P1: 002; contrato: 001). Los cierres conservan el subpresupuesto con que se cerraron",
        1,
        "Informativo",
      ],
    ]);
  });
});

// For 001, cdVigente is 400 + 100, and cdValorizado is A's closed 100 plus B's approved 25; the
// draft is left out. The programmed 200 matches half of the closed cdprog of 300, as A and C were
// programmed equally, plus A's 50 in period 2. Hence avance 125 / 500 and ia 125 / 200.
it("el panel de un subpresupuesto toma lo cerrado de su detalle y lo abierto de los avances", () => {
  const { sesion, r } = preparar({
    calculado: [{ mvig: 400 }, { mvig: 100 }, { mvig: 500 }],
    tablas: {
      cierres: [{ per: 1, estado: "Cerrado", cd: 150, gg: 15, ut: 0, reaj: 0, cdprog: 300 }],
      cierre_detalle: [
        { per: 1, cod: "A", mper: 100 },
        { per: 1, cod: "C", mper: 50 },
      ],
    },
  });
  const [avance, borrador] = escribir(
    sesion,
    "avances",
    { par: "B", estado: "Aprobado" },
    { par: "B", estado: "Borrador" },
  );
  const [programada, otra] = escribir(sesion, "programa", { par: "A" }, { par: "C" });
  // Avances and programme refer to rows by id, so this result can only be put together after those
  // rows are written.
  const delCorte = {
    ...r,
    config: { ...r.config, corte: 2 },
    avances: [avance, borrador].map(id => ({ id, per: 2, cd: 25 })) as never,
    programa: [
      { id: programada, p: [100, 50] },
      { id: otra, p: [100, 0] },
    ] as never,
  };
  const panel = panelSubpresupuesto(sesion, delCorte, "001", impactoCapitulos(sesion, delCorte));
  expect(panel).toMatchObject({
    cdVigente: 500,
    cdValorizado: 125,
    cdProgramado: 200,
    avance: 0.25,
    ia: 0.625,
  });
  // A's closed 100 plus its share of the 15 of gg, which splits 10 and 5 between A and C.
  expect(panel!.valorizadoCerrado).toBe(110);
});

describe("los gastos generales valorizados", () => {
  // Each of the three periods brings 20 of gg against a current total of 100, so corte alone sets
  // the amount valued: 40 at period 2.
  const kpi = (proyecto: Campos, corte: number) => {
    const { sesion, r } = preparar({
      proyecto,
      resultado: {
        config: { corte },
        presupuesto: { vigente: { gg: 100 } },
        calendario: [1, 2, 3].map(per => ({ per, gg: 20 })),
      },
    });
    return kpiGastosGenerales(sesion, r);
  };
  const OFERTA = { oferta_ggf: 30, oferta_ggv: 70 };

  // Fixed costs are 30 of the 100 offered, so 40 valued contains 12 of them, and 12 / 30 = 0.4.
  // When tied to valorización 3 they count as 0 up to period 2 and as the full 30 at period 3.
  it("los fijos van en proporción, o completos en su valorización", () => {
    expect(kpi(OFERTA, 2)).toMatchObject({
      valorizado: 40,
      fijos: { valorizado: 12, vigente: 30, pct: 0.4 },
    });
    const juntos = { ...OFERTA, ggf_val: "En la valorización N°", ggf_val_per: 3 };
    expect([2, 3].map(corte => kpi(juntos, corte)!.fijos!.valorizado)).toEqual([0, 30]);
  });

  it("sin desagregado no se separan", () =>
    expect(kpi({}, 1)).toMatchObject({ pct: 0.2, fijos: null, variables: null }));
});
