/*
 * Checks what is withheld from a payment and which parameters apply to a closing that stored none.
 * Each case builds a small project through `obra`, whose context supplies the current parameters,
 * plus a change log when past values matter.
 */
import { describe, expect, it, test } from "vitest";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";
import { detraccion, pagoAlCerrar, retencionIgv } from "./pagos";

const obra = (campos: Campos, registro: readonly Campos[] = []) =>
  preparar({ proyecto: proyecto(campos), registro: tabla(registro) }).ctx;

describe("detracción", () => {
  const dolares = { detraccion: 0.04, moneda: "USD", tipo_cambio: 3.75 };
  // In soles, 1000.4 × 0.12 = 120.048 is deposited as 120. In dollars, 180 × 3.75 = 675 soles
  // stays under the 700 minimum.
  it.each<[string, Campos, number, number]>([
    ["en soles enteros", { detraccion: 0.12 }, 1000.4, 120],
    ["hasta 700 soles no se detrae", { detraccion: 0.12 }, 700, 0],
    ["una boleta no se detrae", { detraccion: 0.12, comprobante: "Boleta de venta" }, 5000, 0],
    // 1000 × 3.75 × 4 % = 150 soles.
    ["en otra moneda", dolares, 1000, 40],
    ["en otra moneda, el mínimo es en soles", dolares, 180, 0],
    ["sin tipo de cambio no se puede", { ...dolares, tipo_cambio: null }, 1000, 0],
  ])("%s", (_, campos, total, esperado) => expect(detraccion(obra(campos), total)).toBe(esperado));
});

test("el IGV se retiene solo si no hubo detracción", () => {
  const ctx = obra({ ret_igv: "Sí" });
  expect([retencionIgv(ctx, 1000, 0), retencionIgv(ctx, 1000, 40), retencionIgv(ctx, 700, 0)]).toEqual([
    30, 0, 0,
  ]);
});

test("un cierre sin pago guardado usa los parámetros de antes del primer cambio", () => {
  const cambio = (campo: string, antes: string, fecha: string): Campos => ({
    tabla: "proyecto",
    accion: "Cambio de parámetro del contrato",
    campo,
    antes,
    fecha,
  });
  // Undoing changes from newest to oldest leaves the oldest `antes` in place: 0.10 first, then
  // 0.04. "(vacío)" turns into null, hence `retIgv` false, and `gg` is ignored because it does not
  // affect payment.
  const ctx = obra({ detraccion: 0.12, moneda: "PEN", comprobante: "Factura", ret_igv: "Sí" }, [
    cambio("detraccion", "0.10", "2025-05-02 09:00"),
    cambio("detraccion", "0.04", "2025-03-01 10:00"),
    cambio("ret_igv", "(vacío)", "2025-03-01 10:00"),
    cambio("gg", "0.5", "2025-01-01 10:00"),
  ]);
  expect(pagoAlCerrar(ctx)).toEqual({
    comprobante: "Factura",
    moneda: "PEN",
    tipoCambio: 0,
    detr: 0.04,
    retIgv: false,
  });
});
