/*
 * Opens small test works, pairs them with an engine result built by hand and compares the findings
 * of the adjustment controls with the expected ones. The first table covers `controlesReajuste`
 * from end to end, the second the reading of months, and the last block the regularizations,
 * including when one of them blocks closing the period. The context is created once and shared by
 * all the tests, so each case opens its own work with the tables it needs.
 */
import { rmSync } from "node:fs";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { afterAll, beforeAll, describe, expect, it, test } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import type { ItemControl } from "../item-control";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { controlesReajuste } from "./reajuste-controles";
import { mesDe } from "./reajuste-factores-inei";
import { bloqueoRegularizaciones, controlesRegularizaciones } from "./regularizaciones-controles";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// Removes the folder of the shared context once the last test has finished with it.
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

type Partes = Parameters<typeof resultadoDePrueba>[0];
/**
 * The tables are what the user entered and the parts are what the engine calculated; a control may
 * depend on either, so a case can set both.
 */
type Caso = [que: string, tablas: Tablas, partes: Partes, filas: unknown[][]];

/**
 * Keeps only the four columns that the cases compare, so the state of a finding is not checked in
 * this table.
 */
const comoFila = ({ comprobacion, resultado, criterio, hoja }: ItemControl) => [
  comprobacion,
  resultado,
  criterio,
  hoja,
];
/**
 * Long messages are matched by a fragment, which leaves the legal citations free to change without
 * touching the case.
 */
const contiene = (texto: string) => expect.stringContaining(texto);
const obra = (proyecto: object, tablas: Tablas = {}): Tablas => ({ proyecto: [proyecto], ...tablas });

/**
 * One row per index, all with the same coefficient, numbered from 1 within the formula.
 */
const monomio = (formula: string, ...ius: string[]) =>
  ius.map((iu, i) => ({ num: i + 1, iu, coef: 0.5, formula }));

