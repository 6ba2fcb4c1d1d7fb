import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { anotaciones, detalleRegistro, fechasRegistro, filasRegistro, tipoRegistro } from "./registro";

beforeEach(() => vi.stubEnv("TZ", "America/Lima"));
afterEach(() => void vi.unstubAllEnvs());

const REAPERTURA = { fecha: "2025-03-02T03:30:00Z", accion: "Reapertura de período", per: 1 };
const CIERRE = { fecha: "2025-03-01", accion: "Cierre de período", per: 1, usuario: "Ana", rol: "Editor" };
const SIN_FECHA = { fecha: "marzo 2025", accion: "Nota" };
const FILAS = [SIN_FECHA, REAPERTURA, CIERRE];

it("la pantalla recibe las filas que pasan el filtro, en su orden", () => {
  expect(filasRegistro(FILAS, { desde: "2025-03-01" })).toEqual([REAPERTURA, CIERRE]);
  expect(filasRegistro(FILAS, { desde: "2025-03-02" })).toEqual([]);
});

it("cada celda del programa que alguien escribe seguida se lee una vez", () => {
  const tramo = { accion: "Programa: cambio con cierres", detalle: "V2 · programa.tramos: (vacío) → 1 fila" };
  const nota = (usuario: string, fecha: string) => ({ ...tramo, usuario, fecha });
  const [ana, otroDia] = [nota("Ana", "2025-03-01T10:00"), nota("Ana", "2025-03-02T10:00")];
  const [beto, penalidad] = [nota("Beto", "2025-03-01T10:05"), { accion: "Penalidad registrada" }];
  const filas = [ana, nota("Ana", "2025-03-01T10:01"), beto, ana, otroDia, penalidad, penalidad];
  const sesion = { db: { listado: () => filas } } as unknown as Parameters<typeof anotaciones>[0];
  expect(anotaciones(sesion)).toEqual([ana, beto, ana, otroDia, penalidad, penalidad]);
});

it.each([
  [{ accion: "Cierres revisados", tabla: "cierres" }, "Fórmula e índices"],
  [{ accion: "Reajuste: índice de un período cerrado" }, "Fórmula e índices"],
  [{ accion: "Penalidad cambiada", campo: "estado" }, "Penalidades"],
  [
    { accion: "Modificaciones: cambio de estado", tabla: "modificaciones", campo: "estado" },
    "Aprobaciones y estados",
  ],
  [{ accion: "Programa: cambio con cierres", tabla: "programa", campo: "ini" }, "Cambios contractuales"],
  [{ accion: "Migración a la versión de cálculo 2" }, "Cambios contractuales"],
  [{ accion: "Presupuesto aprobado como contrato" }, "Cambios contractuales"],
  [{ accion: "Propuesta IA aceptada" }, "Propuestas de la IA"],
  [{ accion: "Nota" }, "Otras anotaciones"],
])("%o es de «%s»", (fila, tipo) => {
  expect(tipoRegistro(fila)).toBe(tipo);
});

describe("el detalle de un cambio", () => {
  const cambio = { tabla: "contrato", campo: "pu", antes: "", despues: 12, doc: "Adenda 2" };

  it("se agrega con sus rótulos si la descripción no lo dice", () => {
    expect(detalleRegistro({ ...cambio, detalle: "P-1 del 2025-03-01" })).toBe(
      "P-1 del 01/03/2025 · Contrato · PU contractual: (vacío) → 12 · Adenda 2",
    );
  });

  it("no se repite si ya está, aunque con los nombres internos", () => {
    expect(detalleRegistro({ ...cambio, detalle: "P-1 · contrato.pu: 10 → 12 · Adenda 2" })).toBe(
      "P-1 · Contrato · PU contractual: 10 → 12 · Adenda 2",
    );
  });

  it("los tramos del programa, que no son un campo, tampoco llevan su nombre interno", () => {
    const tramos = { tabla: "programa", campo: "tramos", detalle: "V1 · programa.tramos: (vacío) → 3 filas" };
    expect(detalleRegistro(tramos)).toBe("V1 · Programa · tramos: (vacío) → 3 filas");
  });

  it("sin campo, solo falta su documento", () => {
    expect(detalleRegistro({ detalle: "Permiso", doc: "RJ 5" })).toBe("Permiso · Documento: RJ 5");
    expect(detalleRegistro({ detalle: "Permiso por RJ 5", doc: "RJ 5" })).toBe("Permiso por RJ 5");
  });
});

it("las fechas con hora o dentro de un código quedan como están", () => {
  expect(fechasRegistro("Del 2025-03-01 a 2025-03-01T10:00, código 12-2025-03-01")).toBe(
    "Del 01/03/2025 a 2025-03-01T10:00, código 12-2025-03-01",
  );
});
