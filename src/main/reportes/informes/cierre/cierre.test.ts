/*
 * Renders the closing report from a small made-up result and checks the rows and titles read back
 * from its HTML. The cases share one builder and vary the closing state or the footer data, so
 * each expectation depends on just those inputs.
 */
import { expect, it } from "vitest";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { cierre } from "./cierre";
import type { PieCierre } from "./pie-cierre";

const PIE: PieCierre = {
  ...{ presentacion: null, presentarHasta: "2026-01-05", cita: "RLGCP 210.2" },
};

const imprimir = (estado: string, pie?: PieCierre) =>
  cierre(
    resultadoDePrueba({
      calendario: [{ per: 2, detr: 4, abono: 96, dr: 3 }],
      cierre: { estado, periodo: 2, resumen: { cd: 1234.5, neto: -5, ctrl: 7 } },
    }),
    pie,
    { resp: "Ana", resp_cip: "12" },
  );

it("resume el período con los ajustes de su fila del calendario", () => {
  // Rows become a map from label to value. The 4.00 comes from detr in the calendar row whose per
  // matches the closing period, 2.
  const filas = new Map(filasDe(imprimir("LISTO PARA CERRAR")).map(([rotulo, valor]) => [rotulo, valor]));
  expect(
    ["Costo directo del período", "Detracción (depósito en el Banco de la Nación)", "Control"].map(rotulo =>
      filas.get(rotulo),
    ),
  ).toEqual(["1,234.50", "4.00", "7.00"]);
  expect([...filas.keys()]).toContainEqual(expect.stringMatching(/^Retención de reajuste por atraso/));
});

it("un período cerrado muestra lo que se guardó", () => {
  expect(titulosDe(imprimir("LISTO PARA CERRAR"))[0]).toBe("Condiciones");
  expect(titulosDe(imprimir("PERÍODO 2 YA CERRADO"))[0]).toBe("Cierre guardado");
});

it("sin fecha de presentación deja dónde escribirla, con su plazo si se conoce", () => {
  // The date is read from the last row, so adding a row after it would break these checks.
  const fecha = (pie: Partial<PieCierre>) => filasDe(imprimir("", { ...PIE, ...pie })).at(-1)![1];
  expect(fecha({})).toBe("____ / ____ / ________ (presentar hasta el 05/01/2026, RLGCP 210.2)");
  expect(fecha({ presentarHasta: null })).toBe("____ / ____ / ________");
  expect(fecha({ presentacion: "2026-01-03" })).toBe("03/01/2026");
});
