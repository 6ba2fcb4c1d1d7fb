/*
 * Checks the two printable sheets, the unit price analysis and the site logbook entry, from small
 * tables built in memory. The analysis tests share one computed project, whose figures are chosen
 * so that each block can be added by hand. The logbook tests need no computation: they pass the
 * rows directly and look at how texts and dates are joined. Both cover codes typed in another case
 * and codes that do not exist.
 */
import { describe, expect, it } from "vitest";
import { compute } from "../compute";
import { proyecto, tabla } from "../compute/obra-de-prueba";
import { cuaderno } from "./cuaderno";
import { fichaApu } from "./ficha-apu";

describe("ficha de análisis", () => {
  const materiales = Array.from({ length: 30 }, (_, i) => `M${i}`);
  // The expected price is 81: labour contributes 1 at 20, tools are 5% of that 20, which is 1, and
  // thirty materials of 1 at 2 add 60.
  const obra = {
    proyecto: proyecto({}),
    recursos: tabla([
      { cod: "MO", desc: "Operario", tipo: "Mano de obra", und: "hh", precio: 20 },
      { cod: "HER", desc: "Herramientas", tipo: "Equipo", und: "%MO" },
      ...materiales.map(cod => ({ cod, desc: cod, tipo: "Material", und: "kg", precio: 2 })),
    ]),
    partidas: tabla([{ item: "01", tipo: "Partida", cod: "P-1", desc: "Muro", und: "m2", rend: 8, metd: 4 }]),
    apu: tabla([
      { par: "P-1", rec: "MO", met: "Cuadrilla", cuad: 1 },
      { par: "P-1", rec: "HER", met: "% MO", pct: 0.05 },
      ...materiales.map(rec => ({ par: "P-1", rec, met: "Cantidad", cant: 1 })),
    ]),
  };
  const resultado = compute(obra, { hoy: "2026-01-15" });

  it("muestra y suma todas las líneas", () => {
    // The lower-case code must find "P-1".
    const ficha = fichaApu(obra, resultado, "p-1");
    expect(ficha).toMatchObject({ desc: "Muro", met: 4, cu: 81, control: "Coincide con Partidas" });
    const [mo, mat, equipo] = ficha.bloques;
    expect(mo!.lineas[0]).toMatchObject({ rec: "MO", cuad: 1, aporte: 1, parcial: 20 });
    // The tools row has no price of its own: it takes the labour cost, 20, as its base, and 5% of
    // it gives the partial of 1.
    expect(equipo!.lineas[0]).toMatchObject({ cuad: null, aporte: 5, precio: 20, parcial: 1 });
    expect([mat!.lineas.length, mat!.subtotal]).toEqual([30, 60]);
  });

  it("un código desconocido da una ficha vacía, y un resultado ajeno se calcula", () => {
    expect(fichaApu(obra, resultado, "X")).toMatchObject({ desc: "", cu: null, control: "" });
    // The clone lacks the internals attached to the original, so this goes through the second
    // compute inside fichaApu and must reach the same price.
    expect(fichaApu(obra, structuredClone(resultado), "P-1").cu).toBe(81);
  });
});

it("el asiento del cuaderno", () => {
  // The second row has its date in day/month/year form, which the sheet does not accept, but a
  // valid target date.
  const bitacora = tabla([
    {
      ref: "A-7",
      fecha: "2026-03-05",
      tipo: "Consulta",
      resp: "Ana",
      rol: "Residente",
      hechos: "Falta plano",
    },
    { ref: "A-8", fecha: "06/03/2026", tipo: "Actividad", accion: "Responder", fobj: "2026-03-09" },
  ]);
  expect(cuaderno({ bitacora }, "a-7")).toMatchObject({
    fecha: "05/03/2026",
    tipoResp: "Consulta / Ana (Residente)",
    hechos: "Falta plano",
  });
  // The bad date affects its own field alone: type and action still print, and without person or
  // role there is no slash or parenthesis.
  expect(cuaderno({ bitacora }, "A-8")).toMatchObject({
    fecha: "Seleccione un registro válido",
    tipoResp: "Actividad",
    accion: "Responder (fecha objetivo 09/03/2026)",
  });
  // A reference that is not found and an empty one give different notices, the first in fecha and
  // the second in hechos.
  expect(cuaderno({ bitacora }, "Z")).toMatchObject({ fecha: "Seleccione un registro válido", hechos: "" });
  expect(cuaderno({ bitacora }, "").hechos).toBe("Seleccione un registro de Bitácora.");
});
