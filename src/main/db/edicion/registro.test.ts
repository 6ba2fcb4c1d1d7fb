/*
 * Checks what the register keeps of each write and who is set down as approver. The tests write a
 * row first and then hand the resulting change to anotarCambiosProtegidos, since writing through
 * ObraDb leaves no note by itself; sellarAprobaciones goes the other way and runs before the
 * write. Each test starts from a new work with a project row, Rosa as author and no closed
 * periods, which are added where a case needs them.
 */
import { ahoraLocalIso as ahoraLocal } from "@marevia/shared/texto/hora-local";
import { beforeAll, beforeEach, describe, expect, it, test } from "vitest";
import { ObraDb } from "../filas/obra-db";
import { cargarSql, type MotorSql } from "../filas/sqlite";
import { concederPermiso, fijarAutor } from "./permisos";
import { anotarCambiosProtegidos, sellarAprobaciones } from "./registro";

let motor: MotorSql;
let db: ObraDb;
beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => {
  db = ObraDb.crear(motor, { nodeId: "prueba", appVersion: "1" });
  db.escribir("proyecto", { id: "proyecto", inicio: "2024-01-10", plazo: 90, gg: 0.1, moneda: "PEN" });
  fijarAutor(db, () => ({ usuario: "Rosa", rol: "residente" }));
});

const cerrar = () => db.escribir("cierres", { per: 1, estado: "Cerrado" });
/**
 * Writes the fields given over the stored row and notes the change that comes back. Without como,
 * the action carries no suffix.
 */
const anotar = (tabla: string, fila: Record<string, unknown>, como?: "deshacer") =>
  anotarCambiosProtegidos(db, tabla, [db.escribir(tabla, fila)], { como });
const detalles = () => db.listar("registro").map(f => `${f.accion} | ${f.detalle}`);

test("un parámetro se anota solo con su documento, y el registro dice quién, cuándo y qué", () => {
  // Not noted for lack of a permit, yet it is written: that is why the note expected below starts
  // from 0.15 and not from 0.1.
  anotar("proyecto", { id: "proyecto", gg: 0.15 });
  expect(detalles()).toEqual([]);
  concederPermiso(db, "parametros", { doc: "Adenda 1", motivo: "m" });
  // Three fields change and one note is expected: neither the name nor emptying the currency
  // leaves any.
  anotar("proyecto", { id: "proyecto", gg: 0.2, nombre: "Puente", moneda: null });
  expect(db.listar("registro")).toMatchObject([
    {
      accion: "Cambio de parámetro del contrato",
      fecha: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d[+-]\d\d:\d\d$/),
      per: null,
      usuario: "Rosa",
      rol: "Residente",
      detalle: "Gastos generales (% del costo directo) · proyecto.gg: 0.15 → 0.20 · Adenda 1",
      tabla: "proyecto",
      campo: "gg",
      antes: "0.15",
      despues: "0.20",
      doc: "Adenda 1",
    },
  ]);
});

test("el estado de un documento, con el que se deduce de sus filas", () => {
  db.escribir("modificaciones", { doc: "AD-01", estado: "Aprobado" });
  // Created with its state blank, so it leaves no note, although its state is deduced as
  // "Aprobado" from the modification above.
  anotar("modif_docs", { id: "a", cod: "AD-01" });
  // Its own state now says what was already deduced, so nothing has changed for the register.
  anotar("modif_docs", { id: "a", estado: "Aprobado" });
  expect(detalles()).toEqual([]);
  anotar("modif_docs", { id: "a", estado: "Anulado", motivo_anula: "Laudo", resolucion: "R-9" });
  // The deletion takes its document, R-9, from the row as it was. It gives no reason, because that
  // goes only with the change to "Anulado".
  const borrado = db.borrar("modif_docs", "a")!;
  anotarCambiosProtegidos(db, "modif_docs", [borrado], { como: "rehacer" });
  const accion = "Documentos de modificación: cambio de estado";
  expect(detalles()).toEqual([
    `${accion} | AD-01 · modif_docs.estado: Aprobado → Anulado · R-9 · Motivo: Laudo`,
    `${accion} (rehacer) | AD-01 · modif_docs.estado: Anulado → (borrada) · R-9`,
  ]);
});

test("penalidades: alta, cambio y su reversión", () => {
  anotar("penalidades", { id: "p", tipo: "Mora", supuesto: "Atraso", monto: 100, per: 2, doc: "C-1" });
  // Two fields change, but only the amount gets a note; the new supuesto shows in the name of the
  // penalty.
  anotar("penalidades", { id: "p", monto: 120.5, supuesto: "Retraso" });
  // A reversal is noted as one more change, with its suffix, and does not remove the earlier note.
  anotar("penalidades", { id: "p", monto: 100 }, "deshacer");
  expect(detalles()).toEqual([
    "Penalidad registrada | Penalidad Mora (Atraso) · penalidades.monto: (vacío) → 100 · C-1",
    "Penalidad cambiada | Penalidad Mora (Retraso) · penalidades.monto: 100 → 120.50 · C-1",
    "Penalidad cambiada (deshacer) | Penalidad Mora (Retraso) · penalidades.monto: 120.50 → 100 · C-1",
  ]);
});

// The single note of a creation or a removal falls on valor here, once with the before side empty
// and once with the after side empty.
test("una penalidad en UIT se anota con su valor: no tiene monto escrito", () => {
  anotar("penalidades", { id: "p", tipo: "Otra", formula: "UIT × cantidad", valor: 0.5, per: 2 });
  anotarCambiosProtegidos(db, "penalidades", [db.borrar("penalidades", "p")!]);
  expect(db.listar("registro").map(f => [f.campo, f.antes, f.despues])).toEqual([
    ["valor", "(vacío)", "0.50"],
    ["valor", "0.50", "(vacío)"],
  ]);
});