// The list must match in full and in order, so an extra finding or a change in the order of the
// controls breaks the case. In the formulas case, the empty name is the contract's and lacks 47,
// «f2» and «F2» are joined and lack 39, and «AD-01» is left out. In the case of missing definitive
// indices, period 1 counts because it closed as provisional and period 3 because it has cost but
// no K; period 4 has no cost and does not count, hence 2.
test.each<Caso>([
  ["una obra en orden no tiene hallazgos", {}, {}, []],
  [
    "obra pública con el reajuste mal puesto",
    obra({ regimen: "Ley 30225", ded_ad: "No", ad_av: 10, reaj_base: "Costo directo" }),
    {},
    [
      [contiene("«¿Deducir el reajuste por adelantos?» está en No"), "No", "Sí", "Proyecto"],
      [
        contiene("K se aplica al monto de la valorización"),
        "Costo directo",
        "Valorización (CD+GG+U)",
        "Proyecto",
      ],
    ],
  ],
  [
    "cada fórmula de la obra necesita sus índices; las de un adicional no se examinan",
    {
      reajuste_monomio: [
        ...monomio("", "39"),
        ...monomio("f2", "47-1"),
        ...monomio("F2", "21"),
        ...monomio("AD-01", "21"),
      ],
    },
    {},
    [
      [contiene("fórmula del contrato usa el IU 47 o 47-1"), "Sin IU 47", "IU 47 / 47-1", "Reajuste"],
      [
        "Ningún monomio de la fórmula F2 usa el IU 39 (índice general de precios al consumidor) para los gastos generales y la utilidad (D.S. 011-79-VC, arts. 2 y 5 d)",
        "Sin IU 39",
        "IU 39",
        "Reajuste",
      ],
    ],
  ],
  [
    "más de cuatro fórmulas",
    { reajuste_monomio: [...monomio("", "39", "47"), ...monomio("F5", "39", "47")] },
    {},
    [
      [
        contiene("sin declarar «Obras de diversa naturaleza»"),
        "F1, F5",
        "Máx. 4 fórmulas (o diversa = Sí)",
        "Proyecto",
      ],
    ],
  ],
  [
    "índices a cuenta, por período",
    { reajuste_tipo: [{ per: 3, a_cuenta: "2024-05" }, { a_cuenta: "2024-04" }, { per: 1 }] },
    {},
    [
      [
        "Índices a cuenta (último publicado a la fecha de la solicitud de pago, D.S. 011-79-VC, art. 7 A a) en P— (2024-04), P3 (2024-05): use «Completar índices» cuando el INEI publique los del mes y regularice",
        2,
        "0",
        "Reajuste",
      ],
    ],
  ],
  [
    "lo que se anotó para la liquidación y ya no falta",
    {},
    { liquidacion: { valores: { regularizacionFinal: 66.72, regularizacionPendiente: -66.72 } } },
    [[contiene("de Proyecto (66.72) no es la que falta registrar (0.00)"), 66.72, "0", "Proyecto"]],
  ],
  [
    "una regularización que se cobra antes de existir",
    { regularizaciones: [{ origen: 3, cobro: 3, monto: 0 }], cierres: [{ per: 3, estado: "Cerrado" }] },
    {},
    [[contiene("La regularización del período 3 se cobra en el período 3"), 3, "> 3", "Reajuste"]],
  ],
  [
    "el reajuste en la liquidación no existe en la Ley 30225 ni en la versión 1",
    obra({ regimen: "Ley 30225", version_calculo: "1", reaj_momento: "En la liquidación", reg_final: 12 }),
    { calendario: [{ per: 2, rreg: 5 }] },
    [
      [contiene("solo se calcula con la versión de cálculo 2"), "1", "2", "Proyecto"],
      [
        contiene("En la Ley 30225 el reajuste se paga en las valorizaciones"),
        "En la liquidación",
        "En cada valorización",
        "Proyecto",
      ],
      [contiene("deje en 0 la «Regularización"), 12, "0", "Proyecto"],
      [
        contiene("no se registran regularizaciones en el Calendario"),
        "Con regularización",
        "Sin regularización",
        "Calendario",
      ],
    ],
  ],
  [
    "a la liquidación le faltan índices definitivos",
    {
      reajuste_tipo: [],
      cierres: [
        { per: 1, estado: "Cerrado", tipoidx: "Provisional", reaj_dif: "Sí" },
        { per: 2, estado: "Cerrado" },
      ],
    },
    {
      config: { reajDif: true },
      liquidacion: { valores: { reajusteDiferido: 0 } },
      calendario: [
        { per: 1, estado: "Cerrado", k: 1.1, kvig: 1.1 },
        { per: 2, estado: "Cerrado", k: 1.1, kvig: 1.1 },
        { per: 3, estado: "Abierto", cde: 100, k: "#N/A" },
        { per: 4, estado: "Abierto", cde: 0, k: "#N/A" },
      ],
    },
    [
      [contiene("faltan los índices definitivos de los períodos 1, 3. La liquidación"), 2, "0", "Reajuste"],
      [contiene("en la liquidación solo entra su regularización"), "2", "—", "Cierre"],
    ],
  ],
  [
    "deducciones que no siguen la norma",
    obra({
      regimen: "Ley 32069",
      ad_dir: 10,
      ad_mat: 10,
      ded_ad: "Sí",
      ded_metodo: "Literal 7 E: A·(K − 1)",
      amort: "Proporcional",
      amort_mat: null,
      dmat_metodo: "Texto del art. 7 D b: A·(Imr − Ima)/Ima",
    }),
    {},
    [
      [contiene("omite el coeficiente Ka"), "Literal 7 E: A·(K − 1)", "Con Ka: A·(K/Ka − 1)", "Proyecto"],
      [
        contiene("D.S. 022-80-VC art. 3; RLGCP 180.2)"),
        "Proporcional",
        "Material utilizado (D.S. 022-80-VC)",
        "Proyecto",
      ],
      [
        contiene("solo cambia el cálculo con la amortización «Material utilizado»"),
        "Proporcional",
        "Material utilizado (D.S. 022-80-VC)",
        "Proyecto",
      ],
    ],
  ],
  [
    "factores del INEI",
    obra(
      { reaj_tipo: "Factores INEI de edificación", regimen: null, inei_area: 4, ad_dir: 10, ded_ad: "Sí" },
      {
        factores_inei: [
          { mes: "2025-03", factor: 1.01, rj: "R.J. 1" },
          { mes: "202503", factor: 1.01, rj: "R.J. 1" },
          { mes: "3/2025", factor: 1.02, rj: "R.J. 1" },
          { mes: "2025-13", factor: 1.02 },
        ],
      },
    ),
    {},
    [
      [contiene("se aplican a obras privadas"), "—", "Privado", "Proyecto"],
      [contiene("indique el tipo de edificación y el área"), "4", "Tipo y área", "Proyecto"],
      ["Factores del INEI con mes (AAAA-MM) o factor inválido: 1", 1, "0", "Reajuste"],
      ["Factores del INEI con el mes repetido: 2025-03 (se usa el primero)", 2, "0", "Reajuste"],
      [contiene("Registre la resolución jefatural"), 1, "0", "Reajuste"],
      [contiene("registre también el factor de mano de obra"), "Sin M.O.", "Factor M.O.", "Reajuste"],
      [contiene("no se aplican a contratos ya reajustados"), "—", "—", "Reajuste"],
    ],
  ],
])("%s", (_, tablas, partes, filas) =>
  expect(controlesReajuste(abrirObra(ctx, tablas), resultadoDePrueba(partes)).map(comoFila)).toEqual(filas),
);

// The three ways of writing a month give the same number, with spaces around it ignored. Month 13
// and a full date give null instead of being trimmed to something valid.
test.each([
  ["2025-03", 202503],
  [" 202503 ", 202503],
  ["3/2025", 202503],
  ["2025-13", null],
  ["13/2025", null],
  ["2025-03-15", null],
])("el mes «%s» es %s", (escrito, mes) => expect(mesDe(escrito)).toBe(mes));

