// Deshacer y rehacer los cambios del cronograma de una sesión. Las copias del plan comparten lo que no cambió.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/errores";
import {
  type DocumentoGestion,
  huellaPlan,
  largoPlan,
  type PlanGestion,
  planDe,
} from "@marevia/shared/gestion/modelo";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { esOperacionPlan } from "@marevia/shared/gestion/operaciones-plan";
import type { ObraSesion } from "../../db/sesion";

/**
 * The step count trims only undo, while the weight limit counts undo and redo together.
 */
const LIMITE_HISTORIAL = { pasos: 20, bytes: 20 * 1024 * 1024 } as const;
export type SentidoHistorial = "deshacer" | "rehacer";

interface PasoPlan {
  etiqueta: string;
  antes: PlanGestion;
  despues: PlanGestion;
}
/**
 * Both lists are stacks: the last element is the next step to apply, and the first is the farthest
 * from the current plan.
 */
type Historial = Record<SentidoHistorial, PasoPlan[]>;

export interface EstadoHistorial {
  deshacer: number;
  rehacer: number;
  siguienteDeshacer: string | null;
  siguienteRehacer: string | null;
}

const ETIQUETAS: Readonly<Record<string, string>> = {
  configurar: "Calendario laboral",
  corregir_seguimiento: "Corrección de seguimiento",
  guardar: "Editar actividad",
};

/**
 * The key is held weakly, so a history lives in memory only as long as its session.
 */
const historiales = new WeakMap<ObraSesion, Historial>();

function historialDe(sesion: ObraSesion): Historial {
  let historial = historiales.get(sesion);
  if (!historial) historiales.set(sesion, (historial = { deshacer: [], rehacer: [] }));
  return historial;
}

const vaciarHistorial = (sesion: ObraSesion): void => void historiales.delete(sesion);

const pesoDe = ({ antes, despues }: PasoPlan): number => largoPlan(antes) + largoPlan(despues);

function recortar({ deshacer, rehacer }: Historial): void {
  // With 21 steps the oldest goes; below 20 the count is negative and splice removes nothing.
  deshacer.splice(0, deshacer.length - LIMITE_HISTORIAL.pasos);
  let peso = [...deshacer, ...rehacer].reduce((total, paso) => total + pesoDe(paso), 0);
  // Undo gives up its oldest steps first; once it is empty, redo loses its farthest ones.
  while (peso > LIMITE_HISTORIAL.bytes) peso -= pesoDe((deshacer.length > 0 ? deshacer : rehacer).shift()!);
}

/** Anota el paso si la operación cambió el plan. */
export function registrarPasoPlan(
  sesion: ObraSesion,
  operacion: OperacionGestion,
  antes: DocumentoGestion,
  despues: DocumentoGestion,
  etiqueta?: string,
): void {
  const { accion, revision } = operacion;
  // A revert is not a new step: confirmarHistorial moves the existing one, and recording it here
  // would empty redo. The revision must match because `antes` has to be the document the operation
  // was made on.
  if (!esOperacionPlan(operacion) || accion === "revertir_planificacion" || revision !== antes.revision)
    return;
  if (huellaPlan(antes) === huellaPlan(despues)) return;
  const historial = historialDe(sesion);
  historial.deshacer.push({
    etiqueta: (etiqueta || (ETIQUETAS[accion] ?? "Cambio del cronograma")).slice(0, 120),
    antes: planDe(antes),
    despues: planDe(despues),
  });
  // Redo steps start from a plan that this change has just replaced, so they no longer apply.
  historial.rehacer = [];
  recortar(historial);
}

/** La operación que devuelve el plan a como estaba antes del último paso, o después. */
export function comandoHistorial(
  sesion: ObraSesion,
  g: DocumentoGestion,
  que: SentidoHistorial,
): OperacionGestion {
  const paso = historialDe(sesion)[que].at(-1);
  if (!paso) {
    throw new ErrorUsuario(
      que === "deshacer"
        ? "No hay cambios del cronograma para deshacer en esta sesión."
        : "No hay cambios para rehacer.",
    );
  }
  const [desde, hasta] = que === "deshacer" ? [paso.despues, paso.antes] : [paso.antes, paso.despues];
  // A step holds whole plans, so applying it over a different one would erase the changes made in
  // between. Older steps chain from this one, so all of them go.
  if (huellaPlan(g) !== huellaPlan(desde)) {
    vaciarHistorial(sesion);
    throw new ErrorUsuario(
      "El cronograma cambió después de ese paso (otra ventana o persona). El historial de Deshacer se reinició; revise el cronograma vigente.",
    );
  }
  const { revision } = g;
  // The step stays on its stack until confirmarHistorial, so an operation that fails leaves the
  // history as it was.
  return { id: randomUUID(), revision, accion: "revertir_planificacion", datos: { plan: hasta } };
}

/** Después de que la operación de `comandoHistorial` se aplicó. */
export function confirmarHistorial(sesion: ObraSesion, que: SentidoHistorial): void {
  const historial = historialDe(sesion);
  const paso = historial[que].pop();
  // The step moves unchanged, since the same pair of plans serves both directions.
  if (paso) historial[que === "deshacer" ? "rehacer" : "deshacer"].push(paso);
  recortar(historial);
}

export function estadoHistorial(sesion: ObraSesion): EstadoHistorial {
  const { deshacer, rehacer } = historialDe(sesion);
  return {
    deshacer: deshacer.length,
    rehacer: rehacer.length,
    siguienteDeshacer: deshacer.at(-1)?.etiqueta ?? null,
    siguienteRehacer: rehacer.at(-1)?.etiqueta ?? null,
  };
}
