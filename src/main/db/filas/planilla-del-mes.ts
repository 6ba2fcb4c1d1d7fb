// De qué planilla del mes viene un avance, según su identificador.
const MES = /^planilla-\d+/;

/** En qué planilla, y para qué partida, se escribió: lo mismo para todas sus filas. Nula si se agregó aparte. */
export const planillaDe = (id: string): string | null =>
  MES.test(id) ? id.replace(/^(planilla-\d+)\/\d+/, "$1") : null;

/** La del mes, que es de todas las partidas. */
export const mesDePlanilla = (id: string): string | null => MES.exec(id)?.[0] ?? null;
