// Cuánto tiene una partida en el contrato y cuánto contenía el último cierre.
import { clave, numero, texto } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { FilaObra } from "../base/tipos";
import { enteroDe } from "./comparar";
import { enEstadoCerrado, ultimoDe } from "./politica";

interface Cerrada {
  vigente: number | null;
  valorizada: number;
}

/** Las partidas del último cierre; ninguna si no guardó su detalle. */
export const partidasCerradas = memorizar((detalle, cierres): ReadonlyMap<string, Cerrada> => {
  const ultimo = ultimoDe(enEstadoCerrado(cierres));
  return new Map(
    detalle
      .filter(d => enteroDe(d.per) === ultimo)
      .map(d => [clave(d.cod), { vigente: numero(d.cvig), valorizada: numero(d.cacum) ?? 0 }]),
  );
});

type Registro = { readonly [campo: string]: unknown };

const esDeductivo = (fila: Registro): boolean => texto(fila.tipo).startsWith("Deductivo");

/** Lo que las modificaciones aprobadas agregan o quitan a cada partida. */
export const modificadoPorPartida = memorizar<[readonly Registro[]], ReadonlyMap<string, number>>(
  modificaciones => {
    const porPartida = new Map<string, number>();
    for (const fila of modificaciones) {
      if (texto(fila.estado) !== "Aprobado") continue;
      const par = clave(fila.par);
      const cant = (numero(fila.cant) ?? 0) * (esDeductivo(fila) ? -1 : 1);
      porPartida.set(par, (porPartida.get(par) ?? 0) + cant);
    }
    return porPartida;
  },
);

/** La del contrato con sus modificaciones aprobadas. */
export function cantidadVigente(
  contrato: readonly FilaObra[],
  modificaciones: readonly FilaObra[],
  partida: string,
): number {
  const base = contrato.find(f => clave(f.cod) === partida);
  return (numero(base?.cbase) ?? 0) + (modificadoPorPartida(modificaciones).get(partida) ?? 0);
}

export const TOLERANCIA_CANTIDAD = 1e-6;
