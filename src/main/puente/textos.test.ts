/*
 * Checks that engine messages are reworded for the screen, first as single texts through textoApp
 * and then across a nested view through textosVista. The table pairs each engine text with its
 * screen text, including names that merely begin like a known sheet and must stay as they are.
 */
import { describe, expect, it } from "vitest";
import { textoApp, textosVista } from "./textos";

describe("textos del motor en pantalla", () => {
  it.each([
    ["La hoja Contrato ya tiene datos.", "Contrato ya tiene datos."],
    ["complete la hoja Proyecto", "complete la pantalla Proyecto"],
    ["en la hoja Calendario", "en la pantalla Calendario valorizado"],
    ["Revise la hoja Cierres antes de reabrir", "Revise la pantalla Cierres antes de reabrir"],
    ["de la hoja CierreDetalle", "de la pantalla Detalle de cierres"],
    ["la hoja Cierre y las comprobaciones", "la pantalla Cierre y las comprobaciones"],
    ["la hoja Cierrex y la hoja Revisióná", "la hoja Cierrex y la hoja Revisióná"],
    [
      "Elija el período de corte (1 a 36) en la celda de la derecha",
      "Elija el período de corte (1 a 36) en la barra de períodos",
    ],
    ["El Panel muestra el corte", "El Panel muestra el corte"],
  ])("%s", (motor, enPantalla) => {
    expect(textoApp(motor)).toBe(enPantalla);
    // A second pass must change nothing, since a text may already have been reworded.
    expect(textoApp(enPantalla)).toBe(enPantalla);
  });

  it("recorre una vista entera sin tocar lo que recibió", () => {
    const bytes = new Uint8Array([1, 2]);
    // Freezing makes any write to the input throw.
    const intacta = Object.freeze({ desc: "Puerta de dos hojas", bytes, cant: 3 });
    const vista = Object.freeze({
      filas: Object.freeze([intacta, { val: "Vea la hoja Avances" }]),
      nada: null,
    });
    const enPantalla = textosVista(vista);
    expect(enPantalla).toEqual({ filas: [intacta, { val: "Vea la pantalla Avances" }], nada: null });
    // Identity, not equality: unchanged records must be reused rather than copied.
    expect(enPantalla.filas[0]).toBe(intacta);
    expect(textosVista(enPantalla)).toBe(enPantalla);
  });
});
