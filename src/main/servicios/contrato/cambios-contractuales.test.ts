/*
 * Runs operarCambiosContractuales on a fresh session and checks both its answers and what it
 * leaves in the registro table. The usual path is a request that asks for confirmation, the same
 * request confirmed, the protected edits and then a request with terminar. Other cases cover a
 * failed ending, rejected requests and an ending with nothing in progress. The SQL engine is
 * loaded once and shared, while each call to abrir creates its own session.
 */
import { beforeAll, expect, it, test, vi } from "vitest";
import { cargarSql, type MotorSql } from "../../db/filas/sqlite";
import { ObraSesion } from "../../db/sesion";
import { resultadoDePrueba } from "../resultado-de-prueba";
import {
  estadoPermisos,
  operarCambiosContractuales,
  type PedidoCambioContractual,
} from "./cambios-contractuales";

let SQL: MotorSql;
// Loading the engine is asynchronous, but abrir is synchronous and needs it ready, so it has to
// happen before the first test.
beforeAll(async () => {
  SQL = await cargarSql();
});

/**
 * The parameter r stands in for the engine's calculation, which the operation asks for through a
 * callback. User and time are fixed so that entries are predictable.
 */
function abrir(r = resultadoDePrueba()) {
  const sesion = ObraSesion.nueva({ SQL, nodeId: "prueba", appVersion: "1", carpetaRespaldos: "" });
  const pedir = (pedido: PedidoCambioContractual) =>
    operarCambiosContractuales(sesion, "Rosa", "2026-03-01T10:00:00-05:00", pedido, () => r);
  return { sesion, pedir };
}

test("un parámetro protegido cambia desde que se confirma su documento hasta «Terminar»", () => {
  const { sesion, pedir } = abrir();
  sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" });
  const cambiarGastos = (gg: number) => sesion.guardarFilas("proyecto", [{ id: "proyecto", gg }]);
  const pedido = { ambito: "parametros", doc: "Adenda 1", motivo: "Acuerdo" };

  // Without confirmado the request only returns the text to confirm. Nothing has been granted yet,
  // which is why the edit that follows must still throw.
  expect(pedir(pedido)).toMatchObject({
    ok: false,
    confirmar: expect.stringContaining(
      "Se habilita «Modificar parámetros contractuales» con el documento Adenda 1",
    ),
  });
  expect(() => cambiarGastos(0.1)).toThrow(
    "«Gastos generales (% del costo directo)» es un parámetro del contrato",
  );

  pedir({ ...pedido, confirmado: true });
  expect(estadoPermisos(sesion)).toEqual([
    {
      ambito: "parametros",
      nombre: "Modificar parámetros contractuales",
      doc: "Adenda 1",
      motivo: "Acuerdo",
    },
  ]);
  // The edit that was refused above now passes, and it writes its own entry: the second of the
  // three expected at the end.
  cambiarGastos(0.1);

  expect(pedir({ ambito: "parametros", terminar: true })).toEqual({
    ok: true,
    mensaje: "Modificar parámetros contractuales: terminado. Lo cerrado vuelve a quedar protegido.",
  });
  expect(() => cambiarGastos(0.2)).toThrow("es un parámetro del contrato");
  // Entries come in order: enabling, the edit, the ending. The second edit, refused after the
  // ending, must leave no trace here.
  expect(sesion.db.listar("registro").map(f => [f.accion, f.doc, f.rol])).toEqual([
    ["Modificar parámetros contractuales", "Adenda 1", "Propietario"],
    ["Cambio de parámetro del contrato", "Adenda 1", "Propietario"],
    ["Modificar parámetros contractuales: terminado", "Adenda 1", "Propietario"],
  ]);
});

test("al terminar queda anotado cada cierre que el documento cambió, y solo por lo que ordena", () => {
  // Both flags are set on purpose: the change in progress covers only indices, so the note must
  // speak of the index and not of the formula. Period 2 is also closed but has no huella, so it
  // must not be counted.
  const huella = { formula: true, indices: true };
  const fila = { per: 1, huella, kvig: 1.2, rsug: 50 };
  const { sesion, pedir } = abrir(
    resultadoDePrueba({ calendario: [fila, { ...fila, per: 2, huella: undefined }] }),
  );
  for (const per of [1, 2]) sesion.db.escribir("cierres", { per, estado: "Cerrado", k: 1.1 });
  pedir({ ambito: "indices", doc: "R.J. 9", motivo: "Fe de erratas", confirmado: true });
  expect(pedir({ ambito: "indices", terminar: true })).toMatchObject({
    mensaje: expect.stringContaining("Períodos cerrados afectados: 1 (su regularización"),
  });
  // The figures come from the fixture: k 1.1 stored with the closing, kvig 1.2 and rsug 50 from
  // the calendar row.
  expect(sesion.db.listado("registro").find(({ tabla }) => tabla === "cierres")).toMatchObject({
    per: 1,
    accion: "Corrección del índice publicado (R.J. 9)",
    detalle:
      "Corrección del índice publicado (R.J. 9): período 1, K del cierre 1.100, K con los índices actuales 1.200; regularización sugerida 50.00",
    doc: "R.J. 9",
  });
});

test("si el final no se pudo anotar, el cambio sigue en curso y el registro queda como estaba", () => {
  const calendario = [{ per: 1, huella: { formula: true, indices: true }, kvig: 1.2, rsug: 50 }];
  const { sesion, pedir } = abrir(resultadoDePrueba({ calendario }));
  sesion.db.escribir("cierres", { per: 1, estado: "Cerrado", k: 1.1 });
  pedir({ ambito: "indices", doc: "R.J. 9", motivo: "Fe de erratas", confirmado: true });
  const { db } = sesion;
  // The real method is bound before the spy replaces it, so the first mocked call can still write
  // to the database.
  const escribir = db.escribir.bind(db);
  // Ending writes the note for period 1 and then the closing entry. The first write succeeds and
  // the second fails, so the test proves that the note already written is rolled back.
  vi.spyOn(db, "escribir")
    .mockImplementationOnce(escribir)
    .mockImplementationOnce(() => {
      throw new Error("Sin espacio");
    });
  expect(() => pedir({ ambito: "indices", terminar: true })).toThrow("Sin espacio");
  // One permission is still in progress, and the only entry left is the one written when it was
  // enabled.
  expect([estadoPermisos(sesion).length, db.contar("registro")]).toEqual([1, 1]);
});

// "constructor" exists on every plain object by inheritance, so this row fails if the scope check
// stops looking at own keys only. The second row shows that a document made of spaces counts as
// missing, even with confirmado.
it.each<[PedidoCambioContractual, string]>([
  [{ ambito: "constructor" }, "Elija qué va a cambiar."],
  [{ ambito: "formula", doc: " ", motivo: "m", confirmado: true }, "Registre el documento"],
])("%o se rechaza", (pedido, mensaje) => expect(() => abrir().pedir(pedido)).toThrow(mensaje));

test("terminar sin haber empezado no escribe nada", () => {
  const { sesion, pedir } = abrir();
  expect(pedir({ ambito: "indices", terminar: true })).toEqual({
    ok: true,
    mensaje: "No había un cambio en curso.",
  });
  expect(sesion.db.contar("registro")).toBe(0);
});
