/*
 * Checks the monthly report against a real session and engine opened on a temporary test site.
 * Each test calls abrir, optionally with its own tables, which fills the shared sesion and motor;
 * the helpers then build the report from them and pick out one section or one table. Nothing is
 * cached in the helpers, so calling one again after saving rows shows the state after the change,
 * and the before and after comparisons rely on that. The afterEach hook closes sesion, so a test
 * that does not call abrir has no session of its own to close.
 */
import { rmSync } from "node:fs";
import { afterEach, beforeEach, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra, type Tablas } from "../obra-de-prueba";
import { PuenteMotor } from "../puente";
import { guardarSeccion } from "./almacen";
import type { TablaInforme } from "./bloques";
import { armarInforme, vistaInforme } from "./modelo";

/**
 * Fixed "today" for both the engine and the report, so no expected text depends on the real clock.
 */
const HOY = "2024-05-02";
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let sesion: ObraSesion;
let motor: PuenteMotor;
const abrir = (tablas?: Tablas) => {
  sesion = abrirObra(ctx, tablas);
  motor = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
};
// The void makes the hook resolve to undefined: Vitest treats a function returned from beforeEach
// as a cleanup step.
beforeEach(async () => void (ctx = await contextoDePrueba()));
afterEach(async () => {
  // The session is closed before its folder is removed, because some systems refuse to delete
  // files that are still open.
  await sesion.cerrar();
  rmSync(ctx.raiz, { recursive: true, force: true });
});

const informe = (per: number) => armarInforme(sesion, motor, per, { hoy: HOY, conBytes: false });
const seccion = (per: number, clave: string) => informe(per).secciones.find(s => s.clave === clave)!;
/**
 * The type predicate narrows the block to a table, so filas and total can be read without casts.
 * Both the block type and the exact title must match.
 */
const tabla = (per: number, clave: string, titulo: string) =>
  seccion(per, clave).bloques.find((b): b is TablaInforme => b.tipo === "tabla" && b.titulo === titulo)!;

it("informa el período pedido, no el de corte de la obra", () => {
  abrir();
  // Abril: 40 × 50.00 y 66.667 × 33.33; con marzo, 1 500.00 y 1 110.99 más.
  const control = tabla(2, "valorizacion", "Control de valorizaciones (costo directo)");
  expect(control.filas.map(fila => fila.slice(0, 2))).toEqual([
    ["Contrato vigente (costo directo)", "11,666.00"],
    ["Valorizado acumulado anterior", "2,610.99"],
    ["Valorizado en el período", "4,222.01"],
    ["Valorizado acumulado", "6,833.00"],
    ["Saldo por valorizar", "4,833.00"],
  ]);
  expect(tabla(2, "metrados", "Metrados valorizados en el período").total?.at(-1)).toBe("4,222.01");
  expect(informe(2).subtitulo).toBe("Valorización N° 2 · abril de 2024 · del 01/04/2024 al 30/04/2024");
  // Asking for April must leave the cut-off of the engine at 1: the report calculates its month
  // apart from it.
  expect(motor.resultado().config.corte).toBe(1);
});

it("el informe de un mes cerrado no sabe de lo que se aprobó después", () => {
  abrir();
  expect(motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-04-03" })).toMatchObject({ ok: true });
  // A function and not a value, so the three March sections are rebuilt at each comparison and
  // turned into one string that covers their whole content.
  const contrato = () =>
    JSON.stringify([seccion(1, "datos_generales"), seccion(1, "modificaciones"), seccion(1, "avance")]);
  const antes = contrato();
  const par = sesion.db.listado("contrato")[0]!.cod;
  const mayor = { num: "MM-01", doc: "MM-01", tipo: "Mayor metrado", par, cant: 3, estado: "Aprobado" };
  // Approved on April 20, after March was closed on April 3: it must appear in April's table and
  // leave March's text as it was.
  sesion.guardarFilas("modificaciones", [{ ...mayor, fecha: "2024-04-20" }]);
  expect(contrato()).toBe(antes);
  expect(tabla(2, "modificaciones", "Adicionales, mayores metrados y deductivos").filas).toHaveLength(1);
  // En abril, las partidas ya suman con él también lo de marzo.
  expect(antes).not.toContain("«Prog. acum.»");
  expect(JSON.stringify(seccion(2, "avance"))).toContain("Los meses cerrados conservan lo que se programó");

  // Ni cuando el mes siguiente ya lo pagó.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
  // The new advance takes the whole remaining quantity of the item, so April pays the approved
  // increase too before it is closed.
  const cant = Number(motor.resultado().valorizacion.lineas.find(({ cod }) => cod === par)!.saldo);
  const avance = { ref: "AV-9", fecha: "2024-04-25", par, cant, estado: "Aprobado", doc: "Planilla" };
  sesion.guardarFilas("avances", [avance]);
  expect(motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-05-02" })).toMatchObject({ ok: true });
  expect(contrato()).toBe(antes);
});

it("lo que se excluye no va en el documento, pero sigue en la pantalla", () => {
  const asiento = (id: string, fecha: string) => ({ id, fecha, ref: id, hechos: "Lluvia" });
  // April runs from the 1st to the 30th: "a" and "b" fall on its two edges, and "c" is one day
  // late, so it is missing even from the screen's list.
  abrir({ bitacora: [asiento("a", "2024-04-01"), asiento("b", "2024-04-30"), asiento("c", "2024-05-01")] });
  guardarSeccion(sesion, 2, "avance", { incluir: false });
  guardarSeccion(sesion, 2, "ocurrencias", { opciones: { excluir: ["b"] } });
  const { secciones } = informe(2);
  // With avance left out, metrados moves up from 4 to 3, so the printed numbers have no gap.
  expect(secciones.slice(1, 3).map(({ num, clave }) => [num, clave])).toEqual([
    [2, "valorizacion"],
    [3, "metrados"],
  ]);
  const registros = tabla(2, "ocurrencias", "Registros de Bitácora del período").filas;
  expect(registros.map(([ref]) => ref)).toEqual(["a"]);
  const vista = vistaInforme(sesion, motor, 2, HOY);
  expect(vista.secciones[2]).toMatchObject({ clave: "avance", num: null, incluir: false });
  expect(vista.bitacora.map(({ id, incluida }) => [id, incluida])).toEqual([
    ["a", true],
    ["b", false],
  ]);
});

it("una obra sin contrato tiene informe, sin curva ni porcentajes", () => {
  abrir({ contrato: [], programa: [], avances: [] });
  const { bloques } = seccion(1, "avance");
  expect(bloques.some(({ tipo }) => tipo === "grafico")).toBe(false);
  expect(JSON.stringify(bloques)).not.toMatch(/NaN|Infinity|#N\/A|null%|«Prog. acum.»/);
});

it("un programa que pasa del plazo no se explica con meses cerrados que no hay", () => {
  abrir({ programa: [{ par: "A", ini: 1, dur: 9 }] });
  expect(JSON.stringify(seccion(1, "avance"))).not.toContain("«Prog. acum.»");
});

it("un período que la obra no tiene se cambia por el de corte", () => {
  abrir();
  // Each value fails a different check: 0 is below 1, 61 is past the horizon, and "2" and null are
  // not numbers. The cut-off, 1, replaces them.
  expect([0, 61, "2", null].map(per => vistaInforme(sesion, motor, per, HOY).per)).toEqual([1, 1, 1, 1]);
});
