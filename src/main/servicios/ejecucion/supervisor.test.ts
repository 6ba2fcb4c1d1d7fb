/*
 * Checks the supervisor's work on a valorization: reviewing the items, writing the period's report
 * and applying the result to the procedure. Tests prepare rows in a small work, act through
 * operarSupervisor and read the outcome through vistaSupervisor or straight from the tables. The
 * amounts come from the two items of period 1, A and B. Each test opens its own work, and the date
 * of the day is fixed because the deadlines depend on it.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { cerrarObra } from "../../puente/obra-cerrada-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { calcular, escribir } from "../presupuesto-de-prueba";
import { controlesSupervisor, operarSupervisor, vistaSupervisor } from "./supervisor";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const HOY = "2024-04-30";
/** En el período 1, 30 unidades de A a 50.00 y 33.333 de B a 33.33; en el 2, 40 y 66.667. */
const abrir = (proyecto: object = {}) =>
  abrirObra(ctx, { proyecto: [{ regimen: "Ley 32069", ...proyecto }] });
const ver = (sesion: ObraSesion) => vistaSupervisor(sesion, calcular(sesion), HOY);
/**
 * Calculates again before each operation, so it sees the rows that the test has just written.
 */
const operar = (sesion: ObraSesion, op: string, datos: object = {}) =>
  operarSupervisor(sesion, calcular(sesion), HOY, { op, ...datos });
/**
 * Writes the review straight to its table for period 1, skipping operarSupervisor, so a test can
 * set up any mix of state and quantity.
 */
const revisar = (sesion: ObraSesion, par: string, revision: object) =>
  sesion.guardarFilas("sup_revision", [{ per: 1, par, ...revision }], "Revisar");

describe("lo que se verifica de cada partida", () => {
  it("lo observado es lo que el residente valorizó de más", () => {
    const sesion = abrir();
    // A was claimed at 30 × 50.00 = 1,500 and verified at 20 × 50.00 = 1,000, so 500 are observed.
    // B was claimed at 33.333 × 33.33 = 1,110.99 and verified at 40 × 33.33 = 1,333.20, a
    // difference of −222.21.
    revisar(sesion, "A", { estado: "Observada", cant_verif: 20 });
    revisar(sesion, "B", { estado: "Ajustada", cant_verif: 40 });
    const v = ver(sesion);
    expect(v.lineas.map(({ cod, monto, montoVerif, dif }) => [cod, monto, montoVerif, dif])).toEqual([
      ["A", 1500, 1000, 500],
      ["B", 1110.99, 1333.2, -222.21],
    ]);
    // The conforming cost is 1,000 + 1,110.99 = 2,110.99: B counts for what the resident claimed,
    // not for the higher verified amount. Its −222.21 does not reduce the 500 observed in A
    // either.
    expect([v.cd, v.cdConforme, v.cdObservado, v.porRevisar]).toEqual([2610.99, 2110.99, 500, 0]);
    // 500.00 con los gastos, la utilidad, el reajuste y el IGV del período.
    expect(v.observadoNeto).toBeCloseTo((500 * v.neto!) / 2610.99, 2);
  });

  it("la conforme sin metrado toma el del residente; la observada sin él no observa nada", () => {
    const sesion = abrir();
    revisar(sesion, "A", { estado: "Conforme" });
    revisar(sesion, "B", { estado: "Observada" });
    // A conforms for its full 1,500 without a verified quantity. B counts as reviewed, so nothing
    // is pending, but without a quantity there is no amount to observe.
    expect(ver(sesion)).toMatchObject({ cdConforme: 1500, cdObservado: 0, porRevisar: 0 });
  });

  it("la que se dio por conforme con un metrado que después cambia es una ajustada", () => {
    const sesion = abrir();
    operar(sesion, "conforme");
    // The conforme operation had stored 30 as the verified quantity of A. Only the quantity
    // changes here, not the state, and the view alone turns A into adjusted, with (30 − 20) ×
    // 50.00 = 500 observed.
    revisar(sesion, "A", { cant_verif: 20 });
    expect(ver(sesion)).toMatchObject({
      lineas: [{ estado: "Ajustada", dif: 500 }, { estado: "Conforme" }],
      cdObservado: 500,
    });
  });

  it("una cantidad anotada no observa nada hasta elegir la revisión", () => {
    const sesion = abrir();
    revisar(sesion, "A", { cant_verif: 20 });
    // Both items are still pending: a quantity without a chosen state adds nothing to the
    // conforming or the observed cost.
    expect(ver(sesion)).toMatchObject({ cdConforme: 0, cdObservado: 0, porRevisar: 2 });
  });

  it("lo que se ejecutó antes de aprobarse se revisa en el mes que lo paga", () => {
    // 130 unidades de A con 100 contratadas: las otras 30 se aprueban en abril, con 100 de B.
    const avance = {
      ref: "A",
      fecha: "2024-03-20",
      par: "A",
      cant: 130,
      estado: "Aprobado",
      doc: "Planilla",
    };
    const mayor = {
      num: "MM-1",
      doc: "MM-1",
      tipo: "Mayor metrado",
      par: "A",
      cant: 30,
      fecha: "2024-03-05",
    };
    const tablas = {
      proyecto: [{ regimen: "Ley 32069" }],
      avances: [avance, { ...avance, ref: "B", fecha: "2024-04-20", par: "B", cant: 100 }],
      modif_docs: [{ cod: "MM-1", tipo: "Mayor metrado", as_aut: "12" }],
      modificaciones: [{ ...mayor, estado: "Autorizado" }],
    };
    // Period 1 is closed while the extra quantity is authorized but not yet approved, so the 30
    // units over the contract are still to be paid.
    const { sesion } = cerrarObra(ctx, tablas as Tablas, 1);
    const { id } = sesion.db.listado("modificaciones")[0]!;
    // The approval is dated in April, and the cut-off then moves to period 2, the month that has
    // to pay those 30 units.
    sesion.guardarFilas("modificaciones", [{ id, estado: "Aprobado", fecha: "2024-04-05" }]);
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
    operar(sesion, "conforme");
    const { lineas, cd, cdConforme } = ver(sesion);
    // Period 2 has two lines: 30 × 50.00 = 1,500 of A, executed in March, and 100 × 33.33 = 3,333
    // of B, which make 4,833. All of it is marked as conforming, and no control is left to report.
    expect([lineas.length, cd, cdConforme]).toEqual([2, 4833, 4833]);
    expect(controlesSupervisor(sesion, calcular(sesion), HOY)).toEqual([]);
  });

  it("se marcan conformes las del período nombrado, aunque el de corte sea otro", () => {
    const sesion = abrir({ corte: 2 });
    // The cut-off is 2, but the operation names period 1. The rows saved must carry period 1 and
    // its quantities, 30 and 33.333, not the 40 and 66.667 of period 2.
    const { mensaje } = operar(sesion, "conforme", { per: 1 }) as { mensaje: string };
    expect(mensaje).toBe("2 partidas marcadas como conformes con el metrado del residente.");
    const guardadas = sesion.db
      .listado("sup_revision")
      .map(({ per, par, cant_verif }) => [per, par, cant_verif]);
    expect(guardadas).toEqual([
      [1, "A", 30],
      [1, "B", 33.333],
    ]);
  });
});

