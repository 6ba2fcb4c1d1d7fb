// Cuánto tiene una partida en el contrato y cuánto contenía el último cierre.
import { clave, numero, texto } from "../leer";
import { memorizar } from "../memorizar";
import type { FilaObra } from "../tipos";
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

const esDeductivo = (fila: FilaObra): boolean => texto(fila.tipo).startsWith("Deductivo");

/** La del contrato con sus modificaciones aprobadas. */
export function cantidadVigente(
  contrato: readonly FilaObra[],
  modificaciones: readonly FilaObra[],
  partida: string,
): number {
  const base = contrato.find(f => clave(f.cod) === partida);
  return modificaciones
    .filter(f => clave(f.par) === partida && texto(f.estado) === "Aprobado")
    .reduce((s, f) => s + (numero(f.cant) ?? 0) * (esDeductivo(f) ? -1 : 1), numero(base?.cbase) ?? 0);
}

export const TOLERANCIA_CANTIDAD = 1e-6;
