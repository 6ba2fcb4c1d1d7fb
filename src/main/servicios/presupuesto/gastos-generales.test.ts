/*
 * Takes a small budget through the switch from a percentage to an itemised breakdown and back,
 * through loading the template, and through requests that must be refused. The helpers run the
 * calculation anew on each call, so an operation or a read works on what the previous step left in
 * the session. The order of steps inside a test therefore matters: an undo or an added item
 * changes what the next call sees. The expected figures are rounded amounts, and several tests
 * compare whole messages, so a change of wording breaks them too.
 */
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { agregarPartida, calcular, escribir, obraDeMil, obraVacia } from "../presupuesto-de-prueba";
import { operarGastos, vistaGastos } from "./gastos-generales";
import { plantillaGg } from "./gastos-generales-plantilla";

/**
 * Calculates before operating, because the operation takes its direct cost and its lines' totals
 * from a result that must match the current session.
 */
const operar = (sesion: ObraSesion, op: string, modo?: string) =>
  operarGastos(sesion, calcular(sesion), { op, modo });
const ver = (sesion: ObraSesion) => vistaGastos(sesion, calcular(sesion));
const total = (sesion: ObraSesion) => calcular(sesion).presupuesto.estimado.tot;

describe("del porcentaje al desagregado", () => {
  // With a direct cost of 1000 and a rate of 10 %, the switch creates one line of 100 and clears
  // the project's rate. Nothing moves in the total because the line yields the same amount as the
  // percentage did.
  it("el presupuesto no cambia al pasar ni al volver, y cada paso se deshace", () => {
    const sesion = obraDeMil();
    operar(sesion, "modo", "Desagregado");
    const vista = ver(sesion);
    expect(vista).toMatchObject({
      modo: "Desagregado",
      pctProyecto: null,
      ggPresupuesto: 100,
      resumen: { total: 100, pct: 0.1, cd: 1000, plazo: 90 },
    });
    expect(vista.filas).toMatchObject([
      { desc: "10 % del costo directo (desagréguelo por rubros)", und: "glb", pu: 100, parcial: 100 },
    ]);
    // (1000 + 100 of general expenses + 50 of profit) × 1.18 = 1357.
    expect(total(sesion)).toBe(1357);
    operar(sesion, "modo", "Porcentaje");
    expect([ver(sesion).pctProyecto, total(sesion)]).toEqual([0.1, 1357]);
    // Two undos are enough for two switches: each one writes the line and the mode in a single
    // edit. One undo would only return to the breakdown.
    sesion.deshacer();
    sesion.deshacer();
    expect([ver(sesion).filas, ver(sesion).pctProyecto]).toEqual([[], 0.1]);
  });

  it.each([
    // El monto del 12 % se redondeó: el cociente daría 11.99999… %.
    [0.12, 163_418.37, 19_610.2],
    // Medio céntimo justo, que el binario deja un pelo por debajo.
    [0.1, 22_628.05, 2262.81],
  ])("el %d de %d es el mismo antes, en el desagregado y al volver", (gg, cd, monto) => {
    const sesion = obraDeMil({ gg });
    // The starting budget already costs 1000, so the added item brings just the rest up to the
    // direct cost in the table.
    agregarPartida(sesion, { item: "02.02", cod: "A-2" }, 1, cd - 1000);
    expect(ver(sesion).ggPresupuesto).toBe(monto);
    operar(sesion, "modo", "Desagregado");
    expect(ver(sesion).ggPresupuesto).toBe(monto);
    operar(sesion, "modo", "Porcentaje");
    expect(ver(sesion)).toMatchObject({ ggPresupuesto: monto, pctProyecto: gg });
  });

  // Without a direct cost there is no amount from which to derive the rate, so the way back has to
  // read it from the line itself. The second switch then shows that the line still follows the
  // cost: 10 % of 500 gives 50.
  it("antes de tener partidas, el porcentaje se conserva como tasa y vuelve entero", () => {
    const sesion = obraVacia();
    escribir(sesion, "proyecto", { id: "proyecto", gg: 0.1, ut: 0 });
    operar(sesion, "modo", "Desagregado");
    operar(sesion, "modo", "Porcentaje");
    expect(ver(sesion).pctProyecto).toBe(0.1);
    operar(sesion, "modo", "Desagregado");
    agregarPartida(sesion, { item: "01", cod: "P" }, 1, 500);
    expect(ver(sesion)).toMatchObject({ ggPresupuesto: 50, pctProyecto: null });
  });

  it("con el contrato aprobado, el contrato conserva su porcentaje", () => {
    const sesion = obraDeMil();
    escribir(sesion, "contrato", { cod: "C-1" });
    operar(sesion, "modo", "Desagregado");
    expect(ver(sesion)).toMatchObject({ contrato: true, pctProyecto: 0.1 });
    // The switch has already left a line of 100, and the project keeps its rate because of the
    // contract. This operation adds another 100 on top, which is why the expense doubles to 200.
    expect(operar(sesion, "desdePorcentaje")).toMatchObject({
      mensaje:
        "Se creó una línea de 100.00. El gasto general del presupuesto pasa de S/ 100.00 (10.00 % del costo directo) a S/ 200.00 (20.00 %) porque esta línea ya trae su tasa: 10 % del costo directo (desagréguelo por rubros). Desagréguelo por rubros.",
    });
  });
});

