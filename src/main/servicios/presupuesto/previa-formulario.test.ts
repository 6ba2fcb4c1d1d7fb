/*
 * Exercises the preview of unsaved rows against one test work that all the cases share. The setup
 * opens it with two analysis lines and the budget of one additional, then adds an item to that
 * budget. Each table case sends a row, compares part of the returned labels and checks that the
 * session version has not moved, so the cases do not depend on their order.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra } from "../../puente/obra-de-prueba";
import { previsualizarFila } from "./previa-formulario";

let ctx: ContextoSesion & { raiz: string };
let sesion: ObraSesion;
beforeAll(async () => {
  ctx = await contextoDePrueba();
  sesion = abrirObra(ctx, {
    apu: [
      { id: "linea", par: "A", rec: "MT1", met: "Cantidad", cant: 1 },
      { par: "B", rec: "MT1", met: "Cantidad", cant: 0.6666 },
    ],
    subpresupuestos: [{ cod: "900", desc: "Adicional 1", tipo: "Adicional", doc: "AD-01" }],
  });
  // Z belongs to 900, which has the type Adicional and a document, so it counts as an own budget
  // and its preview takes a different path from that of A.
  sesion.aplicarOperacion(
    "Adicional",
    {
      partidas: [{ item: "09.01", cod: "Z", tipo: "Partida", desc: "Muro", und: "m3", subp: "900", metd: 5 }],
    },
    {},
  );
});
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/**
 * Item A accounts for 5,000 of this: 100 units at 1 × 50.00. Raising its quantity to 1.5 gives
 * 75.00 per unit, hence the 2,500 added in the first case.
 */
const CD = 11_666;

it.each<[string, string, object, object]>([
  [
    "una línea de análisis guardada cambia el presupuesto",
    "apu",
    { id: "linea", par: "A", rec: "MT1", met: "Cantidad", cant: 1.5 },
    {
      Recurso: "Cemento",
      "Costo aportado a la unidad de partida": 75,
      Revisión: "OK",
      "Costo directo estimado actual": CD,
      // 100 × 25.00 más.
      "Costo directo estimado propuesto": CD + 2500,
    },
  ],
  [
    "un metrado nuevo",
    "metrados",
    { par: "A", elem: "Zapata", metodo: "Volumen", veces: 2, largo: 5, ancho: 1, alto: 1.5 },
    { Metrado: 15, Unidad: "m3", Revisión: "OK" },
  ],
  [
    "una modificación en borrador se simula aprobada",
    "modificaciones",
    {
      num: "M-1",
      tipo: "Adicional",
      par: "A",
      cant: 10,
      doc: "D-1",
      fecha: "2024-04-01",
      estado: "Borrador",
    },
    {
      "Cantidad con signo": 10,
      "Monto de la modificación": 500,
      "Costo directo contractual actual": CD,
      "Costo directo si se aprueba": CD + 500,
    },
  ],
  [
    "la partida de un adicional se calcula en su propio presupuesto",
    "metrados",
    { par: "Z", elem: "Muro", metodo: "Volumen", veces: 1, largo: 4, ancho: 1, alto: 1 },
    { Metrado: 4, Presupuesto: "Adicional 900 (AD-01)" },
  ],
])("%s", (_, tabla, fila, previa) => {
  // Read before the preview, because a write during the calculation would only show as a
  // difference from this value.
  const { version } = sesion.db;
  expect(previsualizarFila(sesion, tabla, fila)).toMatchObject(previa);
  expect(sesion.db.version).toBe(version);
});

// The first call fails on the value of a field and carries its label as prefix; the second is
// refused by table name, before any field is looked at.
it("dice qué campo no vale, y para qué registros no hay vista previa", () => {
  expect(() => previsualizarFila(sesion, "apu", { par: "A", met: "Otro" })).toThrow(/^Método: /);
  expect(() => previsualizarFila(sesion, "costos", {})).toThrow(
    "Vista previa no disponible para este registro.",
  );
});
