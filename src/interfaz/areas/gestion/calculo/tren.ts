// El tren de actividades: cada cuadrilla pasa por los sectores detrás de la anterior, sin esperarla.
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { type MetasPartida, metaDe } from "./productividad";

/**
 * Applies only when no frente is chosen; a chosen one shows all its activities.
 */
export const MAX_VAGONES = 14;

export interface FilaTren {
  id: string;
  orden: number;
  codigo: string;
  nombre: string;
  unidad: string;
  metradoTotal: number;
  metradoPorSector: number;
  hhPorSector: number;
  cuadrillaPersonas: number | null;
  /** Por día del tren, el sector que se trabaja. */
  sectoresPorDia: readonly (number | null)[];
}

export interface OpcionesTren {
  /** Vacío: las primeras de toda la obra. */
  frente: string;
  sectores: number;
  takt: number;
}

/**
 * Both sectores and takt are used as divisors, so they must be greater than zero.
 */
export function simularTren(
  g: DocumentoGestion,
  metas: MetasPartida,
  { frente, sectores, takt }: OpcionesTren,
) {
  // A workday of 0 hours also falls back to 8, which keeps the crew division finite.
  const jornadaHoras = g.config.horasDia || 8;
  const registros = porId(g.actividades);
  // The order that cronograma returns is the order of the wagons, and so decides who enters each
  // sector first.
  const tareas = cronograma(g).filter(a => !a.resumen && (!frente || a.frente === frente));
  const vagones = frente ? tareas : tareas.slice(0, MAX_VAGONES);
  const n = vagones.length;
  // The last wagon enters n - 1 turns late and then needs one turn per sector. With 3 wagons, 4
  // sectors and a takt of 2, that is 12 days against 24 one after another, a saving of 50 percent.
  const totalDiasTren = n > 0 ? (n + sectores - 1) * takt : 0;
  const plazoTradicionalDias = n * sectores * takt;
  const ahorroDias = plazoTradicionalDias - totalDiasTren;
  const filas = vagones.map((actividad, i): FilaTren => {
    const { id, codigo, nombre, unidad, cantidad } = actividad;
    const metradoPorSector = redondear(cantidad / sectores);
    // The target is looked up on the stored record, found by id, not on the cronograma row.
    // Without a target the hours are 0 and the crew is null; 80 hours in 2 days of 8 hours need 5
    // people.
    const hhPorSector = redondear(metradoPorSector * (metaDe(metas, registros.get(id)!)?.hhUnit ?? 0));
    return {
      ...{ id, codigo, nombre, unidad, metradoPorSector, hhPorSector },
      orden: i + 1,
      metradoTotal: cantidad,
      cuadrillaPersonas: hhPorSector > 0 ? redondear(hhPorSector / (takt * jornadaHoras)) : null,
      sectoresPorDia: Array.from({ length: totalDiasTren }, (_, dia) => {
        // Each wagon runs i turns behind the first. With a takt of 2, the second has -1 on days 0
        // and 1, shown as null, and enters sector 1 on day 2; past the last sector it is null
        // again.
        const sector = Math.floor(dia / takt) - i;
        return sector >= 0 && sector < sectores ? sector + 1 : null;
      }),
    };
  });
  return {
    ...{
      sectores,
      ritmoTaktDias: takt,
      jornadaHoras,
      totalDiasTren,
      plazoTradicionalDias,
      ahorroDias,
      filas,
    },
    ahorroPct: plazoTradicionalDias > 0 ? (ahorroDias / plazoTradicionalDias) * 100 : 0,
  };
}
