/*
 * Checks the table of deductions for advance payments: which rows appear, the formula and indices
 * they show, and the verdict of recalculating each deduction. A shared project, tables and period
 * hold figures that agree with each other, and each case overrides just what it tests through the
 * modelo helper, which builds a session from them and returns the model. The last test goes on to
 * the HTML and recalculates from the printed cells.
 */
import type { FilaCalendario } from "@marevia/engine/tipos";
import { describe, expect, it } from "vitest";
import { sesionDeFilas } from "../../../db/filas/lectura";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { htmlDeducciones, modeloDeducciones } from "./reajuste-deducciones";

type Campos = Readonly<Record<string, string | number | null>>;
type Tablas = Readonly<Record<string, readonly Campos[]>>;

const PROYECTO: Campos = { version_calculo: "2", reaj: "Sí", ded_ad: "Sí", mono_mat: 2, base_io: "1992" };
/**
 * Period 1 appears twice on purpose. If the first row won, imr would be 1 and the materials check
 * would fail.
 */
const TABLAS: Tablas = {
  reajuste_monomio: [{ num: 2, io: 100, iam: 102, iu_dic25: 125 }],
  reajuste_indice: [
    { num: 2, per: 1, valor: 1 },
    { num: 2, per: 1, valor: 107.1 },
  ],
};
/**
 * The deductions match the formulas: 100 × (1.05 / 1.005 − 1) = 4.48 for the direct advance and
 * 200 × (107.1 / 102 − 1) = 10 for materials. Changing one of these figures breaks the cases that
 * expect OK.
 */
const PERIODO: Partial<FilaCalendario> = {
  ...{ per: 1, mes: "Mar-25", estado: "Abierto", ini: "2025-03-01", k: 1.05, v: 1000, cde: 800 },
  ...{ adir: 100, ddir: 4.48, amat: 200, dmat: 10, aav: 0, dav: 0 },
};

/**
 * Project and period changes are merged field by field, but a table passed in tablas replaces the
 * shared one whole, so a case must give all the rows it needs.
 */
function modelo(proyecto: Campos = {}, periodo: Partial<FilaCalendario> = {}, tablas: Tablas = {}) {
  const todas: Tablas = { ...TABLAS, ...tablas, proyecto: [{ id: "proyecto", ...PROYECTO, ...proyecto }] };
  const sesion = sesionDeFilas(tabla => (todas[tabla] ?? []).map((fila, i) => ({ id: `f${i}`, ...fila })));
  const reajuste = { kaDir: 1.005, kaMat: 1.01, kaAv: 1.02 };
  return modeloDeducciones(
    sesion,
    resultadoDePrueba({ reajuste, calendario: [{ ...PERIODO, ...periodo }] }),
    1,
  );
}
/**
 * Looks the row up by name because its position depends on whether the direct advance has one.
 */
const deMateriales = (...argumentos: Parameters<typeof modelo>) =>
  modelo(...argumentos).filas.find(({ adelanto }) => adelanto === "Para materiales")!;

it("sin reajuste o sin deducción hay un motivo y ninguna fila", () => {
  expect(modelo({ reaj: "No" })).toMatchObject({
    aplica: false,
    motivo: expect.stringContaining("no tiene reajuste"),
    filas: [],
  });
  expect(modelo({ ded_ad: "No" }).motivo).toContain("está en No");
});

