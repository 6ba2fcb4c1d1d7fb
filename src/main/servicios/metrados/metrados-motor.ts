// Las planillas de metrado como las entiende el motor. Lo lee la entrada del motor: solo importa tipos.
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { Registro } from "../filas";

export interface AdaptacionMetrados {
  /** Las filas que lee el motor. */
  filas: readonly FilaObra[];
  /** Acero acumulado, por el id de su fila sintética. */
  sinteticas: ReadonlyMap<string, Registro>;
  /** Mensaje de cada fila con error. */
  errores: ReadonlyMap<string, string>;
  derivados: ReadonlyMap<string, Registro>;
}

export function adaptarMetrados(
  filas: readonly FilaObra[],
  _partidas: readonly FilaObra[],
  _proyecto: FilaObra | null,
): AdaptacionMetrados {
  return { filas, sinteticas: new Map(), errores: new Map(), derivados: new Map() };
}
pendiente("adaptarMetrados");
