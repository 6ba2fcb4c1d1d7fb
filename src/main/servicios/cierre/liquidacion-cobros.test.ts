/*
 * Pins down how payments spread over the three periods of a fixed calendar, checking both the
 * split by concept and that its parts add up to the money received.
 */
import { expect, it } from "vitest";
import { pagadoValorizaciones } from "./liquidacion-cobros";

/**
 * With these fixed figures neto is v − 2: 102 + (12 − 2) − 20 + 18 − 10 = 100, so v and neto must
 * change together.
 */
const periodo = (per: number, v: number, neto: number) =>
  ({ per, v, neto, igv: 18, ret: 10, adir: 20, reaj: 12, dr: 2 }) as never;
const CALENDARIO = [periodo(1, 102, 100), periodo(2, 2, 0), periodo(3, 202, 200)];

const pagar = (...cobros: [importe: number, per: number | null][]) =>
  pagadoValorizaciones({
    calendario: CALENDARIO,
    cerrados: new Set([1, 2, 3]),
    conReajuste: new Set([1, 2, 3]),
    diferido: false,
    penalidades: new Map(),
    cobros: cobros.map(([importe, per]) => ({ importe, per, concepto: "Valorización" })) as never,
  });

// El período 2 no dejó nada por cobrar: cuenta como pagado aunque no tenga cobros.
const DEL_DOS = { valorizacion: 2, reajuste: 10, amortizacion: -20, igv: 18, retencion: -10 };
/**
 * The 1 added to veces is period 2. For 50 paid on period 1, the igv is 18 × 1.5 = 27 and the
 * valorizacion 0.5 × 102 + 2 = 53.
 */
const mas = (veces: number, valorizacion: number) => ({
  valorizacion,
  reajuste: DEL_DOS.reajuste * (1 + veces),
  amortizacion: DEL_DOS.amortizacion * (1 + veces),
  igv: DEL_DOS.igv * (1 + veces),
  penalidades: 0,
  retencion: DEL_DOS.retencion * (1 + veces),
});

it.each<[string, [number, number | null][], object]>([
  ["media valorización paga la mitad de cada concepto", [[50, 1]], mas(0.5, 53)],
  ["sin número llena los netos en orden", [[150, null]], mas(1.25, 154.5)],
  ["con el de un mes abierto, también", [[100, 9]], mas(1, 104)],
  ["lo que pasa de todos los netos queda en la valorización", [[350, null]], mas(2, 356)],
])("%s", (_, cobros, esperado) => {
  const pagado = pagar(...cobros);
  expect(pagado).toEqual(esperado);
  const total = cobros.reduce((suma, [importe]) => suma + importe, 0);
  expect(Object.values(pagado).reduce((suma, parte) => suma + parte, 0)).toBeCloseTo(total, 6);
});
