/*
 * Checks the deadlines of the liquidation procedure, consent by expiry, the comparison table and
 * the notices derived from them, against small works built in memory of fixed dates. Most cases go
 * through abrir, which writes a project and one procedure row into an empty work, and then call
 * the service with an explicit "today", so results do not depend on the clock. The comparison and
 * supervision cases use cerrarObra instead, which needs the context opened before the suite and
 * whose folder is deleted at the end. The engine result r is shared by the abrir cases, while each
 * case gets its own session.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarObra, HOY } from "../../puente/obra-cerrada-de-prueba";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { comparativoLiquidacion } from "./liquidacion-comparativo";
import { tramiteLiquidacion } from "./liquidacion-contrato";
import { controlesLiquidacion } from "./liquidacion-controles";
import { operarLiquidacion } from "./liquidacion-operar";

type Campos = Parameters<typeof escribir>[2];

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const r = resultadoDePrueba();

/**
 * The project fields are spread after the defaults, so a case can replace the regime, as the
 * private ones do with "Privado". Extra tables are written last, and each list of rows goes in
 * with a single call.
 */
function abrir(proyecto: Campos, tramite: Campos, tablas: Readonly<Record<string, readonly Campos[]>> = {}) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069", ...proyecto });
  escribir(sesion, "liquidacion_tramite", tramite);
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  return sesion;
}

describe("los plazos del trámite", () => {
  const DE_30225 = { regimen: "Ley 30225" };
  const OBSERVADA = { f_pronuncia: "2025-06-02", resultado: "Observada" };
  // Each case gives a title, project fields, procedure fields and the expected part of the result.
  // With a term of 450, a tenth is 45 and the minimum of 60 days wins, giving 2025-05-02; with
  // 901, a tenth rounds up to 91 days and gives 2025-06-02. Counting 60 days from 2025-04-01 lands
  // on Saturday 2025-05-31, so the deadline moves to Monday 2025-06-02.
  it.each<[string, Campos, Campos, object]>([
    [
      "30 días para presentarla; si el último no es hábil, el siguiente",
      {},
      {},
      { limPresenta: "2025-04-02" },
    ],
    ["Ley 30225: 60 días", { ...DE_30225, plazo: 450 }, {}, { limPresenta: "2025-05-02" }],
    ["o un décimo del plazo, si es más", { ...DE_30225, plazo: 901 }, {}, { limPresenta: "2025-06-02" }],
    ["60 para pronunciarse", DE_30225, { f_presenta: "2025-04-01" }, { limPronuncia: "2025-06-02" }],
    [
      "15 si la elaboró la entidad",
      DE_30225,
      { f_presenta: "2025-04-01", elaboro: "Entidad (por omisión del contratista)" },
      { limPronuncia: "2025-04-16" },
    ],
    ["10 días hábiles para el pago", {}, { f_consentida: "2025-05-02" }, { limPago: "2025-05-16" }],
    [
      "una obra privada solo tiene el de respuesta",
      { regimen: "Privado" },
      { ...OBSERVADA, f_presenta: "2025-04-01", f_consentida: "2025-05-02" },
      { limPresenta: null, limPronuncia: null, limPago: null, limResponde: "2025-06-17", faltan: [] },
    ],
  ])("%s", (_, proyecto, tramite, plazos) => {
    // A start date in the procedure row takes precedence over the date of reception, so these
    // cases need no reception data.
    const sesion = abrir(proyecto, { f_inicio: "2025-03-03", ...tramite });
    expect(tramiteLiquidacion(sesion, r, "2025-07-01")).toMatchObject(plazos);
  });

  it("la garantía debe llegar al consentimiento; la retención la reemplaza", () => {
    const faltan = (proyecto: Campos, vence: string | null) =>
      tramiteLiquidacion(
        abrir(
          proyecto,
          { f_inicio: "2025-03-03" },
          {
            garantias: [{ tipo: "Fiel cumplimiento", numero: "G-1", vence }],
            entregables: [{ tipo: "Plano post construcción" }, { tipo: "Memoria descriptiva valorizada" }],
          },
        ),
        r,
        "2025-04-01",
      ).faltan;
    // Nothing has been presented, so the consent date is estimated: 30 days from 2025-03-03 give
    // 2025-04-02, and 50 more give 2025-05-22. A guarantee expiring that very day is enough; one
    // day earlier, or with no expiry date, it is reported as lacking.
    expect(faltan({}, "2025-05-22")).toEqual([]);
    expect(faltan({}, "2025-05-21")).toHaveLength(1);
    expect(faltan({}, null)).toHaveLength(1);
    expect(faltan({ ret: 0.1, ret_modo: "Garantía prorrateada (Ley 32069)" }, null)).toEqual([]);
  });
});