describe("la plantilla", () => {
  it("dice cuánto mueve el presupuesto solo cuando lo mueve", () => {
    const sesion = obraDeMil();
    const agregados = "Se agregaron 21 rubros. Complete cantidades y precios; borre los que no correspondan.";
    expect(operar(sesion, "plantilla")).toEqual({ ok: true, mensaje: agregados });
    // Removes the template's lines before the switch. With lines present, the switch would not
    // create the one of 100 that the following figures start from.
    sesion.deshacer();
    operar(sesion, "modo", "Desagregado");
    // 0.2 % de (1000 + 50 + 100) ÷ 0.998
    expect(operar(sesion, "plantilla")).toEqual({
      ok: true,
      mensaje: `${agregados} El gasto general del presupuesto pasa de S/ 100.00 (10.00 % del costo directo) a S/ 102.30 (10.23 %) porque esta línea ya trae su tasa: SENCICO 0.2 % del valor de venta (D. Leg. 147).`,
    });
    // The line created by the switch holds order 1 and the 21 rows of the template continue from
    // 2, with no gaps or repeats.
    expect(sesion.db.listado("gg_desagregado").map(({ ord }) => ord)).toEqual(
      Array.from({ length: 22 }, (_, i) => i + 1),
    );
  });

  it.each([
    ["Ley 32069", "RLGCP 116", "RLGCP 215.2"],
    ["Ley 30225", "RLCE 148 y 149", "RLCE 209.1"],
    ["Privado", "según contrato", ""],
  ] as const)("cita lo que rige en %s", (regimen, garantia, liquidacion) => {
    // The checks below go by position in the template, so inserting or moving rows there shifts
    // what they look at.
    const textos = plantillaGg({ regimen }).map(({ desc }) => desc!);
    expect(textos[2]).toContain(garantia);
    expect(textos[6]).toContain(liquidacion);
    expect(textos[6]!.endsWith("contrato")).toBe(liquidacion === "");
  });
});

// The name "toString" proves that operations are looked up among the registered ones only, not
// among the members that a plain object inherits.
it.each([
  ["desdePorcentaje", undefined, "Registre el % de gastos generales en Proyecto"],
  ["modo", "Otro", "Modo desconocido."],
  ["toString", undefined, "Operación desconocida."],
])("%s %s se rechaza", (op, modo, mensaje) => expect(() => operar(obraVacia(), op, modo)).toThrow(mensaje));
