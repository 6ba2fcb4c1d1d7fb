// Qué avances de un período se aprueban de una vez.

export interface LineaAprobable {
  /** Lo observado de la partida; empieza con "Revisar" si impide valorizarla. */
  readonly est: string;
  readonly registros: readonly { readonly id: string; readonly estado: string }[];
}

const sinAprobar = ({ registros }: LineaAprobable) => registros.filter(({ estado }) => estado !== "Aprobado");

/** Las partidas que, si se aprueban así, quedan por revisar en la valorización. */
export const observadasAlAprobar = <L extends LineaAprobable>(lineas: readonly L[]): L[] =>
  lineas.filter(linea => /^revisar/i.test(linea.est) && sinAprobar(linea).length > 0);

export function idsAprobables(
  lineas: readonly LineaAprobable[],
  soloValidos: boolean,
): { ids: string[]; omitidos: string[] } {
  const apartadas = new Set(soloValidos ? observadasAlAprobar(lineas) : []);
  const idsDe = (suyas: readonly LineaAprobable[]) => suyas.flatMap(sinAprobar).map(({ id }) => id);
  return {
    ids: idsDe(lineas.filter(linea => !apartadas.has(linea))),
    omitidos: idsDe(lineas.filter(linea => apartadas.has(linea))),
  };
}
