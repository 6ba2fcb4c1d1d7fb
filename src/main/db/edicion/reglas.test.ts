/*
 * Puts real edits through the gate in reglas and checks which ones it stops, with what code or
 * message, and in what order its rules run. The engine is loaded and the hooks installed once,
 * while each test gets a new ObraDb with one project row. The rules of the other areas are mocks
 * shared by the tests, so they are reset before each one. Most edits go through helpers that write
 * inside a transaction and then call the gate, so a rejection also undoes the write.
 */
import type { CambioFila } from "@marevia/shared/base/tipos";
import { beforeAll, beforeEach, describe, expect, it, test, vi } from "vitest";
import { ObraDb } from "../filas/obra-db";
import { cargarSql, type MotorSql } from "../filas/sqlite";
import { type GanchosPuerta, instalarGanchos } from "./ganchos";
import { avanceProtegido, verificarPeriodos, verificarPeriodosBase } from "./reglas";

let motor: MotorSql;
let db: ObraDb;
const externas = {
  verificarSustentos: vi.fn(),
  sumaSustento: vi.fn(),
  decidirPerdidas: vi.fn(() => []),
  ordenesDeLosDos: vi.fn(),
  verificarAprobacionModificacion: vi.fn(),
  verificarAprobacionIntervenida: vi.fn(),
} satisfies GanchosPuerta;

beforeAll(async () => {
  motor = await cargarSql();
  instalarGanchos(externas);
});
beforeEach(() => {
  db = ObraDb.crear(motor, { nodeId: "prueba", appVersion: "1" });
  // With this start, January dates up to the 31st fall in period 1 and February dates in period 2;
  // the dates used below rely on it.
  db.escribir("proyecto", { id: "proyecto", inicio: "2024-01-10", plazo: 90, gg: 0.1 });
  vi.resetAllMocks();
});

/**
 * Writes the closings straight to the database, without passing the gate.
 */
const cerrar = (...periodos: number[]) => {
  for (const per of periodos) db.escribir("cierres", { per, estado: "Cerrado" });
};
/** Escribe y pasa la puerta, como hace la sesión. */
const editar = (tabla: string, escribir: () => CambioFila | null) =>
  db.transaccion(() => verificarPeriodos(db, tabla, [escribir()!]));
const guardar = (tabla: string, fila: Record<string, unknown>) =>
  editar(tabla, () => db.escribir(tabla, fila));
/**
 * Gives undefined when nothing is thrown, so comparing with a code also fails if the edit was
 * admitted.
 */
const codigoAl = (fn: () => void): string | undefined => {
  try {
    fn();
  } catch (error) {
    return (error as { codigo: string }).codigo;
  }
};

test("sin las reglas de las otras áreas no se edita nada", async () => {
  // Clearing the module cache makes the import load a second copy of the rules, in which
  // instalarGanchos was never called; the copy imported above keeps its hooks.
  vi.resetModules();
  const sinComponer = await import("./reglas");
  const editarSinReglas = () =>
    db.transaccion(() =>
      sinComponer.verificarPeriodos(db, "partidas", [db.escribir("partidas", { cod: "01" })]),
    );
  expect(editarSinReglas).toThrow("Faltan las reglas de las otras áreas");
  expect(db.contar("partidas")).toBe(0);
});

test("cada rechazo lleva su código y revierte la edición entera", () => {
  cerrar(1, 2);
  const avance = () => guardar("avances", { ref: "A", fecha: "2024-02-01" });
  expect(codigoAl(avance)).toBe("periodo_cerrado");
  expect(codigoAl(() => guardar("proyecto", { id: "proyecto", gg: 0.2 }))).toBe("regla_contrato");
  expect(codigoAl(() => guardar("proyecto", { id: "proyecto", plazo: 5 }))).toBe("regla_contrato");
  // The rows had been written before the gate threw, so zero avances and the old gg of 0.1 show
  // that the transaction was rolled back.
  expect([db.contar("avances"), db.obtener("proyecto", "proyecto")?.gg]).toEqual([0, 0.1]);
});