describe("el consentimiento por vencimiento del plazo", () => {
  // Presented on 2025-04-01 plus the 50 days of Ley 32069. The limit day still belongs to the
  // entity, so consent is refused on this date and accepted from 2025-05-22.
  const VENCE = "2025-05-21";
  const preparar = (estado: string) =>
    abrir({}, { f_inicio: "2025-03-03", f_presenta: "2025-04-01", estado });
  const consentir = (sesion: ReturnType<typeof obraVacia>, hoy: string, confirmado = true) =>
    operarLiquidacion(sesion, r, hoy, { op: "consentir", confirmado });

  // The second value is the state expected after consenting: a liquidation already paid must not
  // go back to "Consentida".
  it.each([
    ["Presentada", "Consentida"],
    ["Pagada", "Pagada"],
  ])("se registra una sola vez, y una liquidación %s queda %s", (antes, despues) => {
    const sesion = preparar(antes);
    expect(consentir(sesion, VENCE)).toMatchObject({
      mensaje: "No hay un plazo de pronunciamiento vencido.",
    });
    // Without confirmation nothing may be written; otherwise the confirmed call that follows would
    // find the consent date already filled in and be refused.
    expect(consentir(sesion, "2025-05-22", false)).toMatchObject({ ok: false });
    expect(consentir(sesion, "2025-05-22")).toMatchObject({ mensaje: "Liquidación consentida." });
    const fila = sesion.db.listado("liquidacion_tramite")[0]!;
    expect(fila).toMatchObject({ f_consentida: "2025-05-22", estado: despues, resultado: "Consentida" });
    // Once the consent date is stored there is no expired term pending, so a later call gets the
    // same refusal as an early one and the first date stays.
    expect(consentir(sesion, "2025-08-01")).toMatchObject({
      mensaje: "No hay un plazo de pronunciamiento vencido.",
    });
    const avisos = controlesLiquidacion(sesion, r, "2025-08-01").map(({ comprobacion }) => comprobacion);
    expect(avisos.join()).not.toContain("Registre la fecha de consentimiento");
  });
});

describe("el comparativo", () => {
  const otro = (monto: number) =>
    ({ concepto: "Otro", a_favor: "Contratista", monto, igv: "Sí", doc: `C-${monto}` }) as const;

  // Both concepts are called "Otro" and differ in amount and document, so matching rows by name
  // alone would give both the same amount.
  it("dos conceptos con el mismo nombre conservan cada uno su importe, también el que se agrega después", () => {
    const { sesion, r: resultado } = cerrarObra(ctx, { liq_conceptos: [otro(1000), otro(5000)] }, 1);
    const precargar = () =>
      operarLiquidacion(sesion, resultado(), HOY, { op: "precargarComparativo", confirmado: true });
    const otros = () =>
      comparativoLiquidacion(sesion, resultado(), HOY)
        .filas.filter(({ concepto }) => concepto === "Otro")
        .map(({ programa, contratista }) => [programa, contratista]);
    precargar();
    expect(otros()).toEqual([
      [1000, 1000],
      [5000, 5000],
    ]);
    expect(precargar()).toEqual({
      ok: true,
      mensaje: "El comparativo ya tiene todos los conceptos del F-01.",
    });
    // Preloading again adds just the concept that has no row yet. The new 70 goes to the end, and
    // the earlier rows are not duplicated.
    sesion.guardarFilas("liq_conceptos", [otro(70)]);
    expect(precargar()).toEqual({ ok: true, mensaje: "1 conceptos agregados." });
    expect(otros().at(-1)).toEqual([70, 70]);
  });

  it("en la obra privada reconoce el concepto que se guardó nombrando a la entidad", () => {
    const concepto = "Utilidad por resolución imputable a la entidad (R 123.5)";
    const { sesion, r: resultado } = cerrarObra(ctx, { liq_conceptos: [{ ...otro(100), concepto }] }, 1);
    sesion.guardarFilas("liq_comparativo", [
      { concepto: "Utilidad por resolución imputable a la entidad (según contrato)", contratista: 100 },
    ]);
    // The array must match in length too, so this also proves that the two wordings end up in one
    // row instead of one for the concept and another for the saved comparison.
    expect(comparativoLiquidacion(sesion, resultado(), HOY).filas).toMatchObject([{ programa: 100 }]);
  });
});

it("el mayor costo de la supervisión se pide solo por los días que se cobran", () => {
  const avisos = (dias_mora_rec: number) => {
    const { sesion, r: resultado } = cerrarObra(
      ctx,
      { proyecto: [{ regimen: "Ley 32069", dias_mora_rec }] },
      1,
    );
    // The filter relies on words from the supervision notice of the F-01 controls; if that message
    // is reworded, this text has to change with it.
    return controlesLiquidacion(sesion, resultado(), HOY).filter(({ comprobacion: texto }) =>
      texto.includes("costo diario"),
    );
  };
  expect(avisos(3)).toEqual([]);
});

it("una obra privada no recibe los avisos del trámite público", () => {
  const sesion = abrir({ regimen: "Privado" }, { f_inicio: "2025-03-03", f_presenta: "2025-04-01" });
  expect(controlesLiquidacion(sesion, r, "2026-01-01")).toEqual([]);
});

// The earlier row counts as unfinished while it has no result, pronouncement or consent. In the
// first case it joins the current one and the notice says "2 filas"; in the second it was
// observed, so it is left as history.
it.each([
  ["dos personas iniciaron el trámite a la vez", {}, ["2 filas"]],
  ["la anterior se observó: es su historia", { f_pronuncia: "2025-05-02", resultado: "Observada" }, []],
])("%s", (_, anterior, avisos) => {
  // The private regime leaves out the notices of the public procedure, which lets the test compare
  // the complete list.
  const sesion = abrir({ regimen: "Privado" }, { f_inicio: "2025-03-03", ...anterior });
  escribir(sesion, "liquidacion_tramite", { f_presenta: "2025-04-10" });
  const textos = controlesLiquidacion(sesion, r, "2025-04-11").map(({ comprobacion }) => comprobacion);
  expect(textos).toEqual(avisos.map(aviso => expect.stringContaining(aviso)));
});
