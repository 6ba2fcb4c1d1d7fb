/*
 * Checks the path from a resource's quotations to its price: the pricing rule, the minimum count,
 * the status texts and the write back to Recursos. The tests that use a database start from a
 * small sample project, add rows through short helpers and compare the messages whole or by a
 * fragment. The helpers that ask for a view or an operation recompute the engine result first,
 * since statuses depend on incidences as well as on stored rows. Within a test the steps build on
 * one another, so their order matters.
 */
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { minimoCotizaciones, operarCotizaciones, precioSegunRegla, vistaCotizaciones } from "./cotizaciones";

const PROMEDIO = "Promedio de cotizaciones";
const MENOR = "Menor cotización";

// A null freight counts as zero, so the lowest of 12 and 11.5 stays 11.5; an empty list or the
// «Manual» rule yields null, even with a freight given.
it.each([
  // El promedio va al céntimo antes de sumar el flete.
  [PROMEDIO, [10, 10.01, 10.01], 0.5, 10.51],
  [MENOR, [12, 11.5], null, 11.5],
  [MENOR, [], 3, null],
  ["Manual", [5], 0, null],
])("«%s» de %j con flete %d adopta %d", (regla, precios, flete, adoptado) =>
  expect(precioSegunRegla(regla, precios, flete)).toBe(adoptado),
);

// 2.5 is not an integer, 0 and 21 fall outside 1 to 20, and null is unset: these take the default
// of 2.
it.each([
  [3, 3],
  [2.5, 2],
  [0, 2],
  [21, 2],
  [null, 2],
])("cot_min %d pide %d cotizaciones", (cot_min, minimo) =>
  expect(minimoCotizaciones({ cot_min })).toBe(minimo),
);

const aplicar = (sesion: ObraSesion, confirmado = true) =>
  operarCotizaciones(sesion, calcular(sesion), { op: "aplicar", confirmado });
const cotizar = (sesion: ObraSesion, rec: string, ...precios: (number | null)[]) =>
  escribir(sesion, "cotizaciones", ...precios.map(precio => ({ rec, precio })));
const regla = (sesion: ObraSesion, cod: string, campos: Record<string, string | number>) =>
  escribir(sesion, "recursos", { id: sesion.db.listado("recursos").find(f => f.cod === cod)!.id, ...campos });
const estados = (sesion: ObraSesion) =>
  Object.fromEntries(vistaCotizaciones(sesion, calcular(sesion)).resumen.map(({ cod, est }) => [cod, est]));

describe("el estado de cada recurso", () => {
  it("primero lo que falta, luego el precio y al final la incidencia", () => {
    const sesion = obraDeMil();
    escribir(sesion, "recursos", { cod: "HERR", und: "%MO" }, { desc: "sin código" });
    // Only 90 counts: null and zero are not prices, and the code matches despite its case and
    // spaces. So n is 1, below the minimum of 2.
    cotizar(sesion, " r-c-1 ", 90, null, 0);
    const poca = "Aviso: insumo de 60.00 % de incidencia con 1 cotización (se recomiendan 2)";
    expect(estados(sesion)).toEqual({
      "R-C-1": poca,
      "R-A-1": "Aviso: insumo de 40.00 % de incidencia con 0 cotizaciones (se recomiendan 2)",
    });
    regla(sesion, "R-C-1", { regla: MENOR });
    regla(sesion, "R-A-1", { regla: PROMEDIO });
    expect(estados(sesion)).toEqual({
      "R-C-1": "Aviso: el precio no es el de la regla (use «Aplicar a Recursos»)",
      "R-A-1": "Revisar: la regla pide cotizaciones y no hay",
    });
    // The price drops from 100 to 90, so a 60 to 40 split becomes 54 to 40 and the incidence 54 /
    // 94 = 57.45 %.
    aplicar(sesion);
    expect(estados(sesion)["R-C-1"]).toMatch(/^Aviso: insumo de 57\.45 %/);
  });
});

describe("llevar los precios a Recursos", () => {
  it("pide permiso, escribe de una vez y se deshace", () => {
    const sesion = obraDeMil();
    cotizar(sesion, "R-C-1", 90, 95);
    regla(sesion, "R-C-1", { regla: MENOR, flete: 2.5 });
    escribir(sesion, "contrato", { cod: "C-1" });
    expect(aplicar(sesion, false)).toMatchObject({
      ok: false,
      confirmar:
        "Se actualiza el precio de 1 recurso según su regla (promedio o menor cotización, más el flete). Cambia el presupuesto estimado. El contrato aprobado conserva sus precios unitarios.",
    });
    expect(aplicar(sesion)).toEqual({ ok: true, mensaje: "Se actualizó 1 precio." });
    const recurso = () => sesion.db.listado("recursos")[0]!;
    expect(recurso()).toMatchObject({ precio: 92.5, fuente: "Menor cotización (2 cotizaciones) + flete" });
    // A single undo must restore price and source together.
    sesion.deshacer();
    expect(recurso()).toMatchObject({ precio: 100, fuente: null });
  });

  it("sin cambios, dice por qué", () => {
    const sesion = obraDeMil();
    const porque = () => (aplicar(sesion) as { mensaje: string }).mensaje;
    expect(porque()).toBe("No hay cotizaciones registradas.");
    cotizar(sesion, "R-C-1", 100);
    expect(porque()).toContain("el recurso cotizado (R-C-1) usa la regla «Manual»");
    cotizar(sesion, "R-A-1", 50);
    expect(porque()).toContain("los 2 recursos cotizados usan la regla «Manual»");
    regla(sesion, "R-C-1", { regla: MENOR });
    expect(porque()).toContain("ya coinciden; 1 recurso cotizado sigue en regla «Manual»");
    regla(sesion, "R-A-1", { regla: MENOR });
    expect(porque()).toBe("Los precios de Recursos ya coinciden con sus cotizaciones.");
  });
});
