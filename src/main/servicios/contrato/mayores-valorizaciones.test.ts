/*
 * Opens small test works, runs the engine on them and checks how approved general expenses and
 * direct costs turn into numbered, adjusted and taxed valuations. Most cases go through a helper
 * that merges a few rows into a base project and computes it once with a fixed day. The later
 * groups close real periods, to prove that what was presented stays as it was and that definitive
 * indices produce one separate line. The last group checks the warnings and totals shown to the
 * user. All the works hang from one context, created before the tests and deleted after them.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { HOY as CIERRE, cerrarObra, type ObraCerrada } from "../../puente/obra-cerrada-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import { controlesMayores, vistaMayores } from "./mayores-controles";
import { kDelMes } from "./mayores-meses";
import { resumenMayores, valorizacionesMayores } from "./mayores-valorizaciones";
import { calculoMcd } from "./mcd";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * A fixed day keeps the results independent of the date on which the tests run.
 */
const HOY = "2024-06-01";
/**
 * The base extension is approved and its cause runs from 1 March to 31 May 2024. Vouchers dated
 * outside that range do not add to the direct costs, so the dates chosen in the cases depend on
 * it.
 */
const AP = {
  cod: "AP-01",
  causal: "c) Mayores metrados",
  estado: "Aprobada",
  dias_apr: 20,
  f_ini: "2024-03-01",
  f_fin: "2024-05-31",
} as const;
const MGG = { amp: "AP-01", estado: "Aprobado", metodo: "Acreditación (Ley 32069)", dias: 5 };
const MCD = { ampliacion: "AP-01", estado: "Aprobado", concepto: "Guardianía" };
/**
 * This must match the catalogue text letter by letter. With any other text the criterion falls
 * back to no adjustment and the K cases would stop testing anything.
 */
const KGASTO = "Con K del mes del gasto al de pago";

/**
 * Project fields are merged one by one over the base, while a table passed in replaces the whole
 * base table of the same name.
 */
function abrir(tablas: Tablas, proyecto: object = {}) {
  const obra = {
    proyecto: [{ regimen: "Ley 32069", mgg_reaj: KGASTO, ...proyecto }],
    ampliaciones: [AP],
    ...tablas,
  };
  const sesion = abrirObra(ctx, obra as Tablas);
  // The engine result belongs to the rows as they were at opening. A test that saves something
  // affecting the K values has to compute again.
  return { sesion, r: compute(armarInput(sesion), { hoy: HOY }) };
}
const gasto = (mcd: string, fecha: string, monto = 100) => ({ mcd, fecha, monto, doc: "F-1" });
/**
 * Shortcut for the K cases: one approved document with a single voucher of 100, from which the
 * first valuation is returned.
 */
const unMcd = (fecha: string, per: number, proyecto: object = {}, tablas: Tablas = {}) => {
  const { sesion, r } = abrir(
    {
      mcd: [{ ...MCD, cod: "MCD-01", per }],
      mcd_comprobantes: [gasto("MCD-01", fecha)],
      ...tablas,
    } as Tablas,
    proyecto,
  );
  return valorizacionesMayores(sesion, r, HOY)[0]!;
};

describe("los mayores costos directos", () => {
  // Each row reaches the same 98.00 and 17.64 of IGV (98 × 0.18) by a different route, so what
  // really varies is the state text. The first one also writes the voucher's document number in
  // lower case, to show that case does not matter when matching.
  it.each<[string, object, Tablas["mcd_comprobantes"], string]>([
    [
      "vale lo acreditado",
      { monto: 100 },
      [gasto("mcd-01", "2024-03-05", 98)],
      "Revisar: el monto registrado (100.00) no es el acreditado con los comprobantes (98.00); se valoriza el acreditado",
    ],
    [
      "fuera de la causal no suma",
      {},
      [gasto("MCD-01", "2024-03-05", 98), gasto("MCD-01", "2024-06-01")],
      "Aviso: hay comprobantes fuera del período de la causal que no suman",
    ],
    [
      "aprobado sin período",
      { per: null },
      [gasto("MCD-01", "2024-03-05", 98)],
      "Falta: período de la valorización",
    ],
  ])("%s", (_, campos, mcd_comprobantes, est) => {
    const { sesion } = abrir({
      mcd: [{ ...MCD, cod: "MCD-01", per: 1, ...campos }],
      mcd_comprobantes,
    } as Tablas);
    expect(calculoMcd(sesion, HOY)[0]).toMatchObject({ monto: 98, igv: 17.64, est });
  });
});

