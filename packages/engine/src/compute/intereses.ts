// Intereses legales por los pagos que la entidad hizo después de su vencimiento.
import { positivo, texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { eligio, normDate } from "../entrada";
import { isnum, serialToIso } from "../util/xl";
import type { Ctx } from "./ctx";

export const CONCEPTOS_CON_INTERES = [
  "Valorización",
  "Detracción",
  "Mayores gastos generales",
  "Mayores costos directos",
  "Regularización de reajuste",
  "Liquidación",
];
export const INT_FACTORES = "Factores acumulados";
const TEA_REFERENCIAL = "TEA referencial";

type Fila = { readonly [campo: string]: unknown };

export interface FilaInteresLegal {
  ref: string;
  per: number | null;
  concepto: string;
  importe: number;
  /** Fechas ISO. */
  vence: string;
  pago: string;
  /** Días de calendario de atraso. */
  dias: number;
  /** Null cuando faltan la tasa y los factores. */
  factor: number | null;
  interes: number | null;
  metodo: typeof TEA_REFERENCIAL | typeof INT_FACTORES;
}

/** "2025-03-01 = 8.1234", uno por línea o separados por punto y coma. */
function leerFactores(v: unknown): Map<string, number> {
  const factores = new Map<string, number>();
  for (const parte of texto(v).split(/[;\r\n]+/)) {
    const [, fecha, factor] = /^\s*(\d{4}-\d{2}-\d{2})\s*=\s*(\d+(?:\.\d+)?)\s*$/.exec(parte) ?? [];
    if (fecha && Number(factor) > 0) factores.set(fecha, Number(factor));
  }
  return factores;
}

function diaDe(v: unknown): { iso: string; serie: number } | null {
  const serie = normDate(v);
  return isnum(serie) ? { iso: serialToIso(serie), serie } : null;
}

export function interesesLegalesDetalle(proyecto: Fila, cobros: readonly Fila[]): FilaInteresLegal[] {
  const tea = positivo(proyecto.tasa_interes) ? proyecto.tasa_interes : null;
  const porFactores = eligio(proyecto, "int_metodo", INT_FACTORES);
  const factores = porFactores ? leerFactores(proyecto.int_factores) : new Map<string, number>();

  return cobros.flatMap((f): FilaInteresLegal[] => {
    const concepto = texto(f.concepto);
    const vence = diaDe(f.vence);
    const pago = diaDe(f.fecha);
    const { importe } = f;
    if (!CONCEPTOS_CON_INTERES.includes(concepto) || texto(f.estado) !== "Confirmado") return [];
    if (!vence || !pago || pago.serie <= vence.serie || !positivo(importe)) return [];

    const dias = Math.round(pago.serie - vence.serie);
    const alPagar = factores.get(pago.iso);
    const alVencer = factores.get(vence.iso);
    const acumulado = alPagar && alVencer ? alPagar / alVencer : null;
    const factor = acumulado ?? (tea === null ? null : (1 + tea) ** (dias / 360));
    const conFactores = acumulado !== null || (porFactores && tea === null);
    return [
      {
        ref: texto(f.ref),
        per: isnum(f.per) ? f.per : null,
        concepto,
        importe,
        vence: vence.iso,
        pago: pago.iso,
        dias,
        factor,
        interes: factor === null ? null : r2(importe * (factor - 1)),
        metodo: conFactores ? INT_FACTORES : TEA_REFERENCIAL,
      },
    ];
  });
}

export const interesesLegales = (ctx: Ctx): number =>
  r2(interesesLegalesDetalle(ctx.input.proyecto, ctx.input.cobros).reduce((s, f) => s + (f.interes ?? 0), 0));
