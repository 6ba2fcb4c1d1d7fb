// Dos copias de la gestión de una obra: qué sabe una que la otra no. Cada operación deja su id en la auditoría.
import type { DocumentoGestion } from "./modelo";

type ConAuditoria = Pick<DocumentoGestion, "auditoria">;

/** La otra copia tiene operaciones que esta no conoce: reemplazarla con esta las perdería. */
export function leFaltan({ auditoria }: ConAuditoria, otra: ConAuditoria): boolean {
  const conocidas = new Set(auditoria.map(({ id }) => id));
  return otra.auditoria.some(({ id }) => !conocidas.has(id));
}

/** La última operación dice qué copia es: quien ya la tiene no necesita recibirla otra vez. */
export const ultimaOperacion = ({ auditoria }: ConAuditoria): string => auditoria.at(-1)?.id ?? "";