describe("el número de cada valorización", () => {
  // MGG-01 and MGG-02 are approved in the same month and listed out of order on purpose, so that
  // neither the list position nor the day inside the month can explain the numbers.
  const tablas = {
    mgg: [
      ["MGG-02", "2024-05-02"],
      ["MGG-03", "2024-07-01"],
      ["MGG-01", "2024-05-20"],
    ].map(([cod, res_fecha]) => ({ ...MGG, cod, res_fecha })),
    mgg_comprobantes: ["MGG-01", "MGG-02", "MGG-03"].map(mgg => ({
      mgg,
      fecha: "2024-03-05",
      importe: 10,
      concepto: "Residente",
    })),
    mcd: [{ ...MCD, cod: "MCD-01", per: 3 }],
    mcd_comprobantes: [gasto("MCD-01", "2024-03-05")],
  };
  // The criterion is cleared so that no missing K interferes with a test that is just about
  // numbering.
  const numeros = (mas: object = {}) => {
    const { sesion, r } = abrir({ ...tablas, ...mas } as Tablas, { mgg_reaj: null });
    return valorizacionesMayores(sesion, r, HOY).map(v => [v.cod, v.numero]);
  };
  it("sigue los períodos y luego el código, en una serie por tipo", () => {
    // The lines keep the order of the table while the numbers follow period and code: MGG-01 gets
    // 1 although it was approved eighteen days after MGG-02. The direct cost starts again at 1
    // because its series is separate.
    expect(numeros()).toEqual([
      ["MGG-02", 2],
      ["MGG-03", 3],
      ["MGG-01", 1],
      ["MCD-01", 1],
    ]);
  });

  it("el impreso en un mes abierto no cambia al aprobar otro de menor código", () => {
    const { sesion } = abrir({
      mcd: ["MCD-01", "MCD-02"].map(cod => ({ ...MCD, cod, per: 1, estado: "Borrador" })),
      mcd_comprobantes: ["MCD-01", "MCD-02"].map(cod => gasto(cod, "2024-03-05")),
    } as Tablas);
    // Approves one draft through a normal save, which leaves the trace in the register that
    // numbering reads, and returns the numbers in table order.
    const aprobar = (i: number) => {
      sesion.guardarFilas("mcd", [{ id: sesion.db.listado("mcd")[i]!.id, estado: "Aprobado" }]);
      const r = compute(armarInput(sesion), { hoy: HOY });
      return valorizacionesMayores(sesion, r, HOY).map(v => v.numero);
    };
    // MCD-02 is approved first and takes 1. When MCD-01 follows in the same period it receives 2,
    // although its code sorts earlier.
    expect([aprobar(1), aprobar(0)]).toEqual([
      [null, 1],
      [2, 1],
    ]);
  });

  it("no repite el de una ya presentada, aunque su documento se borrara", () => {
    // This valuation exists just inside the data of the closed period; no row of the mgg table has
    // that code.
    const presentada = { tipo: "MGG", clave: "MGG:MGG-00", cod: "MGG-00", numero: 1 };
    const cierres = [
      {
        per: 1,
        estado: "Cerrado",
        bases_fad: JSON.stringify({ "~mayores": { valorizaciones: [presentada] } }),
      },
    ];
    // Number 1 is taken by the stored MGG-00, so the live documents start at 2. The direct cost
    // still gets 1, since a number used in one series does not block the other.
    expect(numeros({ cierres })).toEqual([
      ["MGG-02", 3],
      ["MGG-03", 4],
      ["MGG-01", 2],
      ["MCD-01", 1],
      ["MGG-00", 1],
    ]);
  });
});

