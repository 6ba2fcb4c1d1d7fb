// Lo asignado de un plano frente a lo que la planilla de cada partida ya tiene.
import { clave as claveCodigo, numero, texto } from "@marevia/shared/base/leer";
import { esPartida } from "@marevia/shared/metrados/metrados-planilla";
import type { AsignacionGrupo, OpcionesImportarPlano } from "@marevia/shared/metrados/planos";
import type { ObraSesion } from "../../db/sesion";
import { type ComparacionPlano, comparar, type FilaExistente, leerExistente, mapaGrupos } from "./comparar";
import { type IdentidadPlano, identidad } from "./identidad";
import type { LecturaPlano } from "./leer-plano";
import { medidasDadas } from "./medidas-dadas";
import { type ImportacionPreparada, plural, preparar } from "./preparar";
import { nombreId } from "./sustento";

export const existentesDe = (sesion: ObraSesion): FilaExistente[] =>
  sesion.db.listado("metrados").map(leerExistente);

/** Lo que una partida tiene escrito a mano. */
export interface Manual {
  readonly par: string;
  readonly filas: number;
  /** Su metrado directo, que no puede convivir con una planilla. */
  readonly metd: number | null;
  /** Ya convive con filas de un plano: el usuario lo decidió entonces. */
  readonly convive: boolean;
  readonly ids: readonly string[];
  readonly idPartida: string;
}
export interface Preparado extends ImportacionPreparada {
  readonly comparacion: ComparacionPlano;
  readonly existentes: readonly FilaExistente[];
  readonly identidad: IdentidadPlano;
  readonly manuales: readonly Manual[];
}

export function prepararYComparar(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  opciones: OpcionesImportarPlano,
): Preparado {
  const existentes = existentesDe(sesion);
  const suya = identidad(lectura.plano, existentes, opciones);
  const plano = { ...lectura.plano, archivo: suya.archivo };
  const preparada = preparar(plano, sesion, asignaciones);
  const asignados = gruposAsignados(asignaciones);
  const grupoDe = mapaGrupos(plano);
  const contexto = {
    ...{ ...suya, huella: plano.huella, grupoDe, asignados },
    dadas: medidasDadas(sesion.db),
  };
  const comparacion = comparar(contexto, preparada.filas, existentes);

  const partidas = new Map(preparada.porPartida.map(({ par }) => [claveCodigo(par), par]));
  const vanosPrevios = new Map<string, number>();
  const manuales = new Map<string, string[]>();
  const conPlano = new Set<string>();
  for (const { fila, origen } of existentes) {
    const par = partidas.get(claveCodigo(fila.par));
    if (par === undefined) continue;
    if (!origen) {
      const ids = manuales.get(par) ?? [];
      ids.push(fila.id);
      manuales.set(par, ids);
      continue;
    }
    conPlano.add(par);
    const grupo = grupoDe.get(origen.id);
    const deEste = origen.archivo === nombreId(suya.archivo) && origen.huella === plano.huella;
    const olvidada = deEste && grupo !== undefined && !asignados.get(grupo)?.has(claveCodigo(par));
    if (olvidada && texto(fila.oper).toLowerCase() === "resta") {
      vanosPrevios.set(par, (vanosPrevios.get(par) ?? 0) + 1);
    }
  }
  const conManual = sesion.db.listado<string>("partidas").flatMap((fila): Manual[] => {
    const par = esPartida(fila) ? partidas.get(claveCodigo(fila.cod)) : undefined;
    const ids = manuales.get(par ?? "") ?? [];
    const metd = numero(fila.metd);
    if (par === undefined || (ids.length === 0 && metd === null)) return [];
    const convive = metd === null && conPlano.has(par);
    return [{ par, filas: ids.length, metd, convive, ids, idPartida: fila.id }];
  });
  const avisos = [
    ...preparada.avisos,
    ...[...vanosPrevios].map(
      ([par, n]) =>
        `La partida ${par} tiene ${n} fila${plural(n)} de vanos (operación «Resta») de una importación anterior de este plano que esta importación no cambia: si ya no se descuentan, elija de nuevo el grupo de vanos o bórrela${plural(n)} en Metrados.`,
    ),
  ];
  return {
    ...preparada,
    avisos,
    comparacion,
    existentes,
    identidad: suya,
    manuales: conManual,
  };
}

/** Las partidas de cada grupo, sume o descuente. */
function gruposAsignados(asignaciones: readonly AsignacionGrupo[]): Map<string, Set<string>> {
  const asignados = new Map<string, Set<string>>();
  for (const { clave, vanos, par } of asignaciones) {
    for (const grupo of [clave, vanos]) {
      if (grupo) asignados.set(grupo, (asignados.get(grupo) ?? new Set()).add(claveCodigo(par)));
    }
  }
  return asignados;
}
