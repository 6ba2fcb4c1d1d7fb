// En qué período cuenta un costo, de dónde viene y qué le deja cambiar un cierre.
import type { CambioFila, FilaObra, LectorObra } from "../base/tipos";
import { periodoDeFecha } from "./calendario";
import { periodosEnCerrado, proyectoDe, rechazoPeriodo } from "./politica";

/** Con qué empieza la referencia de lo que viene de Operación y campo. */
export const REF_ALMACEN = "ALM-";
export const REF_SUBCONTRATO = "SUBC-";

/** Lo comprado antes de empezar es del primer período. */
export function periodoDelCosto(inicio: unknown, fecha: unknown): number | null {
  const per = periodoDeFecha(inicio, fecha);
  return per === null ? null : Math.max(1, per);
}

/** Los costos de un período cerrado solo admiten ajustes posteriores. */
export function reglaCostos(lector: LectorObra, cambios: readonly CambioFila[]): void {
  const cerrados = periodosEnCerrado(lector);
  if (!cerrados.size) return;
  const inicio = proyectoDe(lector)?.inicio;
  const cerradoDe = (fila: FilaObra | null): number | null => {
    const per = fila && periodoDelCosto(inicio, fila.fecha);
    return per && cerrados.has(per) ? per : null;
  };
  for (const { antes, despues } of cambios) {
    const pa = cerradoDe(antes);
    const pd = cerradoDe(despues);
    const costo = ["El costo", antes?.ref, "es del período", pa].filter(Boolean).join(" ");
    if (pa && !despues)
      throw rechazoPeriodo(
        `${costo}, que está cerrado: no se borra. Registre un ajuste posterior al cierre (importe negativo) o reabra el período.`,
      );
    if (pa && antes?.posterior !== "Sí")
      throw rechazoPeriodo(
        `${costo}, que está cerrado: no se modifica. Registre un ajuste posterior al cierre o reabra el período.`,
      );
    if (pd && despues?.posterior !== "Sí")
      throw rechazoPeriodo(
        `La fecha cae en el período ${pd}, que está cerrado. Marque el costo como «Ajuste posterior al cierre» (su CPI cerrado no cambia en el cierre, solo en los acumulados) o use otra fecha.`,
        "posterior",
      );
  }
}