it("sin ampliación aprobada no se numera ni se paga", () => {
  const { sesion, r } = abrir({
    mcd: [{ ...MCD, cod: "MCD-01", per: 1 }],
    mcd_comprobantes: [gasto("MCD-01", "2024-04-05")],
  } as Tablas);
  // The extension is denied after the document was approved, a state that saving the document
  // itself would not allow.
  const [ampliacion] = sesion.db.listado("ampliaciones");
  sesion.guardarFilas("ampliaciones", [{ id: ampliacion!.id, estado: "Denegada" }]);
  expect(valorizacionesMayores(sesion, r, HOY)).toMatchObject([
    { numero: null, tot: null, est: "Revisar: sin ampliación aprobada no hay mayores costos directos" },
  ]);
  // The line stays visible with its reason, but having no number it adds nothing to the totals.
  expect(resumenMayores(sesion, r, HOY).mcd.tot).toBe(0);
  const [fila] = sesion.db.listado("mcd");
  // Going back to draft is accepted; it is the new approval that is refused while the extension
  // remains denied.
  sesion.guardarFilas("mcd", [{ id: fila!.id, estado: "Borrador" }]);
  expect(() => sesion.guardarFilas("mcd", [{ id: fila!.id, estado: "Aprobado" }])).toThrow(
    "No se puede aprobar MCD-01: sin ampliación aprobada no hay mayores costos directos, y AP-01 está «Denegada».",
  );
});

describe("un N° repetido", () => {
  // The two codes differ in case alone and count as the same number, so the single voucher below
  // could be claimed by both.
  const mcd = [
    { ...MCD, cod: "MCD-01", per: 1 },
    { ...MCD, cod: "mcd-01", per: 2 },
  ];
  const mcd_comprobantes = [gasto("MCD-01", "2024-03-05")];
  const valorizadas = (cierres: Tablas["cierres"] = []) => {
    const { sesion, r } = abrir({ mcd, mcd_comprobantes, cierres } as Tablas, { mgg_reaj: null });
    // The state is cut at 36 characters, just enough to keep the repeated code and leave out the
    // rest of the sentence.
    return valorizacionesMayores(sesion, r, HOY).map(v => [v.numero, v.monto, v.est.slice(0, 36)]);
  };
  const REPETIDO = [null, null, "Revisar: el N° mcd-01 ya es de otro "];

  it("no paga dos veces los mismos comprobantes", () => {
    // The first document keeps the 100 and the number; the second gets neither.
    expect(valorizadas()).toEqual([[1, 100, "OK"], REPETIDO]);
  });

  it("no toma lo que un cierre guardó de otro documento", () => {
    // The stored id belongs to a document that is no longer in the table. The matching code alone
    // must not let a live row inherit its 70.00.
    const guardado = { id: "borrado", cod: "MCD-01", numero: 1, monto: 70, est: "OK" };
    const valorizacion = { ...guardado, tipo: "MCD", clave: "MCD:MCD-01" };
    const bases_fad = JSON.stringify({ "~mayores": { mcd: [guardado], valorizaciones: [valorizacion] } });
    // The stored number now belongs to the deleted document, so both live rows are reported as
    // repeated and the presented line survives at the end with its own amount.
    expect(valorizadas([{ per: 1, estado: "Cerrado", bases_fad }])).toEqual([
      [null, null, "Revisar: el N° MCD-01 ya es de otro "],
      REPETIDO,
      [1, 70, "OK"],
    ]);
  });
});

