/*
 * Tests the regularisations report through its printed cells. A small in-memory session supplies
 * the project and the collections, and a test result supplies the closed periods, so both sources
 * have to be joined by period of origin.
 */
import { expect, it } from "vitest";
import { sesionDeFilas } from "../../../db/filas/lectura";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { htmlRegularizaciones } from "./reajuste-regularizaciones";

const OBRA = [{ id: "proyecto", reaj: "Sí", regimen: "Ley 30225" }];
/**
 * Records get a generated id, and tables other than these two are empty, which is why both index
 * types print as a dash.
 */
const sesion = (regularizaciones: readonly object[] = []) =>
  sesionDeFilas(tabla =>
    tabla === "proyecto"
      ? OBRA
      : tabla === "regularizaciones"
        ? regularizaciones.map((fila, i) => ({ id: `r${i}`, ...fila }))
        : [],
  );

it("dicen dónde se cobra cada una y cuáles no se regularizan", () => {
  const r = resultadoDePrueba({
    liquidacion: { valores: {} },
    calendario: [
      { per: 1, mes: "Ene", estado: "Cerrado", k: 1.01, kvig: 1.02, rsug: 100, rsugp: 30 },
      { per: 2, mes: "Feb", estado: "Cerrado", k: 1.01, kvig: "#N/A", rsug: 5 },
    ],
  });
  // Two collections of 35 give the 70 registered. They are listed as 5 then 3 and must print in
  // ascending order.
  const cobros = [5, 3].map(cobro => ({ origen: 1, cobro, monto: 35 }));
  const [, uno, dos, total] = filasDe(htmlRegularizaciones(sesion(cobros), r));
  expect(uno).toEqual(["P1", "Ene", "—", "—", "1.010", "1.020", "100.00", "70.00", "P3, P5", "30.00"]);
  expect(dos!.slice(5)).toEqual(["", "5.00", "0.00", "—", "No se regulariza"]);
  // 105 is 100 + 5; the period that is not regularised adds nothing to the pending 30.
  expect(total).toEqual(["Totales", "105.00", "70.00", "", "30.00"]);
});

// The table must disappear, so that the same money is not reported in two places.
it("con el reajuste en la liquidación remiten a su reporte", () => {
  const html = htmlRegularizaciones(sesion(), resultadoDePrueba({ config: { reajDif: true } }));
  expect(html).toContain("«Reajuste diferido por valorización»");
  expect(filasDe(html)).toEqual([]);
});
