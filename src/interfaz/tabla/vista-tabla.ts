// Lo que traen las vistas que se muestran como una lista de filas.

import type { FilaGrilla } from "../grilla/tipos";
import type { CabeceraPeriodos } from "../nucleo/estado";

export interface CabeceraTabla extends CabeceraPeriodos {
  /** Códigos que ofrecen los campos enlazados a otra tabla. */
  listas?: Readonly<Record<string, readonly string[]>>;
  moneda?: string;
  /** La obra se reajusta con factores del INEI. */
  inei?: boolean;
}

export interface DatosTabla extends Record<string, unknown> {
  _cab?: CabeceraTabla;
  filas?: readonly FilaGrilla[];
  /** Filas que hay sin el filtro de la pantalla. */
  total?: number;
}