describe("el adelanto en dinero", () => {
  // The recorded deduction stays at 4.48 in all the cases. On direct cost the formula gives 4.48 ×
  // 800 / 1000 = 3.58, so the check reports that figure instead of OK.
  it.each<[string, Campos, object]>([
    ["con Ka", {}, { ka: 1.005, formula: "A·(K/Ka − 1)", comprobacion: "OK" }],
    [
      "sobre el costo directo",
      { reaj_base: "Costo directo" },
      {
        formula: "A·(K/Ka − 1) × CD/V",
        comprobacion: expect.stringMatching(/^Con los datos mostrados: 3\.58 /),
      },
    ],
    ["literal 7 E", { ded_metodo: "Literal 7 E: A·(K − 1)" }, { ka: "No se usa", formula: "A·(K − 1)" }],
    ["con factores del INEI", { reaj_tipo: "Factores INEI de edificación" }, { comprobacion: "—" }],
  ])("%s dice su fórmula y comprueba la deducción", (_, proyecto, esperada) => {
    expect(modelo(proyecto).filas[0]).toMatchObject({ adelanto: "Directo", a: 100, d: 4.48, ...esperada });
  });

  it("sin amortización ni deducción no hay fila, y el de avance es de la versión 2", () => {
    // A deduction holding an error text counts as no deduction, so the direct advance gets no row.
    const avance = { adir: 0, ddir: "#N/A", amat: 0, dmat: 0, aav: 50, dav: 1 };
    expect(modelo({}, avance).filas.map(({ adelanto }) => adelanto)).toEqual(["Por avance"]);
    expect(modelo({ version_calculo: "1" }, avance).filas).toEqual([]);
  });
});

describe("el adelanto para materiales", () => {
  it("usa los índices de su monomio; de un período repetido, el último", () => {
    expect(deMateriales()).toMatchObject({ imo: 100, ima: 102, imr: 107.1, comprobacion: "OK" });
  });

  it("un cierre no se recalcula, y con varios adelantos tampoco", () => {
    // The formula would give 10, not 99; a closed period keeps its figure and is labelled as such
    // instead of being compared.
    expect(deMateriales({}, { estado: "Cerrado", dmat: 99 }).comprobacion).toBe("Del cierre");
    // The index of 1 in both advances must not show up: with more than one advance, ima comes from
    // the monomial, 102.
    const adelantos = [40, 60].map(monto => ({ tipo: "Materiales", monto, iam: 1 }));
    expect(deMateriales({ ad_mat: 100 }, { estado: "Cerrado" }, { adelantos })).toMatchObject({
      ima: 102,
      comprobacion: "Varios adelantos (7 D c)",
    });
  });

  it("con adelantos de otro monomio no muestra los índices del suyo: con ellos no sale la deducción", () => {
    const adelantos = [2, 3].map(mono => ({ tipo: "Materiales", monto: 50, mono }));
    const conOtro = modelo({ ad_mat: 100 }, {}, { adelantos });
    const { imo, ima, imr, a, d } = conOtro.filas.at(-1)!;
    // The indices are undefined, not null: the row doesn't carry them at all, while null stands
    // for an index that was looked for and is unknown.
    expect([imo, ima, imr, a, d]).toEqual([undefined, undefined, undefined, 200, 10]);
    expect(conOtro.notas[0]).toContain("son de distinto monomio");
  });

  it("con material utilizado el texto del artículo 7 D b parte de otro importe", () => {
    const utilizado = { amort_mat: "Material utilizado (D.S. 022-80-VC)", reaj_base: "Costo directo" };
    // The direct cost base doesn't touch this row: the full 200 × 0.05 = 10 still matches, where a
    // factor of 800 / 1000 would give 8.
    expect(deMateriales(utilizado)).toMatchObject({ a: 200, comprobacion: "OK" });
    const texto = { ...utilizado, dmat_metodo: "Texto del art. 7 D b: A·(Imr − Ima)/Ima" };
    // Here the amount comes from dmatA, with amat at zero: 300 × (107.1 − 102) / 102 = 15.
    expect(deMateriales(texto, { amat: 0, dmatA: 300, dmat: 15 })).toMatchObject({
      a: 300,
      comprobacion: "OK",
    });
  });
});

