/*
 * Checks the budget footer and the comparison with the viable investment on a small sample work,
 * going through the real calculation and summary sheet. The HTML is read back as rows of cell
 * text, so the tests fix what the reader sees and not the markup.
 */
import { expect, it } from "vitest";
import type { Proyecto } from "../../../servicios/filas";
import { hojaResumen } from "../../../servicios/presupuesto/hoja-resumen";
import { calcular, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { comparativoViable, htmlPie } from "./hoja-resumen";

it("el pie omite el costo directo y escribe el total en letras", () => {
  const sesion = obraDeMil();
  const html = htmlPie(hojaResumen(sesion, calcular(sesion)), "S/");
  // Row 0 is already the general expenses: the direct cost line was filtered out.
  expect(filasDe(html)[0]).toEqual(["Gastos generales (10.00 %)", "100.00"]);
  expect(html).toContain("SON : MIL TRESCIENTOS CINCUENTA Y SIETE Y 00/100 SOLES");
});

it("el total se compara con la inversión viable", () => {
  const sesion = obraDeMil();
  const hoja = hojaResumen(sesion, calcular(sesion));
  const comparar = (monto_viable: number) => comparativoViable({ monto_viable } as Proyecto, hoja, "S/");
  expect(comparar(0)).toContain("Sin monto de inversión viable registrado");
  // The excess is 0.005, which still falls within the tolerance.
  expect(comparar(1356.995)).toContain("está dentro del monto");
  const html = comparar(1000);
  expect(html).toContain("supera el monto de inversión viable en 357.00 (35.70 %)");
  // Index 2 counts the header and the viable amount first. 1357 / 1000 gives 135.70 %, and the
  // difference is 357.00.
  expect(filasDe(html)[2]).toEqual(["Total (con IGV)", "1,357.00", "135.70 %", "357.00"]);
});
