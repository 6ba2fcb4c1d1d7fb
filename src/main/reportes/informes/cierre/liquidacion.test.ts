/*
 * Checks that the rows of one sheet are divided between the contract's liquidation and the
 * contractor's internal result, using a small hand-made sheet and the HTML each function returns.
 */
import { expect, it } from "vitest";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { liquidacion, resultadoInterno } from "./liquidacion";

const fila = (seccion: string, valor: number | string = 1) => ({ clave: "", rotulo: "x", seccion, valor });

it("la liquidación no muestra el resultado del contratista, ni este lo firma el supervisor", () => {
  const filas = [
    fila("SALDOS"),
    fila("SALDOS"),
    fila("OTROS"),
    fila("SALDOS", "#N/A"),
    fila("RESULTADO — INTERNO"),
  ];
  const hoja = {
    filas,
    valores: {},
    estado: "Conciliado",
    firmas: { residente: "Ana", supervisor: "Luis" },
    abiertos: [],
    igvRetenido: [],
  };
  const contrato = liquidacion({ liquidacion: hoja }, "S/", {});
  // Blocks follow consecutive rows, so the SALDOS row after OTROS opens a second "Saldos" instead
  // of joining the first.
  expect(titulosDe(contrato)).toEqual(["Saldos", "Otros", "Saldos"]);
  expect(filasDe(contrato).map(([, valor]) => valor)).toEqual(["S/ 1.00", "S/ 1.00", "S/ 1.00", "Revisar"]);
  const interno = resultadoInterno({ liquidacion: hoja }, "S/");
  expect(titulosDe(interno)).toEqual(["Resultado — interno"]);
  // The sheet names both people, yet only the resident may appear here.
  expect([interno.includes("Ana"), interno.includes("Luis")]).toEqual([true, false]);
});
