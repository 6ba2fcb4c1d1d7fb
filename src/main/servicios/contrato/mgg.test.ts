/*
 * Checks how much each document of additional general expenses is paid, and which status text goes
 * with it, by running calculoMgg on small works opened in a temporary context. A base project, one
 * approved extension and one document are combined with the overrides of each case, so a test
 * states only what differs. The groups go from the daily rate to credited expenses, observations,
 * economic intervention, the adjustment criterion and the data frozen by a closing. Some cases
 * call the helper rules directly, and one saves rows to check which edits are refused. The context
 * is created once and shared, while each calculation opens its own work.
 */
import { rmSync } from "node:fs";
import type { Fila } from "@marevia/shared/catalogo";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { mayoresGuardados, proyectoEnPeriodo } from "./mayores-cierre";
import { criterioReajusteMayores, intervencionDe } from "./mayores-reglas";
import { calculoMgg, factorIpc } from "./mgg";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// Removes the temporary folder after the last test; force keeps a folder that is already gone from
// failing the run.
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * Passed as today's date so that results don't depend on the clock.
 */
const HOY = "2026-12-01";
/**
 * Chosen for round figures: 960 over 240 days is 4 per day before the index factor.
 */
const OBRA = {
  regimen: "Ley 30225",
  inicio: "2026-02-02",
  plazo: 240,
  plazo_orig: 240,
  oferta_ggv: 960,
  igv: 0.18,
};
const AP = {
  cod: "AP-01",
  causal: "a) Atraso o paralización no atribuible al contratista",
  estado: "Aprobada",
  dias_apr: 30,
} as const;
/**
 * The extension code is in lower case on purpose, while AP holds "AP-01": the match must ignore
 * case. Both index months fall after the change of base, so the factor is simply 105 / 100.
 */
const MGG = { id: "m1", cod: "MGG-01", amp: "ap-01", ip: 105, io: 100, ip_mes: "2026-03", io_mes: "2026-01" };
const PERIODO = { desde: "2026-03-01", hasta: "2026-03-10" };
/**
 * Refers to its document in lower case too, and campos comes last so that a test can override a
 * default or add pct.
 */
const gasto = (fecha: string, importe = 100, campos = {}) => ({
  mgg: "mgg-01",
  fecha,
  importe,
  concepto: "Residente",
  ...campos,
});

/**
 * The tables of a case are spread last, so they can replace the default extension, whereas project
 * fields are merged one by one over OBRA.
 */
function calcular(mgg: readonly object[], tablas: Tablas = {}, proyecto: object = {}) {
  const obra = { proyecto: [{ ...OBRA, ...proyecto }], ampliaciones: [AP], mgg, ...tablas } as Tablas;
  return calculoMgg(abrirObra(ctx, obra), HOY);
}
const uno = (mgg: object, tablas?: Tablas, proyecto?: object) =>
  calcular([{ ...MGG, ...mgg }], tablas, proyecto)[0]!;