describe("el reajuste", () => {
  // K de los períodos 1 a 3: 1.038, 1.057 y 1.076. En la versión 2 llevan los índices de abril, mayo y junio.
  it("va del K del gasto al del pago", () => {
    // Period 2 is April and is paid in May. The adjustment is 100 × (1.057 ÷ 1.038 − 1) = 1.83,
    // the subtotal 101.83, the IGV 18.33 and the total 120.16.
    const v = unMcd("2024-04-10", 2);
    expect(v).toMatchObject({
      mes: "2024-04",
      mesPago: "2024-05",
      kPago: 1.057,
      reajuste: 1.83,
      sub: 101.83,
      igv: 18.33,
      tot: 120.16,
      est: "OK",
    });
    // The April expense reads row 1, since in version 2 each row carries the index of the
    // following month. The factor is compared unrounded.
    expect(v.comprobantes[0]).toMatchObject({ kGasto: 1.038, perGasto: 1, factor: 1.057 / 1.038 });
  });

  it("el primer mes de la obra no tiene fila de índices en la versión 2", () => {
    // In version 2 March would need a row before the first one. The document still gets its
    // number, but without K there is no total.
    expect(unMcd("2024-03-10", 2)).toMatchObject({
      reajuste: null,
      tot: null,
      numero: 1,
      est: expect.stringContaining(
        "Falta: K del mes del gasto (marzo de 2024): ese mes no tiene una fila de índices en la obra",
      ),
    });
    // In version 1 the rows are not shifted: March uses 1.038 and May 1.076, so 100 × (1.076 ÷
    // 1.038 − 1) = 3.66.
    expect(unMcd("2024-03-10", 2, { version_calculo: "1" })).toMatchObject({ kPago: 1.076, reajuste: 3.66 });
  });

  // With the K of the period the same voucher gives 100 × (1.057 − 1) = 5.70. In the other two
  // rows the adjustment is a real zero and not a missing value, so the total can be paid: 100 plus
  // 18 of IGV.
  it.each<[string, object, object]>([
    ["con el K del período", { mgg_reaj: "Con K del mes" }, { kPago: 1.057, reajuste: 5.7, est: "OK" }],
    [
      "sin reajuste en el contrato",
      { reaj: "No" },
      { reajuste: 0, est: expect.stringContaining("el contrato no tiene reajuste") },
    ],
    ["sin criterio elegido", { mgg_reaj: null }, { reajuste: 0, tot: 118, est: "OK" }],
  ])("%s", (_, proyecto, esperado) => {
    expect(unMcd("2024-04-10", 2, proyecto)).toMatchObject(esperado);
  });

  it("con índices provisionales se advierte", () => {
    // Period 2 supplies the K of the payment month, so marking that row as provisional is enough
    // to raise the warning.
    const reajuste_tipo = [{ per: 2, tipo: "Provisional" }] as const;
    expect(unMcd("2024-04-10", 2, {}, { reajuste_tipo }).est).toContain("Aviso: hay índices provisionales");
  });

  it("un mes fuera de la obra no tiene K", () => {
    const { sesion, r } = abrir({});
    const proyecto = sesion.db.listado("proyecto")[0]!;
    // February is before the start, March has no row in version 2, April 2029 is past the last of
    // the 60 periods and «abril» is not a month in the aaaa-mm form. Only April 2024 finds a row.
    expect(
      ["2024-02", "2024-03", "2024-04", "2029-04", "abril"].map(mes => kDelMes(r, proyecto, mes).per),
    ).toEqual([null, null, 1, null, null]);
  });
});

