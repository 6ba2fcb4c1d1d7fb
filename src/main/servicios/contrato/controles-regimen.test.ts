/*
 * Checks the regime controls on three fronts: what prevents closing a period, the findings on
 * general expenses and taxes, and the notices while the liquidación is prepared. Each case opens a
 * project with its tables, pairs it with a partial engine result and compares the items returned.
 * The incidence of modifications and the liquidación procedure are mocked and answer null unless a
 * case sets them. One context serves the whole run and its folder is deleted at the end. Whole
 * lists are compared, so an unexpected finding fails as surely as a missing one.
 */
import { rmSync } from "node:fs";
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import type { ItemControl } from "../item-control";
import { resultadoDePrueba } from "../resultado-de-prueba";
import {
  bloqueoCierreRegimen,
  bloqueosRegimen,
  controlesBloqueLiquidacion,
  controlesGgTributos,
} from "./controles-regimen";

/**
 * Vitest moves vi.mock above the imports, so the functions that the factories mention must be
 * created with vi.hoisted; an ordinary constant would not be initialised yet.
 */
const { incidencia, tramite } = vi.hoisted(() => ({ incidencia: vi.fn(), tramite: vi.fn() }));
vi.mock("./incidencia", () => ({ incidenciaModificaciones: incidencia }));
// Keeps the real exports of the module and replaces just tramiteLiquidacion, unlike the incidence
// module above, which is replaced whole.
vi.mock("../cierre/liquidacion-contrato", async original => ({
  ...(await original<object>()),
  tramiteLiquidacion: tramite,
}));

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// A value set with mockReturnValue outlives the test that set it, so both go back to null before
// the next one; otherwise an incidence of 60 % could block an unrelated case.
beforeEach(() => {
  incidencia.mockReturnValue(null);
  tramite.mockReturnValue(null);
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

type Partes = Parameters<typeof resultadoDePrueba>[0];
const HOY = "2025-06-30";
const contiene = (texto: string) => expect.stringContaining(texto);
/**
 * Leaves out estado, so the table that uses it does not tell an item to review from one that just
 * informs. The liquidación tests below do compare that field.
 */
const comoFila = ({ comprobacion, resultado, criterio, hoja }: ItemControl) => [
  comprobacion,
  resultado,
  criterio,
  hoja,
];
const abrir = (proyecto: object, tablas: Tablas = {}) => abrirObra(ctx, { proyecto: [proyecto], ...tablas });

describe("lo que impide cerrar", () => {
  // Breaks the rule on used material and the one on penalties at once, so that changing the regime
  // alone shows which of the two applies.
  const MATERIAL = {
    ad_mat: 10,
    ded_ad: "Sí",
    amort_mat: "Material utilizado (D.S. 022-80-VC)",
    dmat_metodo: "Texto del art. 7 D b: A·(Imr − Ima)/Ima",
    pen_igv: "Antes del IGV",
  };
  const textos = (proyecto: object, tablas?: Tablas) =>
    bloqueosRegimen(abrir(proyecto, tablas), resultadoDePrueba()).map(({ comprobacion }) => comprobacion);

  // The order of the list is part of what is expected: for public works the penalty comes before
  // the format, and bloqueoCierreRegimen turns that first item into its closing message.
  it("la obra privada solo responde por el material; la pública también por la penalidad, y se dice lo primero", () => {
    const formato21 = "Seleccione Formato 21 en Proyecto antes del cierre con material utilizado";
    const despues = "En Proyecto elija Después del IGV para las penalidades de esta obra pública";
    expect(textos({ ...MATERIAL, regimen: "Privado" })).toEqual([formato21]);
    expect(textos({ ...MATERIAL, regimen: "Ley 30225" })).toEqual([despues, formato21]);
    const publica = abrir({ ...MATERIAL, regimen: "Ley 32069" });
    expect(bloqueoCierreRegimen(publica, resultadoDePrueba())).toBe(
      `No se puede cerrar el período: ${despues}.`,
    );
  });

  // Exactly 50 does not block, and 50.001 does just when there are additions. The mock keeps pct
  // at 50 in every row, so the third case proves that the decision rests on pctExacto. That case
  // also expects three decimals, since 50.00 would seem to be within the limit, and the fourth
  // shows that suma alzada leaves the mayores metrados out of the wording.
  it.each([
    [50, 100, false, null],
    [50.001, 0, false, null],
    [
      50.001,
      100,
      false,
      "adicionales y mayores metrados menos deductivos vinculados es 50.001 % del contrato",
    ],
    [60, 100, true, "adicionales menos deductivos vinculados es 60.00 % del contrato"],
  ])("con %d %% de incidencia, %d en adicionales y suma alzada %s", (pctExacto, sumPA, sumaAlzada, texto) => {
    incidencia.mockReturnValue({ pctExacto, pct: 50, sumPA, sumMM: 0, sumaAlzada });
    expect(textos({ regimen: "Ley 32069" })).toEqual(texto ? [contiene(texto)] : []);
  });

  // Four rows give two pending documents. The first two are the same one despite case and a
  // trailing space; MM-02 has its asiento under a code in lower case; the row without a document
  // is identified by its number, 7.
  it("los mayores metrados sin autorizar se cuentan por documento", () => {
    const mayor = (doc: string, num = "") => ({ tipo: "Mayor metrado", estado: "Aprobado", doc, num });
    const tablas: Tablas = {
      modificaciones: [mayor("mm-01"), mayor("MM-01 "), mayor("MM-02"), mayor("", "7")],
      modif_docs: [{ cod: "MM-01" }, { cod: "mm-02", as_aut: "15" }],
    };
    expect(textos({ regimen: "Ley 30225" }, tablas)).toEqual([
      "2 mayores metrados aprobados sin el asiento de autorización del supervisor en el cuaderno (mm-01, 7): en precios unitarios el supervisor lo autoriza en el cuaderno antes de su ejecución (RLCE 205.10). Registre el asiento en Documentos de modificación («Asiento de autorización»)",
    ]);
    // The same rows give no finding under suma alzada, because the authorisation in the cuaderno
    // is asked for in precios unitarios.
    expect(textos({ regimen: "Ley 30225", sistema: "Suma alzada" }, tablas)).toEqual([]);
  });
});

/**
 * Settles the criterion for a private contract so that its notice does not slip into the cases
 * about other matters.
 */
const BASE = { gg_mm_priv: "Reglas de la Ley 32069" };
/**
 * A complete set for placing 1,500 of fixed GG in valorización 2; a case removes one datum or adds
 * a closure to reach a particular branch.
 */
const FIJOS = {
  ...BASE,
  ggf_val: "En la valorización N°",
  ggf_val_per: 2,
  oferta_ggf: 1500,
  oferta_ut: 0.05,
};

// Columns are the name, the project, its tables, the engine parts and the expected items. In the
// case of the cap, the expediente stands at 150 / 1,000, exactly 0.15, and gives nothing, while
// the contract reaches 17.05 %; the empty row in contrato is what makes that second column be
// examined. In the closed valorización the result stays a number, 900, but the criterion arrives
// as text, "1500".
test.each<[string, object, Tablas, Partes, unknown[][]]>([
  ["una obra en orden no tiene hallazgos", BASE, {}, {}, []],
  [
    "sin criterio para los gastos generales de un contrato privado",
    { regimen: "Otro", gg_mm_priv: null },
    {},
    {},
    [
      [
        contiene("Régimen «Otro»: el GG se valoriza con reglas de la Ley 32069"),
        "Vacío",
        "Según contrato o Reglas de la Ley 32069",
        "Proyecto",
      ],
    ],
  ],
  [
    "gastos generales y utilidad sobre el tope de las bases",
    { ...BASE, gg_u_max: 0.15 },
    {},
    {
      presupuesto: { estimado: { cd: 1000, gg: 100, ut: 50 }, original: { cd: 1000, gg: 120, ut: 50.5 } },
      contrato: [{}],
    },
    [
      [
        "(GG + utilidad) ÷ costo directo del contrato original: 17.05 % (GG 120.00 + utilidad 50.50 sobre CD 1,000.00) supera el tope de las bases (15.00 %)",
        17.05,
        "≤ 15",
        "Contrato",
      ],
    ],
  ],
  [
    "gastos fijos sin separar",
    { ...FIJOS, oferta_ut: null },
    {},
    {},
    [[contiene("faltan los GG fijos: desagregue"), "En la valorización N°", "—", "Proyecto"]],
  ],
  [
    "gastos fijos de una valorización que se cerró antes de elegirlo",
    FIJOS,
    { cierres: [{ per: 2, estado: "Cerrado", gg: 900 }] },
    {},
    [
      [
        contiene("Los GG fijos (1,500.00) iban en la valorización 2, que se cerró con GG 900.00"),
        900,
        "1500",
        "Liquidación",
      ],
    ],
  ],
  [
    "una entidad con régimen privado y boleta",
    { ...BASE, cliente_tipo: "Entidad pública", comprobante: "Boleta de venta" },
    {},
    {},
    [
      [contiene("con boleta de venta"), "Boleta de venta", "Factura", "Proyecto"],
      [
        contiene("Régimen Privado con tipo de cliente «Entidad pública»"),
        "Entidad pública",
        "Empresa privada o Persona natural",
        "Proyecto",
      ],
    ],
  ],
  [
    "la penalidad antes del IGV",
    { regimen: "Ley 32069", pen_igv: "Antes del IGV" },
    {},
    {},
    [
      [
        contiene("016-2019-SUNAT/7T0000; RLGCP 119.3). Cambie"),
        "Antes del IGV",
        "Después del IGV",
        "Proyecto",
      ],
    ],
  ],
])("%s", (_, proyecto, tablas, partes, filas) =>
  expect(controlesGgTributos(abrir(proyecto, tablas), resultadoDePrueba(partes)).map(comoFila)).toEqual(
    filas,
  ),
);

// The international mode is shared state and not part of the session, so it is restored in
// finally: if the assertion failed without that, the tests that follow would run with it switched
// on.
test("fuera del Perú no se discute la penalidad respecto del IGV", () => {
  const sesion = abrir({ ...BASE, pen_igv: "Antes del IGV" });
  fijarContextoInternacional({ modoInternacional: true });
  try {
    expect(controlesGgTributos(sesion, resultadoDePrueba())).toEqual([]);
  } finally {
    fijarContextoInternacional();
  }
});

describe("al preparar la liquidación", () => {
  // Starts from a procedure begun on 1 May 2025 with nothing registered; plazos is spread last so
  // that a case can replace any of those values. The date of reference is fixed, which keeps the
  // results independent of the day of the run.
  const controles = (proyecto: object, tablas: Tablas, partes: Partes, plazos: object) => {
    tramite.mockReturnValue({ inicio: "2025-05-01", fila: null, limPresenta: null, ...plazos });
    return controlesBloqueLiquidacion(abrir(proyecto, tablas), resultadoDePrueba(partes), HOY);
  };
  // One open period with direct cost and a K that is not a number: the situation in which the
  // deferred adjustment cannot be worked out.
  const DIFERIDO: Partes = {
    config: { reajDif: true },
    liquidacion: { valores: { reajusteDiferido: 0 } },
    calendario: [{ per: 1, estado: "Abierto", cde: 10, k: "#N/A" }],
  };
  const EN_LIQUIDACION = {
    regimen: "Ley 32069",
    control_tipo: "Inspector",
    reaj_momento: "En la liquidación",
  };

  // There is a pending MCD in the tables, so the empty list shows that the missing start date is
  // what silences the controls.
  it("antes de empezar el trámite no hay hallazgos", () =>
    expect(controles({}, { mcd: [{ cod: "MCD-01" }] }, {}, { inicio: null })).toEqual([]));

  // The pending period is the same in the three rows and so is the result, 1. What changes is the
  // wording, according to whether nothing has been presented, the contractor has presented or the
  // entity prepared it.
  it.each([
    [null, "la liquidación del contratista se presenta en su plazo (RLGCP 215.1)"],
    [
      { f_presenta: "2025-06-02" },
      "la liquidación del contratista se presentó el 02/06/2025 sin los índices definitivos del período 1",
    ],
    [
      { elaboro: "Entidad (por omisión del contratista)" },
      "la liquidación que presentó la entidad debe reajustar",
    ],
  ])("con el reajuste diferido y el trámite %o", (fila, texto) =>
    expect(controles(EN_LIQUIDACION, {}, DIFERIDO, { fila })).toEqual([
      expect.objectContaining({ comprobacion: contiene(texto), resultado: 1, estado: "Revisar" }),
    ]),
  );

  // Closures are entered as 3, 1, 2 to check that they are listed in order, and P1 drops out
  // because its indices were registered as definitive. In the suggestions P1 gives 10.50, P2 has
  // no rsugp and falls back on its rsug of 4, and P3 is left out with rsugf at 0: total 14.50.
  // MGG-01 is approved and does not count, and the MCD without a code is named s/n.
  it("lista lo provisional, lo no regularizado, lo que espera aprobación y el saldo del supervisor", () => {
    const filas = controles(
      { regimen: "Ley 30225", control_tipo: "Inspector" },
      {
        reajuste_tipo: [{ per: 1, tipo: "Definitivo" }],
        cierres: [3, 1, 2].map(per => ({ per, estado: "Cerrado", tipoidx: "Provisional" })),
        mgg: [{ cod: "MGG-01", estado: "Aprobado" }, { cod: "MGG-02" }],
        mcd: [{ monto: 5, estado: "Observado" }],
      },
      {
        calendario: [
          { per: 1, rsugp: 10.5, rsugf: 1 },
          { per: 2, rsug: 4, rsugp: null, rsugf: 1 },
          { per: 3, rsugp: 9, rsugf: 0 },
        ],
      },
      { limPresenta: "2025-06-29" },
    );
    expect(filas.map(({ comprobacion, resultado, estado }) => [comprobacion, resultado, estado])).toEqual([
      [contiene("Liquidación: los períodos cerrados P2, P3 siguen con índices provisionales"), 2, "Revisar"],
      [contiene("sugeridas sin registrar: P1 10.50; P2 4.00 (total 14.50)"), 14.5, "Revisar"],
      [contiene("1 valorización de mayores gastos generales sin aprobar (MGG-02 sin estado)"), 1, "Revisar"],
      [contiene("1 valorización de mayores costos directos sin aprobar (s/n Observado)"), 1, "Revisar"],
      [contiene("(RLCE 209.1), que vence el 29/06/2025. Regístrelo"), "—", "Revisar"],
    ]);
  });
});
