// Lo que viaja entre un equipo y el servidor al sincronizar. Lo describe docs/nube.md.
import type { CierreVisto } from "../cierres/reapertura";
import { fmtHlc, type SelloHlc } from "../hlc";
import type { DatosSync } from "../sync/filas";

export interface VersionNube {
  hlc: SelloHlc;
  deleted: 0 | 1;
  data: DatosSync | null;
}

/**
 * Cuándo se escribió cada columna y, tras un espacio, lo último que su autor había visto en ella de cada uno de los
 * demás. `*` es el de las que no aparecen. Sin ellos, todas son del `hlc` de la fila.
 */
export type Sellos = Readonly<Record<string, string>>;

/**
 * Lo que nombraba cada código para quien lo escribió: el `id` de la fila que lo tenía, o nada si ninguna. En `=`, las que
 * se llamaban como esta, con `-` delante si ya estaban borradas.
 */
export type Citas = Readonly<Record<string, string>>;

export interface FilaNube extends VersionNube {
  tbl: string;
  id: string;
  sellos?: Sellos;
  citas?: Citas;
}

/** El sello de una fila que la nube no tiene: la que llegue después de otro equipo es más nueva. */
export const SIN_FILA = fmtHlc(0, 0, "nube");

export interface CambioNube extends FilaNube {
  /** La fila antes de su primer cambio por subir; null en una nueva, ausente en la que va entera. */
  base?: DatosSync | null;
  /** Los cambios con la misma se aplican todos o ninguno. */
  operacion?: string;
  cierre?: CierreVisto;
}

/** Los seguidos de una misma operación, juntos; los demás, cada uno solo. */
export function porOperacion<C extends Pick<CambioNube, "operacion">>(cambios: readonly C[]): C[][] {
  const juntos: C[][] = [];
  for (const cambio of cambios) {
    const previos = juntos.at(-1);
    if (cambio.operacion && previos?.[0]?.operacion === cambio.operacion) previos.push(cambio);
    else juntos.push([cambio]);
  }
  return juntos;
}

/** Una fila que no quedó como se envió. */
export interface AjusteNube extends FilaNube {
  motivo: "combinada" | "rechazada";
  /** Por qué se rechazó. */
  detalle?: string;
}

export interface EnvioNube {
  equipo: string;
  /** Todos en los que escribió la misma cuenta, que se sepa. */
  equipos?: readonly string[] | undefined;
  /** La del servidor a que se dirige: uno que volvió a un respaldo entre tanto espera la obra entera. */
  epoca: string;
  envio: string;
  visto: number;
  esquema: number;
  cambios: CambioNube[];
}

export const claveFila = ({ tbl, id }: Pick<FilaNube, "tbl" | "id">): string => `${tbl}\u001f${id}`;