test("la primera parte de la puerta no mira los períodos, pero sí el contrato", () => {
  cerrar(1);
  const base = (tabla: string, fila: Record<string, unknown>) =>
    verificarPeriodosBase(db, tabla, [db.escribir(tabla, fila)]);
  // The date lies in closed period 1, yet this passes, because the closing rules are only in the
  // second group of steps.
  base("avances", { fecha: "2024-01-20" });
  expect(codigoAl(() => base("proyecto", { id: "proyecto", gg: 0.2 }))).toBe("regla_contrato");
});

test("las reglas de otras áreas corren en su lugar y saben si se deshace", () => {
  const detener = (texto: string) => () => {
    throw new Error(texto);
  };
  // Both hooks fail at once so that the message reveals the order: sustento comes first, then the
  // closed period, and aprobación only once the date moves to an open period.
  externas.verificarSustentos.mockImplementation(detener("sustento"));
  externas.verificarAprobacionModificacion.mockImplementation(detener("aprobación"));
  cerrar(1);
  const avance = { fecha: "2024-01-20" };
  expect(() => guardar("avances", avance)).toThrow("sustento");
  externas.verificarSustentos.mockReset();
  expect(() => guardar("avances", avance)).toThrow("El período 1 está cerrado");
  expect(() => guardar("avances", { fecha: "2024-02-20" })).toThrow("aprobación");
  externas.verificarAprobacionModificacion.mockReset();
  verificarPeriodos(db, "avances", [db.escribir("avances", { fecha: "2024-02-20" })], { deshacer: true });
  // Index 3 is the deshacer argument, which the gate must hand on to the hook.
  expect(externas.verificarSustentos.mock.lastCall?.[3]).toBe(true);
});

describe("costos, con enero cerrado", () => {
  beforeEach(() => {
    // The three rows are written before period 1 closes: an ordinary January cost, a January one
    // marked posterior, and a February one.
    db.escribir("costos", { id: "a", ref: "C-1", fecha: "2024-01-15", importe: 10 });
    db.escribir("costos", { id: "b", fecha: "2024-01-15", posterior: "Sí", importe: 10 });
    db.escribir("costos", { id: "c", fecha: "2024-02-15", importe: 10 });
    cerrar(1);
  });
  // Each case gives a title, the row id, the fields to write (null deletes the row) and the
  // expected message (null means the edit is admitted). toThrow accepts part of a message, so some
  // cases give only its ending.
  it.each<[string, string, object | null, string | null]>([
    ["borrar", "a", null, "El costo C-1 es del período 1, que está cerrado: no se borra."],
    ["borrar un ajuste", "b", null, "El costo es del período 1, que está cerrado: no se borra."],
    ["cambiar", "a", { importe: 1 }, "que está cerrado: no se modifica."],
    ["cambiar un ajuste", "b", { importe: 1 }, null],
    ["traer uno de febrero", "c", { fecha: "2024-01-31" }, "La fecha cae en el período 1, que está cerrado."],
    ["traerlo como ajuste", "c", { fecha: "2024-01-31", posterior: "Sí" }, null],
  ])("%s", (_, id, campos, mensaje) => {
    const fn = () =>
      editar("costos", () => (campos ? db.escribir("costos", { id, ...campos }) : db.borrar("costos", id)));
    if (mensaje) expect(fn).toThrow(mensaje);
    else fn();
  });
});

test("un asiento con fotos vinculadas conserva su fecha", () => {
  const { id } = db.escribir("bitacora", { ref: "1", fecha: "2024-01-15" });
  db.escribir("galeria_uso", { documento: "bitacora", registro: id });
  // Changing another field passes; only a new date or a deletion touches the linked photos.
  guardar("bitacora", { id, hechos: "Vaciado" });
  expect(() => guardar("bitacora", { id, fecha: "2024-01-16" })).toThrow("tiene fotos vinculadas");
  expect(() => editar("bitacora", () => db.borrar("bitacora", id))).toThrow("tiene fotos vinculadas");
});

test("un avance está protegido por su período o, sin fecha de inicio, por cualquiera", () => {
  const protegidos = () => ["2024-01-15", "2024-02-15"].map(fecha => avanceProtegido(db, { fecha }));
  expect(protegidos()).toEqual([false, false]);
  cerrar(1);
  expect(protegidos()).toEqual([true, false]);
  // Without a start date no period can be worked out for a row, so one closing is enough to
  // protect both dates.
  db.escribir("proyecto", { id: "proyecto", inicio: null });
  expect(protegidos()).toEqual([true, true]);
});
