// Deshacer y rehacer los cambios del cronograma de una sesión. Las copias del plan comparten lo que no cambió.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import {
  type DocumentoGestion,
  huellaPlan,
  largoPlan,
  type PlanGestion,
  planDe,
} from "@marevia/shared/gestion/modelo";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { esOperacionPlan, siembraIntacta } from "@marevia/shared/gestion/operaciones-plan";
import type { ObraSesion } from "../../db/sesion";
import { leerGestion } from "./servicio";

const LIMITE_HISTORIAL = { pasos: 20, bytes: 20 * 1024 * 1024 } as const;
export type SentidoHistorial = "deshacer" | "rehacer";

interface PasoPlan {
  etiqueta: string;
  antes: PlanGestion;
  despues: PlanGestion;
  /** Las operaciones que crearon de una vez los registros traídos del presupuesto. */
  siembra?: readonly string[];
  /** El cambio no consta en la gestión: para ella, el de antes es un plan nuevo. */
  deNube?: true | undefined;
}
type Historial = Record<SentidoHistorial, PasoPlan[]>;

export interface EstadoHistorial {
  deshacer: number;
  rehacer: number;
  siguienteDeshacer: string | null;
  siguienteRehacer: string | null;
  /** Lo último que cambió en la gestión es lo que se desharía. */
  alFinal: boolean;
}

const ETIQUETAS: Readonly<Record<string, string>> = {
  configurar: "Calendario laboral",
  corregir_seguimiento: "Corrección de seguimiento",
  guardar: "Editar actividad",
};

const historiales = new WeakMap<ObraSesion, Historial>();

function historialDe(sesion: ObraSesion): Historial {
  let historial = historiales.get(sesion);
  if (!historial) historiales.set(sesion, (historial = { deshacer: [], rehacer: [] }));
  return historial;
}

const vaciarHistorial = (sesion: ObraSesion): void => void historiales.delete(sesion);

const pesoDe = ({ antes, despues }: PasoPlan): number => largoPlan(antes) + largoPlan(despues);

function recortar({ deshacer, rehacer }: Historial): void {
  deshacer.splice(0, deshacer.length - LIMITE_HISTORIAL.pasos);
  let peso = [...deshacer, ...rehacer].reduce((total, paso) => total + pesoDe(paso), 0);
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
  const { accion, id } = operacion;
  if (!esOperacionPlan(operacion) || accion === "revertir_planificacion") return;
  // Repetida tras un corte, pudo venir con lo que otro hizo después: no se deshace sola.
  if (despues.revision !== antes.revision + 1 || despues.auditoria.at(-1)?.id !== id) return;
  if (huellaPlan(antes) === huellaPlan(despues)) return;
  anotar(sesion, {
    etiqueta: (etiqueta || (ETIQUETAS[accion] ?? "Cambio del cronograma")).slice(0, 120),
    antes: planDe(antes),
    despues: planDe(despues),
  });
}

/** El cronograma de este equipo dio lugar al de la nube: deshacerlo lo trae de vuelta, para todos. */
export function registrarPlanDeNube(
  sesion: ObraSesion,
  antes: DocumentoGestion,
  despues: DocumentoGestion,
): void {
  const etiqueta = "Cronograma de la nube";
  anotar(sesion, { etiqueta, antes: planDe(antes), despues: planDe(despues), deNube: true });
}

/** Todo lo que se trajo del presupuesto de una vez se deshace de una vez. */
export function registrarSiembra(
  sesion: ObraSesion,
  antes: DocumentoGestion,
  despues: DocumentoGestion,
): void {
  const siembra = despues.auditoria.slice(antes.auditoria.length).map(({ id }) => id);
  if (siembra.length === 0) return;
  anotar(sesion, {
    etiqueta: "Registros traídos del presupuesto",
    antes: planDe(antes),
    despues: planDe(despues),
    siembra,
  });
}

function anotar(sesion: ObraSesion, paso: PasoPlan): void {
  const historial = historialDe(sesion);
  historial.deshacer.push(paso);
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
  if (huellaPlan(g) !== huellaPlan(desde)) {
    vaciarHistorial(sesion);
    throw new ErrorUsuario(
      "El cronograma cambió después de ese paso (otra ventana o persona). El historial de Deshacer se reinició; revise el cronograma vigente.",
    );
  }
  const { siembra } = paso;
  if (siembra && !siembraIntacta(g, siembra)) {
    vaciarHistorial(sesion);
    throw new ErrorUsuario(
      "Los registros traídos del presupuesto ya no se retiran de una vez: la gestión de la obra cambió después. Corríjalos con «Editar».",
    );
  }
  const { revision } = g;
  if (paso.deNube) {
    return { id: randomUUID(), revision, accion: "planificar", datos: { ...hasta } };
  }
  const datos = { plan: hasta, ...(siembra && { siembra }) };
  return { id: randomUUID(), revision, accion: "revertir_planificacion", datos };
}

/** Después de que la operación de `comandoHistorial` se aplicó. */
export function confirmarHistorial(sesion: ObraSesion, que: SentidoHistorial): void {
  const historial = historialDe(sesion);
  let paso = historial[que].pop();
  // Desde aquí el cambio consta, con el plan como quedó.
  if (paso?.deNube) paso = { ...paso, antes: planDe(leerGestion(sesion)), deNube: undefined };
  // Lo retirado no se rehace, ni lo que se le hizo después: se vuelve a traer del presupuesto.
  if (paso?.siembra) historial.rehacer = [];
  else if (paso) historial[que === "deshacer" ? "rehacer" : "deshacer"].push(paso);
  recortar(historial);
}

export function estadoHistorial(
  sesion: ObraSesion,
  { auditoria }: Pick<DocumentoGestion, "auditoria">,
): EstadoHistorial {
  const { deshacer, rehacer } = historialDe(sesion);
  const ultima = auditoria.at(-1);
  return {
    deshacer: deshacer.length,
    rehacer: rehacer.length,
    siguienteDeshacer: deshacer.at(-1)?.etiqueta ?? null,
    siguienteRehacer: rehacer.at(-1)?.etiqueta ?? null,
    alFinal:
      deshacer.length > 0 &&
      (ultima?.planDespues !== undefined || deshacer.at(-1)!.siembra?.at(-1) === ultima?.id),
  };
}
