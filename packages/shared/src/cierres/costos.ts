// En qué período cuenta un costo y de dónde viene.
import { periodoDeFecha } from "./calendario";

/** Con qué empieza la referencia de lo que viene de Operación y campo. */
export const REF_ALMACEN = "ALM-";
export const REF_SUBCONTRATO = "SUBC-";

/** Lo comprado antes de empezar es del primer período. */
export function periodoDelCosto(inicio: unknown, fecha: unknown): number | null {
  const per = periodoDeFecha(inicio, fecha);
  return per === null ? null : Math.max(1, per);
}
