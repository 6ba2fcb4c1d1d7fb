// El programa vigente y sus versiones.
import { texto } from "../base/leer";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { camposCambiados } from "./comparar";
import { rechazoContrato } from "./politica";
import { actualizaElPrograma, seAprobo } from "./versiones-programa";

const SOLO_ORDEN = new Set(["ord"]);
const SOLO_SUSTENTO = new Set(["sust"]);

/** Las actualizaciones en borrador con su documento: mientras haya una, el programa se edita. */
export const actualizacionesEnCurso = (lector: LectorObra): FilaObra[] =>
  lector.listar("programa_version").filter(actualizaElPrograma);

/**
 * It does not look at the closings itself although its message speaks of them: the caller must
 * apply it only when there are some.
 */
export function reglaPrograma(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.para("programa") || !cambios.some(c => camposCambiados(c, SOLO_ORDEN).length)) return;
  // One draft with its document opens the programme to the whole batch. An accelerated draft does
  // not count, because it never becomes the programme in force.
  if (actualizacionesEnCurso(lector).length) return;
  throw rechazoContrato(
    "Hay períodos cerrados: el Programa vigente solo se cambia con una actualización del programa. Cree una versión del programa (Actualización) para editarlo: en Versiones del programa, «Guardar como versión» con su tipo y el documento que la origina (queda en Borrador mientras edita el Programa), o use «Restaurar en Programa» con una versión aprobada. Los cierres conservan lo programado.",
  );
}

export function reglaVersionesNuevas(cambios: readonly CambioFila[], permisos: PermisosRegla): void {
  if (permisos.para("programa_version")) return;
  // Only new rows are judged. A draft that becomes approved has a previous row and passes, which
  // leaves the normal approval open.
  if (cambios.some(c => !c.antes && c.despues && seAprobo(c.despues)))
    throw rechazoContrato(
      "Hay períodos cerrados: una versión del programa no se registra ya aprobada o reemplazada. Guárdela en Borrador con su documento y apruébela con «Aprobar» en Versiones del programa (queda la fecha, el documento y lo programado que fija).",
    );
}

/** Una versión aprobada no cambia, salvo su sustento o el paso a reemplazada. */
export function reglaVersionesAprobadas(cambios: readonly CambioFila[]): void {
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    const estado = texto(antes?.estado);
    if (!antes || !seAprobo(antes)) continue;
    const campos = camposCambiados(cambio, SOLO_SUSTENTO);
    // `estado` must be the only field changed apart from `sust`. Going from Aprobada to
    // Reemplazada passes, but not if another field changes with it, nor in the opposite direction.
    const seReemplaza =
      estado === "Aprobada" && texto(despues?.estado) === "Reemplazada" && campos.join() === "estado";
    // `despues` is tested first so that a deletion never gets through, whatever fields are
    // reported as changed.
    if (despues && (!campos.length || seReemplaza)) continue;
    const version = `La versión ${texto(antes.cod)}`.trim();
    throw rechazoContrato(
      `${version} del programa está ${estado.toLowerCase()}: no se ${despues ? "edita" : "borra"}. Guarde el programa como una versión nueva.`,
      "regla_contrato",
    );
  }
}
