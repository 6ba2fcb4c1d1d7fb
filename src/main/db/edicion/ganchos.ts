// Las reglas de otras áreas que se comprueban al editar la obra: sustentos, aprobaciones y orden de partidas.
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import type { ObraDb } from "../filas/obra-db";
import type { ConflictoResuelto } from "../filas/remotas";

type Verificacion = (db: ObraDb, tabla: string, cambios: readonly CambioFila[]) => void;
type VerificacionAlDeshacer = (
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
  deshacer: boolean,
) => void;

/** Reglas de otras áreas que corren dentro de cada edición. Ellas usan la base de datos, no al revés. */
export interface GanchosPuerta {
  verificarSustentos: VerificacionAlDeshacer;
  /** Cuánto suma la planilla de un avance o de una modificación; nulo, si no tiene. */
  sumaSustento: (db: ObraDb, tabla: string, dueno: FilaObra) => number | null;
  /** Dónde van en la lista las partidas que llegan a un lugar que cambió. */
  ordenesDeLosDos: (
    filas: readonly FilaObra[],
    esNueva: (fila: FilaObra) => boolean,
  ) => ReadonlyMap<FilaObra, number>;
  /** Lo que se había perdido y esos cambios deciden. */
  decidirPerdidas: (db: ObraDb, cambios: readonly CambioFila[]) => ConflictoResuelto[];
  verificarAprobacionModificacion: VerificacionAlDeshacer;
  verificarAprobacionIntervenida: Verificacion;
}

let instalados: GanchosPuerta | undefined;

export const instalarGanchos = (ganchos: GanchosPuerta): void => void (instalados = ganchos);

/** Olvidar la instalación no puede saltarse una regla. */
export function ganchosPuerta(): GanchosPuerta {
  if (!instalados)
    throw new Error("Faltan las reglas de las otras áreas: instálelas antes de editar una obra.");
  return instalados;
}
