// Cómo se leen las operaciones que la obra recuerda.
import { fechaHoraGestion } from "@marevia/shared/texto/hora-local";
import { fechaCorta } from "../../nucleo/formato";

/**
 * An operation name that is not listed here gives undefined, so whoever looks one up needs a text
 * of its own for that case.
 */
export const ROTULOS_ACCION: Readonly<Record<string, string>> = {
  guardar: "Guardar registro",
  movimiento: "Movimiento de almacén",
  reservar: "Reservar material",
  liberar_reserva: "Liberar reserva",
  liberar: "Cerrar con evidencia",
  comprometer: "Comprometer plan semanal",
  cerrar_semana: "Cerrar semana",
  reabrir_semana: "Reabrir semana",
  causa: "Causa y mejora",
  confirmar_parte: "Confirmar parte",
  corregir_seguimiento: "Corregir seguimiento",
  anular_parte: "Anular parte",
  corregir_parte: "Corregir producción",
  marcar_avance: "Enviar a Avances",
  reconciliar_avance: "Reconciliar avance",
  desvincular_avance: "Desvincular avance",
  aprobar_requerimiento: "Aprobar requerimiento",
  aprobar_compra: "Aprobar orden de compra",
  planificar: "Actualizar cronograma",
  revertir_planificacion: "Deshacer o rehacer cronograma",
  linea_base: "Guardar línea base",
  configurar: "Configurar calendario",
  adjuntar_evidencia: "Adjuntar evidencia",
  juntar: "Juntar con la de otro equipo",
};

/** La hora de la obra, no la de quien la mira. */
export function fechaHoraLima(valor: string): string {
  // A bare date has no hour to convert. Date.parse would read 2026-07-20 as midnight UTC, which is
  // still the 19th west of Greenwich, so it takes a separate path.
  if (/^\d{4}-\d{2}-\d{2}$/.test(valor)) return fechaCorta(valor);
  const momento = Date.parse(valor);
  // Text that cannot be parsed is shown as it came, and an empty one becomes a dash.
  return Number.isNaN(momento) ? valor || "—" : fechaHoraGestion(momento);
}
