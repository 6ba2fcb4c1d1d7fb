/*
 * These tests check that rows sharing a natural key end up as one, against an in-memory database
 * created afresh for each test. They first pin down what counts as the same key, then follow it
 * through the writer that merges new rows, the cleanup run on opening and the warning for rows
 * typed by hand. The writer cases depend on call order, because one writer keeps its key index
 * between calls.
 */
import { claveUnicaFila } from "@marevia/shared/catalogo/claves-unicas";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ObraDb } from "../filas/obra-db";
import { cargarSql, type MotorSql } from "../filas/sqlite";
import { avisosDeRepetidas, escritorConClaveUnica, limpiarDuplicadosUnicos } from "./claves-unicas";

let motor: MotorSql;
let db: ObraDb;
beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => void (db = ObraDb.crear(motor, { nodeId: "n", appVersion: "1" })));

describe("clave natural", () => {
  // Keys compare normalized values: period "3" equals 3.7, " A " equals "A", and an absent formula
  // equals an empty one. A different formula or item still separates two rows.
  it.each([
    ["reajuste_tipo", { per: "3" }, { per: 3.7 }, true],
    ["polinomica", { iu: "A" }, { iu: " A ", formula: "F1" }, true],
    ["polinomica", { iu: "A" }, { iu: "A", formula: "F2" }, false],
    ["reajuste_indice", { num: 1, per: 0 }, { num: 1, per: "0", formula: "" }, true],
    ["sup_revision", { per: 1, par: "01" }, { per: 1, par: "02" }, false],
  ])("%s: %j y %j, ¿la misma? %s", (tabla, a, b, misma) => {
    expect(claveUnicaFila(tabla, a) === claveUnicaFila(tabla, b)).toBe(misma);
  });

  it("sin una parte, o en otra tabla, no hay clave", () => {
    expect(claveUnicaFila("reajuste_tipo", { per: " " })).toBeNull();
    expect(claveUnicaFila("sup_revision", { per: 1 })).toBeNull();
    expect([claveUnicaFila("partidas", { cod: "1" }), claveUnicaFila("constructor", {})]).toEqual([
      null,
      null,
    ]);
  });
});

it("una fila nueva se une a la que ya tiene su clave, y las repetidas se borran", () => {
  db.escribir("reajuste_tipo", { id: "b", per: 3, ord: 2, a_cuenta: "x" });
  db.escribir("reajuste_tipo", { id: "a", per: 3, ord: 1 });
  const cambios = escritorConClaveUnica(db, "reajuste_tipo")({ per: "3", tipo: "Definitivo" });
  // Row a survives because its ord 1 lists it before b, which has ord 2. The deleted b has no
  // later state, hence the undefined.
  expect(cambios.map(({ id, despues }) => [id, despues?.tipo])).toEqual([
    ["a", "Definitivo"],
    ["b", undefined],
  ]);
  // A row that brings its own id is never merged, so c is added beside a and two rows remain.
  expect(escritorConClaveUnica(db, "reajuste_tipo")({ id: "c", per: 3 })).toHaveLength(1);
  expect(db.contar("reajuste_tipo")).toBe(2);
});

it("las filas de una misma edición también se unen entre sí, aunque una cambie de clave", () => {
  const escribir = escritorConClaveUnica(db, "metrado_final");
  const [primera] = escribir({ par: "01", cant_final: 1 });
  escribir({ par: "01", cant_final: 2 });
  // Moving the first row to 02 must also free 01 in the index: the write of 3 then creates a
  // second row, and the write of 4 lands on the moved one.
  escribir({ id: primera!.id, par: "02" });
  escribir({ par: "01", cant_final: 3 });
  escribir({ par: "02", cant_final: 4 });
  expect(db.listar("metrado_final").map(f => [f.par, f.cant_final])).toEqual([
    ["02", 4],
    ["01", 3],
  ]);
});

it("al abrir se quitan los duplicados guardados y los análisis sin datos", () => {
  for (const [id, par] of Object.entries({ a: "01", b: "01", c: null, d: null })) {
    db.escribir("metrado_final", { id, par });
  }
  db.escribir("apu", { id: "vacia", par: "01" });
  db.escribir("apu", { id: "suelta", rec: "M1", cant: 1 });
  db.escribir("apu", { id: "buena", par: "01", pct: 0 });
  // The three are b, which repeats 01, plus vacia (no resource or amounts) and suelta (no item).
  // Rows c and d stay because a null item gives no key, and buena stays because a percentage of 0
  // is still data.
  expect(limpiarDuplicadosUnicos(db)).toBe(3);
  expect(db.listar("metrado_final").map(f => f.id)).toEqual(["a", "c", "d"]);
  expect(db.listar("apu").map(f => f.id)).toEqual(["buena"]);
});

it("avisa de la fila escrita cuya clave ya tiene otra, y solo al escribir su clave", () => {
  db.escribir("reajuste_tipo", { id: "a", per: 3 });
  db.escribir("reajuste_tipo", { id: "b", per: 3 });
  db.escribir("reajuste_tipo", { id: "c", per: 4 });
  const avisos = (fila: { id: string; [campo: string]: unknown }) =>
    avisosDeRepetidas(db, "reajuste_tipo", [fila]);
  expect(avisos({ id: "b", per: 3 })).toMatchObject([{ id: "b", campo: "Período" }]);
  // Editing only tipo stays silent although b is still repeated, and c is alone in period 4.
  expect([avisos({ id: "b", tipo: "Definitivo" }), avisos({ id: "c", per: 4 })]).toEqual([[], []]);
});