describe("con los meses que se cierran", () => {
  const KMES = { regimen: "Ley 32069", mgg_reaj: "Con K del mes", bloq_planos: "No" } as const;
  // Approved on 28 March, so its valuation belongs to period 1, the one these tests close.
  const aprobado = { ...MGG, res_fecha: "2024-03-28", cod: "MGG-01" };
  const recibo = { mgg: "MGG-01", fecha: "2024-03-05", importe: 1000, concepto: "Residente" };
  const TABLAS = {
    proyecto: [KMES],
    ampliaciones: [AP],
    mgg: [aprobado],
    mgg_comprobantes: [recibo],
  } as Tablas;
  // The engine result is requested on each call, so the lines reflect whatever was saved just
  // before.
  const lineas = ({ sesion, r }: ObraCerrada) =>
    valorizacionesMayores(sesion, r(), CIERRE).map(v => [v.per, v.numero, v.monto, v.reajuste, v.tot, v.est]);

  it("lo que se registró tarde lo guarda el cierre siguiente, y nada lo cambia después", () => {
    // Period 1 is closed while there are no general expenses yet; the document that belongs to it
    // is registered afterwards.
    const obra = cerrarObra(ctx, { proyecto: [KMES], ampliaciones: [AP] } as Tablas, 1);
    const { sesion, puente } = obra;
    sesion.guardarFilas("mgg", [aprobado]);
    sesion.guardarFilas("mgg_comprobantes", [recibo]);
    const presentada = lineas(obra);
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
    expect(puente.cerrarPeriodo({ usuario: "Ana", fecha: CIERRE })).toMatchObject({ ok: true });
    // Halving the voucher after the second close would change the calculation, so equal lines
    // prove that the stored valuation is being used.
    sesion.guardarFilas("mgg_comprobantes", [
      { id: sesion.db.listado("mgg_comprobantes")[0]!.id, importe: 500 },
    ]);
    // The adjustment is 1000 × 0.038 = 38 and the total 1038 × 1.18 = 1224.84.
    expect(presentada).toMatchObject([[1, 1, 1000, 38, 1224.84, "OK"]]);
    expect(lineas(obra)).toEqual(presentada);
  });

  it("el K definitivo se regulariza en una línea del primer mes abierto, una sola vez", () => {
    const obra = cerrarObra(ctx, { ...TABLAS, reajuste_tipo: [{ per: 1, tipo: "Provisional" }] }, 1);
    const { sesion, puente } = obra;
    const PRESENTADA = [1, 1, 1000, 38, 1224.84];
    expect(lineas(obra)).toEqual([[...PRESENTADA, expect.stringContaining("es provisional")]]);

    const indice = sesion.db.listado("reajuste_indice").find(({ num, per }) => num === 1 && per === 1)!;
    // The index is raised in a period that is already closed, and its type then becomes
    // definitive. Both steps are needed: while the K is provisional no regularisation line
    // appears.
    sesion.guardarFilas("reajuste_indice", [{ id: indice.id, valor: 220 }]);
    sesion.guardarFilas("reajuste_tipo", [
      { id: sesion.db.listado("reajuste_tipo")[0]!.id, tipo: "Definitivo" },
    ]);
    // K pasa de 1.038 a 1.068.
    const REGULARIZADA = [2, 1, 0, 30, 35.4, "OK"];
    // The recalculated adjustment is 68 and 38 was already presented. The difference of 30 plus
    // 5.40 of IGV gives 35.40, with no base amount, in period 2.
    expect(lineas(obra).slice(1)).toEqual([REGULARIZADA]);
    // The base of 1000 counts once, and the two adjustments add up to 68. The total is 1224.84 +
    // 35.40 = 1260.24.
    expect(resumenMayores(sesion, obra.r(), CIERRE).mgg).toMatchObject({
      monto: 1000,
      reajuste: 68,
      tot: 1260.24,
    });
    // The stored line still carries the provisional warning, but the view is expected to show its
    // state with today's indices.
    expect(vistaMayores(sesion, obra.r(), CIERRE).valMayores.map(({ est }) => est)).toEqual(["OK", "OK"]);

    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
    expect(puente.cerrarPeriodo({ usuario: "Ana", fecha: CIERRE })).toMatchObject({ ok: true });
    // Once period 2 is closed the line counts as paid, so the same difference must not appear
    // again in period 3.
    expect(lineas(obra).slice(1)).toEqual([REGULARIZADA]);
  });
});