describe("el gasto general variable diario", () => {
  it("por los días de la ampliación", () => {
    // No days are typed, so the 30 approved ones are used: 960 / 240 × 1.05 = 4.20 a day, 4.20 ×
    // 30 = 126, and 126 × 0.18 = 22.68.
    expect(uno({})).toMatchObject({
      dias: 30,
      ggvd: 4.2,
      referencia: 126,
      monto: 126,
      igv: 22.68,
      est: "OK",
    });
  });

  // In the splice case an Io of 200 with a link of 160 becomes 200 × 100 / 160 = 125 on the new
  // base. Without the link the months still straddle the change, and null is expected rather than
  // a ratio of mixed bases.
  it.each<[string, object, number | null]>([
    ["de la misma base", {}, 1.05],
    ["con el empalme de diciembre de 2025", { io_mes: "2025-11", io: 200, enlace: 160 }, 105 / 125],
    ["sin el empalme no hay factor", { io_mes: "2025-11" }, null],
    ["sin índice base no hay factor", { io: 0 }, null],
  ])("%s", (_, campos, factor) => {
    expect(factorIpc({ ...MGG, ...campos } as never)).toBe(factor);
  });

  it("sin el resultado del motor no responde con lo que calculó con él", () => {
    // There are no breakdown lines here, so the engine result is the only possible source of the
    // variable expenses.
    const obra = {
      proyecto: [{ ...OBRA, oferta_ggv: null, gg_modo: "Desagregado" }],
      ampliaciones: [AP],
      mgg: [MGG],
    };
    const sesion = abrirObra(ctx, obra as Tablas);
    const r = resultadoDePrueba({ gastosGenerales: { estado: "OK", variables: 960 } });
    // The call with the engine result goes first on the same session and date; if its answer were
    // reused for the second call, 960 would appear instead of null.
    expect([calculoMgg(sesion, HOY, r), calculoMgg(sesion, HOY)].map(([m]) => m!.ggv)).toEqual([960, null]);
  });

  it("el desagregado da los variables que la oferta no registró", () => {
    // One unit for 8 months at 120 gives the same 960 that the offer would have stated, hence the
    // same 126.
    const gg_desagregado = [{ tipo: "Variable", und: "mes", cant: 1, tiempo: 8, pu: 120, desc: "Residente" }];
    expect(uno({}, { gg_desagregado } as Tablas, { oferta_ggv: null, gg_modo: "Desagregado" })).toMatchObject(
      { ggv: 960, monto: 126 },
    );
  });
});

describe("los gastos acreditados", () => {
  const LEY = { regimen: "Ley 32069" };
  it("suman los que caen en el período, por su parte vinculada", () => {
    // The first two dates are the very ends of the period and count: 100 + 100 × 0.5 = 150. The
    // third is one day late.
    const mgg_comprobantes = [
      gasto("2026-03-01"),
      gasto("2026-03-10", 100, { pct: 0.5 }),
      gasto("2026-03-11"),
    ];
    const { comprobantes, ...documento } = uno(PERIODO, { mgg_comprobantes }, LEY);
    expect(documento).toMatchObject({
      acreditado: 150,
      monto: 150,
      est: "Aviso: hay comprobantes fuera del período que no suman",
    });
    expect(comprobantes.map(({ est }) => est)).toEqual([
      "OK",
      "OK",
      "Observado: fuera del período de la causal (no suma)",
    ]);
  });

  it("ninguno válido es cero; ninguno registrado, nada", () => {
    // The receipt exists but falls outside the period, so the total is 0; the next case has no
    // receipt at all and expects null.
    expect(uno(PERIODO, { mgg_comprobantes: [gasto("2026-04-01")] }, LEY).acreditado).toBe(0);
    expect(uno(PERIODO, {}, LEY)).toMatchObject({
      acreditado: null,
      monto: null,
      igv: null,
      est: "Falta: comprobantes de los gastos acreditados",
    });
  });

  it("una paralización aprobada sin comprobantes se calcula como antes, hasta que los tenga", () => {
    const paralizacion = { origen: "Paralización total", estado: "Aprobado", dias: 10, amp: null };
    // No method and no receipts on an approved stoppage keeps the old calculation, 4.20 × 10 = 42.
    // A single receipt is enough to switch to the credited amount of 100.
    expect(uno(paralizacion)).toMatchObject({
      monto: 42,
      est: expect.stringContaining("se calcula como se hacía antes"),
    });
    expect(uno(paralizacion, { mgg_comprobantes: [gasto("2026-03-05")] })).toMatchObject({
      monto: 100,
      est: "OK",
    });
  });
});

