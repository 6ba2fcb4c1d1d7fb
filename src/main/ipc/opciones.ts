// Lo que los canales del programa necesitan del equipo: la red, las carpetas y el llavero de la clave de la nube.
import type { Llavero } from "../nube/clave";

/** Lo que reciben los canales del equipo en que corre el programa. */
export interface OpcionesSistema {
  /** Solo llega al servidor configurado. */
  fetch: typeof fetch;
  recursos: string;
  /** Carpeta de la página. */
  dirRenderer: string;
  /** Claves que firman las actualizaciones. */
  publicas: readonly string[];
  /** Donde se guarda la clave de la nube; sin él, el del sistema. */
  llavero?: () => Promise<Llavero>;
}