describe("el informe del período", () => {
  it("varias filas se leen como una, y se juntan al conciliar", () => {
    const sesion = abrir();
    escribir(
      sesion,
      "sup_informe",
      { per: 1, f_informe: "2024-04-04", calidad: "Sin novedad", checklist: '{"fotos":true,"planos":true}' },
      { per: 1, f_informe: "2024-04-05", calidad: "Falta un ensayo", checklist: '{"fotos":false}' },
    );
    const v = ver(sesion);
    // duplicados counts the surplus rows, so two rows give 1. The photos are unmarked because the
    // rows disagree, while the drawings keep the mark that just one row has.
    expect(v).toMatchObject({ duplicados: 1, checklist: { fotos: false, planos: true } });
    expect(v.informe).toMatchObject({ f_informe: "2024-04-05", calidad: "Sin novedad\n\nFalta un ensayo" });
    // The date that is not shown is kept in the observations, together with the disagreement in
    // the checklist.
    expect(v.informe!.obs).toMatch(
      /valores distintos\. Fecha del informe: 04\/04\/2024 \/ 05\/04\/2024; Lista de control: había respuestas/,
    );
    // While the rows remain separate, the repeated report is the first of the supervisor's
    // controls.
    expect(controlesSupervisor(sesion, calcular(sesion), HOY)[0]).toMatchObject({
      resultado: 2,
      criterio: "1",
    });
    // Until now the rows were merged only for reading; conciliar writes the merge and leaves a
    // single row in the table.
    operar(sesion, "conciliar");
    expect(sesion.db.listado("sup_informe")).toMatchObject([{ f_informe: "2024-04-05" }]);
  });

  it("marca una comprobación y no guarda un campo que no es suyo", () => {
    const sesion = abrir();
    operar(sesion, "marcar", { clave: "fotos", valor: true });
    expect(ver(sesion).checklist).toEqual({ fotos: true });
    expect(() => operar(sesion, "marcar", { clave: "otra" })).toThrow("Ítem de control desconocido.");
    // Period 3 would be valid in itself. It is refused because the period may not come among the
    // fields, where it could move the report to another month.
    expect(() => operar(sesion, "guardar", { campos: { per: 3 } })).toThrow("Revise los campos del informe");
    expect(() => operar(sesion, "guardar", { per: 61 })).toThrow("Elija un período válido");
  });

  // With no presentation date, the first regime has no deadline to show, while the second already
  // has one that has passed by the fixed day. A private work shows a dash even when it was
  // presented.
  it.each([
    ["Ley 32069", {}, "La valorización no tiene fecha de presentación"],
    ["Ley 32069", { f_presenta: "2024-04-26" }, "Vence el 02/05/2024"],
    ["Ley 30225", {}, "Vencido el 08/04/2024"],
    ["Privado", { f_presenta: "2024-04-26" }, "—"],
  ])("su plazo con %s %j: %s", (regimen, tramite, estado) => {
    const sesion = abrir({ regimen });
    escribir(sesion, "val_estado", { per: 1, ...tramite });
    expect(ver(sesion).plazo.estado).toBe(estado);
  });
});

