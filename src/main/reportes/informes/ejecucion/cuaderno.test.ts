/*
 * Renders the logbook draft with an unregistered entry, a registered one and no entry at all, and
 * reads back the value column of the table.
 */
import { expect, it } from "vitest";
import { filasDe } from "../../html-de-prueba";
import { cuaderno } from "./cuaderno";

it("un asiento sin registrar lo dice", () => {
  const hoja = { ref: "A-1", fecha: "", frente: "", tipoResp: "", hechos: "Uno\nDos", sust: "", accion: "" };
  const vacio = {
    titulo: null,
    tipo_cdi: null,
    asiento: null,
    fecha_asiento: null,
    enlazado: null,
    estado_cdi: null,
  };
  const valores = (html: string) => filasDe(html).map(([, valor]) => valor);
  // The fourth value is already the reference, which proves that zero attachments produce no row.
  expect(valores(cuaderno(hoja, { ...vacio, adjuntos: 0 })).slice(2, 6)).toEqual([
    "Por registrar",
    "—",
    "Borrador",
    "A-1",
  ]);
  const registrado = { ...vacio, asiento: 14, fecha_asiento: "2025-10-07", adjuntos: 3 };
  expect(valores(cuaderno(hoja, registrado))).toEqual(expect.arrayContaining(["14 del 07/10/2025", "3"]));
  expect(valores(cuaderno(hoja))[0]).toBe("A-1");
});
