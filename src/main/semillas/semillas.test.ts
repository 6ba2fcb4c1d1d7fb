/*
 * Writes the seed files once into a temporary folder and then checks them by opening copies as
 * sessions. The demo tests add a motor with a chosen date for today and compare what it calculates
 * with the stored rows. Expected amounts are rebuilt from those rows with the same intermediate
 * roundings, then pinned to a fixed total, so a change in either the data or the calculation shows
 * up. The folder is shared by the tests, but the sessions are not.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { r2 } from "@marevia/shared/base/round";
import { avanceActividad } from "@marevia/shared/gestion/cronograma-seguimiento";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { ContextoSesion } from "../db/apertura";
import { exigirSoloDatos } from "../db/filas/solo-datos";
import { cargarSql } from "../db/filas/sqlite";
import { ObraSesion } from "../db/sesion";
import { PuenteMotor } from "../puente/puente";
import { construirVista } from "../puente/vistas/index";
import { partesVsAvances } from "../servicios/ejecucion/lean-contraste";
import { leerGestion } from "../servicios/gestion/servicio";
import { escribirSemillas } from "./index";

const carpeta = mkdtempSync(join(tmpdir(), "semillas-prueba-"));
/**
 * Filled in beforeAll because loading SQL is asynchronous, so copiaDe works only from inside a
 * test.
 */
let ctx: ContextoSesion;

beforeAll(async () => {
  // The files must be complete before the first copiaDe reads them.
  await escribirSemillas(carpeta);
  ctx = { SQL: await cargarSql(), nodeId: "prueba", appVersion: "1", carpetaRespaldos: carpeta };
});
afterAll(() => rmSync(carpeta, { recursive: true }));

/**
 * The file is read again on each call, so a test that closes a period leaves the others with the
 * original bytes.
 */
const copiaDe = (semilla: string): ObraSesion =>
  ObraSesion.nueva(ctx, null, readFileSync(join(carpeta, semilla)));

/**
 * The default date falls just after the end of May, the period that one of the tests closes.
 */
function abrirDemo(hoy = "2026-06-02") {
  const sesion = copiaDe("demo.vantrel");
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => hoy,
  );
  return { sesion, motor };
}

/**
 * The amounts arrive already rounded; the last r2 removes the binary residue that adding decimals
 * leaves behind.
 */
const sumar = (importes: readonly number[]): number => r2(importes.reduce((suma, x) => suma + x, 0));

it("la obra nueva nace vacía, con sus parámetros y el catálogo de índices", () => {
  const { db } = copiaDe("nueva.vantrel");
  expect(db.relojAdelantado).toBeNull();
  expect(db.obtener("proyecto", "proyecto")).toMatchObject({ nombre: null, base_io: "2025", igv: 0.18 });
  expect(db.contar("iu")).toBeGreaterThan(50);
  expect(db.contar("partidas")).toBe(0);
});

it.each(["nueva.vantrel", "demo.vantrel"])(
  "%s pasa lo que se exige al archivo de un desconocido",
  semilla => {
    // The copy is opened inside the function under test, so a seed that cannot be opened fails
    // here too.
    expect(() => exigirSoloDatos(copiaDe(semilla).db.sql)).not.toThrow();
  },
);

it("el contrato de la Demo suma sus líneas redondeadas, sus gastos, su utilidad y su IGV", () => {
  const { sesion, motor } = abrirDemo();
  // Each line is rounded before adding, because rounding just the total could differ by some
  // cents.
  const cd = sumar(sesion.db.listado("contrato").map(({ cbase, pu }) => r2(cbase! * pu!)));
  const ut = r2(cd * 0.07);
  // Gastos: 12 100.00 por monto, 83 350.00 por mes y 0.75 % de un subtotal que también los incluye.
  const sub = r2((cd + ut + 12_100 + 83_350) / (1 - 0.0075));
  // The subtotal comes to 632 501.82, the figure the amortization test divides by, and its tax to
  // 113 850.33.
  const igv = r2(sub * 0.18);
  expect(motor.resultado().presupuesto.original).toMatchObject({ cd, ut, sub, igv, tot: r2(sub + igv) });
  expect(r2(sub + igv)).toBe(746_352.15);
});

