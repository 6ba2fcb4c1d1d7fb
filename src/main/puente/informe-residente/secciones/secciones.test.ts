/*
 * Checks two text helpers of the report: the wording situacion picks from an SPI, a difference and
 * an alert threshold, and how parrafosDe splits free text into paragraphs.
 */
import { expect, it } from "vitest";
import { situacion } from "./avance";
import { parrafosDe } from "./index";

// The threshold matters once the work is late: against 0.8, an SPI of 0.9 is just "Atrasada",
// while 0.7 adds the alert.
it.each([
  ["", 0, null, "Sin programado para comparar"],
  [1, 0, null, "Según lo programado"],
  [1, 0.004, null, "Según lo programado (diferencia de redondeo)"],
  [1.2, 500, 0.8, "Adelantada"],
  [0.9, -500, 0.8, "Atrasada"],
  [0.7, -500, 0.8, "Atrasada (SPI por debajo del umbral de alerta de 0.80)"],
])("con SPI %s y una diferencia de %s, la obra está: %s", (spi, diferencia, umbral, texto) => {
  expect(situacion(spi, diferencia, umbral)).toBe(texto);
});

it("una línea en blanco separa párrafos, venga de donde venga el texto", () => {
  expect(parrafosDe("\n Uno\r\ndos \r\n \t\r\n\r\ntres\n\n  ")).toEqual([" Uno\ndos", "tres"]);
});
