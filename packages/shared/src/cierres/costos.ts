// En qué período cuenta un costo y cuándo puede restar.
import { texto } from "../leer";
import { periodoDeFecha } from "./calendario";

/** Con qué empieza la referencia de lo que viene de Operación y campo. */
export const REF_ALMACEN = "ALM-";
export const REF_SUBCONTRATO = "SUBC-";

/** Lo comprado antes de empezar es del primer período. */
export function periodoDelCosto(inicio: unknown, fecha: unknown): number | null {
  const per = periodoDeFecha(inicio, fecha);
  return per === null ? null : Math.max(1, per);
}

/** Un importe negativo corrige a otro costo: después de su cierre, al volver al almacén o al pagarse menos. */
export const puedeRestar = ({ ref, posterior }: { readonly ref?: unknown; readonly posterior?: unknown }) =>
  texto(posterior) === "Sí" || [REF_ALMACEN, REF_SUBCONTRATO].some(inicio => texto(ref).startsWith(inicio));