it("el neto de abril sale de sus avances, el reajuste y la amortización del adelanto", () => {
  const { db } = abrirDemo().sesion;
  // The par of an advance holds the cod of a contract line, which is how it gets its unit price.
  const pu = new Map(db.listado("contrato").map(linea => [linea.cod, linea.pu!]));
  const deAbril = db.listado("avances").filter(({ fecha }) => fecha!.startsWith("2026-04"));
  // Costo directo 76 812.67; con 20.14009 % de gastos (15 470.14) y 7 % de utilidad (5 376.89), 97 659.70.
  const cd = sumar(deAbril.map(({ par, cant }) => r2(cant! * pu.get(par)!)));
  // 100 193.76 is what the contract has in expenses: 632 501.82 less 497 484.17 of direct cost and
  // 34 823.89 of profit.
  const v = r2(cd + r2((cd * 100_193.76) / 497_484.17) + r2(cd * 0.07));
  // K = 1.012; el adelanto de 60 000.00 se amortiza como la valorización avanza sobre 632 501.82.
  const sub = r2(v + r2(v * 0.012) - r2((60_000 * v) / 632_501.82));
  // In numbers: 97 659.70 + 1 171.92 of adjustment - 9 264.13 of amortization = 89 567.49, and
  // with 18 % on top, 105 689.64. The one-element array also requires that there be a single
  // closing.
  expect(db.listado("cierres")).toMatchObject([{ per: 1, cd, v, k: 1.012, sub, neto: r2(sub * 1.18) }]);
  expect(r2(sub * 1.18)).toBe(105_689.64);
});

it("la Revisión no pide corregir nada, tampoco cuando la Demo se abre años después", () => {
  for (const hoy of ["2026-06-02", "2029-06-01"]) {
    const { sesion, motor } = abrirDemo(hoy);
    const { filas, revision } = construirVista(sesion, motor, "revision") as unknown as {
      filas: unknown[];
      revision: { checks: { comprobacion: string; estado: string }[] };
    };
    expect(filas).toEqual([]);
    // Other states are allowed; filtering instead of counting makes a failure print the checks at
    // fault.
    expect(revision.checks.filter(({ estado }) => estado === "Revisar")).toEqual([]);
  }
});

it("la ampliación de mayo corrió el término, y el programa que rige es el que la sigue", () => {
  const { sesion, motor } = abrirDemo();
  expect(motor.resultado().config.fin).toBe("2026-08-31");
  const versiones = sesion.db
    .listado("programa_version")
    .map(({ tipo, estado, desde }) => [tipo, estado, desde]);
  // The comparison is by position and length, so an extra version or another order fails.
  expect(versiones).toEqual([
    ["Contractual", "Reemplazada", 1],
    ["Actualizado por ampliación", "Aprobada", 2],
  ]);
});

it("mayo está listo para valorizar y cerrar", () => {
  const { sesion, motor } = abrirDemo();
  const { calendario, cierre } = motor.resultado();
  expect(cierre).toMatchObject({ periodo: 2, listo: true });
  // calendario was read before this call, so the next check compares the stored net with the one
  // calculated while the period was still open. Period 2 sits at index 1.
  expect(motor.cerrarPeriodo({ usuario: "Ana" })).toMatchObject({ ok: true, per: 2 });
  expect(sesion.db.listado("cierres")).toMatchObject([{ per: 1 }, { per: 2, neto: calendario[1]!.neto }]);
});

it("la galería de la Demo tiene doce fotos con su fecha, cada una en los documentos de su mes", () => {
  const { db } = abrirDemo().sesion;
  const fotos = db.listado("galeria_foto");
  expect(fotos).toHaveLength(12);
  expect(fotos[0]).toMatchObject({ fecha: "2026-04-07", toma: "2026-04-07T09:12:40", zona: "-05:00" });
  // Periods count from April: "2026-04-07" gives "04", and 4 - 3 = 1.
  const meses = db.listado("galeria_uso").map(({ per, fecha }) => [per, Number(fecha!.slice(5, 7)) - 3]);
  expect(meses.every(([per, mes]) => per === mes)).toBe(true);
});

it("en la Demo, los partes de campo dicen lo mismo que los avances, y lo terminado está producido", () => {
  const { sesion } = abrirDemo();
  const g = leerGestion(sesion);
  expect(partesVsAvances(sesion, g)).toEqual([]);
  // An activity with a real finish date must show some physical progress by 30 May.
  const sinProducir = g.actividades.filter(
    a => a.finReal && avanceActividad(g, a, "2026-05-30").fisico === 0,
  );
  expect(sinProducir).toEqual([]);
});
