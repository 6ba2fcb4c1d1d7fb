/*
 * Checks the stages that plazosAdicional builds for an additional and the dates on which
 * autorizacionCgr accepts it. Two helpers run the stages under Ley 32069 unless a case overrides
 * the regime, and pick one stage by the start of its name. The cases use fixed dates around
 * weekends and holidays, and pass today's date explicitly, so the results do not depend on the day
 * they run. The closing table follows the Contraloría's authorisation through refusal, approval,
 * document and silence.
 */
import { Habiles } from "@marevia/shared/norma/plazos-habiles";
import { describe, expect, it } from "vitest";
import type { Leible } from "../filas";
import { autorizacionCgr, type OpcionesPlazos, plazosAdicional } from "./incidencia-plazos";

type Registro = Leible<"modif_docs">;

/**
 * The spread comes last so that a case can replace the regime.
 */
const etapas = (registro: Registro, opciones: Partial<OpcionesPlazos> = {}) =>
  plazosAdicional(registro, { regimen: "Ley 32069", ...opciones });
/**
 * Returns the first match, so a longer prefix is needed when two stages begin alike. A missing
 * stage yields undefined and the test fails on reading it.
 */
const etapa = (nombre: string, ...datos: Parameters<typeof etapas>) =>
  etapas(...datos).find(e => e.etapa.startsWith(nombre))!;

describe("las etapas", () => {
  // Five calendar days from 2 March fall on Saturday 7 and move to Monday 9. Fifteen from 14 July
  // fall on the 29th, a national holiday, and move to the 30th. Fifteen working days from 27 March
  // skip Holy Thursday and Friday and end on 21 April.
  it.each([
    ["Informe", { f_necesidad: "2026-03-02" }, "2026-03-09"],
    ["Expediente", { f_necesidad: "2026-07-14" }, "2026-07-30"],
    ["Pronunciamiento de la C", { cgr_sol: "2026-03-27" }, "2026-04-21"],
  ])("%s de %j vence el %s", (nombre, registro, vence) => expect(etapa(nombre, registro).vence).toBe(vence));

  it.each([
    ["Entidad", "Ley 32069", ["Informe", "Expediente", "Opinión", "Resolución"]],
    ["Supervisor", "Ley 32069", ["Informe", "Expediente", "Resolución"]],
    [
      "Supervisor",
      "Ley 30225",
      ["Informe", "Expediente", "Pronunciamiento", "Resolución", "Pronunciamiento"],
    ],
    ["Contratista", "Privado", ["Informe", "Expediente", "Pronunciamiento", "Resolución"]],
  ])("elaborado por %s, %s", (elabora, regimen, esperadas) => {
    // Private works also ask for the Contraloría here, to prove that its stages stay out anyway.
    // The Ley 30225 case says Supervisor and still gets the contractor's stages.
    const requiereCgr = regimen !== "Ley 32069";
    const nombres = etapas({ elabora }, { regimen, requiereCgr }).map(e => e.etapa.split(" ")[0]);
    expect(nombres).toEqual(esperadas);
  });

  it("la prórroga del expediente depende de la ley", () => {
    // Ten days lengthen the period to 25 under Ley 32069, from 2 to 27 March, and are flagged as
    // below the minimum. Under Ley 30225 they are ignored and it ends on the 17th.
    const registro = { f_necesidad: "2026-03-02", prorroga_dias: 10 };
    expect(etapa("Expediente", registro)).toMatchObject({
      plazo: "15 días + 10 de prórroga",
      vence: "2026-03-27",
      est: expect.stringContaining("quince días como mínimo"),
    });
    expect(etapa("Expediente", registro, { regimen: "Ley 30225" })).toMatchObject({
      plazo: "15 días (sin prórroga)",
      vence: "2026-03-17",
      est: expect.stringContaining("no prevé prórroga"),
    });
  });

  it("dice lo que tardó, lo que venció y lo que no cuadra", () => {
    // The report took 10 days against a deadline of the 9th, and the file is dated one day before
    // the need arose.
    const registro = { f_necesidad: "2026-03-02", f_informe_sup: "2026-03-12", f_presenta: "2026-03-01" };
    expect(etapas(registro).map(({ dias, est }) => [dias, est])).toEqual([
      [10, "Aviso: 10 días, más que el plazo (vencía el 09/03/2026)"],
      [-1, "Revisar: la fecha es anterior a la de la etapa previa"],
      [null, ""],
      [null, ""],
    ]);
    // The deadline day itself is still in time; silence counts from the next day.
    const solicitada = { cgr_sol: "2026-03-27" };
    expect(etapa("Pronunciamiento", solicitada, { hoy: "2026-04-21" }).est).toBe("");
    expect(etapa("Pronunciamiento", solicitada, { hoy: "2026-04-22" }).est).toContain("sin pronunciamiento");
    const anticipado = { ...solicitada, cgr_res: "Silencio positivo" };
    expect(etapa("Pronunciamiento", anticipado, { hoy: "2026-04-21" }).est).toContain("antes de que venza");
  });

  it("una obra privada sigue su contrato", () => {
    for (const { plazo, vence, cita } of etapas({ f_necesidad: "2026-03-02" }, { regimen: "Privado" }))
      expect([plazo, vence, cita]).toEqual(["según contrato", "", "según contrato"]);
  });
});

const SOLICITADA = { cgr_sol: "2026-03-27" };
// An empty reason stands for a valid authorisation. The third case has no result registered:
// silence takes effect on its own once the deadline has passed.
it.each<[Registro, string, string]>([
  [{}, "2026-04-22", "(no hay autorización registrada)"],
  [SOLICITADA, "2026-04-21", "(solicitada el 27/03/2026; el plazo de 15 días hábiles vence el 21/04/2026)"],
  [SOLICITADA, "2026-04-22", ""],
  [{ ...SOLICITADA, cgr_res: "No autoriza" }, "2026-12-01", "(la Contraloría no lo autorizó)"],
  [{ cgr_res: "Autoriza", cgr_resp: "2026-04-10" }, "2026-04-09", "(autorizado desde el 10/04/2026)"],
  [{ cgr_res: "Autoriza" }, "2026-04-09", ""],
  [{ cgr_doc: "R-1", cgr_fecha: "2026-04-10" }, "2026-04-10", ""],
])("con %j, el %s: %s", (registro, fecha, motivo) =>
  expect(autorizacionCgr(registro, fecha, new Habiles())).toEqual({ ok: motivo === "", motivo }),
);