describe("lo que se dice de ellos", () => {
  const INTERVENIDA = {
    estado_obra: "Intervenida",
    interv_causa: "Incumplimiento del contratista",
    interv_fecha: "2024-04-01",
  };
  // Approved a month after the intervention began, so the right is already lost.
  const mgg = { ...MGG, cod: "MGG-01", res_fecha: "2024-05-02" };
  const textos = (tablas: object, proyecto: object) => {
    const { sesion, r } = abrir(tablas as Tablas, proyecto);
    return controlesMayores(sesion, r, HOY).map(({ comprobacion, hoja }) => [comprobacion, hoja]);
  };

  it("una intervención por incumplimiento deja en cero lo aprobado después", () => {
    const [aprobado] = textos({ mgg: [mgg] }, INTERVENIDA);
    expect(aprobado![0]).toMatch(
      /^Mayores gastos generales MGG-01: aprobado, pero la obra está intervenida .* Su valorización vale 0$/,
    );
    // With the document still pending, the message speaks of an approval that is not possible
    // instead of a valuation worth 0.
    expect(textos({ mgg: [{ ...mgg, estado: "Presentado" }] }, INTERVENIDA)[0]![0]).toMatch(
      /no se puede aprobar$/,
    );
  });

  it("el K que falta se busca en Reajuste; el criterio, en Proyecto", () => {
    const mcd = {
      mcd: [{ ...MCD, cod: "MCD-01", per: 2 }],
      mcd_comprobantes: [gasto("MCD-01", "2024-03-05")],
    };
    expect(textos(mcd, {})).toEqual([
      [expect.stringMatching(/^Mayores costos directos MCD-01: falta K del mes del gasto/), "Reajuste"],
    ]);
    // The same voucher without a chosen criterion needs no K, so the warning changes and sends the
    // user to another sheet.
    expect(textos(mcd, { mgg_reaj: null })).toEqual([
      [expect.stringContaining("se valorizan sin reajuste"), "Proyecto"],
    ]);
    // Without documents there is nothing to decide, and the missing criterion is not reported.
    expect(textos({}, { mgg_reaj: null })).toEqual([]);
  });

  it("un documento aprobado con fecha de un período ya cerrado se coteja antes de liquidar", () => {
    // The close of period 1 holds no stored valuations, as when a document is approved with a date
    // in a period closed earlier.
    const tablas = {
      mcd: [{ ...MCD, cod: "MCD-01", per: 1 }],
      mcd_comprobantes: [gasto("MCD-01", "2024-04-05")],
      cierres: [{ per: 1, estado: "Cerrado" }],
    };
    expect(textos(tablas, {})[0]![0]).toContain("el cierre del período 1 no guardó esta valorización propia");
  });

  it("los totales suman solo lo numerado", () => {
    // MCD-02 is still only presented and one voucher has no document; neither may reach the
    // totals.
    const { sesion, r } = abrir({
      mcd: [
        { ...MCD, cod: "MCD-01", per: 2 },
        { ...MCD, cod: "MCD-02", estado: "Presentado" },
      ],
      mcd_comprobantes: [
        gasto("MCD-01", "2024-04-10"),
        gasto("MCD-02", "2024-04-10"),
        gasto("", "2024-04-10"),
      ],
    } as Tablas);
    expect(resumenMayores(sesion, r, HOY)).toMatchObject({
      mcd: { monto: 100, tot: 120.16 },
      mgg: { tot: 0 },
    });
    // The state of a voucher does not depend on the approval of its document: the one of MCD-02 is
    // OK although it is not paid yet.
    expect(vistaMayores(sesion, r, HOY).mcdComprobantes.map(({ est }) => est)).toEqual([
      "OK",
      "OK",
      "Revisar: sin documento MCD",
    ]);
  });
});
