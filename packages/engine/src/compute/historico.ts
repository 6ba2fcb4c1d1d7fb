// Un período cerrado se compara con los parámetros que regían al cerrarlo, no con los de hoy.
import { soloTexto } from "@marevia/shared/base/leer";
import type { FilaEntrada } from "../entrada";
import type { FilaCal, ObraInput } from "../tipos";
import { siNumero } from "../util/xl";
import { adelantosDelCierre } from "./bases-cierre";
import { cierreGuardado } from "./cerrados";
import type { Ctx } from "./ctx";
import type { Historico } from "./etapas/ejecucion";
import { parametrosAlCerrar, proyectoDelCierre } from "./modo-cierre";

/** El calendario de la obra con otro proyecto y otros adelantos. */
type Recalcular = (input: ObraInput) => readonly FilaCal[];

const ADELANTOS = [
  { monto: "ad_dir", fecha: "fecha_ad_dir", amortizado: "adir" },
  { monto: "ad_mat", fecha: "fecha_ad_mat", amortizado: "amat" },
  { monto: "ad_av", fecha: "fecha_ad_av", amortizado: "aav" },
] as const;

/** Los adelantos que había al cerrar: los que guardó el cierre o, si no guardó ninguno, los ya pagados. */
function adelantosDeEntonces(
  todos: readonly FilaEntrada[],
  guardados: readonly string[] | null,
  cierre: FilaEntrada,
  proyecto: FilaEntrada,
): readonly FilaEntrada[] {
  if (guardados) return Object.freeze(todos.filter(a => guardados.includes(a.id)));
  const fecha = soloTexto(cierre.fecha);
  const pagados = Object.freeze(todos.filter(a => soloTexto(a.fecha) === "" || soloTexto(a.fecha) <= fecha));
  const materiales = pagados
    .filter(a => soloTexto(a.tipo) === "Materiales")
    .reduce((s, a) => s + siNumero(a.monto), 0);
  return Math.abs(materiales - siNumero(proyecto.ad_mat)) <= 0.005 ? pagados : todos;
}

/** Un adelanto que al cerrar no existía toma su fecha de hoy, para que no cuente antes de pagarse. */
function conFechasDeHoy(proyecto: FilaEntrada, hoy: FilaEntrada, cierre: FilaEntrada): FilaEntrada {
  const fechas = ADELANTOS.filter(
    a =>
      siNumero(proyecto[a.monto]) === 0 && siNumero(cierre[a.amortizado]) === 0 && siNumero(hoy[a.monto]) > 0,
  ).map(a => [a.fecha, hoy[a.fecha]]);
  return { ...proyecto, ...Object.fromEntries(fechas) };
}

/**
 * Cada combinación de parámetros y adelantos se recalcula una sola vez, y no se repite mientras no cambie lo que
 * `lee` la ejecución de la obra.
 */
export function historicoDe(ctx: Ctx, lee: readonly unknown[], recalcular: Recalcular): Historico {
  const { input, memoria } = ctx;
  const hoy = JSON.stringify(parametrosAlCerrar(input.proyecto));
  const adelantosHoy = JSON.stringify(input.adelantos.map(a => a.id));
  // Con los de cada juego de listas, y no uno por uno: los de antes de un cierre retendrían todo lo que leyeron.
  const calendarios = memoria.etapa("historico", lee, () => new Map<string, readonly FilaCal[]>());

  return n => {
    const cierre = cierreGuardado(ctx, n);
    const deEntonces = cierre && proyectoDelCierre(input.proyecto, cierre);
    if (!cierre || !deEntonces) return null;
    // Cambia cada mes y solo decide la detracción, que el cierre guarda: no vale un calendario más.
    const proyecto = { ...deEntonces, tipo_cambio: input.proyecto.tipo_cambio };
    const parametros = JSON.stringify(parametrosAlCerrar(proyecto));
    const guardados = adelantosDelCierre(cierre);
    const ids = guardados && JSON.stringify(guardados);
    if (parametros === hoy && (ids === null || ids === adelantosHoy)) return null;

    const entonces = conFechasDeHoy(proyecto, input.proyecto, cierre);
    const adelantos = adelantosDeEntonces(input.adelantos, guardados, cierre, proyecto);
    const clave = JSON.stringify([entonces, adelantos.map(a => a.id)]);
    let calendario = calendarios.get(clave);
    if (!calendario) {
      calendario = recalcular({ ...input, proyecto: entonces, adelantos });
      calendarios.set(clave, calendario);
    }
    return calendario[n - 1] ?? null;
  };
}
