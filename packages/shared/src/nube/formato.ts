// Lo que viaja entre un equipo y el servidor al sincronizar. Lo describe docs/nube.md.
import type { SelloHlc } from "../hlc";
import type { DatosSync } from "../sync/filas";

export interface VersionNube {
  hlc: SelloHlc;
  deleted: 0 | 1;
  data: DatosSync | null;
}

export interface FilaNube extends VersionNube {
  tbl: string;
  id: string;
}

export interface CambioNube extends FilaNube {
  /** La fila antes de su primer cambio por subir; null en una nueva, ausente si no se combina. */
  base?: DatosSync | null;
  /** Los cambios con la misma se aplican todos o ninguno. */
  operacion?: string;
}

export type MotivoAjuste = "combinada" | "superada" | "rechazada";

/** Una fila que no quedó como se envió, o que dejó una versión perdida. */
export interface AjusteNube extends FilaNube {
  motivo: MotivoAjuste;
  detalle?: string;
  /** Sin él, en una rechazada se perdió lo que se envió. */
  perdedor?: VersionNube;
}

export interface EnvioNube {
  equipo: string;
  envio: string;
  visto: number;
  esquema: number;
  cambios: CambioNube[];
}

export const claveFila = ({ tbl, id }: Pick<FilaNube, "tbl" | "id">): string => `${tbl}\u001f${id}`;