describe("lo que se observa", () => {
  const PAGO = "Suspensión por falta de pago (R 202.3)";
  const suspensiones = [
    {
      cod: "SU-01",
      causal: "Falta de pago de valorizaciones (R 202.3)",
      f_ini: "2026-03-01",
      f_reinicio: "2026-03-11",
    },
  ] as const;
  // The date lies inside SU-01, so the receipt counts once the suspension lends its period to the
  // document.
  const acreditado = { mgg_comprobantes: [gasto("2026-03-05")] };
  // Each row gives a name, the changes to the document, the tables and a piece of the expected
  // text. The mismatch row also shows that stored citations are turned into those of the regime.
  it.each<[string, object, Tablas, string]>([
    ["sin código", { cod: null }, {}, "Falta: N° del documento"],
    ["sin ampliación", { amp: "AP-09" }, {}, "Revisar: indique la ampliación (AP)"],
    [
      "sin aprobar",
      {},
      { ampliaciones: [{ ...AP, estado: "En trámite" }] },
      "Revisar: sin ampliación aprobada",
    ],
    ["con más días", { dias: 31 }, {}, "Revisar: los días (31) superan los aprobados en AP-01 (30)"],
    [
      "por un adicional con gastos propios",
      {},
      {
        ampliaciones: [{ ...AP, causal: "b) Prestación adicional", vinculado: "AD-01" }],
        modif_docs: [{ cod: "AD-01", gg_monto: 5 }],
      },
      "Sin mayores gastos generales: la ampliación es para un adicional",
    ],
    ["sin índices", { ip: null }, {}, "Falta: Ip e Io (IU 39); use «Completar IU 39»"],
    [
      "la suspensión da sus días y su período",
      { origen: PAGO, amp: "SU-01" },
      { suspensiones, ...acreditado },
      "OK",
    ],
    [
      "con otra causal",
      { origen: "Suspensión de mutuo acuerdo (R 202.1)", amp: "SU-01" },
      { suspensiones, ...acreditado },
      "Revisar: el origen (Suspensión de mutuo acuerdo (RLCE 142.7)) no es la causal de la suspensión SU-01 (Falta de pago de valorizaciones (RLCE 178.5))",
    ],
  ])("%s", (_, mgg, tablas, est) => {
    expect(uno(mgg, tablas).est).toContain(est);
  });

  it("dos documentos no pagan los mismos días", () => {
    const est =
      "Revisar: la suma acumulada de días (40) de los documentos vinculados a AP-01 supera los días aprobados (30)";
    // Each document alone stays under the 30 approved days; only the sum of 40 exceeds them, and
    // both must carry the notice, not just the second.
    const documentos = calcular([
      { ...MGG, dias: 20 },
      { ...MGG, id: "m2", cod: "MGG-02", dias: 20 },
    ]);
    expect(documentos.map(d => d.est)).toEqual([est, est]);
  });
});

describe("la obra intervenida", () => {
  const INTERVENIDA = {
    estado_obra: "Intervenida",
    interv_causa: "Incumplimiento del contratista",
    interv_fecha: "2026-05-10",
  } as const;
  it("por incumplimiento conserva solo lo aprobado antes", () => {
    const con = (res_fecha: string | null, estado = "Aprobado") =>
      uno({ estado, res_fecha }, {}, INTERVENIDA).monto;
    // Only approval strictly before the intervention date keeps the 126. The same day, a missing
    // date or a document merely presented give 0.
    expect([con("2026-05-09"), con("2026-05-10"), con(null), con("2026-05-09", "Presentado")]).toEqual([
      126, 0, 0, 0,
    ]);
  });

  // A recorded date and a cause of breach are enough even if the work is shown as in progress
  // again. Removing the date in that state, another cause or a private contract turns the loss
  // off.
  it.each<[object, boolean]>([
    [{ regimen: "Ley 32069" }, true],
    [{}, true],
    [{ estado_obra: "En ejecución" }, true],
    [{ estado_obra: "En ejecución", interv_fecha: null }, false],
    [{ interv_causa: "Caso fortuito o fuerza mayor" }, false],
    [{ regimen: "Privado" }, false],
  ])("%o", (campos, incumplimiento) => {
    expect(intervencionDe({ ...INTERVENIDA, ...campos }).incumplimiento).toBe(incumplimiento);
  });

  it("no aprueba documentos, ni los cambia de fecha; los ya aprobados se editan", () => {
    const previo = { ...MGG, estado: "Aprobado", res_fecha: "2026-05-09" };
    const sesion = abrirObra(ctx, {
      proyecto: [{ ...OBRA, ...INTERVENIDA }],
      mgg: [previo, { id: "m2", cod: "MGG-02" }],
    } as Tablas);
    // Returns a function instead of saving at once, because toThrow has to make the call itself.
    const guardar = (fila: { id: string } & Partial<Fila<"mgg">>) => () => sesion.guardarFilas("mgg", [fila]);
    expect(guardar({ id: "m1", sust: "Informe 3" })).not.toThrow();
    expect(guardar({ id: "m1", res_fecha: "2026-05-12" })).toThrow(
      "No se puede aprobar MGG-01: la obra está intervenida económicamente por incumplimiento del contratista desde el 10/05/2026",
    );
    expect(guardar({ id: "m2", estado: "Aprobado", res_fecha: "2026-06-01" })).toThrow(
      "No se puede aprobar MGG-02",
    );
    // A refused save must leave the row untouched, so its state is still null.
    expect(sesion.db.listado("mgg")[1]!.estado).toBeNull();
  });
});

