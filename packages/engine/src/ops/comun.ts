// Lo que comparten las operaciones del motor. Ninguna escribe: devuelven las filas que se deben guardar.

import { positivo, texto } from "@marevia/shared/base/leer";
import { DMAT_TEXTO, REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import type { FilaEntrada } from "../entrada";
import type { FilaSalida, ObraInput, OpcionesOperacion, ResultadoOperacion } from "../tipos";
import { FIXED } from "../util/xl";

export const idGen = (args: OpcionesOperacion): (() => string) => args.newId ?? (() => crypto.randomUUID());

/** El orden de la siguiente fila de una tabla. */
export const nextOrd = (filas: readonly FilaEntrada[]): number =>
  filas.reduce((mayor, f) => (typeof f.ord === "number" ? Math.max(mayor, f.ord) : mayor), 0) + 1;

export const fmt = (monto: number): string => FIXED(monto, 2);

export const soloFecha = (fechaHora: string): string => fechaHora.slice(0, 10);

export const textoONull = (v: unknown): string | null =>
  v === null || v === undefined || v === "" ? null : String(v);

export const negar = (mensaje: string, detalle: string): ResultadoOperacion => ({
  ok: false,
  mensaje,
  detalle,
});

/** La constancia de una operación en el registro de la obra. */
export const registro = (
  input: ObraInput,
  args: OpcionesOperacion,
  accion: string,
  per: number | null,
  detalle: string,
): FilaSalida => ({
  id: idGen(args)(),
  ord: nextOrd(input.registro),
  fecha: args.fecha,
  accion,
  per,
  usuario: args.usuario,
  detalle,
});

/**
 * Amortizar por material utilizado con la deducción del art. 7 D puede seguir deduciendo cuando el adelanto
 * ya se agotó.
 */
export function materialIncompatible(proyecto: FilaEntrada): boolean {
  const amortizacion = texto(proyecto.amort_mat) || texto(proyecto.amort);
  return (
    texto(proyecto.version_calculo) === "2" &&
    texto(proyecto.reaj_tipo) !== REAJ_TIPO_INEI &&
    positivo(proyecto.ad_mat) &&
    texto(proyecto.reaj) === "Sí" &&
    texto(proyecto.ded_ad) === "Sí" &&
    amortizacion.startsWith("Material utilizado") &&
    texto(proyecto.dmat_metodo).startsWith(DMAT_TEXTO)
  );
}
