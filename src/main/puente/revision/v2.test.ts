/*
 * Checks the rows that controlesV2 produces for small invented works, from the warning about the
 * version to the retained guarantee. Each case gives the project data, the parts of the result to
 * replace and, if needed, contract items and closings; resultadoDePrueba builds the full result,
 * and the rows are reduced to four columns before comparing. The lists are compared whole, so an
 * extra row, a missing one or a change of order makes a case fail. The cases share one simulated
 * function for the guarantee's retention, whose default answer is favourable.
 */
import type { FilaCalendario } from "@marevia/engine/tipos";
import { expect, test, vi } from "vitest";
import { resultadoDePrueba } from "../../servicios/resultado-de-prueba";
import { controlesV2 } from "./v2";

/**
 * The simulated function has to be created inside vi.hoisted because Vitest moves vi.mock above
 * the imports. A plain constant would not be initialized yet when the factory needed it.
 */
const { retencionProcede } = vi.hoisted(() => ({ retencionProcede: vi.fn() }));
// Replaces the whole module with this single export. If the code under test began using another
// export of that module, it would have to be added here.
vi.mock("../../servicios/contrato/retencion-garantia", () => ({ retencionProcede }));
// Standing answer for every case in the file: the retention applies and has no observations. A
// test that needs another verdict queues it for a single call, after which this one rules again,
// so nothing has to be restored.
retencionProcede.mockReturnValue({ aplica: true, procede: true, obs: [], cita: "RLGCP 114" });

/**
 * Takes the type from the helper's own parameter, so the cases stop compiling if the helper no
 * longer accepts a part they use.
 */
type Partes = NonNullable<Parameters<typeof resultadoDePrueba>[0]>;
type Filas = readonly object[];
/**
 * The position of each element matters, because test.each spreads the tuple into the arguments of
 * the test. Cases that leave out the last two pass undefined, and the defaults of hallazgos turn
 * that into empty lists.
 */
type Caso = [
  que: string,
  proyecto: object,
  partes: Partes,
  filas: unknown[][],
  contrato?: Filas,
  cierres?: Filas,
];

/**
 * Lets a case fix only the stretch of text it is about. It works inside toEqual as a matcher, so
 * the other three columns of the row are still compared exactly.
 */
const contiene = (texto: string) => expect.stringContaining(texto);

/** Lo hallado después de la fila que dice la versión. */
const hallazgos = (proyecto: object | null, partes: Partes, contrato: Filas = [], cierres: Filas = []) =>
  controlesV2(resultadoDePrueba(partes), proyecto, contrato, cierres)
    .slice(1)
    .map(({ comprobacion, resultado, estado, hoja }) => [comprobacion, resultado, estado, hoja]);
/**
 * Version 2 goes before the spread, so a case can replace it through its project data. The first
 * element of each tuple becomes the name of the test, which is why the test itself ignores it.
 */
const examinar = (casos: readonly Caso[]) =>
  test.each(casos)("%s", (_, proyecto, partes, filas, contrato, cierres) =>
    expect(hallazgos({ version_calculo: "2", ...proyecto }, partes, contrato, cierres)).toEqual(filas),
  );

/** Períodos de un mes de 2025, en plazo. */
const meses = (...filas: Partial<FilaCalendario>[]): Partial<FilaCalendario>[] =>
  filas.map((fila, i) => ({
    per: i + 1,
    estado: "Abierto",
    ini: `2025-0${i + 1}-01`,
    fin: `2025-0${i + 1}-28`,
    ...fila,
  }));
/**
 * Sets the period of the cut. Checks that look only up to the cut ignore later months even when
 * the calendar contains them.
 */
const conCorte = (periodo: number) => ({ cierre: { periodo } });

// ——— Versión ———