describe("al aplicarlo al trámite", () => {
  // Leaves everything that aplicar demands: both items reviewed and a dated report. With 20 units
  // verified in A, 10 are observed; passing 30 leaves nothing observed.
  function revisada(proyecto: object = {}, cant_verif = 20) {
    const sesion = abrir(proyecto);
    revisar(sesion, "A", { estado: "Observada", cant_verif });
    revisar(sesion, "B", { estado: "Conforme" });
    escribir(sesion, "sup_informe", { per: 1, f_informe: "2024-04-05" });
    return sesion;
  }
  // Gives undefined when the procedure has no row yet, which a later test uses to check that
  // nothing was written.
  const tramite = (sesion: ObraSesion) => sesion.db.listado("val_estado")[0];

  it("la valorización presentada pasa a observada con su monto", () => {
    const sesion = revisada();
    escribir(sesion, "val_estado", { per: 1, estado: "Presentada" });
    // Without confirmado the operation just returns the question to ask, and the line after it
    // checks that the observed amount is still null in the table.
    expect(operar(sesion, "aplicar")).toMatchObject({
      ok: false,
      confirmar: expect.stringContaining("(RLGCP 210.3 y 210.4)"),
    });
    expect(tramite(sesion)!.observado).toBeNull();
    operar(sesion, "aplicar", { confirmado: true });
    // What is recorded is the net observed amount, with the expenses and taxes of the period, and
    // not the 500 of direct cost. The date is copied from the supervisor's report.
    expect(tramite(sesion)).toMatchObject({
      ...{ estado: "Observada", f_informe: "2024-04-05", observado: ver(sesion).observadoNeto },
    });
  });

  it("sin nada observado registra cero y deja el estado", () => {
    const sesion = revisada({}, 30);
    operar(sesion, "aplicar", { confirmado: true });
    // The zero tells that the review was made and found nothing, unlike the null of a procedure
    // not yet applied. The state is not touched.
    expect(tramite(sesion)).toMatchObject({ observado: 0, estado: null });
  });

  it("no da por pagable lo observado mientras falte el neto", () => {
    const sesion = revisada();
    // Without index values the adjustment cannot be calculated, and so neither can the net. The
    // operation has to fail before writing: a row with an observed amount of 0 would say that
    // everything is payable.
    for (const { id } of sesion.db.listado("reajuste_indice"))
      sesion.db.escribir("reajuste_indice", { id, valor: null });
    expect(() => operar(sesion, "aplicar", { confirmado: true })).toThrow(
      "No se puede calcular el monto observado",
    );
    expect(tramite(sesion)).toBeUndefined();
  });

  it("exige la revisión completa y la fecha del informe, que puede estar ya en el trámite", () => {
    const sesion = abrir();
    // The checks go in order: first the pending items, then the date. Here both are missing and
    // the message is about the items.
    expect(() => operar(sesion, "aplicar")).toThrow("Faltan revisar 2 partidas del período.");
    operar(sesion, "conforme");
    expect(() => operar(sesion, "aplicar")).toThrow("Registre la fecha del informe del supervisor.");
    // There is no supervisor's report in this test; the date already in the procedure is enough
    // and is kept.
    escribir(sesion, "val_estado", { per: 1, f_informe: "2024-04-05" });
    expect(operar(sesion, "aplicar", { confirmado: true })).toMatchObject({ ok: true });
    expect(tramite(sesion)).toMatchObject({ f_informe: "2024-04-05", observado: 0 });
  });
});