describe("con períodos cerrados", () => {
  beforeEach(() => void cerrar());

  test("lo cambiado con documento: los campos vigilados y los que sin él no se admitían", () => {
    db.escribir("contrato", { id: "c", cod: "01", desc: "Zanja", pu: 5, origen: "Base", acta: "1" });
    concederPermiso(db, "parametros", { doc: "Adenda 1", motivo: "m" });
    // Neither field is watched, and the closing rules would admit the change without a document,
    // so the permit leaves no trace.
    anotar("contrato", { id: "c", desc: "Zanja 2", acta: "2" });
    expect(detalles()).toEqual([]);
    // Changing pu is what the closing rules reject, so fecha is noted as well, although it is not
    // a watched field.
    anotar("contrato", { id: "c", pu: 6, fecha: "2024-02-01" });
    expect(detalles()).toEqual([
      "Contrato: cambio con documento | 01 · contrato.pu: 5 → 6 · Adenda 1",
      "Contrato: cambio con documento | 01 · contrato.fecha: (vacío) → 2024-02-01 · Adenda 1",
    ]);
  });

  // The new index in period 1 leaves three notes, for num, per and valor; the same index in period
  // 2, still open, leaves none. In the monomial, ord changes too but only iam is noted.
  it.each<[string, Record<string, unknown>, string[]]>([
    ["proyecto", { id: "proyecto", obra_atrasada: "Sí" }, ["Hecho de la obra con períodos cerrados"]],
    [
      "reajuste_indice",
      { num: 1, per: 1, valor: 5 },
      Array(3).fill("Reajuste: índice de un período cerrado"),
    ],
    ["reajuste_indice", { num: 1, per: 2, valor: 5 }, []],
    [
      "reajuste_monomio",
      { id: "m", iam: 5, ord: 9 },
      ["Reajuste: dato del monomio completado con períodos cerrados"],
    ],
    ["partidas", { cod: "01" }, []],
  ])("sin documento: %s %o", (tabla, fila, acciones) => {
    // The monomial must exist beforehand: its case expects an edit, and creating it would leave no
    // note.
    db.escribir("reajuste_monomio", { id: "m", num: 1 });
    anotar(tabla, fila);
    expect(db.listar("registro").map(f => f.accion)).toEqual(acciones);
  });

  test("un índice dice de qué monomio y de qué fórmula es", () => {
    // Both monomials share number 3, so only the formula tells which one the index belongs to.
    for (const formula of [null, "AD-01"]) {
      db.escribir("reajuste_monomio", { num: 3, elem: "Cemento", formula });
      anotar("reajuste_indice", { num: 3, per: 1, valor: 5, formula });
    }
    // Each new index also leaves notes for its other fields; one per index is enough to compare
    // the names.
    const quienes = detalles().filter(detalle => detalle.includes(".valor:"));
    expect(quienes).toEqual([
      "Reajuste: índice de un período cerrado | Cemento · reajuste_indice.valor: (vacío) → 5",
      "Reajuste: índice de un período cerrado | Adicional AD-01, Cemento · reajuste_indice.valor: (vacío) → 5",
    ]);
  });

  test("el programa, con las actualizaciones que lo amparan", () => {
    db.escribir("programa_version", { cod: "V2", estado: "Borrador", doc: "AP-01" });
    // The two rows are noted in one call, which is why a single note with "2 filas" is expected
    // and not one per row.
    const tramos = ["01", "02"].map(par => db.escribir("programa", { par, ini: 1 }));
    anotarCambiosProtegidos(db, "programa", tramos);
    expect(detalles()).toEqual([
      "Programa: cambio con cierres | Actualización V2 · programa.tramos: (vacío) → 2 filas · V2 · AP-01",
    ]);
  });
});

test("quien aprueba lo pone el programa, no la página", () => {
  const sellar = (tabla: string, fila: Record<string, unknown>) => {
    // Corrects the row it receives in place, so it has to run before that same object is written.
    sellarAprobaciones(db, tabla, [fila]);
    return db.escribir(tabla, fila).despues;
  };
  const rosa = { aprob_por: "Rosa", aprob_rol: "Residente" };
  // The name sent with a draft is discarded: nobody has approved it yet.
  expect(sellar("mgg", { id: "a", estado: "Borrador", aprob_por: "Otro" })).toMatchObject({
    aprob_por: null,
  });
  expect(sellar("mgg", { id: "a", estado: "Aprobado" })).toMatchObject(rosa);
  fijarAutor(db, () => ({ usuario: "Luis" }));
  // Luis edits a row that is already approved: the approval stays with Rosa, and the name sent is
  // ignored again.
  expect(sellar("mgg", { id: "a", sust: "x", aprob_por: "Otro" })).toMatchObject(rosa);
  // Leaving the approved state clears both the name and the role.
  expect(sellar("mgg", { id: "a", estado: "Observado" })).toMatchObject({ aprob_por: null, aprob_rol: null });
  // A penalty is sealed without having a state. Luis comes with no role and the work has none
  // stored, so he is set down as "Propietario".
  expect(sellar("penalidades", { monto: 5 })).toMatchObject({ aprob_por: "Luis", aprob_rol: "Propietario" });
});

test("la hora local lleva su desfase y vuelve al mismo instante", () => {
  // The instant has whole seconds because the text carries no fraction; with milliseconds it would
  // not come back the same.
  const instante = Date.UTC(2026, 2, 1, 4, 30, 5);
  expect(Date.parse(ahoraLocal(instante))).toBe(instante);
});