test("la obra pública en la versión 1 se advierte, según pueda migrar o no", () => {
  // A null regime stands for having no project at all, not for a project with the field empty; the
  // empty string covers that second situation.
  const version1 = (regimen: string | null, cierres: Filas = []) =>
    hallazgos(regimen === null ? null : { version_calculo: "1", regimen }, {}, [], cierres);
  // None of the three counts as a public work, so the warning must not appear although two of them
  // are in version 1.
  expect([version1(null), version1(""), version1("Privado")]).toEqual([[], [], []]);
  expect(version1("Ley 32069")).toEqual([
    [
      contiene("RLGCP 114.2). Cámbiela a la versión 2 en Proyecto antes del primer cierre"),
      "1",
      "Revisar",
      "Proyecto",
    ],
  ]);
  // A single closed period changes the advice: instead of asking for the change of version, the
  // text says it can no longer be made. Only the first column is examined, because the previous
  // assertion already covers the shape of the row.
  expect(version1("Ley 30225", [{ estado: "Cerrado" }])[0]![0]).toContain(
    "(RLCE 149.5: prorrateada en la primera mitad de los pagos). Con períodos cerrados la versión no se cambia",
  );
});

// ——— Adelantos ———

examinar([
  ["una obra en orden no tiene hallazgos", {}, {}, []],
  [
    "adelantos sin fecha de pago",
    { ad_dir: 10, ad_mat: 10 },
    {},
    [
      [
        contiene("Fecha de pago del adelanto directo y del adelanto para materiales: define"),
        2,
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  [
    "amortizar antes del pago, en un período abierto",
    { ad_dir: 10, fecha_ad_dir: "2025-04-10" },
    { calendario: meses({ estado: "Cerrado", adir: 5 }, { adir: 5 }, { adir: 0 }, { adir: 5 }) },
    [
      [
        "Amortización del adelanto directo en P2: ese período termina antes de su fecha de pago (10/04/2025). Es un monto escrito: el programa no amortiza antes del pago (criterio del programa). Revise si corresponde",
        1,
        "Revisar",
        "Calendario",
      ],
    ],
  ],
  [
    "materiales en proporción a la valorización",
    { ad_mat: 10, fecha_ad_mat: "2025-01-01", amort: "Proporcional" },
    {},
    [[contiene("vincula al material utilizado: elija"), "Proporcional", "Revisar", "Proyecto"]],
  ],
  [
    "material utilizado con los factores del INEI",
    {
      ad_mat: 10,
      fecha_ad_mat: "2025-01-01",
      amort_mat: "Material utilizado (D.S. 022-80-VC)",
      reaj_tipo: "Factores INEI de edificación",
    },
    {},
    [
      [
        contiene("Con los factores del INEI de edificación no hay fórmula"),
        contiene("Material utilizado"),
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
]);

// ——— Adelanto por avance ———

const LEY = { regimen: "Ley 32069", ad_av: 100, fecha_ad_av: "2025-03-10" };
/**
 * Round figures that leave the cases right at the limits: with 1000 of direct cost, 600 valued is
 * exactly 60 %, and with an original contract of 1000 the 10 % limit equals the advance of 100 in
 * LEY.
 */
const PRESUPUESTO = { vigente: { cd: 1000 }, original: { sub: 1000 } };
/**
 * The delivery of 10 March falls in the third month, so progress is read in the second: 600 valued
 * against 600 programmed, at the minimum and not late. The third month amortizes the full 100,
 * which leaves no balance.
 */
const A_TIEMPO = meses({}, { cdea: 600, cdpa: 600 }, { aav: 100, cdea: 700 });

// The cases move one condition at a time from the advance in order. Delivered in January there is
// no earlier period, so progress is 0 %, and 100.01 exceeds the limit by a full cent: with the
// regime that makes three observations in one row. In the case with missing indices, the 5 typed
// in January ends before the delivery, and the closed months three and four have 10 valued with
// nothing amortized. With delivery in September the end of March is exceeded, and 100 less 40
// leaves 60.
examinar([
  [
    "un adelanto por avance en orden",
    LEY,
    { presupuesto: PRESUPUESTO, calendario: A_TIEMPO },
    [
      [
        "Adelanto por avance registrado: se amortiza desde su entrega con descuentos proporcionales (RLGCP 180.3; criterio del programa: en proporción al saldo por valorizar a esa fecha); sin deducción de reajuste",
        0,
        "OK",
        "Proyecto",
      ],
    ],
  ],
  [
    "entregado en el primer período y sobre el 10 % del contrato, en otra ley",
    { ...LEY, regimen: "Ley 30225", fecha_ad_av: "2025-01-10", ad_av: 100.01 },
    { presupuesto: PRESUPUESTO, calendario: A_TIEMPO },
    [
      [
        "Adelanto por avance: al período anterior a la entrega (ninguno) el avance valorizado acumulado es 0 %: el RLGCP 178.5 (Ley 32069, como referencia) pide al menos 60 % de avance físico real y no menos que el programado. Verifique la procedencia con la entidad; el adelanto por avance es de la Ley 32069 y el régimen registrado es otro; supera el 10 % del contrato original sin IGV (100.00; RLGCP 178.3.b de la Ley 32069, como referencia)",
        3,
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  [
    "medio céntimo sobre el 10 % no cuenta",
    { ...LEY, ad_av: 100.005 },
    { presupuesto: PRESUPUESTO, calendario: A_TIEMPO },
    [[contiene("Adelanto por avance registrado"), 0, "OK", "Proyecto"]],
  ],
  [
    "montos de antes de la entrega, cierres que no amortizaron e índices que faltan",
    { ...LEY, reaj: "Sí", ded_ad: "Sí" },
    {
      presupuesto: PRESUPUESTO,
      calendario: meses(
        { aavm: 5 },
        { cdea: 600 },
        { estado: "Cerrado", v: 10 },
        { estado: "Cerrado", v: 10 },
      ),
    },
    [
      [
        "Adelanto por avance: el monto ingresado en P1 no se aplica: ese período termina antes de la entrega del adelanto (RLGCP 180.3); los períodos cerrados P3, P4, posteriores a la entrega y con valorización, no lo amortizaron (se registró después de cerrarlos o no quedaba saldo de la valorización): los períodos abiertos amortizan su parte proporcional y el último, el saldo; lo que no alcance queda para la liquidación (RLGCP 180.4); faltan los índices de los monomios a la fecha de entrega (columna «Índice adel. por avance» en Reajuste): sin ellos no se calcula la deducción de reajuste",
        3,
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  [
    "fuera del plazo, y al final queda saldo",
    { ...LEY, fecha_ad_av: "2025-09-01" },
    {
      ...conCorte(3),
      presupuesto: PRESUPUESTO,
      config: { np: 3, fin: "2025-03-31" },
      calendario: meses({}, {}, { aav: 40 }),
    },
    [
      [contiene("(01/09/2025) es posterior al fin del plazo (31/03/2025)"), 1, "Revisar", "Proyecto"],
      [
        contiene("al último período quedan 60.00 sin amortizar. Ingrese ese monto"),
        60,
        "Revisar",
        "Calendario",
      ],
    ],
  ],
  [
    "una obra atrasada lo termina de amortizar después del plazo",
    { ...LEY, fecha_ad_av: "2025-02-10" },
    {
      ...conCorte(3),
      presupuesto: PRESUPUESTO,
      config: { np: 2, nv: 3 },
      calendario: meses({ cdea: 600, cdpa: 600 }, { aav: 40 }, { aav: 60 }),
    },
    [[contiene("Adelanto por avance"), 0, "OK", "Proyecto"]],
  ],
  [
    "con «Manual» se ingresó de más",
    { ...LEY, amort_av: "Manual" },
    {
      ...conCorte(1),
      presupuesto: PRESUPUESTO,
      config: { np: 3 },
      calendario: A_TIEMPO.map(fila => ({ ...fila, aav: 50 })),
    },
    [
      [
        contiene("Adelanto por avance registrado: se amortiza con los montos ingresados"),
        0,
        "OK",
        "Proyecto",
      ],
      [contiene("suma 150.00 de 100.00. Supera el adelanto"), -50, "Revisar", "Calendario"],
    ],
  ],
  [
    "ya se puede pedir",
    { regimen: "Ley 32069" },
    { ...conCorte(1), presupuesto: PRESUPUESTO, calendario: meses({ cdea: 625, cdpa: 600 }) },
    [[contiene("Avance valorizado acumulado de 62.5 %, igual o mayor"), 62.5, "Informativo", "Calendario"]],
  ],
]);

// ——— Montos ingresados a mano ———

const INGRESADO: Partial<FilaCalendario> = { ingresados: ["aav", "dr"], aav: 1500, draj: 20, drajm: 20 };

// The first case types the same amounts in months two and four but cuts at the third, so only P2
// appears, with two lines. In the second case the documented month only informs, and its
// adjustment of 20 is not listed as ineffective because typed and applied match. The second month
// gives a result of 2 by itself, one line for the retention and one for the deduction, and its
// subtotal of -12.50 adds the third row.
examinar([
  [
    "un ajuste sin documento",
    {},
    { ...conCorte(3), calendario: meses({}, INGRESADO, {}, INGRESADO) },
    [
      [
        "Montos ingresados a mano en Calendario, que no calculó el programa: P2 amortización del adelanto por avance 1,500.00; P2 ajuste de la retención por atraso 20.00 (sin documento). Registre el documento que sustenta cada ajuste de la retención (columna «Documento del ajuste de retención»)",
        2,
        "Revisar",
        "Calendario",
      ],
    ],
  ],
  [
    "con su documento solo se informa; lo que no se aplica y lo negativo se revisan",
    {},
    {
      ...conCorte(2),
      calendario: meses(
        { ...INGRESADO, drdoc: "Carta 3" },
        { drajm: 5, draj: 0, davm: 8, dav: 0, sub: -12.5 },
      ),
    },
    [
      [contiene("(Carta 3). Verifique que coincidan"), 2, "Informativo", "Calendario"],
      [contiene("P2 ajuste de la retención (la retención por atraso no aplica"), 2, "Revisar", "Calendario"],
      [contiene("Subtotal negativo en P2 (-12.50): revise"), 1, "Revisar", "Calendario"],
    ],
  ],
]);

// ——— Retención por atraso ———

const TARDE = { cdea: 50, cdpa: 100 };
/**
 * Used on the same calendar as the case with the default criterion. The retained 30 does not
 * change, but the row goes from revision to informative, which shows that the severity depends on
 * the chosen criterion and not on the figures.
 */
const SOLO_MIENTRAS = "Solo mientras la obra está atrasada (Formato 09 MTC)";

// TARDE has 50 valued against 100 programmed, which makes a work late without further data. In the
// case of the refund the closings arrive out of order on purpose: the text must still name P1 and
// P2 in sequence, and must not name P3, the cut itself, whose closing does exist. The last two
// cases differ only in the regime: with the retention disabled, the public work gets an
// informative row and the private one gets none.
examinar([
  [
    "la retención viene de un ajuste y la obra nunca se atrasó",
    {},
    { ...conCorte(1), calendario: meses({ dr: 1500, draj: 1500 }) },
    [
      [
        contiene("Retención por atraso al período de corte: 1,500.00, que viene de ajustes"),
        1500,
        "Informativo",
        "Calendario",
      ],
    ],
  ],
  [
    "atrasada antes y adelantada hoy, con el criterio por defecto",
    {},
    { ...conCorte(2), calendario: meses({ ...TARDE, dr: 30 }, { cdea: 210, cdpa: 200, draj: 10 }) },
    [
      [
        contiene("La obra estuvo atrasada y hoy está adelantada. Con el criterio"),
        30,
        "Revisar",
        "Calendario",
      ],
    ],
  ],
  [
    "y con el del Formato 09",
    { reaj_atraso: SOLO_MIENTRAS },
    { ...conCorte(2), calendario: meses({ ...TARDE, dr: 30 }, { cdea: 210, cdpa: 200, draj: 10 }) },
    [
      [
        expect.stringMatching(
          /se devuelve todo cuando la obra deja de estar atrasada\. .*\. Incluye 10\.00 de ajustes ingresados en Calendario$/,
        ),
        30,
        "Informativo",
        "Calendario",
      ],
    ],
  ],
  [
    "el corte devuelve lo que los primeros cierres no trataron",
    {},
    { ...conCorte(3), calendario: meses({}, {}, { drAj: -120, dr: 0 }) },
    [
      [
        "La retención por atraso del período 3 (0.00) incluye -120.00 que corresponde devolver por los períodos P1, P2, cerrados sin esta retención. El acumulado es el que pide el 7.B, pero se devuelve de una vez en esta valorización: coordine con la entidad antes de presentarla",
        -120,
        "Revisar",
        "Calendario",
      ],
    ],
    [],
    [{ per: 2 }, { per: 1, dr: null }, { per: 3 }],
  ],
  [
    "atrasada y sin régimen",
    { reaj: "Sí" },
    { ...conCorte(1), calendario: meses(TARDE) },
    [[contiene("Régimen de contratación sin registrar"), 1, "Revisar", "Proyecto"]],
  ],
  [
    "atrasada, con la retención desactivada",
    { reaj: "Sí", reaj_atraso: "No aplicar", regimen: "Ley 30225" },
    { ...conCorte(1), calendario: meses(TARDE) },
    [[contiene("desactivada en Proyecto («No aplicar»)"), "No aplicar", "Informativo", "Proyecto"]],
  ],
  [
    "y en una privada",
    { reaj: "Sí", reaj_atraso: "No aplicar", regimen: "Privado" },
    { ...conCorte(1), calendario: meses(TARDE) },
    [],
  ],
]);

// ——— Penalidades, adicionales, moneda y garantía ———

const penada = (regla: string, enValorizaciones = 0) => ({
  liquidacion: {
    valores: { penalidadesAplicadas: 1200, penalidadDiaria: 40 },
    penalidades: { regla, enValorizaciones, porDescontar: 1200 - enValorizaciones },
  },
});
/**
 * Approved by default, since that is the state that asks for a formula. The extra fields are
 * spread last so that a case can turn the item into a draft or give it its own profit.
 */
const adicional = (doc: string, mas = {}) => ({ origen: "Adicional", estado: "Aprobado", doc, ...mas });
/**
 * Every formula is created with state "OK", so the cases using it show only problems of names and
 * never the row of observations. The case about observed formulas builds its own list for that
 * reason.
 */
const conFormulas = (...formulas: string[]) => ({
  reajuste: { formulasAd: formulas.map(formula => ({ formula, estado: "OK", k: { p: [] } })) },
});
const GARANTIA = { regimen: "Ley 32069", ret_modo: "Garantía prorrateada (Ley 32069)", ret: 0.1 };
/**
 * With six periods the half is 3: the first three retain 40 and 20, that is 60, and the next three
 * 25 and 15, that is 40. The 99 of the seventh is beyond np and must stay out of both sums. The
 * guarantee is 10 % of 1000, the larger total, and not of 900.
 */
const RETENIDO = {
  config: { np: 6 },
  presupuesto: { original: { tot: 1000 }, vigente: { tot: 900 } },
  calendario: meses({ ret: 40 }, {}, { ret: 20 }, { ret: 25 }, {}, { ret: 15 }, { ret: 99 }),
};

// In the case of the additionals, AD-01 and AD-02 count for own profit, the second with 0. AD-09
// has no item and is loose, while F2 is exempt as a subbudget's formula. AD-02 is approved without
// a formula; AD-03 lacks one too but is a draft, so it is not mentioned. The two guarantee cases
// share the same calendar: the small company's gives no second row because its guarantee is spread
// over all the payments.
examinar([
  [
    "penalidad de ley",
    { regimen: "Ley 30225" },
    penada(""),
    [
      [
        contiene("1,200.00 (penalidad diaria 40.00; RLCE 161–162). Revise"),
        1200,
        "Informativo",
        "Liquidación",
      ],
    ],
  ],
  [
    "penalidad pactada que ya se descontó en parte",
    { regimen: "Privado" },
    penada("Por mil del monto por día", 700),
    [
      [
        contiene("1,200.00, de ellas 700.00 ya descontadas en las valorizaciones, con la penalidad pactada"),
        1200,
        "Informativo",
        "Liquidación",
      ],
    ],
  ],
  [
    "penalidad que descuenta la valorización abierta",
    { regimen: "Ley 32069" },
    { ...penada(""), ...conCorte(1), calendario: meses({ pen: 1200 }) },
    [[contiene("de ellas 1,200.00 por descontar en la que sigue"), 1200, "Informativo", "Liquidación"]],
  ],
  [
    "penalidad sin pactar",
    { regimen: "Privado" },
    penada(""),
    [[contiene("Régimen Privado: se aplicaron el factor F"), 1200, "Revisar", "Liquidación"]],
  ],
  [
    "adicionales con su documento, su fórmula y su utilidad",
    { regimen: "Ley 32069", reaj: "Sí" },
    conFormulas("AD-01", "ad-01", "AD-09", "F2"),
    [
      [
        "Utilidad propia registrada en 2 partidas adicionales: no se aplica. Con la Ley 32069 el presupuesto adicional lleva la utilidad del presupuesto ofertado (RLGCP 196.1); la utilidad propia solo se aplica con régimen Privado u Otro",
        2,
        "Revisar",
        "Contrato",
      ],
      [
        contiene("no corresponde a ninguna partida adicional del Contrato: AD-09. No"),
        1,
        "Revisar",
        "Reajuste",
      ],
      [
        contiene(
          "Una partida adicional aprobada se reajusta con la fórmula polinómica del contrato (AD-02). El RLGCP",
        ),
        1,
        "Informativo",
        "Reajuste",
      ],
      [contiene("escrita de más de una forma («AD-01» y «ad-01»)"), 1, "Revisar", "Reajuste"],
    ],
    [
      adicional("AD-01", { ut_ad: 0.05 }),
      adicional("AD-02", { ut_ad: 0 }),
      adicional("AD-03", { estado: "Borrador" }),
    ],
  ],
  [
    "cada fórmula observada dice de quién es",
    { reaj: "Sí" },
    {
      reajuste: {
        formulasAd: ["AD-01", "F2"].map(formula => ({ formula, estado: "Revisar", k: { p: [] } })),
      },
    },
    [
      [contiene("Fórmula del adicional con observaciones: AD-01 (Revisar)"), 1, "Revisar", "Reajuste"],
      [contiene("Fórmula de subpresupuestos con observaciones: F2 (Revisar)"), 1, "Revisar", "Reajuste"],
    ],
    [adicional("AD-01")],
  ],
  [
    "detracción en dólares sin tipo de cambio",
    { moneda: "USD", detraccion: 0.04 },
    {},
    [[contiene("Obra en USD: la detracción no se calcula"), "USD", "Revisar", "Valorización"]],
  ],
  [
    "la garantía no se completó en la primera mitad",
    GARANTIA,
    RETENIDO,
    [
      [contiene("(RLGCP 114): plazo, número de valorizaciones y monto compatibles"), 0, "OK", "Proyecto"],
      [
        contiene(
          "valorizaciones (3): se retuvo 60.00 de 100.00 y el saldo se está reteniendo en los pagos siguientes (40.00)",
        ),
        40,
        "Revisar",
        "Calendario",
      ],
    ],
  ],
  [
    "la de una pequeña empresa se reparte en todos los pagos",
    { ...GARANTIA, regimen: "Ley 30225", mype: "Sí", fecha_conv: "2024-08-01", plazo: 180 },
    RETENIDO,
    [[contiene("MYPE, adjudicación simplificada"), 0, "OK", "Proyecto"]],
  ],
]);

test("una retención que no procede dice por qué", () => {
  // The regime goes after GARANTIA to replace the one it carries. Only the first row is returned,
  // which is the verdict on the retention, so a later row would not affect this test.
  const de = (regimen: string) => hallazgos({ version_calculo: "2", ...GARANTIA, regimen }, {})[0];
  // Must be queued before the call it is meant for, because the answer is used up the first time
  // the function is called. Left unused, it would pass to the next examination.
  retencionProcede.mockReturnValueOnce({
    aplica: true,
    procede: false,
    obs: ["plazo corto", "pocos pagos"],
    cita: "",
  });
  // The result is the number of observations, 2, and the text joins them with a semicolon in the
  // order received.
  expect(de("Ley 32069")).toEqual([
    contiene("prorrateada: plazo corto; pocos pagos. Si no"),
    2,
    "Revisar",
    "Proyecto",
  ]);
  // With "aplica" false the row informs with 0 instead of asking for a revision, and the empty
  // citation does not show because that text does not use it.
  retencionProcede.mockReturnValueOnce({ aplica: false, procede: false, obs: [], cita: "" });
  expect(de("Otro")).toEqual([
    contiene("(retención) en el régimen «Otro»: es un fondo"),
    0,
    "Informativo",
    "Proyecto",
  ]);
});
