// En la planilla de un mes, una partida se escribe una vez. El avance que pasa a otro mes conserva su id, y el que se
// escribe después en su lugar es otra fila.
import type { BaseSql } from "./sqlite";

const MES = /^planilla-\d+/;

/** En qué planilla, y para qué partida, se escribió: lo mismo para todas sus filas. Nula si se agregó aparte. */
export const planillaDe = (id: string): string | null =>
  MES.test(id) ? id.replace(/^(planilla-\d+)\/\d+/, "$1") : null;

/** La del mes, que es de todas las partidas. */
export const mesDePlanilla = (id: string): string | null => MES.exec(id)?.[0] ?? null;

/** Los otros avances de esa partida en su planilla: un programa anterior los nombra por su código. */
export function otrosDeSuPlanilla(sql: BaseSql, id: string): string[] {
  const mes = mesDePlanilla(id);
  if (!mes) return [];
  return sql
    .listas(
      `SELECT id FROM avances WHERE deleted = 0 AND id <> ? AND id BETWEEN ? AND ?
       AND par = (SELECT par FROM avances WHERE id = ?)`,
      id,
      `${mes}-`,
      `${mes}0`,
      id,
    )
    .map(([otro]) => String(otro));
}
