/*
 * Covers the row builders of the period summary on their own, without a full engine result: where
 * the penalty is placed, how an adjustment that could not be calculated reads, and what a Ka shows
 * in place of a number.
 */
import { expect, it } from "vitest";
import { filasPenalidad, lineasV2, textoKa } from "./resumen-periodo";

/**
 * Turns each row into its cell texts by replacing tags with bars; empty cells vanish.
 */
const leer = (html: string) =>
  html
    .split("</tr>")
    .filter(Boolean)
    .map(fila =>
      fila
        .replace(/<[^>]+>/g, "|")
        .split(/\|+/)
        .filter(Boolean),
    );

it("la penalidad va antes del impuesto, con su base, o antes del neto", () => {
  const periodo = { pen: 150, penPend: 20 };
  expect(leer(filasPenalidad("igv", periodo, true, 1000))).toEqual([
    ["Penalidad del período (antes del IGV)", "150.00"],
    ["Base imponible del IGV (subtotal − penalidad)", "850.00"],
  ]);
  expect(filasPenalidad("igv", periodo, false, 1000)).toBe("");
  expect(leer(filasPenalidad("neto", periodo, false, 1000))).toEqual([["Penalidad del período", "150.00"]]);
  // With despues, the row after the net takes penPend (20), not pen (150).
  expect(leer(filasPenalidad("neto", periodo, true, 1000, true))[0]![1]).toBe("20.00");
});

it("un ajuste que el motor no pudo calcular se lee con el motivo del período", () => {
  // The dav of 0 yields no row, so only two amounts are expected.
  expect(leer(lineasV2({ k: "#N/A", aav: "#N/A", dav: 0, dr: -12.5 })).map(([, monto]) => monto)).toEqual([
    "Falta índice",
    "-12.50",
  ]);
});

it("un Ka dice por qué no hay número", () => {
  expect([textoKa(1.0234, 3, true), textoKa(1, 3, false), textoKa("#N/A", 3, true)]).toEqual([
    "1.023",
    "No aplica",
    "Falta",
  ]);
});