describe("los índices de un período ya en la base de diciembre de 2025", () => {
  // En la versión 2 el índice es del mes del pago: el de diciembre se paga en enero.
  const diciembre = { ini: "2025-12-01" };

  it("se llevan a esa base, y se avisa", () => {
    const enlazado = modelo({}, diciembre);
    // With a link index of 125, 100 becomes 100 × 100 / 125 = 80 and 102 becomes 81.6.
    expect(enlazado.filas[1]).toMatchObject({ imo: 80, ima: 81.6 });
    expect(enlazado.notas[0]).toContain("(Io original: 100.00; IU dic-2025: 125.00)");
    expect(modelo({ version_calculo: "1" }, diciembre).notas).toHaveLength(1);
  });

  it("el del adelanto pagado en 2026 ya lo está; sin el enlace no se conocen", () => {
    // An advance paid in January 2026 has its index in the new base already, so 102 stays as it is
    // and only Io is converted.
    expect(deMateriales({ fecha_ad_mat: "2026-01-10" }, diciembre)).toMatchObject({ imo: 80, ima: 102 });
    const sinEnlace = { reajuste_monomio: [{ num: 2, io: 100, iam: 102 }] };
    // Without the link index the conversion gives null rather than the old value, since dividing
    // indices of different bases would give a false deduction.
    expect(deMateriales({}, diciembre, sinEnlace)).toMatchObject({ imo: null, ima: null, comprobacion: "—" });
  });
});

it("un monomio ponderado usa la media de sus índices, y la necesita completa", () => {
  // Only two indices take part, as there is no iu3. The weights don't need to add up to 1: the
  // mean divides by their sum, 4.
  const monomio = { num: 2, iu2: "21", w1: 1, w2: 3, io: 100, io2: 200, iam: 100, iam2: null };
  const ponderado = (cambios: Campos, iam: number | null = null) =>
    deMateriales(
      {},
      {},
      {
        reajuste_monomio: [{ ...monomio, ...cambios }],
        reajuste_indice: [{ num: 2, per: 1, valor: 110, valor2: 210 }],
        adelantos: [{ tipo: "Materiales", monto: 10, iam }],
      },
    );
  // imo is (1 × 100 + 3 × 200) / 4 = 175 and imr (110 + 3 × 210) / 4 = 185. The missing iam2
  // leaves only ima unknown.
  expect(ponderado({})).toMatchObject({ imo: 175, ima: null, imr: 185 });
  expect(ponderado({ iam2: 204 })).toMatchObject({ ima: 178 });
  // The index of the only advance takes precedence over the mean of 178.
  expect(ponderado({ iam2: 204 }, 150)).toMatchObject({ ima: 150 });
  // A weight of zero voids all three indices, even the 150 that needs no mean.
  expect(ponderado({ w2: 0 }, 150)).toMatchObject({ imo: null, ima: null, imr: null });
});

it("con los índices impresos se rehace la deducción, también si son promedios", () => {
  const pesos = { w1: 0.345, w2: 0.42, w3: 0.235 };
  const codigos = { iu: "21", iu2: "03", iu3: "43" };
  const bases = { io: 100, io2: 99.62, io3: 100.2, iam: 101.2, iam2: 100.82, iam3: 101.4 };
  // With the direct advance at zero, materials is the only row of the table.
  const impreso = modelo(
    {},
    { adir: 0, ddir: 0, amat: 3_006_591.45, dmat: 93_211.49 },
    {
      reajuste_monomio: [{ num: 2, ...codigos, ...pesos, ...bases }],
      reajuste_indice: [{ num: 2, per: 1, valor: 104.34, valor2: 103.94, valor3: 104.55 }],
    },
  );
  const fila = filasDe(htmlDeducciones(impreso, null))[1]!;
  const [a, ima, imr, d] = [5, 9, 10, 12].map(i => Number(fila[i]!.replaceAll(",", "")));
  // The large amount makes index rounding visible: at two decimals, an error of 0.005 in ima would
  // move the deduction by about 150. The seven printed decimals keep it within half a cent.
  expect(a! * (imr! / ima! - 1)).toBeCloseTo(d!, 2);
});
