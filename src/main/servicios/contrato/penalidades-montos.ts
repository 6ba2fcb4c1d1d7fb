// El monto de cada penalidad. Lo lee la entrada del motor: no importa ningún servicio.
import type { Opcion } from "@marevia/shared/catalogo";
import { numero } from "@marevia/shared/leer";
import { r2 } from "@marevia/shared/round";
import { datosDelAnio } from "../../../common/datos-anuales";
import { esFecha } from "../../../common/plazos-habiles";

const POR_UIT = "UIT × cantidad" satisfies Opcion<"penalidades", "formula">;

export type PenalidadRegistrada = {
  readonly [C in "formula" | "fecha" | "valor" | "cant" | "monto"]?: unknown;
};

export const esPorUit = ({ formula }: PenalidadRegistrada): boolean => formula === POR_UIT;

/** La del año de la penalidad; null sin fecha o si no se conoce. */
export const uitDe = ({ fecha }: PenalidadRegistrada): number | null =>
  esFecha(fecha) ? (datosDelAnio(fecha)?.uit ?? null) : null;

/** Null cuando falta con qué calcularlo. */
export function montoPenalidad(fila: PenalidadRegistrada): number | null {
  const porUit = esPorUit(fila);
  const escrito = numero(fila.monto);
  if (!porUit && escrito !== null) return escrito;
  const valor = numero(fila.valor);
  const unidad = porUit ? uitDe(fila) : 1;
  return valor === null || unidad === null ? null : r2(valor * unidad * (numero(fila.cant) ?? 1));
}

/** Las mismas filas con `monto` ya calculado. */
export const penalidadesParaMotor = <F extends object>(filas: readonly F[]): readonly F[] =>
  filas.map(fila => ({ ...fila, monto: montoPenalidad(fila) }));