describe("una regularización impide cerrar solo cuando es del período de corte", () => {
  // Period 3 is closed with 40 suggested and the whole 40 still pending. Cases override these
  // fields to move it away from that state.
  const PENDIENTE: Partial<FilaCalendario> = { per: 3, estado: "Cerrado", rsug: 40, rsugp: 40 };
  // The tables of the case are spread last, so one that brings its own `cierres` replaces the
  // definitive closing set here.
  const abrir = (tablas: Tablas) =>
    abrirObra(ctx, { cierres: [{ per: 3, estado: "Cerrado", tipoidx: "Definitivo" }], ...tablas });

  // The last column says whether the finding blocks. The first three have an amount in the table
  // or the Calendar for P5, the cut-off period, and do block. The other two do not: in one nothing
  // has been collected yet, and in the other the collection period is closed. In that last one 40
  // was suggested and 10 registered, which leaves the 30 pending.
  it.each<[string, Tablas, Partial<FilaCalendario>[], string, string]>([
    [
      "la tabla y el Calendario difieren",
      { regularizaciones: [{ origen: 3, cobro: 5, monto: 40 }], calendario_manual: [{ per: 5, rregm: 12 }] },
      [{ ...PENDIENTE, rsugp: 0 }],
      "La regularización de P5 en Reajuste (40.00) no coincide con el Calendario (12.00). Revise Reajuste y use «Aplicar al Calendario» antes de cerrar.",
      "Sí",
    ],
    [
      "quedó un importe sin su registro",
      {},
      [{ per: 5, estado: "Abierto", rregm: 12 }],
      "La regularización del Calendario de P5 (12.00) no tiene un período de origen pendiente de regularización. En Reajuste revise los registros y use «Aplicar al Calendario» para retirar el importe que quedó después de eliminarlos.",
      "Sí",
    ],
    [
      "el cierre definitivo ya no la sugiere",
      { regularizaciones: [{ origen: 3, cobro: 5, monto: 40 }], calendario_manual: [{ per: 5, rregm: 40 }] },
      [{ ...PENDIENTE, rsug: 0, rsugp: null }],
      "La regularización de P3 ya no coincide con su cierre definitivo: sugerida 0.00, registrada 40.00. En Reajuste, elimine la regularización de P3 y use «Aplicar al Calendario» antes de cerrar P5.",
      "Sí",
    ],
    [
      "el INEI corrigió un índice definitivo y todavía no se cobró",
      {},
      [PENDIENTE],
      "La regularización de P3 ya no coincide con su cierre definitivo: sugerida 40.00, registrada 0.00. Todavía no se cobró: en Reajuste, use «Proponer regularizaciones».",
      "No",
    ],
    [
      "el cobro ya se cerró",
      { regularizaciones: [{ origen: 3, cobro: 3, monto: 10 }] },
      [{ ...PENDIENTE, rsugp: 30 }],
      "La regularización de P3 ya no coincide con su cierre definitivo: sugerida 40.00, registrada 10.00. El cobro ya está cerrado: revise la diferencia y documente su corrección en un período abierto o en la liquidación; los cierres se conservan.",
      "No",
    ],
  ])("%s", (_, tablas, calendario, texto, bloquea) => {
    const sesion = abrir(tablas);
    // Only the cut-off changes between calls, so a different answer can come from nothing else.
    const conCorte = (corte: number) => resultadoDePrueba({ config: { corte }, calendario });
    // Exactly one finding is expected: the same difference must not be reported twice under two
    // messages.
    expect(controlesRegularizaciones(sesion, conCorte(5))).toEqual([
      expect.objectContaining({ comprobacion: texto, bloquea, estado: "Revisar", hoja: "Reajuste" }),
    ]);
    // The block repeats the text of the finding, so the user reads the same explanation in both
    // places.
    expect(bloqueoRegularizaciones(sesion, conCorte(5))).toBe(bloquea === "Sí" ? texto : null);
    // With the cut-off at 6 the same problem in P5 no longer prevents closing.
    expect(bloqueoRegularizaciones(sesion, conCorte(6))).toBeNull();
  });

  it("un importe con un origen pendiente antes, la versión 1 y el reajuste diferido no dan hallazgos", () => {
    // The 12 in P5 has period 3 before it as a pending origin, so it is not taken for an amount
    // left without its record, unlike the case above that has no origin.
    const calendario = [PENDIENTE, { per: 5, estado: "Abierto", rregm: 12 }];
    // The closing is provisional here, so there is no definitive one for the registered amount to
    // disagree with.
    const provisional: Tablas = { cierres: [{ per: 3, estado: "Cerrado", tipoidx: "Provisional" }] };
    expect(controlesRegularizaciones(abrir(provisional), resultadoDePrueba({ calendario }))).toEqual([]);
    // These tables keep the definitive closing of P3 with 40 pending, which gives a finding in the
    // table above; the deferred adjustment alone silences it.
    const diferido = resultadoDePrueba({ config: { reajDif: true }, calendario });
    expect(controlesRegularizaciones(abrir({}), diferido)).toEqual([]);
    // The same calendar again, now silenced by the calculation version of the project.
    const version1 = abrir({ proyecto: [{ version_calculo: "1" }] });
    expect(controlesRegularizaciones(version1, resultadoDePrueba({ calendario }))).toEqual([]);
  });
});