describe("el criterio de reajuste", () => {
  // Under Ley 30225 the chosen option is disregarded and the key is no_aplica; with no option
  // under Ley 32069 the result is "sin", explained as the earlier criterion.
  it.each([
    ["Ley 32069", null, "sin", "criterio anterior"],
    ["Ley 32069", "Con K del mes del gasto al de pago", "kgasto", "(RLGCP 201.2: los conceptos reconocidos"],
    ["Privado", "Con K del mes", "kmes", "(según el contrato)"],
    ["Otro", "Sin reajuste (montos acreditados)", "sin", "Régimen «Otro»: según el contrato"],
    ["Ley 30225", "Con K del mes", "no_aplica", "(RLCE 200)"],
  ])("%s, %s", (regimen, mgg_reaj, clave, texto) => {
    const criterio = criterioReajusteMayores({ regimen, mgg_reaj });
    expect(criterio.clave).toBe(clave);
    expect(criterio.texto).toContain(texto);
  });
});

describe("lo que guardó un cierre", () => {
  // The frozen data travels as JSON text inside the row. Its rate of 0.1 differs from the 0.18 of
  // the project, so a test can tell which one was used.
  const cierre = (per: number, mgg: unknown, estado = "Cerrado") => ({
    per,
    estado,
    bases_fad: JSON.stringify({
      "~par": { "~v": 2, igv: 0.1 },
      "~mayores": { mgg, mcd: [], valorizaciones: [] },
    }),
  });
  it("vale sobre lo que se calcula hoy, también si la fila se borró", () => {
    // Closing 1 replaces the calculated 126 of m1 with 5, and closing 2 brings back m9, which has
    // no row, while its stray 3 is skipped. Closing 3 is open and closing 4 holds broken JSON, so
    // neither changes anything and m2 stays at 126.
    const cierres = [
      cierre(1, [{ id: "m1", monto: 5 }]),
      cierre(2, [{ id: "m9", monto: 7 }, 3]),
      cierre(3, [{ id: "m2", monto: 1 }], "Abierto"),
      { per: 4, estado: "Cerrado", bases_fad: "{" },
    ];
    const montos = calcular([MGG, { ...MGG, id: "m2", cod: "MGG-02" }], { cierres } as Tablas).map(
      ({ id, monto }) => [id, monto],
    );
    expect(montos).toEqual([
      ["m1", 5],
      ["m2", 126],
      ["m9", 7],
    ]);
  });

  it("un documento aprobado en un período cerrado usa los parámetros de ese cierre", () => {
    const sesion = abrirObra(ctx, {
      proyecto: [OBRA],
      cierres: [cierre(1, []), { per: 2, estado: "Cerrado" }],
    } as Tablas);
    // Only period 1 has saved parameters. A closed period without them, a period with no closing
    // and a null period all fall back to the current project.
    expect([1, 2, 3, null].map(per => proyectoEnPeriodo(sesion, per).igv)).toEqual([0.1, 0.18, 0.18, 0.18]);
    expect(mayoresGuardados(sesion)).toEqual({ mgg: [], mcd: [], valorizaciones: [] });
  });
});
